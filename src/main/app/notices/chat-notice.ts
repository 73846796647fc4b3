import type { Notifications } from '#desktop'
import type { ChatAttention } from '#main/programs/chats'
import type { ChatMeta } from '#shared/programs/chats'
import type { FinishNotice, NoticeTarget } from '#shared/programs/notices'
import type { AppSettings } from '#shared/programs/settings'

const BODY_LENGTH = 200

const WAITING = { wantedBy: 'notifyNeedsYou', ending: 'ждёт вас' } as const
const KINDS = {
  permission: WAITING,
  question: WAITING,
  waiting: WAITING,
  error: { wantedBy: 'notifyErrors', ending: 'ошибка' },
  done: { wantedBy: 'notifyDone', ending: 'готово' },
} as const

export interface ChatNoticeDeps {
  settings: AppSettings
  /** Some window of the application has the focus. */
  isInFront: boolean
  notifications: Notifications
  showCard(notice: FinishNotice): void
  open(target: NoticeTarget): void
}

/** Tells a user who is elsewhere that a chat waits, has failed or has finished. */
export function notifyChat({ reason, text }: ChatAttention, chat: ChatMeta, deps: ChatNoticeDeps): void {
  const { settings, notifications } = deps
  const kind = KINDS[reason]
  if (!settings[kind.wantedBy] || deps.isInFront) return
  const { id, title, agentId, workspaceId } = chat
  const target: NoticeTarget = { kind: 'chat', id, agentId, workspaceId }
  const ts = Date.now()
  deps.showCard({
    id: `chat-${id}-${ts.toString(36)}`,
    paneId: '',
    title,
    workspace: chat.kind === 'agent' ? 'Агент' : 'Тред',
    text,
    reason,
    sticky: kind === WAITING && settings.notifyStickyUntilReply,
    ts,
    target,
  })
  if (!settings.notifySystem || !notifications.supported()) return
  try {
    const notice = { title: `${title} — ${kind.ending}`, body: text.slice(0, BODY_LENGTH), silent: true }
    notifications.show(notice, () => deps.open(target))
  } catch (error) {
    console.error('[chat] системное уведомление не показалось:', error)
  }
}
