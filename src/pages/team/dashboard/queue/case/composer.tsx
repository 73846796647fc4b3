import { useRef } from 'react'
import { Button, IconButton, replaceText, TextArea, tip } from '#pages/kit/ui'
import { useTypedText } from '#pages/model/chats'
import { send } from '../actions.ts'
import type { PaneRow } from '../service/records.ts'
import { answerTo, useQueue } from '../state.ts'
import './composer.css'

const GO_ON = 'продолжай'

export function quickReplies({ kind, options, replies }: Pick<PaneRow, 'kind' | 'options' | 'replies'>): string[] {
  if (options.length > 0) return []
  return kind === 'continue' && !replies.some((reply) => /продолж/i.test(reply)) ? [GO_ON, ...replies] : replies
}

function placeholder({ grow, proposal }: PaneRow, busy: boolean): string {
  if (busy) return 'Отправляю…'
  if (grow) return 'Поправьте: что уже сделано или о чём договорились'
  return proposal ? 'Или свой ответ агенту' : 'Ответ агенту'
}

export function focusAtEnd(box: HTMLTextAreaElement): void {
  box.focus()
  box.setSelectionRange(box.value.length, box.value.length)
}

/** The user's own answer to the agent. */
export function Composer({ row }: { row: PaneRow }) {
  const { id } = row
  const [draft, write] = useTypedText(answerTo(id))
  const busy = useQueue(({ sending }) => sending.has(id))
  const error = useQueue(({ errors }) => errors[id])
  const box = useRef<HTMLTextAreaElement>(null)
  const submit = () => void send(row, draft.trim())
  const replies = quickReplies(row)

  return (
    <div className="queue-composer" data-busy={busy || undefined}>
      <div className="queue-composer-box">
        <TextArea
          ref={box}
          data-composer={id}
          label="Ответ агенту"
          rows={1}
          placeholder={placeholder(row, busy)}
          readOnly={busy}
          value={draft}
          onChange={write}
          onEnter={submit}
        />
        <IconButton
          icon="send"
          label="Отправить в панель (Enter)"
          data-ready={(draft.trim() !== '' && !busy) || undefined}
          onClick={submit}
        />
      </div>
      {error && (
        <p className="queue-error" role="alert">
          {error}
        </p>
      )}
      {replies.length > 0 ? (
        <div className="queue-chips">
          {replies.map((reply) => (
            <Button
              key={reply}
              size="small"
              disabled={busy}
              {...tip('Вставить в ответ')}
              onClick={() => replaceText(box.current, reply)}
            >
              {reply}
            </Button>
          ))}
        </div>
      ) : (
        <small>Enter — отправить · Shift+Enter — новая строка</small>
      )}
    </div>
  )
}
