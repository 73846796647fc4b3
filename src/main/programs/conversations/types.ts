import type { CanonSession, HandshakeOptions } from '#shared/programs/canon'
import type { NativeSession, PageHandoffRequest } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import type { AppSettings } from '#shared/programs/settings'

/** The variables that tell the agent programs where their sessions are. */
export type StoreEnv = Readonly<Record<string, string>>

type ProgramCommands = Partial<Record<ProviderId, string>>

/** A session, with what is known of its place. */
export interface SourceSession extends NativeSession {
  path?: string
  home?: string
  accountId?: string
  cwd?: string
}

/** Only the main process sets the fields that a page's request lacks. */
export interface HandoffRequest extends PageHandoffRequest {
  /** the session in which the conversation goes on now */
  from?: SourceSession
  /** the session that the source pane runs; it need not be the conversation's head */
  inPane?: NativeSession
  env?: StoreEnv
  /** the target pane's own command */
  customCommand?: string
  /** in place of the commands of the settings */
  providerCommands?: ProgramCommands
  /** into a new session, also when the target program has one of this conversation */
  fork?: boolean
  /** after a usage limit: only the working context is carried */
  purpose?: 'continue'
  /**
   * The conversation as the caller has kept it. It is read when the program's own session is gone, and written into a new
   * one, also of the same program.
   */
  history?(): Promise<CanonSession>
  /** the program of `from` has said that it no longer has the session or, with `crossAccount`, can't go on in it */
  isLost?: true
  /** a chat goes on with the conversation, so it is not offered for panes */
  inChat?: true
  /** into the same program under another account, which cannot use the first one's own records */
  crossAccount?: boolean
  reason?: HandshakeOptions['reason']
}

export type BridgeConfig = AppSettings['sessionBridge'] & { cmds: ProgramCommands }
