import { type MouseEvent, type ReactNode, useMemo } from 'react'
import { Button } from '#pages/kit/ui'
import { useChatMetas, useChatSessions } from '#pages/model/chats'
import { projectOf } from '#pages/model/files'
import { useStore } from '#pages/model/workspaces'
import type { ChatStatus, ChatViewRecord } from '#shared/programs/chats'
import { ChatOfCards, type Decide } from '../cards/card.tsx'
import { ImplementPlan } from '../cards/plan-cards.tsx'
import { isTaskChat, workspaceOf } from '../task-chats.ts'
import { OpenChat } from './failed.tsx'
import { openFile, openPage } from './open-file.ts'
import { Turn } from './turn.tsx'
import { useScrolling } from './use-scrolling.ts'
import './transcript.css'

const WEB = /^https?:/i
const NO_FILE = /^(?:#|javascript:|data:|mailto:)/i

export const isBusy = (status: ChatStatus): boolean => status === 'working' || status === 'needs_you'

interface ChatTranscriptProps {
  /** Where file links start from; empty turns them off. */
  root: string
  view: ChatViewRecord | undefined
  truncated: boolean
  /** Shown while there are no turns. */
  empty: ReactNode
  /** The same function at each render, or every turn is drawn again. */
  decide: Decide
  implement?(message: string): void
}

function Turns({ root, view, truncated, decide, implement }: ChatTranscriptProps & { view: ChatViewRecord }) {
  const { chatId, turns, status } = view
  const busy = isBusy(status)
  // What a task's agent hears is the board's affair.
  const engine = useChatMetas(({ metas }) => metas.find((chat) => chat.id === chatId && !isTaskChat(chat))?.engine)
  const openChat = useMemo(() => (engine && !busy ? { id: chatId, engine } : undefined), [chatId, engine, busy])
  const { scroller, first } = useScrolling(turns)
  const lastAsked = turns.findLast(({ user }) => user.source !== 'self')

  function takeLink(event: MouseEvent) {
    // The attribute: the link's own address is resolved against the page, and always looks like the web.
    const target = (event.target as Element).closest('a')?.getAttribute('href')
    if (!target || !root || NO_FILE.test(target)) return
    event.preventDefault()
    event.stopPropagation()
    const chat = useChatMetas.getState().metas.find(({ id }) => id === chatId)
    const own = chat && workspaceOf(chat, useStore.getState().workspaces)
    const home = (own?.archived ? projectOf(`${own.root}/`) : own)?.id
    if (WEB.test(target)) openPage(target, root, event.ctrlKey || event.metaKey, home)
    else void openFile(target, root, home)
  }

  return (
    <section
      className="chat-transcript"
      aria-label="Беседа"
      data-status={status}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it
      tabIndex={0}
      onClickCapture={takeLink}
      // Whoever has pressed a text types on in the field.
      onPointerUp={({ currentTarget }) => currentTarget.blur()}
      {...scroller}
    >
      <div className="chat-column">
        {truncated && first.turn === 0 && first.row === 0 && (
          <p className="chat-note chat-tail">
            Показан хвост беседы — начало осталось в журнале{' '}
            <Button kind="link" onClick={() => void useChatSessions.getState().open(chatId, { whole: true })}>
              Показать всё
            </Button>
          </p>
        )}
        <ImplementPlan value={busy ? undefined : implement}>
          <ChatOfCards value={chatId}>
            <OpenChat value={openChat}>
              {turns.slice(first.turn).map((turn, index) => (
                <Turn
                  key={turn.id}
                  turn={turn}
                  last={turn === turns.at(-1)}
                  lastAsked={turn === lastAsked}
                  skipped={index === 0 ? first.row : 0}
                  decide={decide}
                />
              ))}
            </OpenChat>
          </ChatOfCards>
        </ImplementPlan>
      </div>
    </section>
  )
}

export function ChatTranscript(props: ChatTranscriptProps) {
  const { view, empty } = props
  return view?.turns.length ? (
    <Turns key={view.chatId} {...props} view={view} />
  ) : (
    <div className="chat-empty">{empty}</div>
  )
}
