import { setTimeout as sleep } from 'node:timers/promises'
import { type XDisplay, XEvent, XRequest } from '../protocol/x11.ts'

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
const ROUNDS = 15
const ROUND_MS = 20

/**
 * The browser waits for the owner of a selection without a time limit, and all later reads wait behind that one: an
 * owner that hangs, or ends before it answers, stops pasting for good. This sends the refusal that the owner owes.
 * The browser ignores an answer to what it has not asked for, but a refusal that comes after `isOver` would meet the
 * next read. `ownWindow` is any window that the browser has ever opened.
 */
export async function refusePendingRead(x: XDisplay, ownWindow: number, isOver: () => boolean): Promise<void> {
  const [tree, selections, targets] = await Promise.all([
    x.ask(XRequest.queryTree, [x.root]),
    Promise.all(SELECTIONS.map(x.atom)),
    Promise.all(TARGETS.map(x.atom)),
  ])
  for (let at = CHILDREN_AT; at < tree.length; at += 4) {
    const window = tree.readUInt32LE(at)
    if (!x.sameClient(window, ownWindow)) continue
    // A window that has closed meanwhile has no title.
    const title = await x.property(window, 'WM_NAME').catch(() => undefined)
    if (title?.toString() !== REQUESTOR) continue
    for (let round = 0; round < ROUNDS && !isOver(); round++) {
      for (const selection of selections) {
        for (const target of targets) x.sendEvent(window, 0, [XEvent.selection, 0, window, selection, target, 0])
      }
      await sleep(ROUND_MS)
    }
  }
}
