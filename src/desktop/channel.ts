import { randomUUID } from 'node:crypto'
import { encodeValue, type MainFrame } from '#bridge'
import type { Session } from './devtools.ts'
import { COMMENT, RECEIVER } from './page-script.ts'

/** Beyond this size the browser's work for a text grows faster than its length. */
const PIECE_CHARACTERS = 50_000
const AT_ONCE = {
  /** Enough to keep the page busy; what comes meanwhile travels together. */
  small: 8,
  /** These gain nothing by waiting, and a page that draws takes all that are there at one go. */
  full: 64,
}

/** The way into one document: what was meant for it never reaches the next one. */
export interface Channel {
  send(frame: MainFrame): void
  /** Asks the page for the disk paths of the files that it holds, and tells it. */
  answerPaths(count: number): Promise<void>
}

/** Something that waits for its way into the page, and which of the receiver's functions takes it. */
interface Parcel {
  to: 'text' | 'frames'
  text: string
}

export function createChannel(session: Session, contextId: number): Channel {
  const parcels: Parcel[] = []
  /** So much of the first parcel is on its way. */
  let sent = 0
  /** Characters of all parcels that are not. */
  let waiting = 0
  const running = { small: 0, full: 0 }
  let planned = false

  // No script of the page can find a constant whose name it does not know.
  const receiver = `receiver_${randomUUID().replaceAll('-', '')}`
  const evaluate = <Result>(expression: string) =>
    session.send<{ result: Result }>('Runtime.evaluate', {
      expression,
      contextId,
      silent: true,
      // The engine keeps other scripts, in case that they come again: after a flood the page would hold gigabytes.
      replMode: true,
    })
  evaluate(`const ${receiver} = globalThis.${RECEIVER}; delete globalThis.${RECEIVER}`).catch(() => {})

  const nextPiece = () => {
    let script = ''
    let room = PIECE_CHARACTERS
    let done = 0
    while (done < parcels.length && room > 0) {
      const { to, text } = parcels[done]!
      let end = Math.min(sent + room, text.length)
      // The halves of a character must not part.
      if (/[\uDC00-\uDFFF]/.test(text[end] ?? '')) end++
      const whole = end === text.length
      script += `${receiver}.${whole ? to : 'part'}(${wrap(text.slice(sent, end))});`
      room -= end - sent
      sent = whole ? 0 : end
      if (whole) done++
    }
    parcels.splice(0, done)
    waiting -= PIECE_CHARACTERS - room
    return `${script}0`
  }

  const flush = () => {
    planned = false
    while (waiting > 0) {
      const size = waiting < PIECE_CHARACTERS ? 'small' : 'full'
      if (running[size] === AT_ONCE[size]) return
      running[size]++
      evaluate(nextPiece())
        // The document is gone, and with it all that was meant for it.
        .catch(() => {})
        .finally(() => {
          running[size]--
          flush()
        })
    }
  }

  const pathOf = async (index: number) => {
    const { result } = await evaluate<{ objectId: string }>(`${receiver}.files[${index}]`)
    // A file that lives only in memory has no path.
    const info = session.send<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId })
    return info.then(({ path }) => path).catch(() => '')
  }

  const add = (to: Parcel['to'], text: string) => {
    waiting += text.length
    const last = parcels.at(-1)
    if (to === 'frames' && last?.to === to && last.text.length < PIECE_CHARACTERS) last.text += text
    else parcels.push({ to, text })
  }

  return {
    send(frame) {
      // Written down at once: the sender may go on changing what it sent.
      const beside: string[] = []
      const text = encodeValue(frame, beside)
      for (const long of beside) add('text', long)
      add('frames', `${text}\n`)
      if (planned) return
      planned = true
      queueMicrotask(flush)
    },
    async answerPaths(count) {
      const paths = await Promise.all(Array.from({ length: count }, (_, index) => pathOf(index)))
      await evaluate(`${receiver}.pathsKnown(${JSON.stringify(paths)})`)
    },
  }
}

/**
 * A text travels as the comment of a function that is never called: the engine neither copies nor decodes comments,
 * and terminal output needs no escaping there.
 */
function wrap(text: string): string {
  // Half a character would not survive the way.
  if (text.includes('*/') || !text.isWellFormed()) return JSON.stringify(text)
  return `${COMMENT.start}${text}${COMMENT.end}`
}
