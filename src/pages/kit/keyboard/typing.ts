import { letterOf } from '#shared/window/keys'

/** Whoever types so recently is in the middle of a sentence. */
const TYPING_MS = 3000
/** Whoever thinks for so long about the rest of a text writes on without a look at where the keyboard is by then. */
const THINKING_MS = 60_000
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
/** Of the text that the user has not finished, in whichever window; of pasted text and of other windows' it is unknown. */
let unfinishedLength = 0

/** A single letter may as well be a command, as in a pager, or an answer. */
const isUnfinished = (): boolean => unfinishedLength > 1

/** Whether a key of that time still belongs to what the user is doing. */
export const isFresh = (at: number): boolean => performance.now() - at < TYPING_MS

const noteKey = () => {
  lastKeyAt = performance.now()
}

/** The user presses keys right now, in whichever window: what only wants to be seen waits for a moment. */
export const isPressingKeys = (): boolean => isFresh(lastKeyAt)

/**
 * The user types, in whichever window and field, terminal or web page, or thinks about the rest of his text. What opens by
 * itself then leaves the keyboard, and with it the view, where they are.
 */
export const isTyping = (): boolean =>
  isPressingKeys() || (isUnfinished() && performance.now() - lastKeyAt < THINKING_MS)

/**
 * The user works where he is, though he may only be reading just now. When a step of an agent made another pane the active
 * one, he would see no more of it than a frame, and his answer to a question would go to another program.
 */
export const isSettled = (): boolean => hasGoneOn || isPressingKeys()

/** The user has chosen where he is. */
export function settle(): void {
  hasGoneOn = true
}

/** The last that the user did in this window was to write: what changes now does so by itself. */
export const isWriting = (): boolean => isFresh(lastLetterAt)

const endLetters = () => {
  lastLetterAt = Number.NEGATIVE_INFINITY
}

function leaveText(): void {
  if (isUnfinished()) windows?.postMessage('left')
  unfinishedLength = 0
}

/** The user did something else, such as to press a hotkey: what opens now is his. */
export function endWriting(): void {
  endLetters()
  leaveText()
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

const isField = (target: EventTarget | null): target is HTMLElement =>
  target instanceof HTMLElement && (target.matches('input, textarea') || target.isContentEditable)

const isInTerminal = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('.xterm') !== null

export const isPaste = (event: KeyboardEvent): boolean =>
  !event.defaultPrevented && (event.ctrlKey || event.metaKey) && !event.altKey && letterOf(event) === 'v'

const isPlain = ({ ctrlKey, altKey, metaKey }: KeyboardEvent): boolean => !ctrlKey && !altKey && !metaKey

/** Where a letter becomes text. What is written on, after its field has gone, was text too. */
const takesText = (target: EventTarget | null): boolean => isField(target) || (target === document.body && isWriting())

function noteWriting(event: KeyboardEvent): void {
  const { key, target } = event
  if (isPlain(event) && [...key].length === 1 && takesText(target)) lastLetterAt = lastKeyAt
  else if (!EDITING.has(key) && !isModifier(event) && !(isPlain(event) && isInTerminal(target))) endLetters()
}

/** Whether the key sends the text off, drops it or leads away from it. Other keys only move the caret, say. */
function endsText(event: KeyboardEvent): boolean {
  const { key, target, shiftKey, altKey, ctrlKey } = event
  // With Shift or Alt, or in an editor, it begins the next line.
  if (key === 'Enter') return !shiftKey && !altKey && !(isField(target) && target.isContentEditable)
  // Escape interrupts an agent there, and the next prompt stays.
  if (isInTerminal(target)) return ctrlKey && !shiftKey && ['c', 'u'].includes(letterOf(event))
  if (key === 'Escape') return true
  return target instanceof Element && target !== document.body && !isField(target)
}

/** Before the key is noted as the last one. */
function noteText(event: KeyboardEvent): void {
  const { key } = event
  if (endsText(event)) unfinishedLength = 0
  else if (isPaste(event)) unfinishedLength = Number.POSITIVE_INFINITY
  else if (!isPlain(event)) return
  else if (key === 'Backspace') unfinishedLength = Math.max(0, unfinishedLength - 1)
  // Blanks turn pages. An input method that takes the key keeps the letter to itself.
  else if (key === 'Process' || ([...key].length === 1 && (key !== ' ' || unfinishedLength > 0))) {
    const wasCommand = unfinishedLength === 1 && !isPressingKeys()
    unfinishedLength = wasCommand ? 1 : unfinishedLength + 1
  }
}

/** A press in the field or terminal where the user writes only places the caret, or selects what his text needs. */
function leadsAway(target: EventTarget | null): boolean {
  const focused = document.activeElement
  const place = focused?.closest('.xterm') ?? focused
  return !isField(focused) || !(target instanceof Node && place?.contains(target))
}

/** Notes the keys of this window and hears of those in others. */
export function watchTyping(signal: AbortSignal): void {
  const channel = new BroadcastChannel('typing')
  windows = channel
  let toldAt = Number.NEGATIVE_INFINITY
  let told = ''
  const onKey = (event: KeyboardEvent) => {
    noteText(event)
    noteKey()
    const news = isUnfinished() ? 'text' : 'key'
    if (news === told && lastKeyAt - toldAt < TELL_MS) return
    toldAt = lastKeyAt
    told = news
    channel.postMessage(news)
  }
  channel.onmessage = ({ data }) => {
    unfinishedLength = data === 'text' ? Number.POSITIVE_INFINITY : 0
    if (data === 'end') lastKeyAt = Number.NEGATIVE_INFINITY
    else if (data !== 'left') noteKey()
  }
  const options = { capture: true, signal }
  addEventListener('keydown', onKey, options)
  addEventListener('keydown', noteWriting, options)
  // A key in a web page, which lies in a frame of its own and keeps its keys to itself.
  addEventListener(
    'webkey',
    (event) => {
      onKey(event as KeyboardEvent)
      lastLetterAt = lastKeyAt
    },
    options,
  )
  const onPress = ({ target }: Event) => {
    endLetters()
    if (leadsAway(target)) leaveText()
  }
  for (const type of ['pointerdown', 'click']) addEventListener(type, onPress, options)
  addEventListener('webpress', leaveText, options)
  // What was deleted at once, as by Delete after all of it was selected. A terminal's field never holds the text.
  addEventListener(
    'input',
    ({ target }) => {
      if (isField(target) && 'value' in target && target.value === '' && !isInTerminal(target)) leaveText()
    },
    options,
  )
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
