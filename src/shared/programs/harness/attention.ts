export type AttentionReason = 'permission' | 'question' | 'waiting' | 'done' | 'error'

/** Something that waits for the human, or that the human may want to see. */
export interface AttentionItem {
  id: string
  /** What `refId` names. */
  kind: 'pane' | 'chat' | 'routine'
  refId: string
  /** The teammate agent of a chat or a routine. */
  agentId?: string
  workspaceId?: string
  title: string
  text: string
  reason: AttentionReason
  /** A dialog asks it, which tells a user who is in another program by itself. */
  inDialog?: true
  ts: number
  seen: boolean
}
