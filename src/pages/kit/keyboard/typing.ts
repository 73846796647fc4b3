/** Whoever types so recently is in the middle of a sentence. */
const TYPING_MS = 3000
/** The other windows hear of it at most so often. */
const TELL_MS = 500

const EDITING = new Set(['Backspace', 'Delete', 'Dead', 'Process'])
const MODIFIERS = new Set([
  'Shift',
  'Control',
  'Alt',
  'AltGraph',
  'Meta',
  'CapsLock',
  'NumLock',
  'ScrollLock',
  'GroupNext',
])

/** By itself such a key does nothing, or changes the layout of the keyboard in the middle of a text. */
export const isModifier = ({ key }: Pick<KeyboardEvent, 'key'>): boolean => MODIFIERS.has(key)

let lastKeyAt = Number.NEGATIVE_INFINITY
/** Of this window's text, as long as the user has done nothing else. */
let lastLetterAt = Number.NEGATIVE_INFINITY
/** The user has gone on by himself in this window since his last command. */
let hasGoneOn = false
let windows: BroadcastChannel | undefined

/** Whether a key of that time still belongs to what the user is doing. */
export const isFresh = (at: number): boolean => performance.now() - at < TYPING_MS

const noteKey = () => {
  lastKeyAt = performance.now()
}

/**
 * The user types, in whichever window and field, terminal or web page. What opens by itself then leaves the keyboard, and
 * with it the view, where they are.
 */
export const isTyping = (): boolean => isFresh(lastKeyAt)

/**
 * The user works where he is, though he may only be reading just now. When a step of an agent made another pane the active
 * one, he would see no more of it than a frame, and his answer to a question would go to another program.
 */
export const isSettled = (): boolean => hasGoneOn || isTyping()

/** The user has chosen where he is. */
export function settle(): void {
  hasGoneOn = true
}

/** The last that the user did in this window was to write: what changes now does so by itself. */
export const isWriting = (): boolean => isFresh(lastLetterAt)

/** The user did something else, such as to press a hotkey: what opens now is his. */
export function endWriting(): void {
  lastLetterAt = Number.NEGATIVE_INFINITY
}

/** The user has sent off a command: what comes of it may take him elsewhere, until he goes on by himself. */
export function endTyping(): void {
  lastKeyAt = Number.NEGATIVE_INFINITY
  hasGoneOn = false
  endWriting()
  // What he wants to see may be another window's to show.
  windows?.postMessage('end')
}

/** Calls back as soon as the user is not in the middle of a text; the returned function calls that off. */
export function afterWriting(then: () => void): () => void {
  let timer: ReturnType<typeof setTimeout>
  const look = () => {
    const restMs = lastLetterAt + TYPING_MS - performance.now()
    timer = setTimeout(restMs > 0 ? look : then, Math.max(0, restMs))
  }
  look()
  return () => clearTimeout(timer)
}

/** Where a letter becomes text. What is written on, after its field has gone, was text too. */
const takesText = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement &&
  (target.matches('input, textarea') || target.isContentEditable || (target === document.body && isWriting()))

function noteWriting(event: KeyboardEvent): void {
  const { key, target, ctrlKey, altKey, metaKey } = event
  const isPlain = !ctrlKey && !altKey && !metaKey
  const inTerminal = target instanceof Element && target.closest('.xterm') !== null
  if (isPlain && [...key].length === 1 && takesText(target)) lastLetterAt = lastKeyAt
  else if (!EDITING.has(key) && !isModifier(event) && !(isPlain && inTerminal)) endWriting()
}

/** Notes the keys of this window and hears of those in others. */
export function watchTyping(signal: AbortSignal): void {
  const channel = new BroadcastChannel('typing')
  windows = channel
  let toldAt = Number.NEGATIVE_INFINITY
  const tell = () => {
    noteKey()
    if (lastKeyAt - toldAt < TELL_MS) return
    toldAt = lastKeyAt
    channel.postMessage('key')
  }
  channel.onmessage = ({ data }) => {
    if (data === 'end') lastKeyAt = Number.NEGATIVE_INFINITY
    else noteKey()
  }
  const options = { capture: true, signal }
  addEventListener('keydown', tell, options)
  addEventListener('keydown', noteWriting, options)
  // A key in a web page, which lies in a frame of its own and keeps its keys to itself.
  addEventListener(
    'webkey',
    () => {
      tell()
      lastLetterAt = lastKeyAt
    },
    options,
  )
  for (const type of ['pointerdown', 'click']) addEventListener(type, endWriting, options)
  const goOn = ({ target }: Event) => {
    if (!(target instanceof Element && target.closest('[data-waits-for-agent]'))) settle()
  }
  for (const type of ['keydown', 'pointerdown', 'webkey', 'webpress']) addEventListener(type, goOn, options)
  // Who has gone to another window may lead from there to a pane of this one. A frame of the page is no other window.
  addEventListener('blur', () => document.hasFocus() || endWriting(), { signal })
  signal.addEventListener('abort', () => {
    channel.close()
    if (windows === channel) windows = undefined
  })
}
