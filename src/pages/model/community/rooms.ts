import { textOrEmpty } from '#shared/base'
import { type RoomItem, roomFrameOf, roomItemOf, suggestionOf, userOf } from '#shared/online/community'
import { ensureProfiles } from './people.ts'
import { rt } from './request.ts'
import { entryOf, type FrameHandlers, useCommunity } from './state.ts'

const replaced = <Item extends { id: string }>(items: readonly Item[] = [], item: Item) => [
  ...items.filter(({ id }) => id !== item.id),
  item,
]

/** Whether the others see the screen behind the user's card. */
export const tellLive = ({ room, id, kind, pane, note, geom }: RoomItem, live: boolean): Promise<unknown> =>
  rt({ t: 'room.put', room, item: { id, kind, pane, note, geom, live } })

/** A screen has ended by itself, as with its pane: its card would go on showing the last of it as live. */
export function endLive(id: string): void {
  const card = Object.values(useCommunity.getState().rooms)
    .flat()
    .find((item) => item.id === id)
  // Whoever may show nothing in the room can't tell that either.
  if (card?.live) void tellLive(card, false).catch(() => {})
}

export const roomFrames: FrameHandlers = {
  'room.item'({ item: given }) {
    const item = roomItemOf(given)
    if (!item) return
    useCommunity.setState(({ rooms }) => ({ rooms: { ...rooms, [item.room]: replaced(rooms[item.room], item) } }))
  },
  'room.item.gone'({ room, item }) {
    useCommunity.setState(({ rooms }) => ({
      rooms: { ...rooms, [textOrEmpty(room)]: (entryOf(rooms, room) ?? []).filter(({ id }) => id !== item) },
    }))
  },
  'room.frame'({ frame: given, owner }) {
    const frame = roomFrameOf(given)
    if (!frame) return
    useCommunity.setState(({ frames }) => ({
      frames: { ...frames, [frame.item]: { ...frame, owner: userOf(owner), at: Date.now() } },
    }))
  },
  'room.suggestion'({ suggestion: given }) {
    const suggestion = suggestionOf(given)
    if (!suggestion) return
    useCommunity.setState(({ suggestions }) => ({ suggestions: replaced(suggestions, suggestion) }))
    ensureProfiles([suggestion.from])
  },
}
