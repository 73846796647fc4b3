import type { PhoneInputEvent, PhoneKey } from '#shared/phone'

/** Letters of this time travel as one text. */
const BURST_MS = 70

const KEYS: Readonly<Record<string, PhoneKey>> = {
  Enter: 'enter',
  Backspace: 'delete',
  Tab: 'tab',
  Escape: 'back',
  ArrowUp: 'up',
  ArrowDown: 'down',
  ArrowLeft: 'left',
  ArrowRight: 'right',
  Home: 'home',
}

type Pressed = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey'>

const isPaste = ({ key, code, ctrlKey, metaKey, altKey }: Pressed) =>
  (ctrlKey || metaKey) && !altKey && (['v', 'м'].includes(key.toLowerCase()) || code === 'KeyV')

/** Sends the phone what is typed, in the order in which it was typed. */
export function createTyping(send: (event: PhoneInputEvent) => void, readClipboard: () => Promise<string>) {
  let text = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  function flush() {
    clearTimeout(timer)
    timer = undefined
    if (text) send({ t: 'text', text })
    text = ''
  }
  function press(key: PhoneKey) {
    flush()
    send({ t: 'key', key })
  }
  async function paste() {
    const pasted = await readClipboard()
    if (!pasted) return
    flush()
    send({ t: 'text', text: pasted })
  }

  return {
    press,
    /** False for a key that isn't for the phone. */
    take(event: Pressed): boolean {
      if (isPaste(event)) {
        // A clipboard that nobody hands out has nothing to paste.
        void paste().catch((error) => console.error('[phone] буфер обмена не читается:', error))
        return true
      }
      if (event.ctrlKey || event.metaKey || event.altKey) return false
      const key = Object.hasOwn(KEYS, event.key) ? KEYS[event.key] : undefined
      if (key) press(key)
      else if (event.key.length === 1) {
        text += event.key
        timer ??= setTimeout(flush, BURST_MS)
      } else return false
      return true
    },
  }
}
