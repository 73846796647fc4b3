import type { FocusEvent, ReactNode } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { FIRST_CLICK_ONLY } from '#pages/kit/ui'
import type { ChatItem, PermissionDecision } from '#shared/programs/chats'
import './cards.css'

export type Decide = (requestId: string, decision: PermissionDecision) => void

/** An open request. Its card stays usable until the chat reports it resolved: the answer may not have arrived. */
export interface RequestProps {
  item: ChatItem<'permission'>
  onAnswer(decision: PermissionDecision): void
}

/** For a text field that opens at the end of a card: the buttons, which it pushes down, stay in view. */
export const keepButtonsInView = ({ currentTarget }: FocusEvent) =>
  currentTarget.nextElementSibling?.scrollIntoView({ block: 'nearest' })

interface CardProps {
  icon: IconName
  title: string
  /** After the title. */
  aside?: ReactNode
  /** The buttons of a card that waits for the user. */
  actions?: ReactNode
  children: ReactNode
}

export const Card = ({ icon, title, aside, actions, children }: CardProps) => (
  <section className="chat-card" aria-label={title} data-waits={actions ? true : undefined}>
    <header>
      <Icon name={icon} />
      <strong>{title}</strong>
      {aside}
    </header>
    {children}
    {/* The next request may take this one's place between the clicks of a double click. */}
    {actions && <footer {...FIRST_CLICK_ONLY}>{actions}</footer>}
  </section>
)
