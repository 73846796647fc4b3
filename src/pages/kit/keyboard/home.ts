import { isInField, TEXT_FIELDS, yieldingBar } from './marks.ts'
import { afterWriting, isFresh, isModifier, isPaste, isWriting } from './typing.ts'
import { endWaiting, giveKeyboardTo, keyboardPlace, noteWaitingLeft } from './waiting.ts'

/** Where the keyboard belongs unless the user has led it elsewhere: the pane or chat that he works in, while it is in view. */
interface Home {
  paneId: string
  /** `letter`: is being typed, and the focus moves before it is. Only a pane in a frame of its own has to take care of it. */
  focus(letter?: string): void
  /** Controls in here keep the keyboard after a press, those of its bars excepted. */
  body?: Element | null
  /** Puts the keyboard where the letters go that are typed on such a control. */
  write?(letter: string): void
}

/** The pane that has become the active one and is still being drawn. */
interface Coming {
  paneId: string
  /** It became so by itself while the user wrote. */
  strays: boolean
}

let home: Home | undefined
/** The newest, also when it is over. */
let last: Home | undefined
/**
 * Another pane became the active one by itself while the user wrote, as when an agent closes his pane. The rest of his text
 * must not go on there: it is for nobody until he rests.
 */
let strayed = false
let coming: Coming | undefined
/** By pane: what the user has typed for it before it was drawn. */
const early = new Map<string, { text: string; at: number }>()

/** A command that the user has given by a key or on a notice runs now: where it leads, he writes next. */
let isCommanding = false

/** For hotkeys, the palette and notices. Who presses a button of the page has left his field already. */
export function runCommand(run: () => void): void {
  isCommanding = true
  try {
    run()
  } finally {
    isCommanding = false
  }
}

/** Also one beside the panes: what he types for a new terminal must not be sent off in a chat. */
function leaveField(): void {
  const place = keyboardPlace()
  if (!isInField() || !(place instanceof HTMLElement)) return
  endWaiting()
  place.blur()
}

/**
 * For the pane that is the active one from now on; it takes its home once it is drawn. `isNext`: the one before it was closed,
 * and whoever writes beside the panes goes on there.
 */
export function expectHome(paneId: string, isNext = false): void {
  noteLed()
  if (isCommanding && !isNext) leaveField()
  coming = { paneId, strays: isWriting() }
}

/** The user wants to go to a pane, which may be the active one already. */
export function leadHome(paneId: string): void {
  if (!isCommanding || home?.paneId !== paneId || !isInField()) return
  leaveField()
  home.focus()
}

/** For the active pane. The returned function ends it. */
export function takeHome(own: Home): () => void {
  const isOther = own.paneId !== last?.paneId
  if (isOther) noteLed()
  strayed = isOther && (coming?.paneId === own.paneId ? coming.strays : isWriting())
  if (coming?.paneId === own.paneId) coming = undefined
  early.delete(own.paneId)
  const place = keyboardPlace()
  // A field of the pane that the user has left: what he types now is not for it.
  if (isOther && !strayed && place instanceof HTMLElement && last?.body?.contains(place)) {
    endWaiting()
    place.blur()
  }
  home = own
  last = own
  return () => {
    if (home === own) home = undefined
  }
}

/** The pane or chat to which the keyboard belongs now. */
export const homePane = (): string | undefined => home?.paneId

export const focusActivePane = (): void => home?.focus()

function isNowhere(): boolean {
  const place = keyboardPlace()
  return place === null || place === document.body
}

/** For an active pane that takes the keyboard at once. */
export function enterHome(own: Home): () => void {
  const leave = takeHome(own)
  if (isInField()) return leave
  if (!strayed) own.focus()
  else afterWriting(() => home === own && isNowhere() && own.focus())
  return leave
}

/** Buttons and toggles that the mouse has pressed since keys last led the focus on: the keyboard is there only by the way. */
let pressed = new WeakSet<Element>()

/** A press on a toggle's words gives its box the keyboard. */
const pressedBy = (target: Element): Element | null =>
  target.closest('button') ?? target.closest('label')?.querySelector('input[type="checkbox"]') ?? null

function yieldsHome(element: Element): boolean {
  const bar = yieldingBar(element)
  const body = home?.body
  return home !== undefined && bar !== null && (!body?.contains(element) || body.contains(bar))
}

/** Of each view over the page: what had the keyboard when it opened. */
const openers = new WeakMap<Element, Element | null>()

/** By chat or drawer beside the panes in which the user has pressed something: the field where he was, or has been since. */
const written = new WeakMap<Element, HTMLElement>()

