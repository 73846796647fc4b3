import { join } from 'node:path'
import { assertPlainPath, holdInside, resolveRoot } from '#main/base/path-guards'
import { fileFailure, requireDisk } from '#shared/platform'
import type { FsSearchResult } from '#shared/project/files'
import { type FoundLine, gitGrep } from './git-grep.ts'
import { BINARY_TEST_BYTES, looksBinary, readStart } from './read.ts'
import { walkFiles } from './walk.ts'

const MOST_HITS = 2000
/** A minified file must not flood the page. */
const HIT_CHARACTERS = 400
/** Without git every file goes through this process: these two bound the work. */
const WALK_CAP = 20_000
const SEARCH_FILE_CAP = 512 * 1024
const FILES_AT_ONCE = 8

/** Empty for a file that is binary or unreadable; nothing for a text that is too long. */
const searchedText = (top: string, name: string): Promise<string | undefined> =>
  holdInside(top, join(top, name), 'file', async (file) => {
    const facts = await file.stat()
    if (!facts.isFile()) return ''
    const isTooLong = facts.size > SEARCH_FILE_CAP
    const bytes = await readStart(file, isTooLong ? BINARY_TEST_BYTES : facts.size)
    if (looksBinary(bytes)) return ''
    return isTooLong ? undefined : bytes.toString()
  }).catch(() => '')

const linesWith = (name: string, whole: string, lowerQuery: string): FoundLine[] =>
  whole.toLowerCase().includes(lowerQuery)
    ? whole
        .split('\n')
        .flatMap((text, at) => (text.toLowerCase().includes(lowerQuery) ? { name, line: at + 1, text } : []))
    : []

async function searchByWalking(root: string, query: string, enough: number) {
  const top = await resolveRoot(root)
  const names = await walkFiles(top, WALK_CAP)
  let found: FoundLine[] = []
  let partial = names.length === WALK_CAP
  for (let at = 0; at < names.length && found.length < enough; at += FILES_AT_ONCE) {
    const next = names.slice(at, at + FILES_AT_ONCE)
    const texts = await Promise.all(next.map((name) => searchedText(top, name)))
    partial ||= texts.includes(undefined)
    found = found.concat(texts.flatMap((text = '', place) => linesWith(next[place]!, text, query.toLowerCase())))
  }
  return { found, partial }
}

/** The lines that hold a text, in either case: through git in a repository, else by reading the files. */
export async function fsSearch(root: string, query: string, { limit }: { limit: number }): Promise<FsSearchResult> {
  const wanted = query.replace(/^[\r\n]+|[\r\n]+$/g, '')
  // Nothing of several lines stands in one. Git would take them for as many questions, and an empty one fits every line.
  if (!wanted.trim() || /[\r\n]/.test(wanted)) return { ok: true, hits: [], truncated: false }
  const most = Math.min(Math.max(1, Math.floor(limit)), MOST_HITS)
  try {
    const folder = assertPlainPath(root)
    await requireDisk(folder)
    const ofGit = await gitGrep(folder, wanted, most + 1)
    const { found, partial } = ofGit
      ? { found: ofGit, partial: false }
      : await searchByWalking(folder, wanted, most + 1)
    const hits = found
      .slice(0, most)
      .map(({ name, line, text }) => ({ path: join(folder, name), line, text: text.slice(0, HIT_CHARACTERS) }))
    return { ok: true, hits, truncated: partial || found.length > most }
  } catch (error) {
    return { ok: false, hits: [], truncated: false, error: fileFailure(error) }
  }
}
