// The names that Codex keeps for its sessions outside their files.

import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { forEachPaced } from '#main/base/timing'
import { objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { isHandshake } from '#shared/programs/canon'
import { asTitle, type Json, known } from '../fields.ts'
import { readBytes } from '../scan.ts'
import { hasColumns, openDatabase } from '../sqlite.ts'
import { promptTitle } from './format.ts'

const INDEX_MAX_BYTES = 2_097_152
const DB_CHUNK = 100
const BUSY_TIMEOUT_MS = 100
const STATE_DATABASE = /^state_(\d+)\.sqlite$/
const COLUMNS = { title: 'title', first_user_message: 'substr(first_user_message, 1, 400) AS first' }

interface ThreadNames {
  title?: string
  /** the first prompt */
  first?: string
}

const indexCaches = new Map<string, { size: number; parsedTo: number; titles: Map<string, string> }>()
/** An empty record marks an id that was asked for. */
const dbCaches = new Map<string, Map<string, ThreadNames>>()

/** The index only grows, so only its new lines are read. */
async function indexTitles(home: string): Promise<Map<string, string>> {
  const path = join(home, 'session_index.jsonl')
  const { size } = await stat(path)
  const before = indexCaches.get(home)
  if (before?.size === size) return before.titles
  const grown = before && size > before.size && size - before.parsedTo <= INDEX_MAX_BYTES
  const from = grown ? before.parsedTo : Math.max(0, size - INDEX_MAX_BYTES)
  const titles = grown ? before.titles : new Map<string, string>()
  const bytes = await readBytes(path, from, size - from)
  const whole = bytes.lastIndexOf('\n') + 1
  await forEachPaced(bytes.toString('utf8', 0, whole).split('\n'), (line) => {
    const { id, thread_name } = objectOrEmpty(parsedOrNothing(line))
    const title = asTitle(textOrEmpty(thread_name))
    if (typeof id === 'string' && title) titles.set(id, title)
  })
  indexCaches.set(home, { size, parsedTo: from + whole, titles })
  return titles
}

async function readThreads(path: string, ids: readonly string[], names: Map<string, ThreadNames>) {
  const db = openDatabase(path, { readonly: true, busyMs: BUSY_TIMEOUT_MS })
  try {
    const columns = Object.entries(COLUMNS).filter(([column]) => hasColumns(db, 'threads', [column]))
    const selected = ['id', ...columns.map(([, expression]) => expression)].join(', ')
    for (let from = 0; from < ids.length; from += DB_CHUNK) {
      const chunk = ids.slice(from, from + DB_CHUNK)
      const query = db.prepare(`SELECT ${selected} FROM threads WHERE id IN (${chunk.map(() => '?').join()})`)
      for (const row of query.all(chunk) as Json[]) {
        const id = textOrEmpty(row.id)
        // Codex names a session after its first message, also when that is our hand-off text.
        const title = isHandshake(textOrEmpty(row.title)) ? undefined : asTitle(textOrEmpty(row.title)) || undefined
        names.set(id, {
          ...names.get(id),
          ...known({ title, first: promptTitle(textOrEmpty(row.first)) || undefined }),
        })
      }
      await nextTurn()
    }
  } finally {
    db.close()
  }
}

async function dbNames(home: string, ids: readonly string[], changed: ReadonlySet<string>) {
  const names = dbCaches.get(home) ?? new Map<string, ThreadNames>()
  dbCaches.set(home, names)
  const asked = ids.filter((id) => !names.has(id) || changed.has(id))
  const files = asked.length > 0 ? await readdir(home).catch(() => []) : []
  const numberOf = (name: string) => Number(STATE_DATABASE.exec(name)?.[1])
  const databases = files.filter((name) => STATE_DATABASE.test(name)).sort((a, b) => numberOf(a) - numberOf(b))
  if (databases.length === 0) return names
  const found = new Map<string, ThreadNames>()
  // A database that is locked or has other tables only leaves sessions without a name.
  for (const name of databases) await readThreads(join(home, name), asked, found).catch(() => {})
  for (const id of asked) names.set(id, found.get(id) ?? {})
  return names
}

/** `changed`: sessions whose files have changed, which the databases are asked about again. */
export async function codexTitlesFor(
  home: string,
  ids: readonly string[],
  changed: ReadonlySet<string>,
): Promise<Map<string, ThreadNames>> {
  const titles = await indexTitles(home).catch(() => {
    indexCaches.delete(home)
    return new Map<string, string>()
  })
  const untitled = ids.filter((id) => !titles.has(id))
  const names = await dbNames(home, untitled, changed)
  return new Map(ids.map((id) => [id, { ...names.get(id), ...known({ title: titles.get(id) }) }]))
}
