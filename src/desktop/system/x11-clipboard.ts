import { setTimeout as sleep } from 'node:timers/promises'
import { connectX, type XDisplay, XEvent, XMask, XRequest } from '../protocol/x11.ts'

/** The title of the unseen window through which a Chromium, Chrome or Edge asks for selections. */
const REQUESTOR = 'Chromium clipboard'
const SELECTIONS = ['CLIPBOARD', 'PRIMARY']
/** Every target (format) in which the browser asks for a selection. */
const TARGETS = [
  'TARGETS',
  'UTF8_STRING',
  'STRING',
  'TEXT',
  'text/plain',
  'text/plain;charset=utf-8',
  'text/html',
  'text/rtf',
  'text/uri-list',
  'image/png',
  'image/svg+xml',
]
/** In the answer to QueryTree. */
const CHILDREN_AT = 32
/** A read that is refused asks again in other formats, one after another. */
const ROUNDS = 50
const ROUND_MS = 20

/** An owner that gives out nothing for so long is silent. */
const SILENT_MS = 1500
/** The same once a long text has begun to come in pieces. When it has them all, the browser also needs a while. */
const BETWEEN_PIECES_MS = 5000

async function requestorsOf(x: XDisplay, ownWindow: number): Promise<number[]> {
  const tree = await x.ask(XRequest.queryTree, [x.root])
  const found: number[] = []
  for (let at = CHILDREN_AT; at < tree.length; at += 4) {
    const window = tree.readUInt32LE(at)
    if (!x.sameClient(window, ownWindow)) continue
    // A window that has closed meanwhile has no title.
    const title = await x.property(window, 'WM_NAME').catch(() => undefined)
    if (title?.toString() === REQUESTOR) found.push(window)
  }
  return found
}

/** Waits as long as something comes for one of these windows. */
async function untilSilent(x: XDisplay, windows: number[], isOver: () => boolean): Promise<void> {
  let end = performance.now() + SILENT_MS
  x.onEvent((event) => {
    if (event[0] === XEvent.property) end = performance.now() + BETWEEN_PIECES_MS
  })
  for (const window of windows) x.listenTo(window, XMask.properties)
  while (!isOver() && performance.now() < end) await sleep(ROUND_MS)
}

/**
 * The browser waits for the owner of a selection without a time limit, and all later reads wait behind that one: an
 * owner that hangs, or ends before it answers, stops pasting for good. This sends the refusal that the owner owes, and
 * answers whether it had to. An owner that is at work would go on all the same, and the next read would get what is left.
 * The browser ignores an answer to what it has not asked for, but a refusal that comes after `isOver` would meet the
 * next read. `ownWindow` is any window that the browser has ever opened.
 */
export async function refuseSilentRead(ownWindow: number, isOver: () => boolean): Promise<boolean> {
  // A connection of its own: every event on the window layer's one makes it look at the screens.
  const x = await connectX()
  try {
    const [windows, selections, targets] = await Promise.all([
      requestorsOf(x, ownWindow),
      Promise.all(SELECTIONS.map(x.atom)),
      Promise.all(TARGETS.map(x.atom)),
    ])
    await untilSilent(x, windows, isOver)
    if (isOver()) return false
    for (let round = 0; round < ROUNDS && !isOver(); round++) {
      for (const window of windows) {
        for (const selection of selections) {
          for (const target of targets) x.sendEvent(window, 0, [XEvent.selection, 0, window, selection, target, 0])
        }
      }
      await sleep(ROUND_MS)
    }
    return true
  } finally {
    x.close()
  }
}
