import {
  type ChatEngineId,
  type ChatEvent,
  type EngineOptions,
  type PermissionDecision,
  parseSlash,
} from '#shared/programs/chats'
import type { MemoryNote } from './teammate.ts'

// All that the manager knows of an agent program.

export type ContentBlock =
  { type: 'text'; text: string } | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } }

/** For a turn in which the program makes the conversation shorter. Claude Code knows the command itself. */
export const isCompacting = (text: string): boolean => parseSlash(text)?.name === 'compact'

/** Begins the link by which a chat shows what its agent has drawn. The program's session has no such text. */
export const PICTURE = '[Картинка]'

export interface EngineTurn {
  turnId: string
  text: string
  /** Only with attachments; the first block is the turn's text. */
  blocks?: ContentBlock[]
  /** The pictures among the blocks as files, for programs that take no data. */
  imagePaths?: string[]
  /** Names these pictures and where the user has them: what is to be renamed or published are not our smaller copies. */
  originals?: string
  /** What the program may not know of the conversation. Only the model reads it. */
  recall?: string
}

/** HTTP servers of tools, by name. */
export type McpServers = Record<string, { url?: string } & Record<string, unknown>>

export interface Instructions {
  /** All that changes only when somebody changes it: neither the date nor the memory. */
  lasting: string
  /** The whole memory of a teammate, and how much of it fits into a prompt. */
  memory: readonly MemoryNote[]
  memoryTokens: number
}

/** An engine takes what its program has a use for and keeps it for its life. */
export interface ChatEngineConfig extends EngineOptions {
  chatId: string
  cwd: string
  /** The whole environment of the program. */
  env: Record<string, string>
  /** The PATH for its commands, where the project has a version of Node.js of its own. */
  commandPath?: string
  /** The program's own session, to be continued. */
  sessionId?: string
  /**
   * Called before a session is begun anew, also when the program has lost the one of before. Answers the id of a new one
   * that holds the conversation; nothing when there is none, or when the turn on its way tells of it (`recall`).
   * `isLocked`: the program still has the present one, and can't go on in it.
   */
  restoreSession?(isLocked?: boolean): Promise<string | undefined>
  /** The conversation may have another model than Claude Code's own, which is to be left unless `model` is given. */
  hadModel?: boolean
  /** What the user has allowed for the whole conversation; it outlives the program. */
  allowed?: Set<string>
  /** The real paths of all that he has attached in it, which Claude Code reads without asking him. */
  sent?: ReadonlySet<string>
  readOnly?: boolean
  /** In an untrusted folder nothing that its project brings may run, and the project's settings are left out. */
  trusted: boolean
  addDirs?: string[]
  /** Untrusted folders of `addDirs`. Claude Code knows them by `settingsFile`: `--add-dir` brings their skills. */
  untrustedDirs?: string[]
  systemPromptFile: string
  /** The same in parts, for a program that keeps what it was told first: it is told only what has changed since. */
  instructions?: Instructions
  settingsFile?: string
  mcpConfigFile?: string
  bare?: boolean
  /** The most turns of the model that Claude Code may take for one of the human. */
  maxTurns?: number
  /** Where Claude Code keeps its transcripts. */
  claudeHome?: string
  /** The application's own server of tools. */
  mcpUrl?: string
  mcpServers?: McpServers
  providerConfig?: Record<string, unknown>
  /** Codex, read-only: each turn runs in a thread of its own that has these instructions and is not stored. */
  taskContext?: { baseInstructions: string }
  /** Codex: the model gets no tools, and a turn that uses one fails. */
  toolFree?: boolean
  modelCatalogFile?: string
  /** Gets every event at once and in order. */
  onEvent(event: ChatEvent): void
  /** The program itself goes over to another mode, as when its plan is approved. */
  onModeChange?(permissionMode: string): void
}

/** `shutdown` gives the program a moment to write its session, `stop` none. */
export type KillReason =
  'shutdown' | 'stop' | 'idle' | 'engine' | 'remove' | 'options' | 'extension-disabled' | 'connection' | (string & {})

/**
 * Owns the program of one chat and turns what it says into events. Every turn begins with `turn.start` and has exactly
 * one `turn.end`, before which each of its open requests is resolved.
 */
export interface ChatEngine {
  readonly engine: ChatEngineId
  readonly chatId: string
  /** The program runs and can take a turn. A new engine has none until its first `send`. */
  readonly alive: boolean
  /** From `send` until the turn's end. Not in a turn that the program has begun by itself. */
  readonly busy: boolean
  /** The program does something that it has begun by itself. A turn waits for its end, however long that takes. */
  readonly isOnItsOwn?: boolean
  /** It has set a timer that will begin a turn, which comes only as long as the program runs. */
  readonly goesOnLater?: boolean
  /** Agents that it has sent out are still at work. With their report Claude Code begins a turn, and Codex does not. */
  readonly awaitsHelpers?: boolean
  readonly lastActivity: number
  readonly sessionId: string | undefined
  /** A request leaves this list before its `permission.resolved` is sent. */
  readonly pendingRequests: readonly string[]
  /** Done once the program has the turn. Fails, in words for the user, while busy and when the program cannot start. */
  send(turn: EngineTurn): Promise<void>
  /** False for a request that is not open, and for an answer that did not reach the program. */
  respond(requestId: string, decision: PermissionDecision): boolean | Promise<boolean>
  /** Fails when the running program can't be brought to the new values and must not get another turn. */
  setOptions(options: EngineOptions): Promise<void>
  /** Ends the running turn as stopped. */
  stop(): Promise<void>
  /** Ends the program with all that it started, also one that is still starting. */
  kill(reason: KillReason): void
  /**
   * The names of what the agent has started and runs on between the turns: helpers, and commands such as the project's server. It
   * would end with the program.
   */
  backgroundWork?(): Promise<string[]>
  /**
   * The latest options need another program, or this one is no longer installed, and something that the agent relies on may
   * end with it. The caller decides whether it ends: it would take the next turn as it is.
   */
  endsWorkNext?(): boolean
  /** Done at once when there is no program; may fail after a bounded wait. */
  waitForExit(): Promise<void>
}

const READ_ONLY_ERROR = 'Эта задача доступна только для чтения. Создайте отдельную задачу для изменений.'

export function requireReadOnlyOptions(readOnly: boolean | undefined, { permissionMode }: EngineOptions): void {
  if (readOnly && permissionMode !== undefined && permissionMode !== 'plan') throw new Error(READ_ONLY_ERROR)
}
