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

const codeIn = (content: Buffer | undefined): Cell[] =>
  cellsIn(parsedOrNothing(content?.toString() ?? '')).filter(({ outputs }) => Array.isArray(outputs))
const hasFailed = ({ outputs }: Cell) =>
  listOrEmpty(outputs).some((output) => objectOrEmpty(output).output_type === 'error')

/**
 * A notebook with the outputs of another one. As lines, cells are so much alike that git would give some to a wrong cell. From the
 * first cell with new code on those are of a former state: there what the agent has seen in its copy, `tried`, goes first.
 */
function withOutputs(own: Buffer, next: Buffer, tried?: Buffer): Buffer | undefined {
  const text = next.toString()
  const notebook = parsedOrNothing(text)
  const left = new Set(codeIn(own))
  // Git knows the outputs of all others.
  const empty = new Set(cellsIn(notebook).filter(({ outputs }) => Array.isArray(outputs) && outputs.length === 0))
  if (left.size === 0 || empty.size === 0) return undefined
  const give = (cells: readonly Cell[], from: Set<Cell>, isTwin: typeof isSame) => {
    for (const cell of cells) {
      const twin = [...from].find((former) => isTwin(former, cell))
      if (!twin) continue
      from.delete(twin)
      empty.delete(cell)
      Object.assign(cell, { outputs: twin.outputs, execution_count: twin.execution_count })
    }
  }
  const cells = [...empty]
  const known = new Set([...left].map(sourceOf))
  const firstNew = cells.findIndex((cell) => !known.has(sourceOf(cell)))
  // Without the user's data it may have failed there.
  const run = codeIn(tried).filter((cell) => typeof cell.execution_count === 'number' && !hasFailed(cell))
  if (firstNew >= 0) give(cells.slice(firstNew), new Set(run), isSame)
  for (const isTwin of [isSame, isFurther]) give([...empty], left, isTwin)
  return Buffer.from(JSON.stringify(notebook, null, 1) + /\s*$/.exec(text)![0])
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
