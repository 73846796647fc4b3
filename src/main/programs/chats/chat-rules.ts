import {
  accessToPermissionMode,
  type ChatEngineId,
  type ChatKind,
  type ChatMeta,
  type ChatPatch,
  normalizeChatEngine,
  type ThreadSpec,
} from '#shared/programs/chats'
import { modeForOther } from '#shared/programs/harness'
import { isTaskWorktree } from '#shared/project/git'
import { metaWith, shortText, TITLE_LENGTH } from './meta.ts'
import { asEffort, asModel, asPermissionMode, givenOptions, OPTION_NAMES } from './options.ts'
import type { AgentCard } from './teammate.ts'

// How a chat's record is made, and what a caller may change in it.

/** Several years of them. */
const MAX_THREADS = 5000
export const MAX_AGENT_CHATS = 200

export const DEFAULT_TITLES: Record<ChatKind, string> = { thread: 'Новый тред', agent: 'Новый чат' }

export interface NewChat extends ThreadSpec {
  kind?: ChatKind
  agentId?: string
  chosenFor?: string
  gitBranch?: string
  readOnly?: boolean
  routineRunId?: string
  answersTo?: string
}

export type ChatChange = ChatPatch &
  Partial<Pick<ChatMeta, 'workspaceId' | 'gitBranch' | 'cwd' | 'fullMode' | 'modeBeforePlan' | 'answersTo'>>

/** Chats of tasks and of routine runs count apart, so that these cannot use up the room for the user's own. */
export function requireRoom(chats: readonly ChatMeta[], made: ChatMeta): void {
  const { agentId, routineRunId } = made
  const own = chats.filter((chat) => chat.agentId === agentId)
  const isOwnThread = ({ cwd, gitBranch }: ChatMeta) => !isTaskWorktree(cwd, gitBranch)
  if (!agentId && isOwnThread(made) && own.filter(isOwnThread).length >= MAX_THREADS)
    throw new Error(`тредов уже ${MAX_THREADS} — удалите старые`)
  if (agentId && own.filter((chat) => !chat.routineRunId === !routineRunId).length >= MAX_AGENT_CHATS) {
    throw new Error(`у агента уже ${MAX_AGENT_CHATS} чатов — удалите старые`)
  }
}

export function newChatMeta(input: NewChat, place: Pick<ChatMeta, 'id' | 'agentId' | 'cwd'>, agent?: AgentCard) {
  const kind = agent ? 'agent' : 'thread'
  const engine = normalizeChatEngine(input.engine ?? agent?.engine)
  // The agent's model means nothing to another program.
  const usual = engine === normalizeChatEngine(agent?.engine) ? agent : undefined
  const mode = input.permissionMode ?? (agent && accessToPermissionMode(agent.access))
  const title = shortText(input.title, TITLE_LENGTH) ?? DEFAULT_TITLES[kind]
  const now = Date.now()
  return metaWith(
    { ...place, kind, engine, title, status: 'idle', createdAt: now, updatedAt: now },
    {
      workspaceId: shortText(input.workspaceId, 120),
      chosenFor: shortText(input.chosenFor, 1000),
      gitBranch: shortText(input.gitBranch, 200),
      readOnly: input.readOnly || undefined,
      model: asModel(input.model ?? usual?.model),
      effort: asEffort(input.effort ?? usual?.effort),
      permissionMode: input.readOnly ? 'plan' : asPermissionMode(mode),
      routineRunId: shortText(input.routineRunId, 120),
      answersTo: input.answersTo,
    },
  )
}

/** From the one that may do least. */
const MODES = ['plan', 'dontAsk', 'default', 'acceptEdits', 'auto', 'bypassPermissions']
const rankOf = (mode: string) => MODES.indexOf(mode)

/**
 * What a changed card means for a chat of before: no more rights than it gives, those that an earlier change has taken as far
 * as it gives them again, and its model where the chat had the card's.
 */
export function changeByCard(meta: ChatMeta, card: AgentCard, before: AgentCard): ChatChange {
  const change: ChatChange = {}
  for (const name of ['model', 'effort'] as const) {
    if (
      card[name] !== before[name] &&
      meta[name] === before[name] &&
      meta.engine === normalizeChatEngine(card.engine)
    ) {
      change[name] = card[name] ?? ''
    }
  }
  const limit = accessToPermissionMode(card.access)
  const isLowered = rankOf(limit) < rankOf(accessToPermissionMode(before.access))
  const { permissionMode: present = 'default', fullMode = present, modeBeforePlan = present } = meta
  if (!isLowered && !meta.fullMode) return change
  const isLimited = rankOf(fullMode) > rankOf(limit)
  const permissionMode = isLimited ? limit : fullMode
  // Nor does the chat get more back once its plan is approved: a program at work would go back to the mode that it had.
  if (permissionMode === 'plan' && rankOf(modeBeforePlan) > rankOf(limit)) {
    change.modeBeforePlan = limit === 'plan' ? 'default' : limit
  }
  return permissionMode === present ? change : { ...change, permissionMode, fullMode: isLimited ? fullMode : undefined }
}

/** The chat with the rights that it has with another engine: a teammate's has no more than the `card` gives. */
export function withRightsFor(engine: ChatEngineId, meta: ChatMeta, card?: AgentCard): ChatMeta {
  if (card) return patchedMeta(meta, changeByCard(meta, card, { ...card, access: 'full' }))
  const { permissionMode, modeBeforePlan } = meta
  if (permissionMode !== 'plan') return metaWith(meta, { permissionMode: modeForOther(permissionMode, engine) })
  // Always named: else the page would go back to the mode that it remembers itself.
  return metaWith(meta, { modeBeforePlan: modeForOther(modeBeforePlan, engine) ?? 'default' })
}

export function requireAllowed(meta: ChatMeta, patch: ChatChange): void {
  const { permissionMode = 'plan', engine = meta.engine, cwd = meta.cwd } = patch
  if (meta.readOnly && (permissionMode !== 'plan' || engine !== meta.engine || cwd !== meta.cwd)) {
    throw new Error('Задача только для чтения: смена прав, движка или папки запрещена')
  }
}

export function patchedMeta(meta: ChatMeta, patch: ChatChange): ChatMeta {
  const change: Partial<ChatMeta> = { title: shortText(patch.title, TITLE_LENGTH) ?? meta.title }
  const clearable = { ...patch, ...givenOptions(patch) }
  for (const name of ['workspaceId', 'gitBranch', 'answersTo', ...OPTION_NAMES] as const) {
    if (clearable[name] !== undefined) change[name] = clearable[name] || undefined
  }
  if (meta.model && 'model' in change && !change.model) change.hadModel = 'user'
  // Who chooses a mode himself wants that one.
  if (patch.permissionMode !== undefined) change.fullMode = patch.fullMode
  if ('permissionMode' in change && change.permissionMode !== meta.permissionMode) {
    change.modeBeforePlan = change.permissionMode === 'plan' ? meta.permissionMode : undefined
  }
  if (patch.modeBeforePlan !== undefined) change.modeBeforePlan = patch.modeBeforePlan || undefined
  for (const name of ['pinned', 'unread'] as const) {
    if (patch[name] !== undefined) change[name] = patch[name] || undefined
  }
  if (meta.unread && patch.unread === false) change.readAt = Date.now()
  if (meta.kind === 'thread' && patch.cwd) change.cwd = patch.cwd
  // Reading a chat must not move it in the list.
  if (patch.title !== undefined || patch.pinned !== undefined) change.updatedAt = Date.now()
  return metaWith(meta, change)
}
