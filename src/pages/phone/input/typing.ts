import { isAltGrText } from '#pages/kit/hotkeys'
import { isMacPlatform } from '#pages/kit/system'
import { withDeadline } from '#shared/base'
import type { PhoneInputEvent, PhoneKey } from '#shared/phone'
import { letterOf } from '#shared/window/keys'

/** Letters of this time travel as one text. */
const BURST_MS = 70
/** The program that owns the clipboard may never hand it out, and keys wait for it. */
const CLIPBOARD_MS = 2000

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

type Pressed = Parameters<typeof isAltGrText>[0]

/** AltGr, or Option on a Mac, writes characters such as "@". */
const writesWithAlt = (event: Pressed) =>
  isAltGrText(event) || (isMacPlatform() && event.altKey && !event.ctrlKey && !event.metaKey && event.key.length === 1)

const isPaste = (event: Pressed) => (event.ctrlKey || event.metaKey) && !event.altKey && letterOf(event) === 'v'

/** Sends the phone what is typed, in the order in which it was typed. */
export function createTyping(send: (event: PhoneInputEvent) => void, readClipboard: () => Promise<string>) {
  let text = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  /** What is typed while the clipboard is read: an Enter that overtook the text would send an empty message. */
  let later: (() => void)[] | undefined

  function flush() {
    clearTimeout(timer)
    timer = undefined
    if (text) send({ t: 'text', text })
    text = ''
  }
  const inTurn = (act: () => void) => (later ? void later.push(act) : act())
  const press = (key: PhoneKey) =>
    inTurn(() => {
      flush()
      send({ t: 'key', key })
    })
  const type = (letter: string) =>
    inTurn(() => {
      text += letter
      timer ??= setTimeout(flush, BURST_MS)
    })

  async function paste() {
    later = []
    // A clipboard that nobody hands out has nothing to paste.
    const pasted = await withDeadline(readClipboard(), CLIPBOARD_MS, () => '').catch((error) =>
      console.error('[phone] буфер обмена не читается:', error),
    )
    if (pasted) {
      flush()
      send({ t: 'text', text: pasted })
    }
    const waiting = later
    later = undefined
    for (const act of waiting) inTurn(act)
  }

  return {
    press,
    /** False for a key that isn't for the phone. */
    take(event: Pressed): boolean {
      if (isPaste(event)) {
        inTurn(() => void paste())
        return true
      }
      if ((event.ctrlKey || event.metaKey || event.altKey) && !writesWithAlt(event)) return false
      const key = Object.hasOwn(KEYS, event.key) ? KEYS[event.key] : undefined
      if (key) press(key)
      else if (event.key.length === 1) type(event.key)
      else return false
      return true
    },
  }
}
