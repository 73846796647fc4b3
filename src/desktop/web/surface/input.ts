import { setTimeout as pause } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { settledWithin } from '#shared/base'
import type { WebSurface } from '../../web-types.ts'
import type { EngineView, LivePage } from '../view.ts'
import type { bridgeClipboard } from './clipboard.ts'
import { SURFACE_WORLD } from './frame-script.ts'
import type { KeyInput, MouseInput } from './messages.ts'

type Command = Parameters<WebSurface['edit']>[0]

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const
/** A page that is busy gets the latest move when it is free, not all that it has missed. */
const MOVES_IN_FLIGHT = 2
/** A page that hangs in its paste listener must not hold back all keys. */
const PASTE_MS = 3000
/** A page that has its answer reads the keys before it within this time. */
const DROPPED_MS = 500
const KEPT_KEYS = 100
/** The page rounds the time of a key. */
const KEYS_APART_MS = 2

/** On macOS the menu of an application does these, not the page. */
const MAC_COMMANDS: Record<string, Command> = {
  KeyA: 'selectAll',
  KeyC: 'copy',
  KeyX: 'cut',
  KeyV: 'paste',
  KeyZ: 'undo',
}

const isPaste = ({ code, ctrl, meta, alt, shift }: KeyInput) =>
  !alt && ((code === 'KeyV' && (ctrl || meta)) || (code === 'Insert' && shift && !ctrl))

function keyEvent(input: KeyInput): Protocol.Input.DispatchKeyEventRequest {
  const { type, key, code, keyCode, location, repeat, text, alt, ctrl, meta, shift } = input
  const command = process.platform === 'darwin' && meta && type === 'down' ? MAC_COMMANDS[code] : undefined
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
  /** What comes after a paste waits until the clipboard has been fetched, and all until the page has its answer. */
  let before: Promise<unknown> = Promise.resolve()
  let moves = 0
  let lateMove: MouseInput | undefined

  /** The last keys that were sent, oldest first, each with a time of its own: by that the page tells which it got. */
  let sent: { at: number; event: Protocol.Input.DispatchKeyEventRequest }[] = []
  let unread = 0
  async function press({ session, process }: LivePage, event: Protocol.Input.DispatchKeyEventRequest) {
    const at = Math.max(process.now(), (sent.at(-1)?.at ?? 0) + KEYS_APART_MS)
    sent = [...sent.slice(1 - KEPT_KEYS), { at, event }]
    unread++
    await session.send('Input.dispatchKeyEvent', { ...event, timestamp: at / 1000 }).finally(() => unread--)
  }

  async function droppedOf(keys: typeof sent): Promise<typeof sent> {
    const frames = view.frames.inWorld(SURFACE_WORLD)
    const times = await Promise.all(frames.map((frame) => frame.evaluate('tools.readKeys()').catch(() => [])))
    const read = times.flat() as number[]
    const isRead = ({ at }: (typeof sent)[0]) => read.some((time) => Math.abs(time - at) < KEYS_APART_MS / 2)
    // Of a page that got none of them nothing is known, and a key must not come twice.
    return sent.some(isRead) ? keys.filter((key) => !isRead(key)) : []
  }

  /** The engine drops keys from the moment in which a question opens, somewhat before it tells of that. */
  async function waitForAnswer() {
    if (!view.isAsking()) return
    const latest = sent.at(-1)?.at ?? 0
    const last = sent.filter(({ at }) => at > latest - DROPPED_MS)
    await view.whenAnswered()
    if (unread > 0) await pause(DROPPED_MS)
    for (const { event } of await droppedOf(last)) view.withPage((page) => press(page, event))
  }

  const send = (job: (page: LivePage) => unknown) => {
    before = before.then(waitForAnswer)
    void before.then(() => view.withPage(job))
  }

  function paste(event: Protocol.Input.DispatchKeyEventRequest) {
    const lend = (page: LivePage) =>
      clipboard.lend(page, () => settledWithin(page.session.send('Input.dispatchKeyEvent', event), PASTE_MS))
    before = before
      .then(() => view.page().then(lend))
      .catch((error) => view.isClosed() || console.error('[desktop] вставка:', error.message))
  }

  const prepareCopy = () => {
    before = before.then(clipboard.beforeGesture).catch(() => {}) // the page has gone
  }

  const dispatchKey = (event: Protocol.Input.DispatchKeyEventRequest, mayCopy: boolean) => {
    if (mayCopy) prepareCopy()
    send((page) => press(page, event).then(() => mayCopy && clipboard.afterGesture()))
  }

  const dispatchMouse = ({ session }: LivePage, { button, buttons, ...rest }: MouseInput) => {
    const pressed = rest.type === 'mouseMoved' ? [1, 4, 2].findIndex((bit) => buttons & bit) : button
    const named = rest.type === 'mouseWheel' ? 'none' : (BUTTONS[pressed] ?? 'none')
    return session.send('Input.dispatchMouseEvent', { ...rest, buttons, button: named })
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
    /** In CSS pixels of the web page. */
    mouse(input: MouseInput) {
      if (view.isAsking()) return
      if (input.type === 'mouseMoved') return move(input)
      const moved = lateMove
      lateMove = undefined
      if (input.type === 'mousePressed') prepareCopy()
      if (moved) send((page) => dispatchMouse(page, moved))
      send((page) => dispatchMouse(page, input).then(() => input.type === 'mouseReleased' && clipboard.afterGesture()))
    },

    key(input: KeyInput) {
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

    insert: (text: string) => send(({ session }) => session.send('Input.insertText', { text })),

    compose: (text: string) =>
      send(({ session }) =>
        session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length }),
      ),

    drop(at: { x: number; y: number }, text: string, files: string[]) {
      const items = files.length === 0 ? [{ mimeType: 'text/plain', data: text }] : []
      const data = { items, files, dragOperationsMask: 1 }
      send(async ({ session }) => {
        for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
          await session.send('Input.dispatchDragEvent', { type, ...at, data })
      })
    },
  }
}
