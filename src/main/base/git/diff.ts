import { lstat, readFile } from 'node:fs/promises'
import { sha256 } from '#shared/platform'
import type { GitDiffRecord } from '#shared/project/git'
import { readableText } from './encodings.ts'
import { DIFF_LIMIT, gitHunkPatches, textDiff } from './hunks.ts'
import { topLevelOrNone } from './repository.ts'
import { gitFileRevision, gitRevision, pathIn, repoPath, safeFile } from './revisions.ts'
import { gitLineOrEmpty } from './runner.ts'
import { errText, READ } from './status.ts'

/** Git looks this far for a zero byte to call a file binary. */
const BINARY_PROBE_BYTES = 8000
export const BINARY_LINE = /\n(?:Binary files [^\n]* differ|GIT binary patch)\n/

type DiffBody = Pick<GitDiffRecord, 'diff' | 'truncated' | 'binary' | 'error' | 'hunkIds'>

function untrackedDiffText(path: string, content: string): string {
  const text = content.replaceAll('\r\n', '\n')
  const lines = text ? text.replace(/\n$/, '').split('\n') : []
  // As git does: a line feed in the name would end the header, and its rest would be read as a line of the diff.
  const name = (side: string) => (path.includes('\n') ? JSON.stringify(side + path) : side + path)
  const head = `diff --git ${name('a/')} ${name('b/')}\nnew file mode 100644\n--- /dev/null\n+++ ${name('b/')}\n`
  if (lines.length === 0) return head
  const end = text.endsWith('\n') ? '' : '\\ No newline at end of file\n'
  return `${head}@@ -0,0 +1,${lines.length} @@\n+${lines.join('\n+')}\n${end}`
}

export function clipDiff(text: string): DiffBody {
  if (text.length <= DIFF_LIMIT) return { diff: text, truncated: false }
  const lineEnd = text.lastIndexOf('\n', DIFF_LIMIT)
  return { diff: `${text.slice(0, lineEnd < 0 ? DIFF_LIMIT : lineEnd)}\n`, truncated: true }
}

async function readUntracked(repo: string, path: string): Promise<DiffBody> {
  const file = await safeFile(repo, path)
  const entry = await lstat(file)
  if (!entry.isFile()) throw new Error('Не обычный файл')
  if (entry.size > DIFF_LIMIT) return { diff: '', truncated: true, error: 'файл больше 2 МБ' }
  const bytes = await readFile(file)
  if (bytes.subarray(0, BINARY_PROBE_BYTES).includes(0)) return { diff: '', binary: true }
  return clipDiff(untrackedDiffText(path, readableText(bytes)))
}

async function readDiff(repo: string, path: string, staged: boolean): Promise<DiffBody> {
  const diff = await textDiff(repo, path, staged, READ)
  if (!staged && !diff.text && !(await gitLineOrEmpty(repo, ['ls-files', '--', path]))) return readUntracked(repo, path)
  const hunkIds = gitHunkPatches(diff).map(({ id }) => id)
  return { ...clipDiff(diff.text), binary: BINARY_LINE.test(diff.text), hunkIds }
}

async function revisionsOf(repo: string, path: string) {
  const none = () => undefined
  const [revision, fileRevision] = await Promise.all([
    gitRevision(repo).catch(none),
    gitFileRevision(repo, path).catch(none),
  ])
  return { revision, fileRevision }
}

/** The index against HEAD when `staged`, else the working file against the index. Never rejects. */
export async function gitDiff(root: string, asked: string, { staged }: { staged: boolean }): Promise<GitDiffRecord> {
  const record: GitDiffRecord = { ok: false, path: asked, staged, diff: '', hunkIds: [] }
  try {
    record.path = repoPath(asked)
    const repo = await topLevelOrNone(root.trim())
    if (!repo) return { ...record, error: 'не git-репозиторий' }
    record.path = pathIn(repo, asked)
    const before = await revisionsOf(repo, record.path)
    const { hunkIds = [], ...body } = await readDiff(repo, record.path, staged)
    const after = await revisionsOf(repo, record.path)
    const stable = before.revision === after.revision && before.fileRevision === after.fileRevision
    const anchors = stable && !body.truncated && { diffRevision: sha256(body.diff), hunkIds }
    return { ...record, ok: true, ...body, ...(stable && before), ...anchors }
  } catch (error) {
    return { ...record, error: errText(error) }
  }
}
