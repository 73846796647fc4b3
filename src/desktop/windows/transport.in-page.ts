import type { BridgeTransport } from '#bridge'
import type { EditCommand } from './edit-menu.in-page.ts'
import type { guardPage } from './guards.in-page.ts'

/** By how much the window is larger than its page. */
export interface Frame {
  width: number
  height: number
}

/** What the page tells the window layer itself, besides the application's messages. */
export type Signal =
  | { kind: 'ready' }
  | { kind: 'state'; focused: boolean; frame: Frame }
  | { kind: 'leaving'; url: string }
  | { kind: 'files'; count: number }
  | { kind: 'edit'; command: EditCommand }

/** A text, or a function whose comment it is. */
type Wrapped = string | (() => void)

interface Receiver {
  /** The beginning of what the next call brings. */
  part(text: Wrapped): void
  /** A long text of the frame that comes next. */
  text(text: Wrapped): void
  /** Encoded frames, each ended by a line end. */
  frames(text: Wrapped): void
  files: File[]
  pathsKnown(paths: string[]): void
}

export interface PageNames {
  comment: { start: string; end: string }
  pieceCharacters: number
  more: string
  last: string
  message: string
  signal: string
  askAddress: string
  keyAddress: string
  mac: boolean
}

/**
 * Runs in the page, before the page's own scripts: it must not refer to anything outside itself.
 * Returns the transport for the bridge, the receiving end for the main process, and what acts in the field with the
 * keyboard as its keys would.
 */
export function connectPage(names: PageNames, values: BridgeTransport['values'], guard: typeof guardPage) {
  const scope = globalThis as unknown as Record<string, (text: string) => void>
  const post = scope[names.message]!
  const tell = scope[names.signal]!
  delete scope[names.message]
  delete scope[names.signal]
  const signal = (value: Signal) => tell(JSON.stringify(value))

  const ask = (address: string, text: string) => {
    const request = new XMLHttpRequest()
    request.open('POST', address, false)
    request.send(text)
    if (request.status !== 200) throw new Error(request.responseText || 'no answer')
    return request.responseText
  }

  let listener: Parameters<BridgeTransport['onFrame']>[0]
  let begun = ''
  let beside: string[] = []
  const paths = new WeakMap<File, string>()
  const held: { files: File[]; again: () => void }[] = []

  const unwrap = (text: Wrapped) =>
    typeof text === 'string' ? text : String(text).slice(names.comment.start.length, -names.comment.end.length)

  const receiver: Receiver = {
    part(text) {
      begun += unwrap(text)
    },
    text(text) {
      beside.push(begun + unwrap(text))
      begun = ''
    },
    frames(text) {
      const frames = (begun + unwrap(text)).split('\n')
      begun = ''
      for (const frame of frames.slice(0, -1)) {
        const long = beside
        beside = []
        listener(frame, long)
      }
    },
    files: [],
    pathsKnown(known) {
      const first = held.shift()
      first?.files.forEach((file, index) => {
        paths.set(file, known[index] ?? '')
      })
      if (held[0]) askPaths(held[0].files)
      first?.again()
    },
  }

  const askPaths = (files: File[]) => {
    receiver.files = files
    signal({ kind: 'files', count: files.length })
  }

  /** The path of a file is known only after a question: the event waits for the answer, then comes again. */
  const holdFor = (event: Event, files: File[], again: () => void) => {
    if (!event.isTrusted || files.length === 0) return
    event.stopImmediatePropagation()
    event.preventDefault()
    held.push({ files, again })
    if (held.length === 1) askPaths(files)
  }

  /** What an event carries can be read only while it lasts. */
  const copyTransfer = (source: DataTransfer, files: Iterable<File> = source.files) => {
    const copy = new DataTransfer()
    for (const type of source.types) if (type !== 'Files') copy.setData(type, source.getData(type))
    for (const file of files) copy.items.add(file)
    return copy
  }

  addEventListener(
    'drop',
    (event) => {
      if (!event.dataTransfer?.files.length) return
      const { target } = event
      const init: DragEventInit = {
        bubbles: true,
        cancelable: true,
        composed: true,
        view: window,
        clientX: event.clientX,
        clientY: event.clientY,
        screenX: event.screenX,
        screenY: event.screenY,
        ctrlKey: event.ctrlKey,
        shiftKey: event.shiftKey,
        altKey: event.altKey,
        metaKey: event.metaKey,
        dataTransfer: copyTransfer(event.dataTransfer),
      }
      holdFor(event, [...init.dataTransfer!.files], () => target?.dispatchEvent(new DragEvent('drop', init)))
    },
    true,
  )
  addEventListener(
    'paste',
    (event) => {
      const { clipboardData: given, target } = event
      if (!given?.files.length) return
      const formatted = new DOMParser().parseFromString(given.getData('text/html'), 'text/html')
      if (formatted.body.textContent?.trim()) {
        // Programs that copy formatted text put a picture of it beside the text. Nobody is to take that for a file.
        Object.defineProperty(event, 'clipboardData', { value: copyTransfer(given, []) })
        return
      }
      const clipboardData = copyTransfer(given)
      const again = () => {
        const isFree = target?.dispatchEvent(
          new ClipboardEvent('paste', { bubbles: true, cancelable: true, composed: true, clipboardData }),
        )
        // For an event that comes again the browser itself does nothing.
        const text = clipboardData.getData('text/plain')
        if (isFree && text) document.execCommand('insertText', false, text)
      }
      holdFor(event, [...clipboardData.files], again)
    },
    true,
  )
  for (const type of ['input', 'change']) {
    addEventListener(
      type,
      (event) => {
        const { target } = event
        if (!(target instanceof HTMLInputElement) || target.type !== 'file' || !target.files) return
        holdFor(event, [...target.files], () => target.dispatchEvent(new Event(type, { bubbles: true })))
      },
      true,
    )
  }
  guard({
    mac: names.mac,
    withholds: (key) => ask(names.keyAddress, JSON.stringify(key)) === 'withhold',
    leave: (url) => signal({ kind: 'leaving', url }),
  })

  const tellState = () => {
    const frame = { width: outerWidth - innerWidth, height: outerHeight - innerHeight }
    signal({ kind: 'state', focused: document.hasFocus(), frame })
  }
  for (const type of ['focus', 'blur', 'resize']) addEventListener(type, tellState)
  document.addEventListener('visibilitychange', tellState)
  signal({ kind: 'ready' })
  tellState()

  const transport: BridgeTransport = {
    post(text) {
      if (text.length <= names.pieceCharacters) {
        post(text)
        return
      }
      for (let at = 0; at < text.length; ) {
        let end = at + names.pieceCharacters
        if (/[\uDC00-\uDFFF]/.test(text[end] ?? '')) end++
        post((end < text.length ? names.more : names.last) + text.slice(at, end))
        at = end
      }
    },
    ask: (text) => ask(names.askAddress, text),
    onFrame(added) {
      listener = added
    },
    onLeave: (leave) => addEventListener('pagehide', leave),
    pathOf: (file) => paths.get(file) ?? '',
    values,
  }
  return { transport, receiver, edit: (command: EditCommand) => signal({ kind: 'edit', command }) }
}
