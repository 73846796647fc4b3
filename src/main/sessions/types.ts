/** An agent program that stores its own sessions. */
export type ProviderId = 'claude' | 'codex' | 'opencode' | 'generic'

/** What a program's sessions can be used for; pages decide by it, never by the program's name. */
export interface AdapterCaps {
  provider: ProviderId
  /** the program resumes what is written for it, or gets a file and a first prompt that points to it */
  level: 'native' | 'digest'
  canDiscover: boolean
  canRead: boolean
  canWrite: boolean
  /** an existing session can be continued by a write */
  canAppend: boolean
  /** we choose the id of a session that we write */
  canAssignId: boolean
  keepsToolCalls: boolean
  keepsReasoning: boolean
  /** what is written is bound to the folder that it was written from */
  cwdSensitive: boolean
  maxPromptChars?: number
  /** the program version whose format was checked */
  verifiedAgainst: string
}

/** Everything that one call of an adapter may know of its place. */
export interface AdapterContext {
  /** the program's store for this profile, account or pane */
  home: string
  cwd: string
  accountId?: string
  /** names the store to the program */
  env: Readonly<Record<string, string>>
  cmd: string
}

/** One session of a program. */
export interface SessionRef {
  provider: ProviderId
  sessionId: string
  /** none where sessions are no files */
  path?: string
  title: string
  cwd?: string
  mtime: number
  size: number
  gitBranch?: string
  activity?: number
  /** the first prompt, when it is not the title */
  preview?: string
  /** a run without a human */
  background?: true
}

/** Where the last read or write of a session ended; each program fills what its store has. */
export interface ReadCursor {
  bytes?: number
  lines?: number
  mtime?: number
  headHash?: string
  lastNativeId?: string
}

export interface AdapterProbe {
  available: boolean
  version?: string
  /** why not, or what is special */
  note?: string
}

export interface ProviderProbe extends AdapterProbe {
  provider: ProviderId
  caps: AdapterCaps
}

export interface DiscoverOptions {
  /** of every folder, not only the context's */
  all?: boolean
  limit?: number
}

export interface ReadOptions {
  /** keep the program's own records beside the messages; on when not given */
  keepRaw?: boolean
}

/** What a pane must change to open a session. */
export interface LaunchPatch {
  agent: 'claude' | 'codex' | 'custom'
  engineId?: string
  agentSessionId?: string
  resume?: boolean
  customCommand?: string
  seedPrompt?: string
}

export interface AdapterWriteRequest<Session> {
  session: Session
  ctx: AdapterContext
  mode: 'create' | 'append'
  /** the session to continue */
  target?: { sessionId: string; path?: string; cursor: ReadCursor }
  /** the first message that the target does not hold yet */
  appendFrom: number
  /** stands in front of the written messages */
  handshake?: string
  options?: { structuredTools?: boolean; prettyTranscript?: boolean; rawFirst?: boolean }
}

export interface AdapterWriteResult {
  provider: ProviderId
  sessionId: string
  path?: string
  /** messages */
  written: number
  cursor: ReadCursor
  /** for the user */
  warnings: string[]
  patch?: LaunchPatch
}

/** The sessions of one program. `Session` is a conversation in the form that all programs share. Failures are thrown. */
export interface SessionAdapter<Session> {
  caps: AdapterCaps
  /** Cheap: it runs whenever a list of sessions opens. */
  probe(ctx: AdapterContext): Promise<AdapterProbe>
  discover(ctx: AdapterContext, options?: DiscoverOptions): Promise<SessionRef[]>
  /** Finds a session's file without reading any. */
  locate?(sessionId: string, ctx: AdapterContext): Promise<string | undefined>
  read(
    ref: SessionRef,
    ctx: AdapterContext,
    since?: ReadCursor,
    options?: ReadOptions,
  ): Promise<{ session: Session; cursor: ReadCursor }>
  write(request: AdapterWriteRequest<Session>): Promise<AdapterWriteResult>
  resumeSpec(sessionId: string, ctx: AdapterContext): LaunchPatch
  existsSync(sessionId: string, ctx: AdapterContext): boolean
}
