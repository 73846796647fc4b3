import { measureElement, useVirtualizer } from '@tanstack/react-virtual'
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { Button, EmptyState, observePlace, Progress, useClock } from '#pages/kit/ui'
import { loadOlderMessages, openChat, useCommunity } from '#pages/model/community'
import { useWorkspaceVisible } from '#pages/model/panes'
import type { CommunityMessage } from '#shared/online/community'
import { useIsOnline } from '../connection.tsx'
import { dayLabel, isGrouped, startsDay } from '../texts.ts'
import { Bubble, type MessageActions } from './bubble.tsx'

const ROW_HEIGHT = 52
const OVERSCAN = 8
/** A reader closer to the end than this follows new messages. */
const AT_END_PX = 80
/** Older messages are loaded before the reader has reached the first one. */
const AT_START_PX = 40
const HINT_PX = 36
const EDGE_PX = 8
/** At midnight «Сегодня» becomes «Вчера». */
const DAY_LOOK_MS = 60_000

interface Props {
  chat: string
  /** Must be the same object at each render, or every message is drawn again. */
  actions: MessageActions
  /** Changes when the user has written something: the list goes to its end. */
  written: number
  /** The user can't write here. */
  isReadOnly: boolean
}

/** The messages in view. What the reader looks at stays where it is while others come in above. */
function useRows(messages: readonly CommunityMessage[], isFull: boolean, written: number) {
  const box = useRef<HTMLElement>(null)
  /** While another workspace or a maximised pane covers the list, it seems to be at its end: nothing may move it. */
  const isSeen = useRef(true)
  const rows = useVirtualizer({
    count: messages.length,
    getScrollElement: () => box.current,
    getItemKey: (index) => messages[index]!.seq,
    observeElementOffset: observePlace,
    estimateSize: () => ROW_HEIGHT,
    // Out of sight a row has no height: it keeps the one that it had.
    measureElement: (row, entry, list) =>
      measureElement(row, entry, list) || measureElement(row, undefined, list) || ROW_HEIGHT,
    overscan: OVERSCAN,
    paddingStart: isFull ? EDGE_PX : HINT_PX,
    paddingEnd: EDGE_PX,
    anchorTo: 'end',
    followOnAppend: isSeen.current,
    scrollEndThreshold: AT_END_PX,
  })
  const isEmpty = messages.length === 0

  // biome-ignore lint/correctness/useExhaustiveDependencies: each message that the user writes leads to the end
  useLayoutEffect(() => {
    if (!isEmpty) rows.scrollToEnd()
  }, [isEmpty, written, rows])

  // A composer that grows, or a window that narrows, would push the end out of view.
  useLayoutEffect(() => {
    const element = box.current
    if (!element || isEmpty) return
    let height = element.clientHeight
    /** The end was in view when the list went out of sight. */
    let wasAtEnd = true
    const sizes = new ResizeObserver(() => {
      const before = height
      height = element.clientHeight
      isSeen.current = height > 0
      if (height === 0) {
        if (before > 0) wasAtEnd = rows.getTotalSize() - (rows.scrollOffset ?? 0) - before <= AT_END_PX
      } else if (before === 0 ? wasAtEnd : before > height && rows.isAtEnd(AT_END_PX + before - height)) {
        rows.scrollToEnd()
      }
    })
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [isEmpty, rows])

  return { box, rows }
}

/** The keys walk from message to message; Tab leads on to what can be done with one. */
function walk(event: KeyboardEvent<HTMLElement>) {
  const { key, target, currentTarget } = event
  const step = { ArrowUp: -1, ArrowDown: 1 }[key]
  if (!step || !(target instanceof Element)) return
  const messages = [...currentTarget.querySelectorAll<HTMLElement>('[data-seq]')]
  const bottom = currentTarget.getBoundingClientRect().bottom
  const here = messages.findIndex((message) => message.contains(target))
  const next =
    here < 0 ? messages.findLast((message) => message.getBoundingClientRect().top < bottom) : messages[here + step]
  if (!next) return
  event.preventDefault()
  next.focus()
}

function Messages({ messages, ...props }: Props & { messages: readonly CommunityMessage[] }) {
  const { chat, actions, written } = props
  const isFull = useCommunity(({ full }) => full[chat] === true)
  const { box, rows } = useRows(messages, isFull, written)
  useClock(DAY_LOOK_MS)
  const drawn = rows.getVirtualItems()
  const isLoading = useRef(false)
  const bySeq = useMemo(() => new Map(messages.map((message) => [message.seq, message])), [messages])

  async function loadOlder() {
    if (isLoading.current || isFull) return
    isLoading.current = true
    // The hint stays after a failure, and the next scrolling tries again.
    await loadOlderMessages(chat).catch(() => {})
    isLoading.current = false
  }

  const count = messages.length
  const isVisible = useWorkspaceVisible()
  // biome-ignore lint/correctness/useExhaustiveDependencies: reading a height at each picture would slow the scrolling
  useEffect(() => {
    const element = box.current
    // A page of short messages may leave nothing to scroll. Out of sight the list has no height at all.
    if (element?.clientHeight && element.scrollHeight <= element.clientHeight) void loadOlder()
  }, [count, isVisible])

  return (
    <section
      ref={box}
      className="message-list"
      aria-label="Сообщения"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it
      tabIndex={0}
      onPointerUp={({ currentTarget }) => currentTarget.blur()}
      onKeyDown={walk}
      onScroll={({ currentTarget }) => currentTarget.scrollTop < AT_START_PX && void loadOlder()}
    >
      <div style={{ height: rows.getTotalSize() }}>
        {!isFull && <p className="message-hint">Листайте вверх, чтобы загрузить раньше</p>}
        <div style={{ top: drawn[0]?.start }}>
          {drawn.map(({ index, key }) => {
            const message = messages[index]!
            const before = messages[index - 1]
            return (
              <div key={key} ref={rows.measureElement} data-index={index}>
                {startsDay(message, before) && <h3 className="message-day">{dayLabel(message.at)}</h3>}
                <Bubble
                  message={message}
                  grouped={isGrouped(message, before)}
                  answered={message.replyTo ? bySeq.get(message.replyTo) : undefined}
                  actions={actions}
                />
              </div>
            )
          })}
        </div>
      </div>
    </section>
  )
}

/** The chat's messages, or why there are none. */
export function MessageList(props: Props) {
  const messages = useCommunity(({ msgs }) => msgs[props.chat])
  const isMissed = useCommunity(({ missed }) => missed[props.chat])
  const isOnline = useIsOnline()
  if (messages?.length) return <Messages {...props} messages={messages} />
  if (messages) {
    return <EmptyState picture="💬">{`Сообщений пока нет${props.isReadOnly ? '' : '. Напишите первым'}`}</EmptyState>
  }
  if (!isOnline) return <EmptyState>Сообщения загрузятся, когда вернётся связь.</EmptyState>
  if (!isMissed) {
    return (
      <div className="message-none">
        <Progress>Загружаю сообщения…</Progress>
      </div>
    )
  }
  const again = <Button onClick={() => void openChat(props.chat)}>Повторить</Button>
  return <EmptyState actions={again}>Сообщения не загрузились.</EmptyState>
}
