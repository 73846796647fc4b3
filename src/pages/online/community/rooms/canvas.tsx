import { useState } from 'react'
import { Badge, Button, FIRST_CLICK_ONLY, IconButton } from '#pages/kit/ui'
import { displayName, useCommunity } from '#pages/model/community'
import type { RoomItem } from '#shared/online/community'
import { agentLabel, StatusDot } from '../conversation/cards.tsx'
import { boxOf, letterSize } from './places.ts'
import { SuggestDialog } from './suggest-dialog.tsx'

const NO_ITEMS: readonly RoomItem[] = []
/** More than members put there by hand. */
const MOST_ITEMS = 200

export interface ItemActions {
  show(item: RoomItem): Promise<void>
  hide(item: RoomItem): Promise<void>
  remove(item: RoomItem): Promise<void>
}

/** The cards of a room; those that changed last lie on top, and above all the user's own live ones. */
export function Canvas({ room, actions }: { room: string; actions: ItemActions }) {
  const items = useCommunity(({ rooms }) => rooms[room] ?? NO_ITEMS)
  const [suggestFor, setSuggestFor] = useState<RoomItem>()
  return (
    <div className="room-canvas">
      {items.length === 0 && (
        <p>Холст пуст. Выложите свою панель — участники увидят карточку, а экран — только если вы включите показ.</p>
      )}
      {items.slice(-MOST_ITEMS).map((item) => (
        <Item key={item.id} item={item} actions={actions} onSuggest={() => setSuggestFor(item)} />
      ))}
      {suggestFor && <SuggestDialog room={room} item={suggestFor} onClose={() => setSuggestFor(undefined)} />}
    </div>
  )
}

interface ItemProps {
  item: RoomItem
  actions: ItemActions
  onSuggest(): void
}

function Item({ item, actions: { show, hide, remove }, onSuggest }: ItemProps) {
  const { kind, pane, note, geom, live, owner } = item
  const isOwn = useCommunity(({ me }) => me?.id === owner)
  const name = useCommunity(({ profiles }) => displayName(profiles[owner], owner))
  const isPane = kind === 'pane'
  const title = isPane ? pane?.title : `Заметка · ${name}`
  const agent = agentLabel(pane?.agent || 'other')
  return (
    <article
      className="room-item"
      aria-label={title}
      data-live={live}
      data-own={isOwn || undefined}
      style={boxOf(geom)}
    >
      <header>
        {isPane && <StatusDot status={pane?.status ?? 'idle'} />}
        <span className="ui-item-text">
          <b className="talk-name">{title}</b>
          {isPane && <small>{agent ? `${agent} · ${name}` : name}</small>}
        </span>
        {live && <Badge tone="fail">В эфире</Badge>}
        {isPane && isOwn && live && (
          <Button size="small" onClick={() => void hide(item)}>
            Скрыть экран
          </Button>
        )}
        {isPane && isOwn && !live && (
          <Button size="small" onClick={() => void show(item)} {...FIRST_CLICK_ONLY}>
            Показать экран
          </Button>
        )}
        {isPane && !isOwn && (
          <Button size="small" onClick={onSuggest}>
            Предложить промпт
          </Button>
        )}
        {isOwn && <IconButton icon="close" label="Убрать с холста" onClick={() => void remove(item)} />}
      </header>
      {isPane ? <Screen item={item} isOwn={isOwn} /> : <p className="room-note">{note}</p>}
    </article>
  )
}

function Screen({ item: { id, live, geom }, isOwn }: { item: RoomItem; isOwn: boolean }) {
  const frame = useCommunity(({ frames }) => frames[id])
  if (live && frame) return <pre style={{ fontSize: letterSize(frame, geom) }}>{frame.data}</pre>
  return (
    <p>
      {live
        ? 'Ждём первый кадр…'
        : isOwn
          ? 'Карточка. Включите показ экрана, чтобы участники видели, что делает агент.'
          : 'Владелец не показывает экран.'}
    </p>
  )
}
