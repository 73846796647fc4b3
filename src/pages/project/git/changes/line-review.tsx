import { type FormEvent, useCallback, useMemo } from 'react'
import { knows } from '#pages/kit/system'
import { Button, Hint, Notice, TextArea, useLoad } from '#pages/kit/ui'
import { useChatSessions, useTypedText } from '#pages/model/chats'
import type { GitDiffRecord, ListedComment } from '#shared/project/git'
import { type PickedLine, reviewPlace } from './store.ts'
import { useWork } from './use-work.ts'

const MISSING = 'Установите полный выпуск'

/** No more are handed over in one request. */
const MOST_AT_ONCE = 100

interface ReviewProps {
  root: string
  chatId?: string
}

/** `revision` tells when to read them anew. Without a path: those of all files. */
function useComments({ root, chatId }: ReviewProps, path: string | undefined, revision: unknown) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another diff may make comments stale, or fresh again
  const list = useCallback(() => yelto.reviewList(root, path), [root, path, revision])
  const { value: comments = [], error, reload } = useLoad(list)
  const work = useWork()
  const open = comments.filter(({ resolvedAt }) => !resolvedAt)

  async function handOver(to: string) {
    if (!knows('reviewFeedback')) throw new Error(MISSING)
    const ids = open.map(({ id }) => id)
    const texts: string[] = []
    while (ids.length > 0) texts.push(await yelto.reviewFeedback(root, ids.splice(0, MOST_AT_ONCE)))
    const text = texts.join('\n\n')
    const chats = useChatSessions.getState()
    chats.setDraft(to, chats.drafts[to] ? `${chats.drafts[to]}\n\n${text}` : text)
    return 'Добавлено в черновик. Проверьте и отправьте сообщение агенту.'
  }

  const head = (
    <>
      <header>
        <h3>Замечания · {open.length}</h3>
        {chatId && open.length > 0 && (
          <Button size="small" disabled={work.busy} onClick={() => work.run(() => handOver(chatId), reload)}>
            В черновик агенту ({open.length})
          </Button>
        )}
      </header>
      {work.outcome && <Notice kind={work.outcome.kind}>{work.outcome.text}</Notice>}
      {error && <Notice kind="fail">{error}</Notice>}
    </>
  )
  const cardOf = (comment: ListedComment) => (
    <CommentCard
      key={comment.id}
      comment={comment}
      named={!path}
      busy={work.busy}
      onToggle={() =>
        work.run(async () => void (await yelto.reviewResolve(root, comment.id, !comment.resolvedAt)), reload)
      }
    />
  )
  return { comments, open, head, cardOf, reload, ...work }
}

/** The open comments on all files: those on files that are committed by now have no diff to stand below. */
export function OpenComments({ revision, ...props }: ReviewProps & { revision: unknown }) {
  const { open, head, cardOf } = useComments(props, undefined, revision)
  if (open.length === 0) return null
  return (
    <section className="review" aria-label="Замечания">
      {head}
      {open.map(cardOf)}
    </section>
  )
}

interface LineReviewProps extends ReviewProps {
  path: string
  record?: GitDiffRecord
  picked?: PickedLine
  onClear(): void
}

/** The comments on one file, the form for a new one, and their way into the chat's draft. */
export function LineReview({ path, record, picked, onClear, ...props }: LineReviewProps) {
  const { root } = props
  const { revision, fileRevision, diffRevision } = record ?? {}
  const { anchor, quote } = picked ?? {}
  const { comments, head, cardOf, reload, busy, run } = useComments(props, path, `${revision}${diffRevision}`)
  const [text, setText] = useTypedText(reviewPlace(root, path))
  // Sent again as it is a comment is stored once, edited it is a new one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the id belongs to the text
  const id = useMemo(() => crypto.randomUUID(), [text])
  // Without any lines there is none to pick anew: the agent has committed them while the user wrote.
  const isGone = record?.diff === ''
  const outdated =
    !isGone &&
    (anchor?.revision !== revision || anchor?.fileRevision !== fileRevision || anchor?.diffRevision !== diffRevision)

  function save(event: FormEvent) {
    event.preventDefault()
    let saved = false
    const add = async (): Promise<undefined> => {
      if (!knows('reviewAdd') || !anchor) throw new Error(MISSING)
      await yelto.reviewAdd(root, { id, text, anchor, ...(isGone && { quote }) })
      saved = true
    }
    // The form stays until the list has the comment, which would seem lost in between.
    void run(add, async () => {
      await reload()
      if (!saved) return
      setText('')
      onClear()
    })
  }

  const label = anchor && `Замечание к строке ${anchor.line} (${anchor.side === 'new' ? 'новая' : 'старая'})`
  return (
    <section className="review" aria-label="Замечания">
      {head}
      {label && (
        <form key={label} onSubmit={save}>
          <Hint>{label}</Hint>
          <TextArea
            label={label}
            autoFocus
            required
            rows={3}
            maxLength={8000}
            disabled={busy}
            value={text}
            onChange={setText}
          />
          {outdated && <Notice kind="fail">Diff изменился. Выберите строку заново; текст замечания сохранён.</Notice>}
          <div className="changes-buttons">
            <Button size="small" kind="primary" type="submit" disabled={busy || outdated || !text.trim()}>
              Сохранить замечание
            </Button>
            <Button size="small" onClick={onClear}>
              Отмена
            </Button>
          </div>
        </form>
      )}
      {!anchor && comments.length === 0 && <Hint>Нажмите «+» у строки diff, чтобы оставить замечание.</Hint>}
      {comments.map(cardOf)}
    </section>
  )
}

interface CommentCardProps {
  comment: ListedComment
  /** With the name of its file. */
  named: boolean
  busy: boolean
  onToggle(): void
}

function CommentCard({ comment, named, busy, onToggle }: CommentCardProps) {
  const { anchor, quote, text, stale, resolvedAt } = comment
  const marks = [anchor.staged ? 'индекс' : 'рабочая копия', stale && 'устарело', resolvedAt && 'закрыто']
  return (
    <article data-closed={resolvedAt ? true : undefined}>
      <header>
        <Hint>{[named && anchor.path, `Строка ${anchor.line}`, ...marks].filter(Boolean).join(' · ')}</Hint>
        <Button size="small" kind="quiet" disabled={busy} onClick={onToggle}>
          {resolvedAt ? 'Открыть снова' : 'Закрыть замечание'}
        </Button>
      </header>
      <code>{quote}</code>
      <p>{text}</p>
    </article>
  )
}