/** Where letters go in there. A chat has a field of its own for them. */
function fieldIn(region: Element | null | undefined): HTMLElement | null | undefined {
  const field = region && written.get(region)
  return field?.isConnected ? field : region?.querySelector<HTMLElement>('[data-takes-letters]')
}

const regionOf = (button: Element): Element | null => button.closest('[data-key-region]')

/** By what was pressed: the chat, drawer or pane whose field has the keyboard after it, and not the active pane. */
const besides = new WeakMap<Element, Element>()

/** From what the mouse has pressed. */
function leave(pressed: Element | null): void {
  const field = pressed && fieldIn(besides.get(pressed))
  if (field?.isConnected) giveKeyboardTo(field)
  else focusActivePane()
}

export function noteOpener(view: Element, opener: Element | null): void {
  openers.set(view, opener)
  // Keys have led to it, and it may go while the view is open, as the buttons of a message do.
  const place = opener && !pressed.has(opener) && opener.closest('[data-key-region], [data-pane-id]')
  if (place) besides.set(opener, place)
}

/** An entry of a menu has gone with it, when what it opened closes: the menu's own opener is what the user came from. */
function remaining(element: Element | null): Element | null {
  for (let around = element; element && !element.isConnected && around; around = around.parentElement) {
    const opener = openers.get(around)
    if (opener) return remaining(opener)
  }
  return element
}

/** Only the active pane's terminal has the keyboard: by now the user has opened another pane, where he writes next. */
function isLeftTerminal(element: Element): boolean {
  const active = coming ?? home
  const pane = element.closest('.xterm') && element.closest<HTMLElement>('[data-pane-id]')
  return Boolean(active && pane && pane.dataset.paneId !== active.paneId)
}

/** For what closes: `opener` had the keyboard when it opened. */
export function giveBack(opener: Element | null): void {
  // It closes by itself, and the rest of what the user writes in it is for nobody.
  if (isWriting()) return void afterWriting(() => isNowhere() && giveBack(opener))
  const before = remaining(opener)
  const isLost = !before?.isConnected || before === document.body || isLeftTerminal(before)
  if (isLost || (pressed.has(before) && yieldsHome(before))) leave(before)
  else if (before instanceof HTMLElement) giveKeyboardTo(before)
}

/** The last press: on a button or toggle, or on what lies between them, such as the texts of a chat. */
let lastPress: Element | null = null

/** The mouse has selected text there. It can be copied only while no field gets the keyboard. */
function isSelected(element: Element): boolean {
  const selection = getSelection()
  return selection !== null && selection.toString() !== '' && selection.getRangeAt(0).intersectsNode(element)
}

/** Where the user wrote before he selected text beside the panes, or pressed anything where no pane is in view. */
const wroteBeside = (): Element | undefined =>
  lastPress && isNowhere() && (!home || isSelected(lastPress)) ? besides.get(lastPress) : undefined

/** A press on a row of a list, say, has led to another pane, and no longer back to where the user wrote. */
function noteLed(): void {
  if (lastPress && !regionOf(lastPress)) besides.delete(lastPress)
}

function onPress({ target }: Event): void {
  if (!(target instanceof Element)) return
  const before = wroteBeside()
  const button = pressedBy(target)
  if (button) pressed.add(button)
  lastPress = button ?? target
  const focused = keyboardPlace()
  const field = focused instanceof HTMLElement && focused.matches(TEXT_FIELDS) ? focused : undefined
  const region = regionOf(lastPress)
  // The title of the window, say, is about no pane and no chat: who presses it writes on where he was.
  const isAside = !button && !region && !lastPress.closest('[data-pane-id]')
  const writesIn = field && (region?.contains(field) ? region : isAside && regionOf(field))
  if (writesIn) written.set(writesIn, field)
  const place = writesIn || (region === before && region)
  if (place) besides.set(lastPress, place)
  // A second press closes what the first has opened.
  else if (lastPress.getAttribute('aria-expanded') !== 'true') besides.delete(lastPress)
  noteWaitingLeft(target)
}

/** An open list that is led from its button needs the keyboard there. */
const KEEPING = '[data-keeps-press], [role="combobox"][aria-expanded="true"]'

function onFocus({ target }: Event): void {
  const region = target instanceof HTMLElement && target.matches(TEXT_FIELDS) && regionOf(target)
  if (region && written.has(region)) written.set(region, target)
}

function afterPress({ type, detail, target }: MouseEvent): void {
  // A click without a pointer comes from a key: that user goes on from the button.
  if (type === 'click' && detail === 0) return
  const focused = keyboardPlace()
  // A button that was not pressed has got the keyboard from what the press opened.
  const isLeft = focused && pressed.has(focused) && !focused.matches(':focus-visible')
  const left = focused === document.body ? target : isLeft && focused
  if (!(left instanceof Element) || !yieldsHome(left) || left.closest(KEEPING)) return
  if (focused !== document.body || !isSelected(left)) leave(lastPress)
}

