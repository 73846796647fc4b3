import { type FormEvent, useCallback, useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, Hint, Notice, TextArea, useLoad } from '#pages/kit/ui'
import { useChatSessions } from '#pages/model/chats'
import type { GitDiffRecord, ListedComment, ReviewAnchor } from '#shared/project/git'
import { useWork } from './use-work.ts'

const MISSING = 'Установите полный выпуск'

/** The id changes with the text: sent again as it is a comment is stored once, edited it is a new one. */
const draftOf = (text: string) => ({ id: crypto.randomUUID(), text })

interface LineReviewProps {
  root: string
  path: string
  record?: GitDiffRecord
  /** the line that the user picked */
  anchor?: ReviewAnchor
  chatId?: string
  onClear(): void
}

/** The comments on one file, the form for a new one, and their way into the chat's draft. */
export function LineReview({ root, path, record, anchor, chatId, onClear }: LineReviewProps) {
  const { revision, fileRevision, diffRevision } = record ?? {}
  // biome-ignore lint/correctness/useExhaustiveDependencies: another diff may make comments stale, or fresh again
  const list = useCallback(() => yelto.reviewList(root, path), [root, path, revision, diffRevision])
  const { value: comments = [], error, reload } = useLoad(list)
  const { busy, outcome, run } = useWork()
  const [draft, setDraft] = useState(() => draftOf(''))

  const unresolved = comments.filter(({ resolvedAt }) => !resolvedAt)
  const openIds = unresolved.filter(({ stale }) => !stale).map(({ id }) => id)
  const outdated =
    anchor?.revision !== revision || anchor?.fileRevision !== fileRevision || anchor?.diffRevision !== diffRevision

  async function handOver(to: string) {
    if (!knows('reviewFeedback')) throw new Error(MISSING)
    const text = await yelto.reviewFeedback(root, openIds)
    const chats = useChatSessions.getState()
    chats.setDraft(to, chats.drafts[to] ? `${chats.drafts[to]}\n\n${text}` : text)
    return 'Добавлено в черновик. Проверьте и отправьте сообщение агенту.'
  }

  function save(event: FormEvent) {
    event.preventDefault()
    let saved = false
    const add = async (): Promise<undefined> => {
      if (!knows('reviewAdd') || !anchor) throw new Error(MISSING)
      await yelto.reviewAdd(root, { ...draft, anchor })
      saved = true
    }
    // The form stays until the list has the comment, which would seem lost in between.
    void run(add, async () => {
      await reload()
      if (!saved) return
      setDraft(draftOf(''))
      onClear()
    })
  }

  const toggle = ({ id, resolvedAt }: ListedComment) =>
    run(async () => void (await yelto.reviewResolve(root, id, !resolvedAt)), reload)

  const label = anchor && `Замечание к строке ${anchor.line} (${anchor.side === 'new' ? 'новая' : 'старая'})`
  return (
    <section className="review" aria-label="Замечания">
      <header>
        <h3>Замечания · {unresolved.length}</h3>
        {chatId && openIds.length > 0 && (
          <Button size="small" disabled={busy} onClick={() => run(() => handOver(chatId), reload)}>
            В черновик агенту ({openIds.length})
          </Button>
        )}
      </header>
      {outcome && <Notice kind={outcome.kind}>{outcome.text}</Notice>}
      {error && <Notice kind="fail">{error}</Notice>}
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
            value={draft.text}
            onChange={(text) => setDraft(draftOf(text))}
          />
          {outdated && <Notice kind="fail">Diff изменился. Выберите строку заново; текст замечания сохранён.</Notice>}
          <div className="changes-buttons">
            <Button size="small" kind="primary" type="submit" disabled={busy || outdated || !draft.text.trim()}>
              Сохранить замечание
            </Button>
            <Button size="small" onClick={onClear}>
              Отмена
            </Button>
          </div>
        </form>
      )}
      {!anchor && comments.length === 0 && <Hint>Нажмите «+» у строки diff, чтобы оставить замечание.</Hint>}
      {comments.map((comment) => (
        <CommentCard key={comment.id} comment={comment} busy={busy} onToggle={() => toggle(comment)} />
      ))}
    </section>
  )
}

function CommentCard({ comment, busy, onToggle }: { comment: ListedComment; busy: boolean; onToggle(): void }) {
  const { anchor, quote, text, stale, resolvedAt } = comment
  const marks = [anchor.staged ? 'индекс' : 'рабочая копия', stale && 'устарело', resolvedAt && 'закрыто']
  return (
    <article data-closed={resolvedAt ? true : undefined}>
      <header>
        <Hint>{[`Строка ${anchor.line}`, ...marks].filter(Boolean).join(' · ')}</Hint>
        <Button size="small" kind="quiet" disabled={busy} onClick={onToggle}>
          {resolvedAt ? 'Открыть снова' : 'Закрыть замечание'}
        </Button>
      </header>
      <code>{quote}</code>
      <p>{text}</p>
    </article>
  )
}
