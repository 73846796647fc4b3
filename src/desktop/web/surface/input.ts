import { setTimeout as pause } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { settledWithin, withDeadline } from '#shared/base'
import { letterOf } from '#shared/window/keys'
import type { WebSurface } from '../../web-types.ts'
import type { EngineView, LivePage } from '../view.ts'
import type { bridgeClipboard } from './clipboard.ts'
import { createDrags } from './drags.ts'
import { SURFACE_WORLD } from './frame-script.ts'
import type { KeyInput, MouseInput, ReadKeys } from './messages.ts'

type Command = Parameters<WebSurface['edit']>[0]

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const
/** A page that is busy gets the latest move when it is free, not all that it has missed. */
const MOVES_IN_FLIGHT = 2
/** A page that hangs in its paste listener must not hold back all keys. */
const PASTE_MS = 3000
/** The engine may have dropped keys for so long before it tells of what has kept them from the page. */
const DROPPED_MS = 3000
const KEPT_KEYS = 5000
/** After it has told of that, another page stays in front for less. */
const COVERED_MS = 1000
/** Types nothing. A page that has read it has read all that came before it, except what was dropped. */
const MARK = { type: 'keyUp', key: 'Unidentified' } as const
const MARK_MS = 300
/** On a busy machine each answer of a page is late. One that hangs answers as soon as it is free. */
const ANSWER_MS = 3000
const LOOK_MS = 20
/** A page that answers but reads none of so many gets the next keys without a look at the last ones. */
const MOST_MARKS = 30
/** The page rounds the time of a key. */
const KEYS_APART_MS = 2

/** On macOS the menu of an application does these, not the page. */
const MAC_COMMANDS: Record<string, Command> = {
  a: 'selectAll',
  c: 'copy',
  x: 'cut',
  v: 'paste',
  z: 'undo',
}

export const isPaste = (input: KeyInput) => {
  const { code, ctrl, meta, alt, shift } = input
  return !alt && ((letterOf(input) === 'v' && (ctrl || meta)) || (code === 'Insert' && shift && !ctrl))
}

function keyEvent(input: KeyInput): Protocol.Input.DispatchKeyEventRequest {
  const { type, key, code, keyCode, location, repeat, text, alt, ctrl, meta, shift } = input
  const command = process.platform === 'darwin' && meta && type === 'down' ? MAC_COMMANDS[letterOf(input)] : undefined
  // AltGr comes as Ctrl with Alt on Windows, and with them the page would type nothing.
  const modifiers = (text ? 0 : +alt + 2 * +ctrl) + 4 * +meta + 8 * +shift
  return {
    type: type === 'up' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown',
    key,
    code,
    location,
    modifiers,
    text: type === 'down' ? text : '',
    autoRepeat: repeat,
    isKeypad: location === 3,
    windowsVirtualKeyCode: keyCode,
    commands: command && [command === 'undo' && shift ? 'redo' : command],
  }
}

