import { encodeValue, type MainFrame } from '#bridge'
import type { Session } from './devtools.ts'
import { RECEIVER } from './page-script.ts'

/** Larger pieces would hold up the page's own work for too long. */
const PIECE_CHARACTERS = 1_000_000
/** A page that owes this many answers gets its events in fewer, larger pieces. */
const SENDS_AT_ONCE = 4

/** The way into one document: what was meant for it never reaches the next one. */
export interface Channel {
  send(frame: MainFrame): void
  /** Asks the page for the disk paths of the files that it holds, and tells it. */
  answerPaths(count: number): Promise<void>
}

export function createChannel(session: Session, contextId: number): Channel {
  const texts: string[] = []
  let running = 0
  let planned = false

  // Fetched once and taken away, so that the page's own scripts never meet it.
  const receiver = session
    .send<{ result: { objectId: string } }>('Runtime.evaluate', {
      expression: `(() => { const receiver = globalThis.${RECEIVER}; delete globalThis.${RECEIVER}; return receiver })()`,
      contextId,
    })
    .then(({ result }) => result.objectId)
  receiver.catch(() => {})

  const call = async <Result>(functionDeclaration: string, argument: unknown) =>
    session.send<{ result: Result }>('Runtime.callFunctionOn', {
      objectId: await receiver,
      functionDeclaration,
      arguments: [{ value: argument }],
      silent: true,
    })

  const flush = () => {
    planned = false
    if (texts.length === 0 || running >= SENDS_AT_ONCE) return
    let count = 0
    for (let size = 0; count < texts.length && size < PIECE_CHARACTERS; count++) size += texts[count]!.length
    // One text travels many times faster than a list; a line end can't stand in JSON.
    const piece = texts.splice(0, count).join('\n')
    running++
    call('function (lines) { this.deliver(lines) }', piece)
      // The document is gone, and with it all that was meant for it.
      .catch(() => {})
      .finally(() => {
        running--
        flush()
      })
    flush()
  }

  const pathOf = async (index: number) => {
    const { result } = await call<{ objectId: string }>('function (index) { return this.files[index] }', index)
    // A file that lives only in memory has no path.
    const info = session.send<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId })
    return info.then(({ path }) => path).catch(() => '')
  }

  return {
    send(frame) {
      // Written down at once: the sender may go on changing what it sent.
      texts.push(encodeValue([frame]))
      if (planned) return
      planned = true
      queueMicrotask(flush)
    },
    async answerPaths(count) {
      const paths = await Promise.all(Array.from({ length: count }, (_, index) => pathOf(index)))
      await call('function (paths) { this.pathsKnown(paths) }', paths)
    },
  }
}
