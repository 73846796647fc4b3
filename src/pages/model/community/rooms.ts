import { textOrEmpty } from '#shared/base'
import { roomFrameOf, roomItemOf, suggestionOf, userOf } from '#shared/online/community'
import { ensureProfiles } from './people.ts'
import { entryOf, type FrameHandlers, useCommunity } from './state.ts'

const replaced = <Item extends { id: string }>(items: readonly Item[] = [], item: Item) => [
  ...items.filter(({ id }) => id !== item.id),
  item,
]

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
