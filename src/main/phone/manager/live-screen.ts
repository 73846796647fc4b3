import { serialQueue } from '#shared/base'
import type { PhoneFrame } from '#shared/phone'
import type { PhoneDriver } from '../driver.ts'
import { pause } from './pause.ts'
import { ScreenChanges } from './screen-changes.ts'

const ANDROID_FPS = 30
/** Smooth for an eye; an agent only has to know whether anything moves. */
const IPHONE_FPS = { pane: 24, agent: 8 }

/** How long the stream stays up after an agent's last command. */
const AGENT_WATCH_MS = 60_000
const AGENT_CHECK_MS = 5000

/** A workspace that is left for a moment must not cost a new connection. */
const ABANDONED_MS = 5 * 60_000

/** A phone takes this long to begin to react. */
const REACTION_MS = 120
const BLIND_WAIT_MS = 450
const LOOK_EVERY_MS = 60

type OnFrame = (frame: PhoneFrame) => void

interface Subscriber {
  onFrame: OnFrame
  /** A pane, and not an agent's work. */
  pane: boolean
}

export type LiveScreen = ReturnType<typeof createLiveScreen>

/**
 * One phone's moving picture: one stream feeds all who watch, and none runs when nobody does. `onAbandoned` tells that
 * nobody has come back for minutes.
 */
export function createLiveScreen(driver: PhoneDriver, onAbandoned: () => void) {
  const subscribers = new Set<Subscriber>()
  const turns = serialQueue()
  const changes = new ScreenChanges()
  let running: { fps: number; end(): void } | undefined
  /** Counts the calls of `stop`: a stream that was starting then is not wanted any more. */
  let stops = 0
  let agentWatchUntil = 0
  let abandoned: NodeJS.Timeout | undefined
  /** When the last pane left. */
  let leftAt = 0

  const isShown = () => [...subscribers].some(({ pane }) => pane)

  const neededFps = () => {
    if (subscribers.size === 0 || !driver.ready()) return 0
    if (driver.os === 'android') return ANDROID_FPS
    return isShown() ? IPHONE_FPS.pane : IPHONE_FPS.agent
  }

  const deliver: OnFrame = (frame) => {
    changes.take(frame)
    for (const { onFrame } of subscribers) onFrame(frame)
  }

  const stop = () => {
    stops++
    running?.end()
    running = undefined
    changes.endStream()
  }

  /** The phone's encoder then begins with a whole picture: whoever has just come can decode it. */
  async function askForKeyFrame(fps: number) {
    const end = await driver.stream(() => {}, { fps })
    end()
  }

  /** Brings the stream in line with those who watch. */
  const adjust = (why: 'came' | 'left' | 'connected') =>
    turns
      .run(async () => {
        const fps = neededFps()
        const fits = running?.fps === fps && why !== 'connected'
        if (fits && why === 'came' && driver.os === 'android') return askForKeyFrame(fps)
        if (fits) return
        stop()
        if (fps === 0) return
        const before = stops
        const end = await driver.stream(deliver, { fps })
        if (before === stops) running = { fps, end }
        else end()
      })
      .catch((error) => console.error('[phone] нет картинки с телефона:', error))

  function awaitSomebody() {
    clearTimeout(abandoned)
    if (subscribers.size === 0) abandoned = setTimeout(onAbandoned, ABANDONED_MS).unref()
  }

  function subscribe(onFrame: OnFrame, pane = true): () => void {
    const subscriber = { onFrame, pane }
    subscribers.add(subscriber)
    clearTimeout(abandoned)
    void adjust('came')
    return () => {
      if (!subscribers.delete(subscriber)) return
      if (pane) leftAt = Date.now()
      awaitSomebody()
      void adjust('left')
    }
  }

  return {
    subscribe,
    stop,
    /** The phone has connected: for those who watch the stream begins anew. */
    restart() {
      awaitSomebody()
      void adjust('connected')
    },

    /** Keeps the stream up for an agent; called at each of its commands. */
    watchForAgent() {
      const watches = Date.now() < agentWatchUntil
      agentWatchUntil = Date.now() + AGENT_WATCH_MS
      if (watches) return
      const leave = subscribe(() => {}, false)
      const timer = setInterval(() => {
        if (Date.now() < agentWatchUntil) return
        clearInterval(timer)
        leave()
      }, AGENT_CHECK_MS).unref()
    },

    /** When the human last had the picture before him; 0 for never. */
    seenAt: (): number => (isShown() ? Date.now() : leftAt),

    /** An agent works on the phone. */
    isAgentAtWork: () => Date.now() < agentWatchUntil,

    /** The number of the picture that the phone shows now; nothing while nobody sees it. */
    picture: (): number | undefined => (running && driver.ready() ? changes.picture : undefined),

    /** Waits until the picture has not changed for `quietMs`, at most `maxMs`. */
    async settle(maxMs: number, quietMs: number) {
      const started = Date.now()
      await pause(REACTION_MS)
      if (!running) return pause(Math.min(maxMs, BLIND_WAIT_MS))
      while (Date.now() - changes.movedAt < quietMs && Date.now() - started < maxMs) await pause(LOOK_EVERY_MS)
    },
  }
}
