import { connectX, type XDisplay, XEvent, XRequest } from '../protocol/x11.ts'
import type { GlobalKeys } from '../types.ts'
import { keyOfAccelerator, type XKey } from './x11-accelerator.ts'

/** Caps Lock and Num Lock are modifiers too: a key is grabbed with each state of the two. */
const LOCKS = [0, 1 << 1, 1 << 4, (1 << 1) | (1 << 4)]
const ANY_LOCK = LOCKS[3]!
const MODIFIERS = 0xff
/** Keyboard and pointer go on while the key is held. */
const ASYNCHRONOUS = 1
/** Of a key event: the state of the modifiers. */
const STATE_AT = 28

const sameKey = (one: XKey, other: XKey) => one.code === other.code && one.modifiers === other.modifiers

interface XKeys extends GlobalKeys {
  close(): void
}

/** Where only the desktop itself hears the keys of other programs. */
export const NO_GLOBAL_KEYS: XKeys = { grab: async () => 'unavailable', close() {} }

export function createGlobalKeys(): XKeys {
  const pressed = new Map<XKey, () => void>()
  let connection: Promise<XDisplay> | undefined

  /** A connection of their own: every event on the window layer's one makes it look at the screens. */
  const connected = () => {
    connection ??= connectX().then((x) => {
      x.onEvent((event) => {
        if (event[0] !== XEvent.keyPressed) return
        const key = { code: event[1]!, modifiers: event.readUInt16LE(STATE_AT) & MODIFIERS & ~ANY_LOCK }
        for (const [grabbed, onPress] of pressed) if (sameKey(grabbed, key)) onPress()
      })
      return x
    })
    return connection
  }

  return {
    async grab(accelerator, onPress) {
      const key = keyOfAccelerator(accelerator)
      if (!key) return 'taken'
      let x: XDisplay
      try {
        x = await connected()
      } catch {
        connection = undefined
        return 'unavailable'
      }
      const release = () => {
        pressed.delete(key)
        // Another combination of ours may need the same grab.
        if ([...pressed.keys()].some((other) => sameKey(other, key))) return
        for (const locks of LOCKS) x.tell(XRequest.ungrabKey, [x.root, key.modifiers | locks], key.code)
      }
      pressed.set(key, onPress)
      try {
        const place = (key.code << 16) | (ASYNCHRONOUS << 24)
        const grab = (locks: number) =>
          x.attempt(XRequest.grabKey, [x.root, key.modifiers | locks | place, ASYNCHRONOUS])
        await Promise.all(LOCKS.map(grab))
      } catch {
        release()
        return 'taken'
      }
      return { release }
    },
    close: () => void connection?.then((x) => x.close()).catch(() => {}),
  }
}
