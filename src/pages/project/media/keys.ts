import type { ImageStageHandle } from './image/image-stage.tsx'
import type { MediaPlayerHandle } from './player/use-playback.ts'

export const ZOOM_IN = 1.25
export const ZOOM_OUT = 0.8
/** The very end would count as played, and show no picture. */
const ALMOST_END = 0.999

export interface ListHandle {
  step(by: 1 | -1): void
  first(): void
  last(): void
  remove(): void
}

export interface KeyTargets {
  list: ListHandle
  player?: MediaPlayerHandle | null
  image?: ImageStageHandle | null
}

type Press = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'>

/** Keys, with the Cyrillic letters that lie on the same ones, and what they do. */
type Row<Target> = [keys: readonly string[], act: (target: Target, press: Press) => void]

const PLAYER_KEYS: Row<MediaPlayerHandle>[] = [
  [['ArrowRight'], (player, { shiftKey }) => player.seekBy(shiftKey ? 30 : 5)],
  [['ArrowLeft'], (player, { shiftKey }) => player.seekBy(shiftKey ? -30 : -5)],
  [[...'lLд'], (player) => player.seekBy(10)],
  [[...'jJо'], (player) => player.seekBy(-10)],
  [[...' kKл'], (player) => player.toggle()],
  [['ArrowUp'], (player) => player.volumeBy(0.05)],
  [['ArrowDown'], (player) => player.volumeBy(-0.05)],
  [[...'mMь'], (player) => player.mute()],
  [[...'fFа'], (player) => player.fullscreen()],
  [[...'[х'], (player) => player.speedBy(-1)],
  [[...']ъ'], (player) => player.speedBy(1)],
  [[...',б'], (player) => player.frame(-1)],
  [[...'.ю'], (player) => player.frame(1)],
  [[...'rRк'], (player) => player.loop()],
  [['Home'], (player) => player.seekFrac(0)],
  [['End'], (player) => player.seekFrac(ALMOST_END)],
  [[...'0123456789'], (player, { key }) => player.seekFrac(Number(key) / 10)],
]

const IMAGE_KEYS: Row<ImageStageHandle>[] = [
  [[...'+='], (image) => image.zoomBy(ZOOM_IN)],
  [[...'-_'], (image) => image.zoomBy(ZOOM_OUT)],
  [[...'rRк'], (image) => image.rotate()],
  [['0'], (image) => image.fit()],
  [['1'], (image) => image.actual()],
]

const LIST_KEYS: Row<ListHandle>[] = [
  [['PageDown', 'ArrowRight'], (list) => list.step(1)],
  [['PageUp', 'ArrowLeft'], (list) => list.step(-1)],
  [[' '], (list, { shiftKey }) => list.step(shiftKey ? -1 : 1)],
  [['Home'], (list) => list.first()],
  [['End'], (list) => list.last()],
  [['Delete'], (list) => list.remove()],
]

function run<Target>(rows: Row<Target>[], target: Target | null | undefined, press: Press): boolean {
  const row = rows.find(([keys]) => keys.includes(press.key))
  if (!row || !target) return false
  row[1](target, press)
  return true
}

/** Does what a key means in the media pane; false for one that is left to the application. */
export function takeKey(press: Press, { list, player, image }: KeyTargets): boolean {
  if (press.ctrlKey || press.metaKey) return false
  const leavesPlayer = press.altKey && (press.key === 'ArrowRight' || press.key === 'ArrowLeft')
  return (
    (!leavesPlayer && run(PLAYER_KEYS, player, press)) || run(IMAGE_KEYS, image, press) || run(LIST_KEYS, list, press)
  )
}
