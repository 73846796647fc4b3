import { appendFile, type FileHandle, mkdir, open, rename, truncate } from 'node:fs/promises'
import { join } from 'node:path'
import { parsedOrNothing, serialQueue } from '#shared/base'
import { isMissing, isNowhere, PRIVATE_FILE, PRIVATE_FOLDER, readWithRetry } from '#shared/platform'
import { type ChatEvent, storedEvent } from '#shared/programs/chats'

const JOURNAL_NAME = 'events.jsonl'
const PREVIOUS_NAME = 'events.1.jsonl'
export const JOURNAL_ROTATE_BYTES = 20 * 1024 * 1024
const JOURNAL_TAIL_EVENTS = 4000
/** Parsed in one go: a few milliseconds of the process. */
const TAIL_BLOCK = 1024 * 1024
const LINE_FEED = 0x0a

export interface JournalTail {
  events: ChatEvent[]
  /** There are older events, or may be some: what can't be read now says nothing of them. */
  truncated: boolean
}

/** A crash costs no more of an answer that is being written. */
const PIECES_MS = 3000
/** A disk may be full for a while. */
const RETRY_MS = 3000
/** Characters that may wait for it; beyond that the outputs of tools are left out. */
const WAITING_MAX = 50_000_000

/** Streamed pieces are left out: the tool's result and the end of a thought come in events of their own. */
function journalRecord(event: ChatEvent): ChatEvent | undefined {
  if (event.type === 'tool.output') return undefined
  if (event.type === 'thinking') return event.done ? { ...event, text: undefined } : undefined
  return event
}

/** Nothing for a line that is blank, or was cut by a crash. */
const parseEvent = (line: string): ChatEvent | undefined => storedEvent(parsedOrNothing(line))

const withFile = <T>(path: string, use: (file: FileHandle, size: number) => Promise<T>): Promise<T> =>
  readWithRetry(async () => {
    const file = await open(path)
    try {
      return await use(file, (await file.stat()).size)
    } finally {
      await file.close()
    }
  })

/** The lines of a file, block by block from its end. Only whole lines are decoded, so no letter is cut in two. */
async function* linesFromEnd(file: FileHandle, size: number): AsyncGenerator<string[]> {
  let unfinished: Buffer[] = []
  for (let end = size; end > 0; end -= TAIL_BLOCK) {
    const start = Math.max(0, end - TAIL_BLOCK)
    const { buffer } = await file.read(Buffer.alloc(end - start), 0, end - start, start)
    const firstWhole = start === 0 ? 0 : buffer.indexOf(LINE_FEED)
    if (firstWhole < 0) {
      unfinished.unshift(buffer)
      continue
    }
    const lines = Buffer.concat([buffer.subarray(firstWhole), ...unfinished])
    yield lines.toString().split('\n').reverse()
    unfinished = [buffer.subarray(0, firstWhole)]
  }
}

function readTailEvents(path: string, limit: number): Promise<JournalTail> {
  const reading = withFile(path, async (file, size) => {
    const newest: ChatEvent[] = []
    for await (const lines of linesFromEnd(file, size)) {
      for (const line of lines) {
        const event = line && parseEvent(line)
        if (!event) continue
        if (newest.length === limit) return { events: newest.reverse(), truncated: true }
        newest.push(event)
      }
    }
    return { events: newest.reverse(), truncated: false }
  })
  // A chat whose history cannot be read can still go on.
  return reading.catch((error) => ({ events: [], truncated: !isNowhere(error) }))
}

/** Rejects when the file is there and cannot be read: taken for an empty one, it would be cut down to nothing. */
const readEnd = (path: string) =>
  withFile(path, async (file, size) => {
    const { buffer } = await file.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1))
    return { size, isLineOpen: size > 0 && buffer[0] !== LINE_FEED }
  }).catch((error) => {
    if (isMissing(error)) return { size: 0, isLineOpen: false }
    throw error
  })

/** The history of one chat: a line for each event, in two generations of a file. */
export class ChatJournal {
  private readonly queue = serialQueue()
  private readonly path: string
  private readonly previous: string
  /** Unknown before the first append, and after one that failed. */
  private end?: { size: number; isLineOpen: boolean }
  /** What has come of a text since the last pieces were written, as one. The whole text takes its place. */
  private pieces?: ChatEvent<'text.delta'>
  private piecesTimer?: NodeJS.Timeout
  /** Lines that the disk has not taken yet. */
  private unwritten = ''
  private retryTimer?: NodeJS.Timeout