/** Hands the human's input to the page, in its order. */
export function createInput(view: EngineView, clipboard: ReturnType<typeof bridgeClipboard>) {
  /** What comes after a paste waits until the clipboard has been fetched, and all until the page takes keys again. */
  let before: Promise<unknown> = Promise.resolve()
  let moves = 0
  let lateMove: MouseInput | undefined
  let documents = 0
  view.on('navigated', ({ sameDocument }) => {
    if (!sameDocument) documents++
  })

  /** The last keys that were sent, oldest first, each with a time of its own: by that the page tells which it got. */
  let sent: { at: number; event: Protocol.Input.DispatchKeyEventRequest }[] = []
  let lastAt = 0
  async function press({ session }: LivePage, event: Protocol.Input.DispatchKeyEventRequest) {
    // The engine takes it for a time by the system's clock as it stands now, which runs on while the computer sleeps.
    const now = Date.now()
    // That clock was set back: what was typed before tells nothing any more.
    if (lastAt - now > DROPPED_MS) [sent, lastAt] = [[], 0]
    const at = Math.max(now, lastAt + KEYS_APART_MS)
    lastAt = at
    sent = [...sent.slice(1 - KEPT_KEYS), { at, event }]
    await session.send('Input.dispatchKeyEvent', { ...event, timestamp: at / 1000 })
  }

  /** What frames have read, also those that have gone: typed again, it would come to the rest of the page. */
  const readInFrames: number[] = []

  const readKeys = async (): Promise<ReadKeys[]> => {
    const asked = view.frames.inWorld(SURFACE_WORLD).map((frame) => frame.evaluate('tools.readKeys()'))
    await settledWithin(Promise.any(asked), ANSWER_MS)
    // After the first answer, only a frame that hangs is missing.
    const soon = (answer: Promise<unknown>) => withDeadline(answer, MARK_MS, () => undefined).catch(() => {})
    return (await Promise.all(asked.map(soon))).filter(Boolean) as ReadKeys[]
  }

  let marks = 0
  /** Answers what the page has read up to this mark or one before it, or whether it was too busy to tell. */
  async function sendMark(page: LivePage) {
    // No key has a number below zero.
    press(page, { ...MARK, windowsVirtualKeyCode: -++marks }).catch(() => {})
    let isBusy = true
    for (const end = performance.now() + MARK_MS; performance.now() < end && !view.isAsking(); await pause(LOOK_MS)) {
      const frames = await readKeys()
      for (const { since, mark } of frames) {
        const read = sent.find(({ event }) => mark.number < 0 && event.windowsVirtualKeyCode === mark.number)
        // A page's clock stands still while the computer sleeps.
        if (read)
          return { since, times: [...readInFrames, ...frames.flatMap(({ times }) => times)], late: mark.at - read.at }
      }
      if (frames.length > 0) isBusy = false
    }
    return isBusy
  }

  /** When the engine told that it drops keys, and there had been none: the next one may be the first. */
  let warnedAt = Number.NEGATIVE_INFINITY

  /** Sends again what the engine has dropped while a question was open or another page in front, and before it told of that. */
  async function catchUp(beganAt: number) {
    const page = await view.page()
    const isTyped = ({ at, event }: (typeof sent)[0]) => event.key !== MARK.key && at > beganAt - DROPPED_MS
    for (let unread = 0; unread < MOST_MARKS; ) {
      // One question may follow another.
      await view.whenAnswered()
      if (view.isClosed()) return
      if (!sent.some(isTyped)) {
        warnedAt = performance.now()
        return
      }
      const read = await sendMark(page)
      if (read === false) unread++
      if (typeof read === 'boolean') continue
      const isRead = ({ at }: (typeof sent)[0]) =>
        read.times.some((time) => Math.abs(time - read.late - at) < KEYS_APART_MS / 2)
      // A document that came later was not meant.
      const dropped = sent.filter((key) => isTyped(key) && key.at + read.late > read.since && !isRead(key))
      sent = []
      for (const { event } of dropped) press(page, event).catch(() => {})
      return
    }
    sent = []
  }
  function expectDrops(beganAt: number) {
    before = before.then(() => catchUp(beganAt)).catch(() => {}) // the page has gone
  }
  view.onDropping(expectDrops)

  const send = (job: (page: LivePage) => unknown) => void before.then(() => view.withPage(job))
  /** Whether the page still shows the document that it shows now. */
  const watchDocument = () => {
    const seen = documents
    return () => documents === seen
  }
  /** What the human does there is not meant for a document that comes while it waits. */
  const act = (job: (page: LivePage) => unknown) => {
    const stands = watchDocument()
    send((page) => stands() && job(page))
  }

  function paste(event: Protocol.Input.DispatchKeyEventRequest) {
    const stands = watchDocument()
    const lend = (page: LivePage) =>
      clipboard.lend(page, async () => {
        if (stands()) await settledWithin(page.session.send('Input.dispatchKeyEvent', event), PASTE_MS)
      })
    before = before
      .then(() => view.page().then(lend))
      .catch((error) => view.isClosed() || console.error('[desktop] вставка:', error.message))
  }

  const prepareCopy = () => {
    before = before.then(clipboard.beforeGesture).catch(() => {}) // the page has gone
  }

  const dispatchKey = (event: Protocol.Input.DispatchKeyEventRequest, mayCopy: boolean) => {
    if (mayCopy) prepareCopy()
    act((page) => press(page, event).then(() => mayCopy && clipboard.afterGesture()))
    if (performance.now() - warnedAt > COVERED_MS) return
    warnedAt = Number.NEGATIVE_INFINITY
    expectDrops(Date.now())
  }

  const drags = createDrags(view)
  const dispatchMouse = ({ session }: LivePage, input: MouseInput) => {
    const { button, buttons, ...rest } = input
    const pressed = rest.type === 'mouseMoved' ? [1, 4, 2].findIndex((bit) => buttons & bit) : button
    const named = rest.type === 'mouseWheel' ? 'none' : (BUTTONS[pressed] ?? 'none')
    const event = { ...rest, buttons, button: named } as const
    return drags.mouse(session, input, () => session.send('Input.dispatchMouseEvent', event))
  }

  function move(input: MouseInput) {
    lateMove = moves < MOVES_IN_FLIGHT ? undefined : input
    if (lateMove) return
    moves++
    send((page) =>
      dispatchMouse(page, input).finally(() => {
        moves--
        if (lateMove) move(lateMove)
      }),
    )
  }

  return {
    noteRead(time: number) {
      readInFrames.push(time)
      if (readInFrames.length > KEPT_KEYS) readInFrames.shift()
    },

    /** In CSS pixels of the web page. */
    mouse(input: MouseInput) {
      if (view.isAsking()) return
      if (input.type === 'mouseMoved') return move(input)
      const moved = lateMove
      lateMove = undefined
      if (input.type === 'mousePressed') prepareCopy()
      if (moved) send((page) => dispatchMouse(page, moved))
      // The engine must hear of the end of a press that it knows.
      if (input.type === 'mouseReleased')
        send((page) => dispatchMouse(page, input).then(() => clipboard.afterGesture()))
      else act((page) => dispatchMouse(page, input))
    },

    key(input: KeyInput) {
      if (input.key === 'Escape' && drags.cancel()) return
      if (input.key === 'Tab' && view.isAsking()) {
        if (input.type === 'down') view.turnToQuestion()
      } else if (input.type === 'down' && isPaste(input)) paste(keyEvent(input))
      else dispatchKey(keyEvent(input), input.type === 'down' && !input.text.trim())
    },

    edit(command: Command) {
      const event = { type: 'rawKeyDown' as const, commands: [command] }
      if (command === 'paste') paste(event)
      else dispatchKey(event, true)
    },

    insert: (text: string) => act(({ session }) => session.send('Input.insertText', { text })),

    compose: (text: string) =>
      act(({ session }) =>
        session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length }),
      ),

    drop(at: { x: number; y: number }, text: string, files: string[]) {
      const items = files.length === 0 ? [{ mimeType: 'text/plain', data: text }] : []
      const data = { items, files, dragOperationsMask: 1 }
      act(async ({ session }) => {
        for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
          await session.send('Input.dispatchDragEvent', { type, ...at, data })
      })
    },
  }
}
