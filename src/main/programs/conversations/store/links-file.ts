import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { encodeText } from '#main/programs/sessions'
import { isRecord, parsedOrNothing, serialQueue } from '#shared/base'
import { copyFileAtomic, damagedFile, lockedFile, orMissing, readTextRetry, writeTextAtomic } from '#shared/platform'
import type { ConversationLink } from '#shared/programs/conversations'

const LINKS_SCHEMA = 'yelto-session-links/1'
/** One operation changes a link several times, and at the start twenty panes do. */
const SAVE_DELAY_MS = 2000

/** By conversation id, in the order in which they were added. */
export type LinkTable = Map<string, ConversationLink>

/** A record without the parts that every reader needs is left out; its sessions are then listed on their own. */
const isLink = (value: unknown): value is ConversationLink =>
  isRecord(value) &&
  isRecord(value.head) &&
  Array.isArray(value.links) &&
  value.links.every(isRecord) &&
  Array.isArray(value.handoffs)

/** Nothing for a file that is missing or makes no sense. Rejects for one that can't be read. */
async function readTable(path: string): Promise<LinkTable | undefined> {
  const file = parsedOrNothing((await orMissing(readTextRetry(path))) ?? '')
  if (!isRecord(file) || !isRecord(file.conversations)) return undefined
  return new Map(Object.entries(file.conversations).flatMap(([id, link]) => (isLink(link) ? [[id, link]] : [])))
}

/** The file as JSON, indented by two spaces. Thousands of conversations in one piece would hold up the process. */
function* textOf(links: readonly [string, ConversationLink][], updatedAt: number): Generator<string> {
  yield `{\n  "schema": "${LINKS_SCHEMA}",\n  "updatedAt": ${updatedAt},\n  "conversations": {`
  for (const [place, [id, link]] of links.entries()) {
    const json = JSON.stringify(link, null, 2).replaceAll('\n', '\n    ')
    yield `${place > 0 ? ',' : ''}\n    ${JSON.stringify(id)}: ${json}`
  }
  yield '\n  }\n}'
}

/** The table of links: read once, kept in memory, and written whole a moment after it changed. */
export function createLinksFile(sessionsDir: string) {
  const path = join(sessionsDir, 'links.json')
  const backup = `${path}.bak`
  const writes = serialQueue()
  let loading: Promise<LinkTable> | undefined
  let pending: { table: LinkTable; updatedAt: number } | undefined
  let timer: NodeJS.Timeout | undefined
  /** The file is there and could not be read: nothing takes its place before the next start. */
  let isLocked = false

  async function loadFromDisk(): Promise<LinkTable> {
    const table = await readTable(path).catch((error) => {
      console.error('[session] links.json не прочитан, и до следующего запуска не записывается:', error)
      isLocked = true
    })
    if (table) return table
    const copy = await readTable(backup).catch(() => undefined) // the user hears of the file itself
    if (isLocked) lockedFile(path, copy ? 'backup' : 'nothing')
    // With the next change it would take the place of its good copy.
    else if (existsSync(path) && damagedFile(path, copy ? 'backup' : 'nothing')) await rm(path, { force: true })
    return copy ?? new Map()
  }

  async function write(pieces: Iterable<string>) {
    await copyFileAtomic(path, backup).catch(() => {}) // there is none before the first write
    await writeTextAtomic(path, encodeText(pieces))
  }

  /** Resolves when every change so far is on the disk, or has failed to get there. Never rejects. */
  function flushLinks(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    if (!pending) return writes.settled()
    // Links are replaced and never changed, so this is the table as it is now.
    const taken = pending
    const pieces = textOf([...taken.table], taken.updatedAt)
    pending = undefined
    return writes
      .run(() => write(pieces))
      .catch((error) => {
        console.error('[session] не удалось сохранить links.json:', error)
        // The next change or the application's end tries again.
        pending ??= taken
      })
  }

  return {
    loadLinks(): Promise<LinkTable> {
      loading ??= loadFromDisk()
      return loading
    },
    saveLinks(table: LinkTable) {
      if (isLocked) return
      pending = { table, updatedAt: Date.now() }
      timer ??= setTimeout(flushLinks, SAVE_DELAY_MS)
    },
    flushLinks,
  }
}
