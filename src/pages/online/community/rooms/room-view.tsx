import { useEffect, useRef, useState } from 'react'
import { Button, Segmented, useRunner } from '#pages/kit/ui'
import { paneShare, rt, tellLive, useCommunity } from '#pages/model/community'
import { useStore } from '#pages/model/workspaces'
import { type CommunityChat, each, type RoomItem, type RoomSuggestion, roomItemOf } from '#shared/online/community'
import type { Pane } from '#shared/window/state'
import { useIsOnline } from '../connection.tsx'
import { Conversation } from '../conversation/conversation.tsx'
import { Face } from '../face.tsx'
import { membersCounted } from '../texts.ts'
import { Canvas } from './canvas.tsx'
import { freePlace } from './places.ts'
import { PutMenu } from './put-menu.tsx'
import { Suggestions } from './suggestions.tsx'
import './rooms.css'

type Tab = 'canvas' | 'chat'

const TABS: readonly { value: Tab; label: string }[] = [
  { value: 'canvas', label: 'Холст' },
  { value: 'chat', label: 'Обсуждение' },
]

const NO_PANE = 'Панель выложена из другого окна или уже закрыта'
const ASLEEP = 'Программа панели спит или закончила работу. Запустите её и вставьте предложение ещё раз'

const isOpen = (pane: string) => useStore.getState().workspaces.some(({ panes }) => panes.some(({ id }) => id === pane))

/** Cards whose screen was hidden or refused last. A room that was left and opened again must know them too. */
const hidden = new Set<string>()

/** The screen goes on being shown in a room that the user leaves, and nothing outside of it says so. */
function tellOfScreen(room: string, isFromHere: (item: string) => boolean) {
  // Whoever has signed out or was taken out of the room shows nothing there any more.
  const { chats, rooms } = useCommunity.getState()
  const card = chats[room] && rooms[room]?.find(({ id, live }) => live && !hidden.has(id) && isFromHere(id))
  if (!card) return
  const ts = Date.now()
  yelto.notifyShow({
    id: `room-${ts}`,
    paneId: '',
    title: `Экран панели «${card.pane?.title ?? ''}»`,
    workspace: `Комната «${chats[room]?.title ?? ''}»`,
    text: 'Участники видят его и дальше, пока вы не нажмёте в комнате «Скрыть экран».',
    reason: 'waiting',
    sticky: false,
    force: true,
    ts,
  })
}

/** What the user does with cards, each a request that may fail. Only putting waits: what hides a screen never does. */
function useRoomActions(room: string) {
  /** The panes behind the cards that were put from this view. */
  const panes = useRef(new Map<string, string>())
  /** The suggestions that are being answered. */
  const answering = useRef(new Set<string>())
  /** Those that stand in their panes, though the service may not know yet. */
  const pasted = useRef(new Set<string>())
  const { message: error, run, runAtOnce, tell: setError } = useRunner()

  const shownRoom = useRef<string>(undefined)
  useEffect(() => {
    shownRoom.current = room
    return () => {
      shownRoom.current = undefined
      tellOfScreen(room, (item) => panes.current.has(item))
    }
  }, [room])

  const markLive = (item: string, live: RoomItem['live']) =>
    useCommunity.setState(({ rooms }) => ({
      rooms: { ...rooms, [room]: (rooms[room] ?? []).map((each) => (each.id === item ? { ...each, live } : each)) },
    }))

  /** Stops the screen here and now, then tells the service. */
  async function hide(item: RoomItem, tell: () => Promise<unknown>) {
    hidden.add(item.id)
    await yelto.rtLive({ room, item: item.id, paneId: '', on: false })
    markLive(item.id, false)
    try {
      await tell()
    } catch (failure) {
      // For the others it still looks live, so the user can try again.
      if (hidden.has(item.id)) markLive(item.id, item.live)
      throw failure
    }
  }

  return {
    error,
    setError,
    load: () =>
      runAtOnce(async () => {
        const items = each(roomItemOf, await rt({ t: 'room.items', room }))
        useCommunity.setState(({ rooms }) => ({ rooms: { ...rooms, [room]: items } }))
      }),
    put: (pane: Pane, onPut: () => void) =>
      run(async () => {
        if (!isOpen(pane.id)) return
        const id = crypto.randomUUID()
        const geom = freePlace(useCommunity.getState().rooms[room] ?? [])
        await rt({ t: 'room.put', room, item: { id, kind: 'pane', pane: paneShare(pane), geom, live: false } })
        panes.current.set(id, pane.id)
        onPut()
      }),
    show: (item: RoomItem) =>
      runAtOnce(async () => {
        const paneId = panes.current.get(item.id)
        if (!paneId) throw new Error('Включить экран можно только для панели, выложенной из этого окна')
        hidden.delete(item.id)
        await tellLive(item, true)
        // The user may have thought better of it before the service answered.
        if (hidden.has(item.id)) return
        await yelto.rtLive({ room, item: item.id, paneId, on: true })
        if (shownRoom.current !== room) tellOfScreen(room, (id) => id === item.id)
      }),
    hide: (item: RoomItem) => runAtOnce(() => hide(item, () => tellLive(item, false))),
    remove: (item: RoomItem) => runAtOnce(() => hide(item, () => rt({ t: 'room.remove', room, item: item.id }))),
    async answer({ id, item, text }: RoomSuggestion, accept: boolean) {
      // Pressed twice, it would be pasted twice.
      if (answering.current.has(id)) return
      answering.current.add(id)
      await runAtOnce(async () => {
        if (accept && !pasted.current.has(id)) {
          const paneId = panes.current.get(item)
          if (!paneId || !isOpen(paneId)) throw new Error(NO_PANE)
          if (!(await yelto.rtPaste(paneId, text))) throw new Error(ASLEEP)
          pasted.current.add(id)
        }
        await rt({ t: 'room.answer', suggestion: id, accept })
        const status = accept ? ('accepted' as const) : ('declined' as const)
        useCommunity.setState(({ suggestions }) => ({
          suggestions: suggestions.map((each) => (each.id === id ? { ...each, status } : each)),
        }))
      })
      answering.current.delete(id)
    },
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
    return yelto.onRtLiveStopped((item) => {
      hidden.add(item)
      setError(`Показ экрана остановлен (${item.slice(0, 4)}…)`)
    })
  }, [id, isOnline])

  return (
    <section className="talk room" aria-label="Комната">
      <header className="talk-head">
        <Face emoji={emoji || '🧩'} />
        <span className="ui-item-text">
          <b className="talk-name">{title}</b>
          <small>{`комната · ${membersCounted(members)}`}</small>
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
