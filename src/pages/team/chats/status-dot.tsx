import type { ChatMeta } from '#shared/programs/chats'
import './status-dot.css'

export const StatusDot = ({ thread: { status, unread } }: { thread: ChatMeta }) => (
  <span className="thread-dot" data-status={status === 'idle' && unread ? 'unread' : status} aria-hidden />
)
