import { type ReactNode, useState } from 'react'
import { fmtSince } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import {
  AIMED_CLICKS_ONLY,
  IconButton,
  ListEmpty,
  ListHeading,
  ListItem,
  ListPopover,
  tip,
  useClock,
} from '#pages/kit/ui'
import { useChatMetas } from '#pages/model/chats'
import { openSettings } from '#pages/model/modes'
import { kindOf } from '#pages/model/panes'
import { findPane } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { type Activity, useActivityTexts, useAgentActivity } from '#pages/model/statuses'
import { gotoPane, useStore } from '#pages/model/workspaces'
import type { AttentionItem, AttentionReason } from '#shared/programs/harness'
import { gotoAttention, isNotice, useOtherAttention } from './list.ts'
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
  <ListItem
    className={`bell-${kind}`}
    sign={
      <>
        <span className="bell-dot" />
        {sign}
      </>
    }
    label={name}
    detail={text}
    aside={fmtSince(since)}
    onClick={onClick}
    {...(hint && tip(hint))}
    {...AIMED_CLICKS_ONLY}
  />
)

interface ChatRowProps {
  item: AttentionItem
  kind: 'wait' | 'done' | 'fail'
  onLeave(): void
}

function signOf({ kind, refId, agentId }: AttentionItem): [sign: ReactNode, word: string] {
  if (kind === 'pane') {
    const place = findPane(useStore.getState().workspaces, refId)
    return [<Icon key="pane" name={place ? kindOf(place.pane).icon : 'bell'} size={13} />, place?.workspace.name ?? '']
  }
  if (!agentId) return [<Icon key="thread" name="claude" size={13} style={{ fill: 'var(--accent)' }} />, 'тред']
  const sign = (
    <span key="agent" className="bell-agent">
      ◉
    </span>
  )
  return [sign, 'агент']
}

function ChatRow({ item, kind, onLeave }: ChatRowProps) {
  const [sign, word] = signOf(item)
  return (
    <RowFrame
      kind={kind}
      sign={sign}
      name={[item.title || 'Тред', word, REASONS[item.reason] ?? REASONS.waiting].filter(Boolean).join(' · ')}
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

function Row({ entry: { workspace, pane, since }, text = '', kind, onGo }: RowProps) {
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
  const activity = useAgentActivity()
  const chats = useOtherAttention()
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
        <ListPopover at={anchor} align="end" label="Уведомления" className="bell-panel" onClose={close}>
          <BellPanel groups={groups} notifies={notifies} onLeave={close} />
        </ListPopover>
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
  const texts = useActivityTexts([...waiting, ...finished])
  useClock(REDRAW_MS)
  const chatsWork = useChatMetas(({ metas }) => metas.some(({ status }) => status === 'working'))

  const go = (workspaceId: string, paneId: string): void => {
    onLeave()
    gotoPane(workspaceId, paneId)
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
      {total === 0 && (
        <ListEmpty>
          {chatsWork
            ? 'Ни один агент не ждёт ответа. В чатах ещё идёт работа.'
            : 'Пока тихо: ни один агент не ждёт ответа и никто не работает.'}
        </ListEmpty>
      )}
      {waitCount > 0 && (
        <section>
          <ListHeading>Ждут вас · {waitCount}</ListHeading>
          {chatWaits.map((item) => (
            <ChatRow key={item.id} item={item} kind="wait" onLeave={onLeave} />
          ))}
          {panes(waiting, 'wait')}
        </section>
      )}
      {working.length > 0 && (
        <section>
          <ListHeading>Работают · {working.length}</ListHeading>
          {panes(working, 'work')}
        </section>
      )}
      {finished.length + finishedChats.length > 0 && (
        <section>
          <ListHeading>Закончили</ListHeading>
          {finishedChats.map((item) => (
            <ChatRow key={item.id} item={item} kind={item.reason === 'error' ? 'fail' : 'done'} onLeave={onLeave} />
          ))}
          {panes(finished, 'done')}
        </section>
      )}
      <hr />
      <ListItem
        sign={<Icon name="gear" />}
        label="Настройки уведомлений…"
        aside={notifies ? 'вкл' : 'выкл'}
        onClick={() => {
          onLeave()
          openSettings('notifications')
        }}
      />
    </>
  )
}
