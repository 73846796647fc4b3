import { useEffect, useRef, useState } from 'react'
import { Button, Segmented, useRunner } from '#pages/kit/ui'
import { paneShare, rt, useCommunity } from '#pages/model/community'
import { useStore } from '#pages/model/workspaces'
import { messageOf } from '#shared/base'
import { type CommunityChat, each, type RoomItem, type RoomSuggestion, roomItemOf } from '#shared/online/community'
import type { Pane } from '#shared/window/state'
import { useIsOnline } from '../connection.tsx'
import { Conversation } from '../conversation/conversation.tsx'
import { Face } from '../face.tsx'
import { Canvas } from './canvas.tsx'
import { nextPlace } from './places.ts'
import { PutMenu } from './put-menu.tsx'
import { Suggestions } from './suggestions.tsx'
import './rooms.css'

type Tab = 'canvas' | 'chat'

const TABS: readonly { value: Tab; label: string }[] = [
  { value: 'canvas', label: 'Холст' },
  { value: 'chat', label: 'Обсуждение' },
]

const NO_PANE = 'Панель выложена из другого окна или уже закрыта'

const isOpen = (pane: string) => useStore.getState().workspaces.some(({ panes }) => panes.some(({ id }) => id === pane))

/** What the user does with cards, each a request that may fail. */
function useRoomActions(room: string) {
  /** The panes behind the cards that were put from this view. */
  const panes = useRef(new Map<string, string>())
  const [error, setError] = useState('')
  const { busy, run } = useRunner()

  async function tellFailure(action: () => Promise<unknown>) {
    setError('')
    try {
      await action()
    } catch (failure) {
      setError(messageOf(failure))
    }
  }
  const attempt = (action: () => Promise<unknown>) => run(() => tellFailure(action))

  const live = (item: string, on: boolean) =>
    yelto.rtLive({ room, item, paneId: (on && panes.current.get(item)) || '', on })

  return {
    error,
    busy,
    setError,
    // Never dropped: the user may go on to the next room before the last one has answered.
    load: () =>
      tellFailure(async () => {
        const items = each(roomItemOf, await rt({ t: 'room.items', room }))
        useCommunity.setState(({ rooms }) => ({ rooms: { ...rooms, [room]: items } }))
      }),
    put: (pane: Pane, onPut: () => void) =>
      attempt(async () => {
        if (!isOpen(pane.id)) return
        const id = crypto.randomUUID()
        const geom = nextPlace(useCommunity.getState().rooms[room]?.length ?? 0)
        await rt({ t: 'room.put', room, item: { id, kind: 'pane', pane: paneShare(pane), geom, live: false } })
        panes.current.set(id, pane.id)
        onPut()
      }),
    show: ({ id, kind, pane, note, geom }: RoomItem, on: boolean) =>
      attempt(async () => {
        if (on && !panes.current.has(id)) {
          throw new Error('Включить экран можно только для панели, выложенной из этого окна')
        }
        const tell = () => rt({ t: 'room.put', room, item: { id, kind, pane, note, geom, live: on } })
        if (on) await tell()
        await live(id, on)
        // What the user hides must stay hidden, whatever the service answers.
        if (!on) await tell()
      }),
    remove: (item: string) =>
      attempt(async () => {
        await live(item, false)
        await rt({ t: 'room.remove', room, item })
      }),
    answer: ({ id, item, text }: RoomSuggestion, accept: boolean) =>
      attempt(async () => {
        if (accept) {
          const paneId = panes.current.get(item)
          if (!paneId || !(await yelto.rtPaste(paneId, text))) throw new Error(NO_PANE)
        }
        await rt({ t: 'room.answer', suggestion: id, accept })
        const status = accept ? ('accepted' as const) : ('declined' as const)
        useCommunity.setState(({ suggestions }) => ({
          suggestions: suggestions.map((each) => (each.id === id ? { ...each, status } : each)),
        }))
      }),
  }
}

/** A chat with a canvas of its members' panes. */
export function RoomView({ chat }: { chat: CommunityChat }) {
  const { id, title, emoji, members = 0 } = chat
  const [tab, setTab] = useState<Tab>('canvas')
  const [putAt, setPutAt] = useState<Element>()
  const actions = useRoomActions(id)
  const { error, setError, load } = actions
  const isOnline = useIsOnline()

  // biome-ignore lint/correctness/useExhaustiveDependencies: what changed without a connection is not told later
  useEffect(() => {
    void load()
    return yelto.onRtLiveStopped((item) => setError(`Показ экрана остановлен (${item.slice(0, 4)}…)`))
  }, [id, isOnline])

  return (
    <section className="talk room" aria-label="Комната">
      <header className="talk-head">
        <Face emoji={emoji || '🧩'} />
        <span className="ui-item-text">
          <b className="talk-name">{title}</b>
          <small>{`комната · ${members} участников`}</small>
        </span>
        <div className="room-tools">
          <Segmented<Tab> label="Вид комнаты" value={tab} options={TABS} onChange={setTab} />
          {tab === 'canvas' && (
            <Button
              icon="plus"
              aria-expanded={!!putAt}
              onClick={({ currentTarget }) => setPutAt(putAt ? undefined : currentTarget)}
            >
              Выложить панель
            </Button>
          )}
        </div>
      </header>
      {error && (
        <button type="button" className="room-error" onClick={() => setError('')}>
          {error}
        </button>
      )}
      <Suggestions room={id} onAnswer={actions.answer} />
      {tab === 'canvas' ? <Canvas room={id} actions={actions} /> : <Conversation chat={chat} />}
      {putAt && (
        <PutMenu
          at={putAt}
          onClose={() => setPutAt(undefined)}
          onPut={(pane) => void actions.put(pane, () => setPutAt(undefined))}
        />
      )}
    </section>
  )
}
