/** Whoever types so recently is in the middle of a sentence. */
const TYPING_MS = 3000
/** The other windows hear of it at most so often. */
const TELL_MS = 500

/** `webkey`: a key in a web page, which lies in a frame of its own and keeps its keys to itself. */
const KEYS = ['keydown', 'webkey']

let lastKeyAt = Number.NEGATIVE_INFINITY

const noteKey = () => {
  lastKeyAt = performance.now()
}

/**
 * The user types, in whichever window and field, terminal or web page. What opens by itself then leaves the keyboard, and
 * with it the view, where they are.
 */
export const isTyping = (): boolean => performance.now() - lastKeyAt < TYPING_MS

/** The user has sent off what he typed: what comes of it may take him elsewhere, until he types on. */
export function endTyping(): void {
  lastKeyAt = Number.NEGATIVE_INFINITY
}

/** Notes the keys of this window and hears of those in others. */
export function watchTyping(signal: AbortSignal): void {
  const windows = new BroadcastChannel('typing')
  let toldAt = Number.NEGATIVE_INFINITY
  const onKey = () => {
    noteKey()
    if (lastKeyAt - toldAt < TELL_MS) return
    toldAt = lastKeyAt
    windows.postMessage(null)
  }
  windows.onmessage = noteKey
  for (const type of KEYS) addEventListener(type, onKey, { capture: true, signal })
  signal.addEventListener('abort', () => windows.close())
}
