import { type CSSProperties, type KeyboardEvent, type PointerEvent, useEffect, useRef } from 'react'
import { TextArea } from '#pages/kit/ui'
import { type FinishNotice, holdsText } from '#shared/programs/notices'
import { NoticeText } from './notice-text.tsx'
import { canReply, setInteractive, useNotices } from './notices.ts'

/** The window has the keyboard by then. */
const FOCUS_DELAY_MS = 60

const EMPTY_TEXT: Partial<Record<FinishNotice['reason'], string>> = { exit: 'Процесс завершился' }

interface Props {
  notice: FinishNotice
  textHeight: number
  onStretch(event: PointerEvent): void
}

/** Tooltips here are native (`title`): one drawn in the page would cover the card. */
export function NoticeCard({ notice, textHeight, onStretch }: Props) {
  const { id, paneId, title, workspace, text, reason, sticky } = notice
  const open = useNotices(({ expandedId }) => expandedId === id)
  const { remove, expand } = useNotices.getState()
  const activate = () => {
    // In this order the main window gets the focus last.
    if (!holdsText(notice)) remove(id)
    else if (open) expand(undefined)
    yelto.notifyActivate(paneId, notice.target)
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the heading does the same by keyboard
    <article
      className="notice"
      data-open={open || undefined}
      title={open ? undefined : 'Перейти к этому терминалу'}
      onClick={open ? undefined : activate}
      onPointerDown={open ? () => setInteractive(true) : undefined}
    >
      {open && (
        // biome-ignore lint/a11y/noStaticElementInteractions: stretching is for the pointer
        <span
          className="notice-grip"
          title="Потяните, чтобы растянуть уведомление"
          onPointerDown={onStretch}
          // The reply keeps the focus.
          onMouseDown={(event) => event.preventDefault()}
        >
          ⤡
        </span>
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its heading is a button */}
      <header onClick={open ? activate : undefined}>
        <span className="notice-dot" data-reason={reason} />
        <button type="button" className="notice-title">
          {title}
        </button>
        <span className="notice-workspace">{workspace}</span>
        {sticky && !open && <span title="Висит, пока не ответите">📌</span>}
        <HeadButton
          sign={open ? '▾' : '▸'}
          label={open ? 'Свернуть' : 'Развернуть: весь ответ и поле ответа'}
          onClick={() => expand(open ? undefined : id)}
        />
        <HeadButton sign="✕" label="Убрать" onClick={() => remove(id)} />
      </header>
      <div className="notice-text ui-clamp" style={{ '--text-height': `${textHeight}px` } as CSSProperties}>
        {text ? <NoticeText text={text} paneId={paneId} /> : (EMPTY_TEXT[reason] ?? 'Агент закончил работу')}
      </div>
      {open && reason === 'idle' && canReply() && <Reply notice={notice} />}
    </article>
  )
}

interface HeadButtonProps {
  sign: string
  label: string
  onClick(): void
}

const HeadButton = ({ sign, label, onClick }: HeadButtonProps) => (
  <button
    type="button"
    className="ui-icon-button notice-button"
    title={label}
    aria-label={label}
    onClick={(event) => {
      event.stopPropagation()
      onClick()
    }}
  >
    {sign}
  </button>
)

function Reply({ notice: { id, paneId } }: { notice: FinishNotice }) {
  const reply = useNotices((store) => store.reply)
  const { setReply, expand, remove } = useNotices.getState()
  const field = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    const timer = setTimeout(() => field.current?.focus(), FOCUS_DELAY_MS)
    return () => clearTimeout(timer)
  }, [])

  const send = () => {
    if (!reply.trim()) return
    yelto.notifyReply(paneId, reply)
    setReply('')
    remove(id)
  }
  const foldOnEscape = ({ key, nativeEvent }: KeyboardEvent) => {
    if (key === 'Escape' && !nativeEvent.isComposing) expand(undefined)
  }
  return (
    <div className="notice-reply">
      <TextArea
        label="Ответ агенту"
        ref={field}
        value={reply}
        placeholder="Ответить агенту… (Enter — отправить, Shift+Enter — новая строка)"
        onChange={setReply}
        onEnter={send}
        onKeyDown={foldOnEscape}
      />
      <button
        type="button"
        className="ui-icon-button"
        title="Отправить в терминал"
        aria-label="Отправить в терминал"
        disabled={!reply.trim()}
        onClick={send}
      >
        ➤
      </button>
    </div>
  )
}
