import type { ProviderId } from '#shared/programs/sessions'
import type { ConversationLink, LinkEntry } from './links.ts'

/** One conversation, shown as the session in which it goes on. */
export interface SessionListRow extends Pick<ConversationLink, 'conversationId' | 'lastLaunch' | 'forkedFrom'> {
  provider: ProviderId
  /** the session's */
  id: string
  title: string
  mtime: number
  size: number
  gitBranch?: string
  cwd?: string
  path?: string
  links?: LinkEntry[]
  activity?: number
  /** the conversation went on in another of its sessions since */
  behind?: true
  preview?: string
  /** a run without a human */
  background?: true
  pinned?: true
  /** on which it ran last, when that was not the usual one; of Codex the one whose store holds it */
  accountId?: string
}

/** A list that failed as a whole has only its first three fields. */
export interface SessionList {
  /** some program listed a session, if only a hidden one */
  exists: boolean
  sessions: SessionListRow[]
  /** some program's listing failed */
  degraded: boolean
  /** whose listing answered */
  providers?: ProviderId[]
  failed?: ProviderId[]
  warnings?: string[]
  hidden?: { background: number; unreadable?: number }
  /** the project has more folders than were looked into */
  partial?: boolean
}

/** An empty title, and `pinned: false`, remove what was set. */
export interface LabelPatch {
  title?: string
  pinned?: boolean
}

export const sessionWhen = ({ activity, mtime }: Pick<SessionListRow, 'activity' | 'mtime'>): number =>
  activity ?? mtime
