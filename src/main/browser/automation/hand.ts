// Real input: the page cannot tell it from the human's.

import type { Protocol } from 'devtools-protocol'
import type { PageProtocol } from '#desktop'
import type { KeyStroke } from './keys.ts'
import type { Spot } from './page/messages.ts'
import type { ClickOptions } from './types.ts'

/** So many steps make a page see a drag and not a jump. */
const DRAG_STEPS = 8
/** So far a page lets the mouse shake before it takes that for a drag. */
const SHAKE = 12
const BUTTONS = { left: 1, right: 2 }

/** Nothing begins any more once the signal is aborted. */
export function createHand(protocol: PageProtocol, signal: AbortSignal, noteAct: () => void) {
  const send: PageProtocol['send'] = (...command) => {
    noteAct()
    return protocol.send(...command)
  }
  const mouse = (
    type: 'mouseMoved' | 'mousePressed' | 'mouseReleased',
    at: Spot,
    button?: 'left' | 'right',
    count = 0,
  ) =>
    send('Input.dispatchMouseEvent', {
      type,
      ...at,
      clickCount: count,
      ...(button && { button, buttons: type === 'mouseReleased' ? 0 : BUTTONS[button] }),
    })
  const move = (at: Spot) => {
    signal.throwIfAborted()
    return mouse('mouseMoved', at)
  }

  return {
    move,

    async stroke({ text, ...key }: KeyStroke) {
      signal.throwIfAborted()
      const type = text ? ('keyDown' as const) : ('rawKeyDown' as const)
      await Promise.all([
        send('Input.dispatchKeyEvent', { type, ...key, text, unmodifiedText: text }),
        send('Input.dispatchKeyEvent', { type: 'keyUp', ...key }),
      ])
    },

    /** One letter as a key writes it, also where no key of the keyboard has it. */
    async letter(key: string) {
      signal.throwIfAborted()
      await Promise.all([
        send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key, unmodifiedText: key }),
        send('Input.dispatchKeyEvent', { type: 'keyUp', key }),
      ])
    },

    async insert(text: string) {
      signal.throwIfAborted()
      await send('Input.insertText', { text })
    },

    /** Sends press and release at once, so that nothing can come between them. */
    async click(at: Spot, { button = 'left', double = false }: ClickOptions = {}) {
      const press = (count: number) => [
        mouse('mousePressed', at, button, count),
        mouse('mouseReleased', at, button, count),
      ]
      await Promise.all([move(at), ...press(1), ...(double ? press(2) : [])])
    },

    wheel(at: Spot, deltaX: number, deltaY: number) {
      signal.throwIfAborted()
      return send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...at, deltaX, deltaY })
    },

    /**
     * Drags both on pages that follow the mouse and on those with draggable elements. `to` may be asked for once the
     * element is in the hand.
     */
    async drag(from: Spot, to: Spot | (() => Promise<Spot>)) {
      let dragged: Protocol.Input.DragData | undefined
      const stop = protocol.on('Input.dragIntercepted', ({ data }) => {
        dragged = data
      })
      let at = from
      async function glide(end: Spot) {
        for (let step = 1; step <= DRAG_STEPS && !dragged && !signal.aborted; step++) {
          const share = step / DRAG_STEPS
          at = { x: from.x + (end.x - from.x) * share, y: from.y + (end.y - from.y) * share }
          await mouse('mouseMoved', at, 'left')
        }
        at = end
      }
      await send('Input.setInterceptDrags', { enabled: true })
      try {
        await move(from)
        await mouse('mousePressed', from, 'left', 1)
        if (typeof to === 'function') await glide({ x: from.x, y: from.y + SHAKE })
        await glide(typeof to === 'function' ? await to() : to)
        if (dragged && !signal.aborted)
          for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
            await send('Input.dispatchDragEvent', { type, ...at, data: dragged })
        signal.throwIfAborted()
      } finally {
        await mouse('mouseReleased', at, 'left', 1)
        await send('Input.setInterceptDrags', { enabled: false })
        stop()
      }
    },
  }
}
