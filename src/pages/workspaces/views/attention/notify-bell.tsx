import { type ReactNode, useEffect, useReducer, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { IconButton, Popover, tip } from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import type { AttentionItem, AttentionReason } from '#shared/harness'
import { type Activity, around } from '../around.ts'
import { kindOf } from '../pane-kinds.ts'
import { gotoAttention, useChatAttention } from './list.ts'
import './attention.css'

/** Finished panes and chats are news only while they are few. */
const FINISHED_SHOWN = 5
/** Elapsed times stay true to their words with this. */
const REDRAW_MS = 15_000

const REASONS: Record<AttentionReason, string> = {
  permission: 'ждёт разрешения',
  question: 'задал вопрос',
  waiting: 'ждёт вас',
  done: 'закончил',
  error: 'ошибка',
}

const isNotice = ({ reason }: AttentionItem): boolean => reason === 'done' || reason === 'error'

export function bellGroups(activity: readonly Activity[], chats: readonly AttentionItem[]) {
  const withStatus = (status: Activity['status']) => activity.filter((item) => item.status === status)
  const waiting = withStatus('waiting')
  const chatWaits = chats.filter((item) => !isNotice(item))
  const finishedChats = chats.filter((item) => isNotice(item) && !item.seen).slice(0, FINISHED_SHOWN)
  return {
    waiting,
    working: withStatus('working'),
    finished: withStatus('idle').slice(0, FINISHED_SHOWN),
    chatWaits,
    finishedChats,
    waitCount: waiting.length + chatWaits.length,
    total: activity.length + chatWaits.length + finishedChats.length,
  }
}

type RowKind = 'wait' | 'work' | 'done' | 'fail'

interface RowFrameProps {
  kind: RowKind
  sign: ReactNode
  name: string
  text: string
  hint: string
  since: number
  onClick(): void
}

const RowFrame = ({ kind, sign, name, text, hint, since, onClick }: RowFrameProps) => (
  <button type="button" className={`bell-row bell-${kind}`} onClick={onClick} {...(hint ? tip(hint) : {})}>
    <span className="bell-dot" />
    {sign}
    <span className="bell-text">
      <span>{name}</span>
      {text && <small>{text}</small>}
    </span>
    <small>{around.fmtSince(since)}</small>
  </button>
)

interface ChatRowProps {
  item: AttentionItem
  kind: 'wait' | 'done' | 'fail'
  onLeave(): void
}

export function ChatRow({ item, kind, onLeave }: ChatRowProps) {
  const [sign, word] = item.agentId
    ? [
        <span key="agent" className="bell-agent">
          ◉
        </span>,
        'агент',
      ]
    : [<Icon key="thread" name="claude" size={13} style={{ fill: 'var(--accent)' }} />, 'тред']
  return (
    <RowFrame
      kind={kind}
      sign={sign}
      name={`${item.title || 'Тред'} · ${word} · ${REASONS[item.reason] ?? REASONS.waiting}`}
      text={item.text}
      hint={item.text}
      since={item.ts}
      onClick={() => {
        onLeave()
        gotoAttention(item)
      }}
    />
  )
}

interface RowProps {
  entry: Activity
  /** The pane's last answer. */
  text?: string
  kind: 'wait' | 'work' | 'done'
  onGo(workspaceId: string, paneId: string): void
}

export function Row({ entry: { workspace, pane, since }, text = '', kind, onGo }: RowProps) {
  const { icon, color } = kindOf(pane)
  return (
    <RowFrame
      kind={kind}
      sign={<Icon name={icon} size={13} style={{ color }} />}
      name={`${pane.title} · ${workspace.name}`}
      text={text || (kind === 'wait' ? 'нужен ответ или разрешение' : '')}
      hint={text}
      since={since}
      onClick={() => onGo(workspace.id, pane.id)}
    />
  )
}

/** Who waits for the user, who works and who has finished. */
export function NotifyBell() {
  const activity = around.useAgentActivity()
  const chats = useChatAttention()
  const notifies = useSettingsStore(({ settings }) => settings.notifyOnFinish || settings.notifySystem)
  const [anchor, setAnchor] = useState<Element>()
  const groups = bellGroups(activity, chats)
  const label =
    groups.waitCount > 0
      ? `Ждут вас: ${groups.waitCount}`
      : notifies
        ? 'Уведомления включены — кто ждёт, кто работает'
        : 'Кто ждёт, кто работает — и настройка уведомлений'
  const close = (): void => setAnchor(undefined)
  return (
    <>
      <IconButton
        icon="bell"
        className={groups.waitCount > 0 ? 'bell bell-calls' : 'bell'}
        label={label}
        aria-label="Уведомления"
        aria-haspopup="dialog"
        aria-expanded={anchor !== undefined}
        onClick={({ currentTarget }) => setAnchor(anchor ? undefined : currentTarget)}
      />
      {anchor && (
        <Popover at={anchor} align="end" label="Уведомления" className="ui-menu bell-panel" onClose={close}>
          <BellPanel groups={groups} notifies={notifies} onLeave={close} />
        </Popover>
      )}
    </>
  )
}

interface BellPanelProps {
  groups: ReturnType<typeof bellGroups>
  notifies: boolean
  onLeave(): void
}

function BellPanel({ groups, notifies, onLeave }: BellPanelProps) {
  const { waiting, working, finished, chatWaits, finishedChats, waitCount, total } = groups
  const texts = around.useActivityTexts([...waiting, ...finished])
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    const timer = setInterval(redraw, REDRAW_MS)
    return () => clearInterval(timer)
  }, [])

  const go = (workspaceId: string, paneId: string): void => {
    onLeave()
    around.gotoPane(workspaceId, paneId)
  }
  const panes = (list: readonly Activity[], kind: RowProps['kind']) =>
    list.map((entry) => (
      <Row
        key={entry.pane.id}
        entry={entry}
        kind={kind}
        text={kind === 'work' ? undefined : texts[entry.pane.id]}
        onGo={go}
      />
    ))
  return (
    <>
      {total === 0 && <p className="bell-quiet">Пока тихо: ни один агент не ждёт ответа и никто не работает.</p>}
      {waitCount > 0 && (
        <section>
          <h3>Ждут вас · {waitCount}</h3>
          {chatWaits.map((item) => (
            <ChatRow key={item.id} item={item} kind="wait" onLeave={onLeave} />
          ))}
          {panes(waiting, 'wait')}
        </section>
      )}
      {working.length > 0 && (
        <section>
          <h3>Работают · {working.length}</h3>
          {panes(working, 'work')}
        </section>
      )}
      {finished.length + finishedChats.length > 0 && (
        <section>
          <h3>Закончили</h3>
          {finishedChats.map((item) => (
            <ChatRow key={item.id} item={item} kind={item.reason === 'error' ? 'fail' : 'done'} onLeave={onLeave} />
          ))}
          {panes(finished, 'done')}
        </section>
      )}
      <hr />
      <button
        type="button"
        className="bell-row"
        onClick={() => {
          onLeave()
          openSettings('notifications')
        }}
      >
        <Icon name="gear" />
        <span className="bell-text">Настройки уведомлений…</span>
        <small>{notifies ? 'вкл' : 'выкл'}</small>
      </button>
    </>
  )
}
