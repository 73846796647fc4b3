import type { AppPage, Clipboard, Displays, GlobalKeys, ScreenAccess, WindowHost } from '#desktop'
import { messageOf, serialQueue, withDeadline } from '#shared/base'
import type { ShotEnd, ShotMode, ShotOrder, ShotSel } from '#shared/screenshots'
import { commit } from './commit.ts'
import { captureAll, type Frames, previewDataUrl, type Shot } from './frames.ts'
import { type DisplayGeom, displayForPoint, geomOf } from './geometry.ts'
import type { Overlays } from './overlays.ts'
import { isLikelyProtected } from './picture.ts'

const IDLE_DROP_MS = 30_000
const CURSOR_POLL_MS = 8
/** The first overlay needs a new window, on a busy machine for seconds. */
const DRAWN_MS = 10_000

/** The frozen screen that the user marks a region on. */
export interface ShotSession {
  id: string
  mode: ShotMode
  geoms: DisplayGeom[]
  /** Empty until the capture ends. */
  frames: Frames
  /** Displays whose overlay has not drawn yet. */
  undrawn: Set<number>
  /** The user has left it. */
  cancelled: boolean
  allDrawn(): void
  idleTimer?: NodeJS.Timeout
  cursorTimer?: NodeJS.Timeout
}

export interface SessionsDeps {
  displays: Pick<Displays, 'list'>
  screen: ScreenAccess
  keys: GlobalKeys
  windows: Pick<WindowHost, 'on'>
  clipboard: Pick<Clipboard, 'writeImage'>
  overlays: Overlays
  /** The screen could not be frozen; nothing is shown. */
  onFailure(reason: string): void
}

export type Sessions = ReturnType<typeof createSessions>

