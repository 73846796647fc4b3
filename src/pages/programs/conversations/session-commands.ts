import { knows } from '#pages/kit/system'
import { tellUser } from '#pages/kit/ui'
import { isMissing, NOT_INSTALLED } from '#pages/model/programs'
import { activePaneId } from '#pages/model/records'
import type { SyncResult } from '#shared/programs/conversations'
import { PROVIDER_IDS, type ProviderId, providerOfPane } from '#shared/programs/sessions'
import type { Workspace } from '#shared/window/state'
import { requestHandoff } from './handoff/hosts.tsx'
import { providerLabel } from './programs.ts'
import { repairConversation, syncConversation } from './store/operations.ts'
import { openSessionPicker, type PaneHandoffRequest } from './store/store.ts'

/** What the command palette offers for the conversation of the active pane. */
interface SessionCommand {
  id: string
  label: string
  sub: string
  keywords: string
  /** The operation of the page's object without which it can't work. */
  requires: 'sessionHandoff' | 'sessionList' | 'sessionSync' | 'sessionRepair'
  /** The program that a conversation is carried to. */
  to?: ProviderId
  needsConversation: boolean
  run(pane: Omit<PaneHandoffRequest, 'provider'>): unknown
}

const handoff = (to: ProviderId): SessionCommand => ({
  id: `session:to-${to}`,
  label: `Перенести беседу в ${providerLabel(to)}`,
  sub: 'история переедет, панель перезапустится',
  keywords: `${to} перенести handoff сессия беседа переключить`,
  requires: 'sessionHandoff',
  to,
  needsConversation: true,
  run: (pane) => requestHandoff({ ...pane, provider: to }),
})

/** The palette has closed by then: in silence a failure would pass for a success. */
const tellFailure = ({ ok, error }: SyncResult, otherwise: string) => (ok && !error) || tellUser(error || otherwise)

const FIRST_TARGET: ProviderId = 'codex'
const HANDOFF_TARGETS = [
  FIRST_TARGET,
  ...PROVIDER_IDS.filter((provider) => provider !== FIRST_TARGET && provider !== 'generic'),
]

const SESSION_COMMANDS: readonly SessionCommand[] = [
  ...HANDOFF_TARGETS.map(handoff),
  {
    id: 'session:open-other',
    label: 'Открыть сессию в другом CLI…',
    sub: 'беседы Claude Code, Codex и OpenCode',
    keywords: 'сессии список беседы resume другой cli',
    requires: 'sessionList',
    needsConversation: false,
    run: openSessionPicker,
  },
  {
    id: 'session:sync',
    label: 'Синхронизировать беседу',
    sub: 'дописать хвост в связанные CLI',
    keywords: 'синхронизировать досинк sync беседа',
    requires: 'sessionSync',
    needsConversation: true,
    run: async ({ conversationId }) =>
      tellFailure(await syncConversation(conversationId), 'Синхронизировать не вышло.'),
  },
  {
    id: 'session:repair',
    label: 'Починить связи сессий',
    sub: 'проверить файлы и пересобрать курсоры',
    keywords: 'починить repair связи реестр сессии',
    requires: 'sessionRepair',
    needsConversation: true,
    run: async ({ conversationId }) => tellFailure(await repairConversation(conversationId), 'Починить не вышло.'),
  },
]

/** The commands for the workspace's active pane. One with a `reason` can't run now, and does nothing. */
export function resolveSessionCommands(workspace: Workspace) {
  const { id: workspaceId, panes } = workspace
  const paneId = activePaneId(workspace) ?? ''
  const pane = panes.find(({ id }) => id === paneId)
  const conversationId = pane?.conversationId ?? ''

  function obstacle({ requires, needsConversation, to }: SessionCommand): string | undefined {
    if (!knows(requires)) return 'доступно после обновления приложения'
    if (needsConversation && !conversationId) return 'нет активной беседы'
    if (to && isMissing(to)) return NOT_INSTALLED
    return to && pane && to === providerOfPane(pane) ? 'беседа уже здесь' : undefined
  }

  return SESSION_COMMANDS.map((command) => {
    const reason = obstacle(command)
    const run = (): void => void (reason || command.run({ workspaceId, paneId, conversationId }))
    return { ...command, reason, run }
  })
}
