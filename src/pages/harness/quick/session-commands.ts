/** What the command palette offers for the conversation of the active pane. */
export interface SessionCommand {
  id: string
  label: string
  sub: string
  action: 'handoff' | 'open' | 'sync' | 'repair'
  /** The operation of the page's object without which it can't work. */
  requires: SessionOperation
  /** The program that a conversation is carried to. */
  to?: string
  needsConversation: boolean
  keywords: string
}

type SessionOperation = 'sessionHandoff' | 'sessionList' | 'sessionSync' | 'sessionRepair'

const handoff = (to: string, label: string): SessionCommand => ({
  id: `session:to-${to}`,
  label: `Перенести беседу в ${label}`,
  sub: 'история переедет, панель перезапустится',
  action: 'handoff',
  requires: 'sessionHandoff',
  to,
  needsConversation: true,
  keywords: `${to} перенести handoff сессия беседа переключить`,
})

const SESSION_COMMANDS: readonly SessionCommand[] = [
  handoff('codex', 'Codex'),
  handoff('claude', 'Claude'),
  handoff('opencode', 'OpenCode'),
  {
    id: 'session:open-other',
    label: 'Открыть сессию в другом CLI…',
    sub: 'единый список бесед всех CLI',
    action: 'open',
    requires: 'sessionList',
    needsConversation: false,
    keywords: 'сессии список беседы resume другой cli',
  },
  {
    id: 'session:sync',
    label: 'Синхронизировать беседу',
    sub: 'дописать хвост в связанные CLI',
    action: 'sync',
    requires: 'sessionSync',
    needsConversation: true,
    keywords: 'синхронизировать досинк sync беседа',
  },
  {
    id: 'session:repair',
    label: 'Починить связи сессий',
    sub: 'проверить файлы и пересобрать курсоры',
    action: 'repair',
    requires: 'sessionRepair',
    needsConversation: true,
    keywords: 'починить repair связи реестр сессии',
  },
]

const hasSessionApi = (name: SessionOperation): boolean => typeof yelto[name] === 'function'

export interface ResolvedSessionCommand extends SessionCommand {
  disabled: boolean
  /** Why it can't run now. */
  reason?: string
}

interface ActivePane {
  conversationId?: string
  /** The program that the pane runs. */
  provider?: string
}

function obstacle(command: SessionCommand, { conversationId, provider }: ActivePane): string | undefined {
  if (!hasSessionApi(command.requires)) return 'доступно после обновления приложения'
  if (command.needsConversation && !conversationId) return 'нет активной беседы'
  return command.to !== undefined && command.to === provider ? 'беседа уже здесь' : undefined
}

export const resolveSessionCommands = (pane: ActivePane): ResolvedSessionCommand[] =>
  SESSION_COMMANDS.map((command) => {
    const reason = obstacle(command, pane)
    return { ...command, disabled: reason !== undefined, reason }
  })