/** A view that closes may take the element with the keyboard along, whatever the view is made of. */
function beforeClosing(): void {
  const focused = document.activeElement
  if (!focused || !yieldsHome(focused)) return
  setTimeout(() => {
    if (!focused.isConnected && isNowhere()) leave(focused)
  })
}

type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey' | 'defaultPrevented'>

const isLetter = ({ key, ctrlKey, altKey, metaKey, defaultPrevented }: Key): boolean =>
  !defaultPrevented && !ctrlKey && !altKey && !metaKey && [...key].length === 1

/** The browser types or pastes into what has the focus after this key was heard. */
export const bringsText = (event: KeyboardEvent): boolean => isLetter(event) || isPaste(event)

/**
 * A letter on a button is no press of it, but text for the pane that the button is about. So is a blank, where only the
 * mouse has left the keyboard there.
 */
export function isForPane(event: Key): boolean {
  const focused = keyboardPlace()
  if (!isLetter(event) || !focused?.matches('button') || !yieldingBar(focused)) return false
  return event.key !== ' ' || pressed.has(focused)
}

/** The button with the focus, when a letter is pressed that is for its pane. */
let lettered: Element | null = null

/** The field that has got the last letter, if it is one beside the panes or over them. */
let lastField: Element | undefined

/** It has gone by itself in the middle of a text, as when another window deletes the chat: the rest is for nobody. */
const isTextOrphaned = (): boolean => lastField?.isConnected === false && isNowhere() && isWriting()

function beforeKey(event: KeyboardEvent): void {
  const { target } = event
  if (isLetter(event) && target instanceof Element && target.matches(TEXT_FIELDS)) {
    lastField = target.closest('[data-key-region], [role="dialog"]') ? target : undefined
  }
  if (event.key === 'Escape') beforeClosing()
  // Its hotkey keeps it from the others.
  if (event.key === 'F6') pressed = new WeakSet()
  lettered = isForPane(event) ? keyboardPlace() : null
}

/** After a while the user has long typed that anew, as when the pane is shown in another window. */
function earlyText(paneId: string): string {
  const typed = early.get(paneId)
  return typed && isFresh(typed.at) ? typed.text : ''
}

/** For a pane that is drawn now, whether the user is still there or not. */
export function takeEarlyText(paneId: string): string {
  const text = earlyText(paneId)
  early.delete(paneId)
  return text
}

/** What is typed as soon as the user has opened a pane is for it. */
function withKey(text: string, event: KeyboardEvent): string {
  if (isLetter(event)) return text + event.key
  if (isModifier(event)) return text
  // The application's own hotkey, or one with which a program would drop the line.
  if (event.ctrlKey || event.altKey || event.metaKey) return event.defaultPrevented ? text : ''
  if (event.key === 'Enter' && !event.shiftKey) return `${text}\r`
  return event.key === 'Backspace' ? [...text].slice(0, -1).join('') : text
}

/** By now the pane may have become the active one. */
function onKey(event: KeyboardEvent): void {
  if (event.key === 'Tab') pressed = new WeakSet()
  if (!home && coming && !coming.strays && isNowhere()) {
    early.set(coming.paneId, { text: withKey(earlyText(coming.paneId), event), at: performance.now() })
  }
  if (!bringsText(event) || isTextOrphaned()) return
  const letter = isLetter(event) ? event.key : undefined
  const field = fieldIn(lettered ? regionOf(lettered) : wroteBeside())
  if (field) field.focus({ preventScroll: true })
  else if (lettered && home?.body?.contains(lettered) && !yieldsHome(lettered)) home.write?.(event.key)
  else if (lettered || (isNowhere() && !(strayed && isWriting()))) home?.focus(letter)
}

/** Brings the keyboard home after presses on the bars around the panes. */
export function watchPresses(signal: AbortSignal): void {
  addEventListener('pointerdown', onPress, { capture: true, signal })
  addEventListener('focusin', onFocus, { signal })
  addEventListener('keydown', beforeKey, { capture: true, signal })
  addEventListener('keydown', onKey, { signal })
  addEventListener('click', beforeClosing, { capture: true, signal })
  for (const type of ['click', 'dragend'] as const) {
    // Last of all listeners, so that what the press opens has taken the keyboard, and at once: keys may follow.
    addEventListener(type, afterPress, { signal })
    // Some views keep their clicks to themselves.
    addEventListener(type, (event) => setTimeout(afterPress, 0, event), { capture: true, signal })
  }
}
