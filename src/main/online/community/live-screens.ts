import type { RoomFrame, RtLiveInput } from '#shared/online/community'
import type { Cleaner } from './cleaning.ts'
import type { RtClient } from './client.ts'

const LIVE_MS = 700
const LONGEST_LINE = 240
const LONGEST_FRAME = 60_000

interface LiveScreen {
  room: string
  paneId: string
  timer: NodeJS.Timeout
}

export interface LiveScreenDeps {
  client: Pick<RtClient, 'request' | 'status'>
  cleaner: Pick<Cleaner, 'cleanScreen'>
  /** The visible rows of a pane; none without a screen. */
  rows(paneId: string): readonly string[] | undefined
  /** An item's screen has ended, and not because the user has hidden it. */
  onStopped(item: string): void
}

/** The screens of panes that the user lets a room see, as text. */
export function createLiveScreens({ client, cleaner, rows, onStopped }: LiveScreenDeps) {
  const screens = new Map<string, LiveScreen>()

  function stop(item: string) {
    clearInterval(screens.get(item)?.timer)
    screens.delete(item)
  }

  function start(item: string, room: string, paneId: string) {
    let seen = ''
    let last = ''
    let seq = 0
    let isSending = false
    async function send() {
      // Frames that a slow connection holds back would still leave when the user has hidden the screen.
      if (isSending || client.status.state !== 'online') return
      const screen = rows(paneId) ?? []
      // Cleaning costs far more than comparing.
      const raw = screen.join('\n')
      if (raw === seen) return
      seen = raw
      const lines = cleaner
        .cleanScreen(screen)
        .split('\n')
        .map((line) => line.slice(0, LONGEST_LINE))
      const data = lines.join('\n').slice(0, LONGEST_FRAME).toWellFormed()
      if (data === last) return
      last = data
      const cols = Math.max(2, ...lines.map(({ length }) => length))
      const frame: RoomFrame = { item, cols, rows: lines.length, data, seq: ++seq }
      isSending = true
      try {
        await client.request({ t: 'room.frame', room, frame })
      } catch (error) {
        // Perhaps nobody has got it, so it goes out again.
        seen = last = ''
        if ((error as { code?: unknown }).code !== 'forbidden' || screens.get(item) !== live) return
        stop(item)
        onStopped(item)
      } finally {
        isSending = false
      }
    }
    const live: LiveScreen = { room, paneId, timer: setInterval(() => void send(), LIVE_MS) }
    screens.set(item, live)
  }

  return {
    /** Answers whether the screen is shown now. */
    set({ room, item, paneId, on }: RtLiveInput): boolean {
      stop(item)
      if (on) start(item, room, paneId)
      return on
    },
    stop,
    /** Stops the screens of all other panes: one that is put away comes back under its id, with other work. */
    keepOnly(open: readonly string[]) {
      for (const [item, { paneId }] of [...screens]) {
        if (open.includes(paneId)) continue
        stop(item)
        onStopped(item)
      }
    },
    /** Stops the screens of one room, or all. */
    stopAll(room?: string) {
      for (const [item, live] of [...screens]) if (room === undefined || live.room === room) stop(item)
    },
  }
}
