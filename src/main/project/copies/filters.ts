// Git has some files in another form than the disk: a filter such as nbstripout keeps the outputs of notebooks out of it. Git
// takes such a file for unchanged, and would write over what is in no commit.
import { join } from 'node:path'
import { filesOf, filtersOf, isSameIn, runGitBytes, type Version } from '#main/base/git'
import { listOrEmpty, objectOrEmpty, parsedOrNothing } from '#shared/base'
import type { PaneCopy } from './pane-copy.ts'
import { idOf, joinedLines, WHOLE } from './text-merge.ts'
import { type Content, contentAt } from './working-tree.ts'

/** These have the whole file elsewhere, and git a note of where. */
const STORES = ['lfs', 'annex']

export async function filteredAmong(repo: string, paths: readonly string[]): Promise<Set<string>> {
  const filters = await filtersOf(repo, paths)
  return new Set(paths.filter((path) => filters.has(path) && !STORES.includes(filters.get(path)!)))
}

/** A version as git would write it into the working file. */
export async function contentOf(repo: string, path: string, version: Version): Promise<Content | undefined> {
  if (!version) return undefined
  const bytes = await runGitBytes(repo, ['cat-file', '--filters', `--path=${path}`, idOf(version)], WHOLE)
  return { bytes, mode: version.startsWith('100755') ? 0o755 : 0o644 }
}

type Cell = Record<string, unknown>

const cellsIn = (notebook: unknown): Cell[] => listOrEmpty(objectOrEmpty(notebook).cells).map(objectOrEmpty)
const sourceOf = ({ source }: Cell) => (Array.isArray(source) ? source.join('') : String(source))
const wordsOf = (cell: Cell) => new Set(sourceOf(cell).match(/[\p{L}\d_]+/gu))

const isSame = (former: Cell, cell: Cell) => sourceOf(former) === sourceOf(cell)
/** Somebody has gone on with the former one. The numbers of cells tell nothing: nbstripout counts them anew. */
function isFurther(former: Cell, cell: Cell): boolean {
  const [before, now] = [wordsOf(former), wordsOf(cell)]
  return before.size > 0 && [...before].filter((word) => now.has(word)).length >= before.size / 2
}

const isCode = ({ outputs }: Cell) => Array.isArray(outputs)
const codeIn = (content: Buffer | undefined): Cell[] =>
  cellsIn(parsedOrNothing(content?.toString() ?? '')).filter(isCode)
const outputsOf = ({ outputs }: Cell) => listOrEmpty(outputs).map(objectOrEmpty)

/** Which run of the agent's was that of the cell: 0 for none, and for one that failed, as it may without the user's data. */
function runOf(cell: Cell | undefined): number {
  const hasFailed = cell && outputsOf(cell).some(({ output_type }) => output_type === 'error')
  return typeof cell?.execution_count === 'number' && !hasFailed ? cell.execution_count : 0
}

const giveOutputs = (cell: Cell, { outputs, execution_count }: Cell) =>
  Object.assign(cell, { outputs, execution_count })

/**
 * A notebook with the outputs of another one. As lines, cells are so much alike that git would give some to a wrong cell. What the
 * agent has run in its copy, `tried`, after a cell with new code goes first: the others are of a former state.
 */
function withOutputs(own: Buffer, next: Buffer, tried?: Buffer): Buffer | undefined {
  const text = next.toString()
  const notebook = parsedOrNothing(text)
  const left = new Set(codeIn(own))
  const known = new Set([...left].map(sourceOf))
  const code = cellsIn(notebook).filter(isCode)
  // Git knows the outputs of all others.
  const empty = new Set(code.filter((cell) => outputsOf(cell).length === 0))
  if (left.size === 0 || empty.size === 0) return undefined
  const fresh = new Map<Cell, Cell>()
  const run = new Set(codeIn(tried))
  let since = 0
  for (const cell of code) {
    const twin = [...run].find((former) => isSame(former, cell))
    // Many cells say the same, such as "df.head()", and each shows something else.
    if (twin) run.delete(twin)
    const at = runOf(twin)
    const isNew = sourceOf(cell).trim() !== '' && !known.has(sourceOf(cell))
    if (isNew) since = Math.max(since, at || Number.POSITIVE_INFINITY)
    const isFresh = at > 0 && (isNew || (since > 0 && at >= since))
    if (twin && isFresh && empty.has(cell)) fresh.set(cell, twin)
  }
  for (const isTwin of [isSame, isFurther]) {
    for (const cell of empty) {
      const twin = [...left].find((former) => isTwin(former, cell))
      if (!twin) continue
      left.delete(twin)
      empty.delete(cell)
      giveOutputs(cell, twin)
    }
  }
  for (const [cell, twin] of fresh) giveOutputs(cell, twin)
  return Buffer.from(JSON.stringify(notebook, null, 1) + /\s*$/.exec(text)![0])
}

/** The user may have computed for hours what only his own file shows. */
function lacksOutputs(notebook: Buffer, own: Buffer): boolean {
  const shownIn = (content: Buffer) =>
    codeIn(content)
      .flatMap(outputsOf)
      .map((output) => JSON.stringify(output))
  const shown = new Set(shownIn(notebook))
  return shownIn(own).some((output) => !shown.has(output))
}

/**
 * A working file with what leads from one version to another, and with what git doesn't know of it. In lines where both meet the
 * coming version holds: nobody could commit the rest. Nothing when git knows all of it.
 */
export async function withUnknown(
  { repo, copy }: Pick<PaneCopy, 'repo' | 'copy'>,
  path: string,
  { bytes }: Content,
  [from, to]: readonly [from: Version, to: Version],
): Promise<Content | undefined> {
  const [known, next] = [await contentOf(repo, path, from), await contentOf(repo, path, to)]
  if (!known || !next || known.bytes.equals(bytes)) return undefined
  const notebook = path.endsWith('.ipynb')
    ? withOutputs(bytes, next.bytes, (await contentAt(join(copy, path)))?.bytes)
    : undefined
  return {
    ...next,
    bytes: notebook ?? (await joinedLines(repo, [bytes, known.bytes, next.bytes], '--theirs')) ?? next.bytes,
    ...(notebook && lacksOutputs(notebook, bytes) && { replaces: bytes }),
  }
}

/** A copy's notebooks with outputs that no commit has, and the main folder neither. */
export async function notebooksRunIn({ repo, copy, createdAt }: PaneCopy): Promise<string[]> {
  const notebooks = (await filesOf(copy)).filter((path) => path.endsWith('.ipynb'))
  const found: string[] = []
  for (const path of await filteredAmong(copy, notebooks)) {
    const own = await contentAt(join(copy, path))
    if (!own?.changedAt || own.changedAt < createdAt || (await isSameIn(repo, copy, path))) continue
    // Where the filter fails nobody can tell.
    const known = await contentOf(copy, path, `100644 HEAD:${path}`).catch(() => undefined)
    if (!known?.bytes.equals(own.bytes)) found.push(path)
  }
  return found
}
