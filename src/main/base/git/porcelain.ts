// Reads what `git status --porcelain=v2 -z --branch` and `git diff --numstat -z` print.
import type { ChangedFile, FileStatus } from '#shared/project/git'

interface StatusEntry {
  path: string
  /** the letters of the index and of the working file */
  letters: string
  unmerged?: boolean
  changedInside?: boolean
  renamedFrom?: string
}

export interface Porcelain {
  head?: string
  upstream?: string
  hasCommits: boolean
  ahead?: number
  behind?: number
  entries: StatusEntry[]
}

type LineCounts = Pick<ChangedFile, 'add' | 'del' | 'binary'>

/** How many fields stand before the path: in a change, a rename and a conflict. */
const FIELDS_BEFORE_PATH: Record<string, number> = { 1: 8, 2: 9, u: 10 }

export const STATUS_OF: Record<string, FileStatus> = {
  M: 'modified',
  T: 'modified',
  A: 'added',
  D: 'deleted',
  R: 'renamed',
  C: 'copied',
  U: 'conflict',
}

function readHeader(status: Porcelain, name: string | undefined, value: string) {
  if (name === 'branch.oid') status.hasCommits = value !== '(initial)'
  if (name === 'branch.head') status.head = value
  if (name === 'branch.upstream') status.upstream = value
  const distance = name === 'branch.ab' && /^\+(\d+) -(\d+)$/.exec(value)
  if (distance) Object.assign(status, { ahead: Number(distance[1]), behind: Number(distance[2]) })
}

export function parsePorcelainV2(text: string): Porcelain {
  const status: Porcelain = { hasCommits: false, entries: [] }
  const records = text.split('\0').values()
  for (const record of records) {
    // Untracked files, of which there may be tens of thousands.
    if (record.startsWith('? ')) {
      status.entries.push({ path: record.slice(2), letters: '??' })
      continue
    }
    const fields = record.split(' ')
    const [kind = '', letters = ''] = fields
    const before = FIELDS_BEFORE_PATH[kind]
    if (kind === '#') readHeader(status, fields[1], fields.slice(2).join(' '))
    else if (before && fields.length > before) {
      const renamedFrom = kind === '2' ? records.next().value : undefined
      // Of a submodule: whether another commit is checked out in it, and whether its files have changed.
      const changedInside = /^S\.(?!\.\.)/.test(fields[2] ?? '')
      const path = fields.slice(before).join(' ')
      status.entries.push({ path, letters, unmerged: kind === 'u', changedInside, renamedFrom })
    }
  }
  return status
}

export function parseNumstat(text: string): Map<string, LineCounts> {
  const counts = new Map<string, LineCounts>()
  const records = text.split('\0').values()
  for (const record of records) {
    const [, add, del, named] = /^(\d+|-)\t(\d+|-)\t(.*)$/s.exec(record) ?? []
    if (named === undefined) continue
    // A rename names no path here: the earlier and the present one follow.
    if (!named) records.next()
    const path = named || (records.next().value ?? '')
    counts.set(path, add === '-' ? { binary: true } : { add: Number(add), del: Number(del) })
  }
  return counts
}

function changeOf(entry: StatusEntry, counts?: LineCounts): ChangedFile {
  const { path, letters, unmerged, changedInside, renamedFrom } = entry
  if (letters === '??') return { path, status: 'untracked', staged: false, unstaged: true }
  if (unmerged) return { path, status: 'conflict', staged: false, unstaged: true }
  const inIndex = STATUS_OF[letters.charAt(0)]
  const onDisk = STATUS_OF[letters.charAt(1)]
  const status = onDisk ?? inIndex ?? 'modified'
  return {
    path,
    status,
    staged: !!inIndex,
    unstaged: !!onDisk,
    ...(renamedFrom && { renamedFrom }),
    ...(changedInside && { changedInside }),
    ...counts,
  }
}

/** One entry for each path. The working file wins over the index: it is what the user sees. */
export function mergeChanges(
  entries: readonly StatusEntry[],
  unstaged: ReadonlyMap<string, LineCounts>,
  staged: ReadonlyMap<string, LineCounts>,
): ChangedFile[] {
  const files = new Map<string, ChangedFile>()
  for (const entry of entries) {
    const file = changeOf(entry, unstaged.get(entry.path) ?? staged.get(entry.path))
    // After `git rm --cached` a path comes twice, as deleted and as untracked; its deletion can be committed.
    if (files.get(file.path)?.staged) file.staged = true
    files.set(file.path, file)
  }
  const { compare } = new Intl.Collator()
  return [...files.values()].sort((a, b) => compare(a.path, b.path))
}
