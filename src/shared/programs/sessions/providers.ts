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

/** What a pane must change to open a session. */
export interface LaunchPatch {
  agent: 'claude' | 'codex' | 'custom'
  engineId?: string
  agentSessionId?: string
  resume?: boolean
  customCommand?: string
  /** typed into the program once it is ready */
  seedPrompt?: string
  /** written before the seed is typed */
  seedFile?: { path: string; content: string }
  /** the seed waits until the program's own input line shows */
  seedReadyRequired?: boolean
}

/** Where the last read or write of a session ended; each program fills what its store has. */
export interface ReadCursor {
  bytes?: number
  lines?: number
  mtime?: number
  headHash?: string
  lastNativeId?: string
}
