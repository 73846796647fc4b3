import { createContext, type FocusEvent, type ReactNode, use } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { AIMED_CLICKS_ONLY } from '#pages/kit/ui'
import { answersIn, useTypedText } from '#pages/model/chats'
import type { ChatItem, PermissionDecision } from '#shared/programs/chats'
import './cards.css'

export type Decide = (requestId: string, decision: PermissionDecision) => void

/** An open request. Its card stays usable until the chat reports it resolved: the answer may not have arrived. */
export interface RequestProps {
  item: ChatItem<'permission'>
  onAnswer(decision: PermissionDecision): void
}

/** The id of the chat whose cards are shown. */
export const ChatOfCards = createContext('')

/** The id of the turn to which the cards belong. */
export const TurnOfCards = createContext('')

/** What the user has begun to answer: it is there in every window, and when he comes back. */
export function useBegun({ id }: ChatItem<'permission'>) {
  const chat = use(ChatOfCards)
  // Programs count their requests anew after a restart, and then a later turn has the same ids.
  return useTypedText(`${answersIn(chat)}${use(TurnOfCards)}:${id}`)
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
    {/* The next request may take this one's place, also under a pointer that is about to press. */}
    {actions && <footer {...AIMED_CLICKS_ONLY}>{actions}</footer>}
  </section>
)
