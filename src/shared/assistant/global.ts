// The chats of the agent that hands tasks to all workspaces.

interface MessageBase {
  id: string
  at: number
  text: string
}

export type GlobalMessage =
  | (MessageBase & { kind: 'user' | 'assistant' | 'note' | 'error' })
  | (MessageBase & {
      kind: 'workspace-result'
      workspaceId: string
      workspaceName: string
      /** The id of the task that this reports on. */
      requestId: string
    })

/**
 * "queued" waits for its workspace, "cancelled" was stopped before it was handed over, "interrupted" was under way when
 * the application closed.
 */
export type GlobalTaskState = 'queued' | 'running' | 'done' | 'failed' | 'cancelled' | 'interrupted'

export interface GlobalTask {
  /** The last message before it was given. Tasks of older versions lack it. */
  after?: string
  /** Also the request id that the workspace's agent gets. */
  id: string
  workspaceId: string
  workspaceName: string
  text: string
  state: GlobalTaskState
  error?: string
  /** Its last report was a question to the user, who answers it in the terminal. */
  asks?: true
  /** The user has stopped the chat since a workspace got it: nothing follows its next report. */
  isStopped?: boolean
}

export interface GlobalChat {
  id: string
  title: string
  createdAt: number
  updatedAt: number
  /** Oldest first. */
  messages: GlobalMessage[]
  tasks: GlobalTask[]
  /** The ids of reports on which the agent has not yet gone on. Chats of older versions lack it. */
  openReports?: string[]
  /** What the first `compactedThrough` messages said, in short. */
  summary: string
  compactedThrough: number
}

/** The agent thinks about something there, or will do so once a model can be asked. */
export const owesAnswer = ({ id, openReports = [] }: GlobalChat, busy: readonly string[]): boolean =>
  busy.includes(id) || openReports.length > 0

/** A chat that has changed, with its messages from that place on. */
export interface GlobalChatChange extends GlobalChat {
  from: number
}

/** What a page that has the state needs to stay in step. */
export interface GlobalAgentNews extends Omit<GlobalAgentState, 'chats'> {
  changed: GlobalChatChange[]
  /** The ids of all chats, in their order. */
  chatIds: string[]
}

export interface GlobalAgentState {
  /** The newest first. */
  chats: GlobalChat[]
  /** The ids of chats that think or wait for their turn. */
  busy: string[]
  /** By chat id: how many characters of history its next turn carries. */
  contextChars: Record<string, number>
  /** Why the last save failed. */
  saveError?: string
}
