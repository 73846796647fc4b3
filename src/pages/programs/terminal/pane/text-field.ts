import type { PaneCore } from './core.ts'

const LOG_EVERY_MS = 3000
/** Single key presses that are logged after the mount. */
const KEYS_LOGGED = 30
const DUPLICATES_LOGGED = 5

const NO_SPACES = { kd: 0, p229: 0, kp: 0, tx: 0, gateSp: 0, paste: 0, pasteSp: 0, modSp: 0, dirSp: 0 }
type SpaceCount = keyof typeof NO_SPACES

/** The hidden text field in which the widget keeps the keyboard focus. */
export interface TextField {
  /** An input method is putting a text together. */
  readonly composing: boolean
  countSpace(kind: SpaceCount, count?: number): void
}

const spacesIn = (text: string): number => text.split(' ').length - 1

/**
 * Dictation, emoji pickers and input methods put text into the field without keys; each such text reaches the
 * program once, and what the pane has typed or pasted itself doesn't come again.
 */
export function watchTextField(core: PaneCore): TextField {
  const { host, signal, widget, debug } = core
  const field = widget.term.textarea
  let composing = false
  /** The letter of a key that the widget has sent: the field gets it next, however busy the page is. */
  let pressed: string | undefined
  /** When the widget got the text that the field has now. */
  let inputAt = 0
  let duplicates = 0
  let keysToLog = KEYS_LOGGED
  let spaces = { ...NO_SPACES }
  let logTimer: ReturnType<typeof setTimeout> | undefined

  const countSpace = (kind: SpaceCount, count = 1): void => {
    spaces[kind] += count
    logTimer ??= setTimeout(logSpaces, LOG_EVERY_MS)
  }
  const logSpaces = (): void => {
    logTimer = undefined
    const { pasteSp: _, ...telling } = spaces
    if (Object.values(telling).some((count) => count > 0)) debug({ ev: 'spaces', ...spaces })
    spaces = { ...NO_SPACES }
  }
  core.onEnd(() => clearTimeout(logTimer))

  if (!field) return { composing, countSpace }

  const takeText = (): string => {
    const text = field.value
    field.value = ''
    return text
  }

  /** Before the widget. */
  const stopDuplicate = (event: Event): void => {
    if (event.target !== field || composing) return
    inputAt = performance.now()
    const { data, inputType, composed } = event as InputEvent
    const text = data ?? field.value
    const looksPasted = inputType === 'insertFromPaste' || !composed || text.length > 1
    if (!looksPasted || !core.clipboard.isOwnPaste(text)) return
    event.stopImmediatePropagation()
    takeText()
    duplicates++
  }

  /** After the widget: what it left in the field. */
  const takeLeftover = (): void => {
    if (composing) return
    const text = takeText()
    const isKey = text === pressed
    pressed = undefined
    if (!text) return
    if (isKey || core.input.isEcho(text, inputAt)) {
      countSpace('gateSp', spacesIn(text))
      return
    }
    if (core.clipboard.isOwnPaste(text)) {
      const inFlight = core.clipboard.pastesInFlight()
      if (++duplicates <= DUPLICATES_LOGGED) debug({ ev: 'paste-dup', len: text.length, inFlight })
      return
    }
    countSpace('paste')
    countSpace('pasteSp', spacesIn(text))
    core.clipboard.insertText(text)
  }

  /** The widget sends a finished composition from a timer and leaves it in the field, where it would pass for new text. */
  const dropComposed = (): void => {
    setTimeout(() => composing || takeText(), 0)
  }

  const noteKeyDown = (event: KeyboardEvent): void => {
    if (event.keyCode === 229 || event.key === 'Process') countSpace('p229')
    if (event.code !== 'Space') return
    countSpace('kd')
    if (keysToLog-- <= 0) return
    const { ctrlKey: ctrl, altKey: alt, shiftKey: shift, metaKey: meta, code, keyCode: kc } = event
    const ag = event.getModifierState('AltGraph')
    debug({
      ev: 'spacekey',
      ctrl,
      alt,
      shift,
      meta,
      ag,
      code,
      kc,
      trusted: event.isTrusted,
      dp: event.defaultPrevented,
    })
  }

  const early = { capture: true, signal }
  host.addEventListener('input', stopDuplicate, early)
  // The widget stops events that it has handled; a listener of the same phase still gets them.
  field.addEventListener('input', takeLeftover, early)
  field.addEventListener('keydown', noteKeyDown, early)
  field.addEventListener(
    'keypress',
    ({ key }) => {
      pressed = key
      if (key === ' ') countSpace('kp')
    },
    early,
  )
  field.addEventListener('compositionstart', () => (composing = true), early)
  field.addEventListener('compositionend', () => (composing = false), early)
  field.addEventListener('compositionend', dropComposed, { signal })

  return {
    get composing() {
      return composing
    },
    countSpace,
  }
}
