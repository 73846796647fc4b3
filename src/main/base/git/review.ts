import { projectText } from '#main/base/path-guards'
import { objectOrEmpty } from '#shared/base'
import { parseUnifiedDiff } from '#shared/project/diff'
import type { GitDiffRecord, ListedComment, ReviewAnchor, ReviewComment, ReviewInput } from '#shared/project/git'
import { isUuid } from '#shared/team/tasks'
import { gitDiff } from './diff.ts'
import { openJournal } from './journal.ts'
import { topLevelOf } from './repository.ts'
import { repoPath } from './revisions.ts'
import { runGit } from './runner.ts'
import { withGitWrite } from './write-lock.ts'

const TEXT_LENGTH = 8000
const QUOTE_LENGTH = 2000
/** So many lines to each side tell a line from others like it. */
const MOST_BESIDE = 10
const MOST_COMMENTS = 5000
const MOST_HANDED_OVER = 100
const CLOSED_KEPT_MS = 30 * 24 * 60 * 60 * 1000
const INSTRUCTION =
  'Исправь выбранные замечания к текущему diff. Перед правкой снова проверь указанные файлы и строки. ' +
  'Не делай push/deploy. Не изменяй код вне замечаний без отдельного запроса.'

/** HEAD and the index are not compared: work on other files makes no comment stale. */
const matches = (anchor: ReviewAnchor, diff: GitDiffRecord): boolean =>
  !diff.binary &&
  !!(diff.revision && diff.fileRevision && diff.diffRevision) &&
  anchor.fileRevision === diff.fileRevision &&
  anchor.diffRevision === diff.diffRevision

function checkedInput(input: unknown): ReviewInput {
  const { id, text, anchor: given, quote } = objectOrEmpty(input)
  if (!isUuid(id) || typeof text !== 'string' || !text.trim() || text.length > TEXT_LENGTH) {
    throw new Error('Введите замечание до 8000 символов')
  }
  const { side, line, staged, path } = objectOrEmpty(given)
  if (
    (side !== 'old' && side !== 'new') ||
    !Number.isInteger(line) ||
    Number(line) < 1 ||
    typeof staged !== 'boolean'
  ) {
    throw new Error('Выберите строку diff')
  }
  const anchor = { ...(given as ReviewAnchor), path: repoPath(path) }
  return { id, anchor, text: text.trim(), ...(typeof quote === 'string' && { quote }) }
}

/** Those of the working file, or of what is `staged`. */
async function linesIn(repo: string, path: string, staged = false): Promise<string[]> {
  const read = () => (staged ? runGit(repo, ['cat-file', '--filters', `:${path}`]) : projectText(repo, path))
  const text = await read().catch(() => undefined)
  return text?.split(/\r?\n/).map((line) => line.slice(0, QUOTE_LENGTH)) ?? []
}

/** The places of a line that has these around it. */
const placesOf = (lines: readonly string[], { lines: wanted, above }: Required<ReviewComment>['known']): number[] =>
  wanted.length > 0
    ? lines.flatMap((_, at) => (wanted.every((line, i) => lines[at - above + i] === line) ? at + 1 : []))
    : []

/**
 * In a list each entry may have such a line: only the lines beside it tell which one is meant. `isSeen`: they are still those
 * that the user saw.
 */
function knownBy(lines: readonly string[], line: number, quote: string, isSeen: boolean): ReviewComment['known'] {
  if (lines[line - 1] !== quote) return undefined
  if (!isSeen) return placesOf(lines, { lines: [quote], above: 0 }).length > 1 ? { lines: [], above: 0 } : undefined
  for (let reach = 0; ; reach++) {
    const above = Math.min(reach, line - 1)
    const known = { lines: lines.slice(line - 1 - above, line + reach), above }
    if (reach === MOST_BESIDE || placesOf(lines, known).length === 1) return known
  }
}

/** Where the commented line is now; nothing when it was changed, or stands in several places. */
async function lineNow(repo: string, { anchor: { path, side, line }, quote, known }: ReviewComment) {
  // A line that was taken out is in the diff alone.
  if (side === 'old') return
  const places = placesOf(await linesIn(repo, path), known ?? { lines: [quote], above: 0 })
  if (places.includes(line)) return line
  return places.length === 1 ? places[0] : undefined
}

/** `inFile`: by the working file's lines, also where the comment is on what is staged. */
async function withStaleness(repo: string, comments: readonly ReviewComment[], inFile = false) {
  const diffs = new Map<string, GitDiffRecord>()
  const listed: ListedComment[] = []
  for (const comment of comments) {
    const { path, staged, side } = comment.anchor
    const key = `${staged}:${path}`
    const diff = diffs.get(key) ?? (await gitDiff(repo, path, { staged }))
    diffs.set(key, diff)
    const isAsSeen = matches(comment.anchor, diff) && !(inFile && staged && side === 'new')
    const line = isAsSeen ? comment.anchor.line : await lineNow(repo, comment)
    const anchor = line === undefined ? comment.anchor : { ...comment.anchor, line }
    listed.push({ ...comment, anchor, stale: line === undefined })
  }
  return listed
}