/** At most one session at a time, and what its overlays ask of it. */
export function createSessions({ displays, screen, keys, windows, clipboard, overlays, onFailure }: SessionsDeps) {
  let open: ShotSession | undefined
  let counter = 0

  const sessionOf = (id: string): ShotSession | undefined => (open?.id === id ? open : undefined)
  const shotOf = ({ frames, geoms }: ShotSession, displayId: number): Shot => ({ frames, geoms, displayId })

  /**
   * Escape ends a session whichever program has the keyboard. While an overlay has it, its page gets the key, and first
   * leaves what the user is doing there.
   */
  const escapeChanges = serialQueue()
  let releaseEscape: (() => void) | undefined
  const updateEscape = () =>
    void escapeChanges.run(async () => {
      const wanted = open !== undefined && !overlays.hasFocus()
      if (!wanted) {
        releaseEscape?.()
        releaseEscape = undefined
      } else if (!releaseEscape) {
        const key = await keys.grab('Esc', () => cancelSession('cancel'))
        if (typeof key === 'object') releaseEscape = key.release
      }
    })
  windows.on('focusChanged', updateEscape)

  const restartIdle = (session: ShotSession) => {
    clearTimeout(session.idleTimer)
    session.idleTimer = setTimeout(cancelSession, IDLE_DROP_MS, 'timeout').unref()
  }

  function cancelSession(reason: ShotEnd) {
    const session = open
    if (!session) return
    open = undefined
    session.cancelled = reason === 'cancel'
    clearTimeout(session.idleTimer)
    clearInterval(session.cursorTimer)
    session.allDrawn()
    overlays.broadcast()('shot:close', { sessionId: session.id, reason })
    overlays.hide()
    updateEscape()
  }

  /** Hands every overlay its frozen display, out of sight. */
  async function arm(session: ShotSession, cursorDip: { x: number; y: number }) {
    const { id: sessionId, mode, geoms, frames } = session
    await Promise.all(
      geoms.map(async ({ id: displayId, bounds, sx, sy }) => {
        const frame = frames.get(displayId)
        if (!frame) return
        const url = await previewDataUrl(frame)
        if (open !== session) return
        const send = overlays.sendTo(displayId)
        send('shot:arm', { sessionId, displayId, bounds, cursorDip, mode, scale: { sx, sy } })
        const { physW, physH } = frame
        const black = isLikelyProtected(frame.img) && ({ likelyProtected: true } as const)
        send('shot:frame', { sessionId, displayId, previewDataUrl: url, physW, physH, sx, sy, ...black })
      }),
    )
  }

  /** True when the user can mark a region now, or has left meanwhile. */
  async function startSession(mode: ShotMode): Promise<boolean> {
    const shown = displays.list()
    if (open || shown.length === 0) return false
    let allDrawn = () => {}
    const drawn = new Promise<void>((resolve) => {
      allDrawn = resolve
    })
    const session: ShotSession = {
      id: `s${Date.now().toString(36)}-${counter++}`,
      mode,
      geoms: shown.map((display) => geomOf(display)),
      frames: new Map(),
      undrawn: new Set(),
      cancelled: false,
      allDrawn,
    }
    open = session
    updateEscape()
    try {
      // The windows open while the screen is captured: they stand out of sight, and so on no picture.
      overlays.warm(shown)
      const [frames, cursor] = await Promise.all([
        captureAll(screen, shown),
        screen.pointer().catch(() => ({ x: 0, y: 0 })),
      ])
      if (open !== session) return true
      if (frames.size === 0) throw new Error('экран не отдал картинку')
      session.frames = frames
      session.geoms = shown.map((display) => geomOf(display, frames.get(display.id)?.img))
      session.undrawn = new Set(frames.keys())
      await arm(session, cursor)
      await withDeadline(drawn, DRAWN_MS, () => {
        throw new Error('окно снимка не открылось')
      })
      if (open !== session) return true
      const captured = session.geoms.filter(({ id }) => frames.has(id))
      // Escape stays ours until the overlay tells that it has the keyboard: a key pressed before would be lost.
      overlays.show(captured, displayForPoint(cursor, captured))
      restartIdle(session)
      return true
    } catch (error) {
      console.error('[shot] захват не удался:', error)
      if (open !== session) return true
      cancelSession('cancel')
      onFailure(messageOf(error))
      return false
    }
  }

  return {
    startSession,
    cancelSession,
    activeSession: () => open,

    /** The pictures of the session, when it is still the open one. */
    shot(sessionId: string, displayId: number): Shot | undefined {
      const session = sessionOf(sessionId)
      return session && shotOf(session, displayId)
    },

    overlayDrawn(sessionId: string, displayId: number) {
      const session = sessionOf(sessionId)
      if (session?.undrawn.delete(displayId) && session.undrawn.size === 0) session.allDrawn()
    },

    /** The overlay that changes the selection knows it already. */
    setSel(selection: ShotSel, from?: AppPage) {
      const session = sessionOf(selection.sessionId)
      if (!session) return
      overlays.broadcast(from)('shot:sel', selection)
      restartIdle(session)
    },

    /** A page hears nothing of the pointer beyond its own display. */
    setDragging(sessionId: string, dragging: boolean, from?: AppPage) {
      const session = sessionOf(sessionId)
      if (!session) return
      restartIdle(session)
      if (!dragging) {
        clearInterval(session.cursorTimer)
        session.cursorTimer = undefined
        return
      }
      if (from) overlays.focus(from)
      updateEscape()
      let last = ''
      const follow = async () => {
        // The X server is gone, and with it every window.
        const globalDip = await screen.pointer().catch(() => undefined)
        if (!globalDip || !session.cursorTimer || last === `${globalDip.x},${globalDip.y}`) return
        last = `${globalDip.x},${globalDip.y}`
        overlays.broadcast()('shot:cursor', { sessionId, globalDip })
      }
      session.cursorTimer ??= setInterval(follow, CURSOR_POLL_MS)
    },

    touchSession(sessionId: string) {
      const session = sessionOf(sessionId)
      if (session) restartIdle(session)
    },

    /** What the user has marked and written stands nowhere else: a failure leaves the session as it is. */
    async commitSession(order: ShotOrder) {
      const session = sessionOf(order.sessionId)
      if (!session) return null
      try {
        const result = await commit(order, shotOf(session, order.displayId), clipboard, () => session.cancelled)
        if (open === session) cancelSession('commit')
        // Such a file is only on its way to an agent or to the clipboard.
        return session.cancelled && order.action === 'file' ? null : result
      } catch (error) {
        console.error('[shot] коммит не удался:', error)
        throw error
      }
    },
  }
}