  /** `onStuck`: lines wait for the disk, or wait no more. */
  constructor(
    private readonly dir: string,
    private readonly onStuck: (stuck: boolean) => void = () => {},
  ) {
    this.path = join(dir, JOURNAL_NAME)
    this.previous = join(dir, PREVIOUS_NAME)
  }

  append(event: ChatEvent): void {
    const record = journalRecord(event)
    if (!record) return
    if (record.type === 'text.delta') {
      this.gather(record)
      return
    }
    if (record.type === 'text.final' && record.msgId === this.pieces?.msgId) this.takePieces()
    // A text that is broken off and begun anew stays where it was.
    else this.writePieces()
    this.writeRecord(record)
  }

  /** What was appended is written by then, or waits for a disk that takes nothing. */
  settled(): Promise<void> {
    return this.queue.run(() => {})
  }

  /** For the last time: nothing is written later by itself. */
  async flush(): Promise<void> {
    this.writePieces()
    await this.write()
    this.stopRetry()
  }

  /** Holds exactly the events that were appended before this call: it takes its turn among the appends. */
  read(limit = JOURNAL_TAIL_EVENTS): Promise<JournalTail> {
    this.writePieces()
    return this.queue.run(async () => {
      const waiting = this.unwritten.split('\n').flatMap((line) => (line && parseEvent(line)) || [])
      const current = await readTailEvents(this.path, limit)
      if (current.truncated) return { events: [...current.events, ...waiting], truncated: true }
      const { events, truncated } = await readTailEvents(this.previous, limit - current.events.length)
      return { events: [...events, ...current.events, ...waiting], truncated }
    })
  }

  private gather(piece: ChatEvent<'text.delta'>) {
    if (this.pieces && this.pieces.msgId !== piece.msgId) this.writePieces()
    this.pieces = { ...piece, text: (this.pieces?.text ?? '') + piece.text }
    this.piecesTimer ??= setTimeout(() => this.writePieces(), PIECES_MS).unref()
  }

  private takePieces() {
    const { pieces } = this
    clearTimeout(this.piecesTimer)
    this.piecesTimer = this.pieces = undefined
    return pieces
  }

  private writePieces() {
    const pieces = this.takePieces()
    if (pieces) this.writeRecord(pieces)
  }

  private writeRecord(record: ChatEvent) {
    const isTooMuch = record.type === 'tool.finish' && this.unwritten.length > WAITING_MAX
    void this.write(`${JSON.stringify(isTooMuch ? { ...record, text: undefined } : record)}\n`)
  }

  /** Takes its turn. What the disk refuses is tried again after a while. */
  private write(line = ''): Promise<void> {
    return this.queue.run(async () => {
      this.unwritten += line
      // A full disk is not asked anew with each line, for all that waits.
      if (!this.unwritten || (line && this.retryTimer)) return
      this.stopRetry()
      try {
        await this.appendLines(this.unwritten)
        this.unwritten = ''
        this.onStuck(false)
      } catch (error) {
        console.error('[chat/journal] запись не удалась:', error)
        this.onStuck(true)
        this.retryTimer = setTimeout(() => void this.write(), RETRY_MS).unref()
      }
    })
  }

  private stopRetry() {
    clearTimeout(this.retryTimer)
    this.retryTimer = undefined
  }

  private async appendLines(lines: string) {
    if (!this.end) await mkdir(this.dir, { recursive: true, mode: PRIVATE_FOLDER })
    let { size, isLineOpen } = this.end ?? (await readEnd(this.path))
    this.end = undefined
    // A line that a crash left open would swallow the next.
    const text = isLineOpen ? `\n${lines}` : lines
    const bytes = Buffer.byteLength(text)
    if (size > 0 && size + bytes > JOURNAL_ROTATE_BYTES) {
      const length = size
      // Where that fails the file grows on, and nothing is lost.
      size = await rename(this.path, this.previous).then(
        () => 0,
        () => length,
      )
    }
    await appendFile(this.path, text, { mode: PRIVATE_FILE }).catch(async (error) => {
      // A full disk may have taken a part.
      await truncate(this.path, size).catch(() => {})
      throw error
    })
    this.end = { size: size + bytes, isLineOpen: false }
  }
}
