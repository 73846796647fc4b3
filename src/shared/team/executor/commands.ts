const METHODS = {
  task: [
    'create',
    'start',
    'changeMode',
    'resumeSetup',
    'check',
    'merge',
    'stop',
    'run',
    'stopPreview',
    'archive',
    'restore',
    'remove',
  ],
  team: ['create', 'start', 'stop', 'remove'],
  chat: ['send', 'stop', 'permission', 'update'],
} as const

type Methods = typeof METHODS
export type CommandFamily = keyof Methods

/** `task.start`, for example. */
export type CommandKind = { [F in CommandFamily]: `${F}.${Methods[F][number]}` }[CommandFamily]

export const COMMAND_KINDS = Object.entries(METHODS).flatMap(([family, methods]) =>
  methods.map((method) => `${family}.${method}`),
) as CommandKind[]

/** Stops something that another command may have started, so it must not wait for that one. */
export const isStop = (kind: string): boolean => kind.endsWith('.stop') || kind.endsWith('.stopPreview')

/** A team has the id of the task that integrates its results, and so the same scope. */
export function commandScope(kind: string, id: string): string {
  const owner = kind.startsWith('chat.') ? 'chat' : 'task'
  return `${isStop(kind) ? 'control:' : ''}${owner}:${id}`
}

/** Chats of the executor are known by their ids. */
const CHAT_PREFIX = 'rt-'

export const isExecutorChat = (chatId: string): boolean => chatId.startsWith(CHAT_PREFIX)
export const newExecutorChatId = (): string => CHAT_PREFIX + crypto.randomUUID()

/** The input of a command; what it holds beyond the id depends on the kind. */
export interface CommandInput {
  /** of the target, unless it is only being created */
  id?: string
  /** the number of the target's events that the caller has seen */
  expectedSequence?: number
  value?: unknown
  args?: unknown[]
}
