import type { OnProgress } from '#main/base/timing'
import type { CanonSession } from '#shared/programs/canon'
import type { AdapterCaps, AdapterProbe, LaunchPatch, ProviderId, ReadCursor } from '#shared/programs/sessions'

export type { ReadCursor }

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

export interface DiscoverOptions {
  /** of every folder, not only the context's */
  all?: boolean
  limit?: number
}

export interface ReadOptions {
  /** keep the program's own records beside the messages; on when not given */
  keepRaw?: boolean
  /** Also what the program has replaced by a summary since, where its session still holds that. */
  beforeSummary?: boolean
  /** told in bytes while a session's file is read */
  onProgress?: OnProgress
}

export interface ReadResult {
  session: CanonSession
  cursor: ReadCursor
  /** What is added to the session now would go with the user's next prompt. */
  takesNoMore?: boolean
}

export interface CodexWriteOptions {
  /** tool calls stay calls instead of becoming texts; off when not given */
  structuredTools?: boolean
  /** Codex also shows the messages, beside sending them to the model; on when not given */
  prettyTranscript?: boolean
  /** Codex's own messages are written as the lines that they were read from; on when not given */
  rawFirst?: boolean
}

export interface AdapterWriteRequest {
  session: CanonSession
  ctx: AdapterContext
  mode: 'create' | 'append'
  /** the session to continue */
  target?: { sessionId: string; path?: string; cursor: ReadCursor }
  /** the first message that the target does not hold yet */
  appendFrom: number
  /** stands in front of the written messages */
  handshake?: string
  options?: CodexWriteOptions
  /** whoever goes on with the session names its model each time */
  namesModel?: true
  /** told in messages while a session's file is written */
  onProgress?: OnProgress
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

/** The sessions of one program. Failures are thrown. */
export interface SessionAdapter {
  caps: AdapterCaps
  /** Cheap: it runs whenever a list of sessions opens. */
  probe(ctx: AdapterContext): Promise<AdapterProbe>
  discover(ctx: AdapterContext, options?: DiscoverOptions): Promise<SessionRef[]>
  /** Finds a session's file without reading any. */
  locate?(sessionId: string, ctx: AdapterContext): Promise<string | undefined>
  read(ref: SessionRef, ctx: AdapterContext, since?: ReadCursor, options?: ReadOptions): Promise<ReadResult>
  write(request: AdapterWriteRequest): Promise<AdapterWriteResult>
  /** Whether the installed version adds to a session; all versions do where this is missing. */
  appends?(ctx: AdapterContext): Promise<boolean>
  resumeSpec(sessionId: string, ctx: AdapterContext): LaunchPatch
  existsSync(sessionId: string, ctx: AdapterContext): boolean
}

/** Where a program keeps its sessions, and what must be minded with them. The folder of each program has one. */
export interface SessionStore {
  adapter: SessionAdapter
  /** The store that these variables name, or the usual one. */
  home(env: Readonly<Record<string, string>>, cwd: string): string
  /** The variable that names its store. */
  homeVariable?: string
  /** The session file of a live pane; searches no further than a spawn can wait. */
  locateForPane?(sessionId: string, ctx: AdapterContext): string | undefined | Promise<string | undefined>
  /** Between two such programs a conversation moves whole, without the carry limits. */
  universal?: true
  /**
   * From more characters than these the program could not go on, nor shorten them by itself before the next prompt;
   * without a number of its own that holds from `continueBudget`.
   */
  mostChars?: number
  /** Sessions are listed by running the program. */
  slowListing?: true
  /** The characters that a continuation after a usage limit may carry into it. */
  continueBudget: number
  /** The program goes on with a session in another file after the user went back in it. */
  changesFiles?: true
  /** A session is opened in the folder in which it was made, wherever the program is started. */
  keepsFolder?: true
  /**
   * Where the session's next turn works, which its process doesn't show: when the user chooses a session in the program's own list,
   * the turns go on in that one's folder, and the process stays in the pane's. Missing where the process goes along.
   */
  folderOf?(sessionId: string, home: string): Promise<string | undefined>
  /** Where the session goes on, out of the context's folder: the user has moved it there by a command, or begun it there. */
  movedTo?(sessionId: string, ctx: Pick<AdapterContext, 'home' | 'cwd'>): Promise<string | undefined>
}
