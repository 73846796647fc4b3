import { encodeValue, type MainFrame } from '#bridge'
import type { Session } from './devtools.ts'
import { RECEIVER } from './page-script.ts'

/** The browser's work for a text grows faster than its length: here it is least for each character. */
const PIECE_CHARACTERS = 20_000
/** Enough to keep the page busy; what comes meanwhile travels together. */
const PIECES_AT_ONCE = 8

/** The way into one document: what was meant for it never reaches the next one. */
export interface Channel {
  send(frame: MainFrame): void
  /** Asks the page for the disk paths of the files that it holds, and tells it. */
  answerPaths(count: number): Promise<void>
}

export function createChannel(session: Session, contextId: number): Channel {
  /** Lines that are not yet on their way; of the first, `sent` characters are. */
  const lines: string[] = []
  let sent = 0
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

  const nextPiece = () => {
    let piece = ''
    while (lines.length > 0 && piece.length < PIECE_CHARACTERS) {
      const line = lines[0]!
      let end = sent + PIECE_CHARACTERS - piece.length
      // The halves of a character must not part.
      if (/[\uDC00-\uDFFF]/.test(line[end] ?? '')) end++
      piece += line.slice(sent, end)
      sent = end
      if (end < line.length) break
      lines.shift()
      sent = 0
    }
    return piece
  }

  const flush = () => {
    planned = false
    while (lines.length > 0 && running < PIECES_AT_ONCE) {
      running++
      call('function (piece) { this.deliver(piece) }', nextPiece())
        // The document is gone, and with it all that was meant for it.
        .catch(() => {})
        .finally(() => {
          running--
          flush()
        })
    }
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
      lines.push(`${encodeValue([frame])}\n`)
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