function quoteAt({ side, line }: ReviewAnchor, diff: string): string {
  const lines = parseUnifiedDiff(diff).flatMap(({ hunks }) => hunks.flatMap((hunk) => hunk.lines))
  const found = lines.find(({ oldNo, newNo }) => (side === 'new' ? newNo : oldNo) === line)
  if (!found) throw new Error('Строки нет в показанном diff')
  return found.text.slice(0, QUOTE_LENGTH)
}

function blockOf({ anchor: { path, side, line }, quote, text, stale }: ListedComment): string {
  const removed = side === 'old' ? ' (удалённая)' : ''
  const changed = stale ? '; с тех пор она изменилась' : ''
  return [`${path}, строка ${line}${removed}${changed}`, `> ${quote}`, text].join('\n')
}

/** Comments on lines of diffs, in one journal for each working tree. */
export class ReviewService {
  constructor(private readonly folder: string) {}

  /** Without a path: the open ones of all files. */
  async list(root: string, path?: unknown): Promise<ListedComment[]> {
    const wanted = path ? repoPath(path) : undefined
    const repo = await topLevelOf(root)
    const { comments } = await this.journalOf(repo)
    return withStaleness(
      repo,
      comments.filter(({ anchor, resolvedAt }) => (wanted ? anchor.path === wanted : !resolvedAt)),
    )
  }

  async add(root: string, input: unknown): Promise<ListedComment> {
    const { id, anchor, text, quote: seen } = checkedInput(input)
    return withGitWrite(root, async (repo) => {
      const { comments, save } = await this.journalOf(repo)
      const diff = await gitDiff(repo, anchor.path, anchor)
      const earlier = comments.find((comment) => comment.id === id)
      if (earlier) {
        const same = earlier.text === text && JSON.stringify(earlier.anchor) === JSON.stringify(anchor)
        if (!same) throw new Error('Идентификатор уже использован другим замечанием')
        return { ...earlier, stale: !matches(anchor, diff) }
      }
      const createdAt = Date.now()
      const kept = comments.filter(({ resolvedAt = createdAt }) => createdAt - resolvedAt <= CLOSED_KEPT_MS)
      if (kept.length >= MOST_COMMENTS) throw new Error('Лимит журнала замечаний: 5000')
      const isFresh = matches(anchor, diff)
      if (!isFresh && (diff.diff || seen === undefined)) {
        throw new Error('Diff изменился. Обновите его перед добавлением замечания.')
      }
      const quote = isFresh ? quoteAt(anchor, diff.diff) : (seen ?? '').slice(0, QUOTE_LENGTH)
      const isSeen = isFresh || (!anchor.staged && anchor.fileRevision === diff.fileRevision)
      const lines = anchor.side === 'new' ? await linesIn(repo, anchor.path, anchor.staged) : []
      const known = knownBy(lines, anchor.line, quote, isSeen)
      const comment = { id, anchor, text, quote, ...(known && { known }), createdAt }
      await save([...kept, comment])
      return { ...comment, stale: !isFresh }
    })
  }

  async resolve(root: string, id: unknown, resolved: unknown): Promise<void> {
    if (!isUuid(id) || typeof resolved !== 'boolean') throw new Error('Некорректное замечание')
    await withGitWrite(root, async (repo) => {
      const { comments, save } = await this.journalOf(repo)
      const comment = comments.find((known) => known.id === id)
      if (!comment) throw new Error('Замечание не найдено')
      comment.resolvedAt = resolved ? (comment.resolvedAt ?? Date.now()) : undefined
      await save(comments)
    })
  }

  /** The text that asks an agent to mend what the comments say. The user reads it too, in his draft. */
  async feedback(root: string, ids: unknown): Promise<string> {
    if (!Array.isArray(ids) || ids.length === 0 || ids.length > MOST_HANDED_OVER || new Set(ids).size < ids.length) {
      throw new Error('Выберите от 1 до 100 замечаний')
    }
    const repo = await topLevelOf(root)
    const { comments } = await this.journalOf(repo)
    const open = ids.flatMap((id) => comments.find((comment) => comment.id === id && !comment.resolvedAt) ?? [])
    if (open.length < ids.length) throw new Error('Замечания устарели или уже закрыты. Проверьте актуальный diff.')
    return [INSTRUCTION, ...(await withStaleness(repo, open, true)).map(blockOf)].join('\n\n')
  }

  private async journalOf(repo: string) {
    const damaged = 'Повреждён журнал замечаний; исходный файл сохранён'
    const { entries: comments, save } = await openJournal<ReviewComment>(this.folder, repo, 'comments', damaged)
    return { comments, save }
  }
}
