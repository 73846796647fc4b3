import { encodeValue, type MainFrame } from '#bridge'
import type { Session } from '../protocol/devtools.ts'
import type { PageMessages } from '../types.ts'
import { COMMENT, RECEIVER } from './page-script.ts'

/** Characters of one evaluation. Beyond 64 KB of UTF-16 each costs the browser up to ten times as much. */
const PIECE_CHARACTERS = 32_000
/** At most three evaluations are in flight; frames that come meanwhile travel together, and can still be overtaken. */
const AT_ONCE = 3

/** The way into one document: what was meant for it never reaches the next one. */
export interface Channel {
  send(frame: MainFrame): void
  /** Asks the page for the disk paths of the files that it holds, and tells it. */
  answerPaths(count: number): Promise<void>
  /** Resolves when all that was sent so far is on its way: what the page is asked next, it is asked after that. */
  handedOver(): Promise<void>
}

/** Something that waits for its way into the page, and which of the receiver's functions takes it. */
interface Parcel {
  to: 'text' | 'frames'
  text: string
  stream: string | undefined
  onHandedOver?(): void
}

/** `streamOf`: short events of a stream overtake the waiting ones of other streams; all else keeps its order. */
export function createChannel(session: Session, contextId: number, streamOf: PageMessages['streamOf']): Channel {
  const parcels: Parcel[] = []
  /** So much of the first parcel is on its way. */
  let sent = 0
  /** Something of the first frame is on its way. */
  let begun = false
  /** Characters of all parcels that are not. */
  let waiting = 0
  let running = 0
  let planned = false

  const evaluate = (expression: string) =>
    session.send('Runtime.evaluate', {
      expression,
      contextId,
      silent: true,
      // V8 keeps other scripts in its compilation cache: after a flood the page would hold gigabytes.
      replMode: true,
    })

  const nextPiece = () => {
    let script = ''
    let room = PIECE_CHARACTERS
    let done = 0
    while (done < parcels.length && room > 0) {
      const { to, text } = parcels[done]!
      const end = Math.min(sent + room, text.length)
      const whole = end === text.length
      script += `${RECEIVER}.${whole ? to : 'part'}(${wrap(text.slice(sent, end))});`
      room -= end - sent
      sent = whole ? 0 : end
      begun = !whole || to === 'text'
      if (whole) done++
    }
    for (const parcel of parcels.splice(0, done)) parcel.onHandedOver?.()
    waiting -= PIECE_CHARACTERS - room
    return `${script}0`
  }

  const flush = () => {
    planned = false
    while (waiting > 0 && running < AT_ONCE) {
      running++
      evaluate(nextPiece())
        // The document is gone, and with it all that was meant for it.
        .catch(() => {})
        .finally(() => {
          running--
          flush()
        })
    }
  }

  const pathOf = async (index: number) => {
    const { result } = await evaluate(`${RECEIVER}.files[${index}]`)
    if (!result.objectId) return ''
    // A file that lives only in memory has no path.
    const info = session.send('DOM.getFileInfo', { objectId: result.objectId })
    return info.then(({ path }) => path).catch(() => '')
  }

  /** Where among the parcels a short frame of the stream goes. */
  const placeIn = (stream: string): number => {
    const first = begun ? parcels.findIndex(({ to }) => to === 'frames') + 1 : 0
    const isOther = (parcel: Parcel | undefined) => parcel?.stream !== undefined && parcel.stream !== stream
    let place = parcels.length
    while (place > first && isOther(parcels[place - 1])) place--
    return place
  }

  const add = (frame: string, beside: readonly string[], stream: string | undefined) => {
    const place = stream === undefined || beside.length > 0 ? parcels.length : placeIn(stream)
    const before = parcels[place - 1]
    const joins = beside.length === 0 && before?.to === 'frames' && before.stream === stream
    if (joins && before.text.length < PIECE_CHARACTERS) before.text += frame
    else {
      const texts = beside.map((text): Parcel => ({ to: 'text', text, stream }))
      parcels.splice(place, 0, ...texts, { to: 'frames', text: frame, stream })
    }
    waiting += beside.reduce((sum, text) => sum + text.length, frame.length)
  }

  return {
    send(frame) {
      // Written down at once: the sender may go on changing what it sent.
      const beside: string[] = []
      const text = encodeValue(frame, beside)
      add(`${text}\n`, beside, frame[0] === 'e' ? streamOf(frame[1], frame[2]) : undefined)
      if (planned) return
      planned = true
      queueMicrotask(flush)
    },
    async answerPaths(count) {
      const paths = await Promise.all(Array.from({ length: count }, (_, index) => pathOf(index)))
      await evaluate(`${RECEIVER}.pathsKnown(${JSON.stringify(paths)})`)
    },
    async handedOver() {
      const last = parcels.at(-1)
      if (!last) return
      const before = last.onHandedOver
      await new Promise<void>((resolve) => {
        last.onHandedOver = () => {
          before?.()
          resolve()
        }
      })
    },
  }
}

/**
 * A text travels as the comment of a function that is never called: V8 neither copies nor decodes comments,
 * and terminal output needs no escaping there.
 */
function wrap(text: string): string {
  if (text.includes('*/')) return JSON.stringify(text)
  return `${COMMENT.start}${text}${COMMENT.end}`
}
