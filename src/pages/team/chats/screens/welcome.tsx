import type { ReactNode } from 'react'
import { Icon } from '#pages/kit/icons'

/** What a chat screen without a conversation begins with. */
export const Welcome = ({ text, children }: { text: string; children: ReactNode }) => (
  <div className="chat-welcome">
    <Icon name="claude" size={32} />
    <h1>О чём поговорим?</h1>
    <p>{text}</p>
    {children}
  </div>
)
