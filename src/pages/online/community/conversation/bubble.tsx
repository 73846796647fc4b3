import { memo, useState } from 'react'
import { IconButton } from '#pages/kit/ui'
import { displayName, rt, useCommunity } from '#pages/model/community'
import type { CommunityMessage } from '#shared/online/community'
import { Face } from '../face.tsx'
import { faceOf, time } from '../texts.ts'
import { Attachments } from './attachments.tsx'
import { CardView } from './cards.tsx'
import { renderText } from './render-text.tsx'

export interface MessageActions {
  reply(message: CommunityMessage): void
  edit(message: CommunityMessage): void
  remove(message: CommunityMessage): void
  report(message: CommunityMessage): void
}

const QUICK_REACTIONS = ['👍', '🔥', '😂']
const LONGEST_QUOTE = 120

const hasReacted = ({ reactions }: CommunityMessage, emoji: string, me: number | undefined) =>
  me !== undefined && !!reactions?.[emoji]?.includes(me)

/** A second time takes it back. The service tells the outcome; a reaction that is lost is no loss. */
function react(message: CommunityMessage, emoji: string) {
  const { chat, seq } = message
  const on = !hasReacted(message, emoji, useCommunity.getState().me?.id)
  rt({ t: 'react', chat, seq, emoji, on }).catch(() => {})
}

function Quote({ message: { author, deleted, text } }: { message: CommunityMessage }) {
  const name = useCommunity(({ profiles }) => displayName(profiles[author], author))
  return (
    <blockquote className="message-quote">
      <b className="talk-name">{name}</b>: {deleted ? 'удалено' : text.slice(0, LONGEST_QUOTE) || 'карточка'}
    </blockquote>
  )
}

function Meta({ message }: { message: CommunityMessage }) {
  const me = useCommunity((community) => community.me?.id)
  const { reactions = {}, editedAt, at } = message
  return (
    <footer className="message-meta">
      {Object.entries(reactions).map(
        ([emoji, users]) =>
          users.length > 0 && (
            <button
              key={emoji}
              type="button"
              aria-pressed={hasReacted(message, emoji, me)}
              onClick={() => react(message, emoji)}
            >
              {`${emoji} ${users.length}`}
            </button>
          ),
      )}
      <time>{`${editedAt ? 'изм. ' : ''}${time(at)}`}</time>
    </footer>
  )
}

interface ToolsProps {
  message: CommunityMessage
  mine: boolean
  actions: MessageActions
}

const Tools = ({ message, mine, actions }: ToolsProps) => (
  <div className="message-tools" role="toolbar" aria-label="Сообщение">
    {QUICK_REACTIONS.map((emoji) => (
      <button key={emoji} type="button" onClick={() => react(message, emoji)}>
        {emoji}
      </button>
    ))}
    <IconButton icon="undo" label="Ответить" onClick={() => actions.reply(message)} />
    {mine ? (
      <>
        <IconButton icon="edit" label="Изменить" onClick={() => actions.edit(message)} />
        <IconButton icon="trash" label="Удалить" data-danger onClick={() => actions.remove(message)} />
      </>
    ) : (
      <IconButton icon="flag" label="Пожаловаться" onClick={() => actions.report(message)} />
    )}
  </div>
)

interface BubbleProps {
  message: CommunityMessage
  /** The message's author and place are those of the message above. */
  grouped: boolean
  /** As far as it is loaded. */
  answered?: CommunityMessage
  actions: MessageActions
}

export const Bubble = memo(function Bubble({ message, grouped, answered, actions }: BubbleProps) {
  const { seq, author, text, card, attach = [], deleted, byAgent } = message
  const mine = useCommunity(({ me }) => me?.id === author)
  const nick = useCommunity(({ me }) => me?.nick)
  const profile = useCommunity(({ profiles }) => profiles[author])
  /** The pointer or the keyboard is on it. */
  const [isLit, setLit] = useState(false)
  const isNamed = !mine && !grouped && !deleted

  return (
    <article
      className="message"
      data-seq={seq}
      data-mine={mine}
      data-grouped={grouped}
      tabIndex={-1}
      onPointerEnter={() => setLit(true)}
      onPointerLeave={({ currentTarget }) => setLit(currentTarget.contains(document.activeElement))}
      onFocus={() => setLit(true)}
      onBlur={({ currentTarget, relatedTarget }) =>
        setLit(currentTarget.contains(relatedTarget) || currentTarget.matches(':hover'))
      }
      // Whoever has pressed a text types on in the field.
      onPointerUp={({ currentTarget }) => currentTarget.blur()}
    >
      {isNamed && <Face emoji={faceOf(profile)} />}
      {deleted ? (
        <p className="message-gone">Сообщение удалено</p>
      ) : (
        <div className="message-body">
          {isNamed && (
            <header>
              <b className="talk-name">{displayName(profile, author)}</b>
              {byAgent && ' · через агента'}
            </header>
          )}
          {answered && <Quote message={answered} />}
          {text && <p dir="auto">{renderText(text, nick)}</p>}
          {card && <CardView card={card} />}
          {attach.length > 0 && <Attachments files={attach} />}
          <Meta message={message} />
          {isLit && <Tools message={message} mine={mine} actions={actions} />}
        </div>
      )}
    </article>
  )
})
