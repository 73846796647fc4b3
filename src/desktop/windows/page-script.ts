import { randomUUID } from 'node:crypto'
import type { BridgeTransport } from '#bridge'
import { ORIGIN } from '../browser/origin.ts'
import type { KeyPress } from '../types.ts'

/** Names under which the browser lends the page its ways out; the script takes them before the page's own code runs. */
export const MESSAGE_BINDING = 'yeltoMessage'
export const SIGNAL_BINDING = 'yeltoSignal'
/** The receiving end: a constant, which no script of the page finds without knowing its name. */
export const RECEIVER = `receiver_${randomUUID().replaceAll('-', '')}`
export const ASK_PATH = '/.ask'
export const KEY_PATH = '/.key'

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

/** What stands around a text that is the comment of a function. */
export const COMMENT = { start: 'function(){/*', end: '*/}' }

/** A text, or a function whose comment it is. */
type Wrapped = string | (() => void)

export interface Receiver {
  /** The beginning of what the next call brings. */
  part(text: Wrapped): void
  /** A long text of the frame that comes next. */
  text(text: Wrapped): void
  /** Encoded frames, each ended by a line end. */
  frames(text: Wrapped): void
  files: File[]
  pathsKnown(paths: string[]): void
}

/** Longer messages travel in pieces: the browser's work for a text grows faster than its length. */
const PIECE_CHARACTERS = 32_000
/** Marks in front of pieces; no encoded message begins with one. */
const MORE = '+'
const LAST = '='

interface PageNames {
  comment: typeof COMMENT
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
 * Returns the transport for the bridge, and the receiving end for the main process.
 */
function connectPage(names: PageNames, values: BridgeTransport['values']) {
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
  const copyTransfer = (source: DataTransfer) => {
    const copy = new DataTransfer()
    for (const type of source.types) if (type !== 'Files') copy.setData(type, source.getData(type))
    for (const file of source.files) copy.items.add(file)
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
      if (!event.clipboardData?.files.length) return
      const { target } = event
      const clipboardData = copyTransfer(event.clipboardData)
      const again = () =>
        target?.dispatchEvent(
          new ClipboardEvent('paste', { bubbles: true, cancelable: true, composed: true, clipboardData }),
        )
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
  // A drop that nobody takes would replace the page with the file.
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (!event.defaultPrevented && event.dataTransfer?.types.includes('Files')) {
        event.preventDefault()
        event.dataTransfer.dropEffect = 'none'
      }
    })
  }

  const editing = /^(Key[ACVXYZ]|Arrow.*|Home|End|Backspace|Delete|Insert|Enter|NumpadEnter|Space)$/
  /** Keys on which the browser would act itself: open a tab, print, reload, go back, zoom. */
  const isBrowserKey = (event: KeyboardEvent) => {
    if (/^F\d+$/.test(event.code)) return true
    if (event.getModifierState('AltGraph')) return false
    const command = names.mac ? event.metaKey : event.ctrlKey
    if (command) return !editing.test(event.code) || (event.shiftKey && event.code === 'KeyC')
    return !names.mac && event.altKey && /^(ArrowLeft|ArrowRight|Home|Key[DEF])$/.test(event.code)
  }
  /** Keys that the main process may want for itself, and so sees first. */
  const isWindowKey = (event: KeyboardEvent) =>
    /^F\d+$/.test(event.code) || ((event.ctrlKey || event.metaKey) && /^Key[RI]$/.test(event.code))

  addEventListener(
    'keydown',
    (event) => {
      if (!event.isTrusted || !isBrowserKey(event)) return
      event.preventDefault()
      if (isWindowKey(event)) {
        const key: KeyPress = {
          code: event.code,
          key: event.key,
          ctrl: event.ctrlKey,
          shift: event.shiftKey,
          alt: event.altKey,
          meta: event.metaKey,
          repeat: event.repeat,
        }
        if (ask(names.keyAddress, JSON.stringify(key)) === 'withhold') {
          event.stopImmediatePropagation()
          return
        }
      }
      // The page must not take our guard for somebody's answer to the key.
      let prevented = false
      Object.defineProperties(event, {
        defaultPrevented: { get: () => prevented },
        preventDefault: {
          value: () => {
            prevented = true
          },
        },
      })
    },
    true,
  )

  // Ctrl and the wheel zoom the page. A listener that may say no slows scrolling, so it is there only with the key.
  const keepZoom = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault()
  }
  addEventListener(
    'keydown',
    (event) => {
      if (event.key === 'Control') addEventListener('wheel', keepZoom, { passive: false })
    },
    true,
  )
  for (const type of ['keyup', 'blur']) {
    addEventListener(
      type,
      (event) => {
        if (!(event instanceof KeyboardEvent) || event.key === 'Control') removeEventListener('wheel', keepZoom)
      },
      true,
    )
  }

  const leave = (url: string) => signal({ kind: 'leaving', url })
  window.open = (url) => {
    if (url) leave(new URL(url, document.baseURI).href)
    return null
  }
  for (const type of ['click', 'auxclick'] as const) {
    addEventListener(type, (event) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href)
      if (event.defaultPrevented || event.button === 2 || !(link instanceof HTMLAnchorElement)) return
      const staysHere = link.href.split('#')[0] === location.href.split('#')[0]
      if (link.hasAttribute('download') || (staysHere && link.href.includes('#'))) return
      event.preventDefault()
      leave(link.href)
    })
  }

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
    pathOf: (file) => paths.get(file) ?? '',
    values,
  }
  return { transport, receiver }
}

/** Puts the pieces of long messages together again: undefined until the last is there. */
export function createJoiner(): (payload: string) => string | undefined {
  let pieces: string[] = []
  return (payload) => {
    if (payload[0] !== MORE && payload[0] !== LAST) return payload
    pieces.push(payload.slice(1))
    if (payload[0] === MORE) return
    const text = pieces.join('')
    pieces = []
    return text
  }
}

/** The text that the browser runs at the start of each document; only the page itself gets the bridge. */
export function pageScript(bridgeSource: string, values: BridgeTransport['values']): string {
  const names: PageNames = {
    comment: COMMENT,
    pieceCharacters: PIECE_CHARACTERS,
    more: MORE,
    last: LAST,
    message: MESSAGE_BINDING,
    signal: SIGNAL_BINDING,
    askAddress: ORIGIN + ASK_PATH,
    keyAddress: ORIGIN + KEY_PATH,
    mac: process.platform === 'darwin',
  }
  return `const ${RECEIVER} = (() => {
  if (window !== window.top || location.origin !== ${JSON.stringify(ORIGIN)}) {
    delete globalThis.${MESSAGE_BINDING}
    delete globalThis.${SIGNAL_BINDING}
    return
  }
  const { transport, receiver } = (${connectPage})(${JSON.stringify(names)}, ${JSON.stringify(values)})
  ${bridgeSource}
  bridge.installBridge(transport)
  return receiver
})()`
}
