import { isAbsolute } from 'node:path'
import type { ListedWorkspace } from '#bridge'
import { extractJson } from '#main/assistant/workspace-agents'
import type { GlobalChat, GlobalTask } from '#shared/assistant'
import { cut, objectOrEmpty, textOrEmpty, trimmed } from '#shared/base'

const SEND_MAX = 8
const TASK_MAX = 20_000
const NAME_MAX = 100
const SUMMARY_MAX = 12_000
/** So much of what it has given out the agent hears with each message. */
const GIVEN_TASKS = 20
const GIVEN_LENGTH = 200

export type CatalogWorkspace = Pick<ListedWorkspace, 'id' | 'name' | 'root' | 'archived'>

/** Where a task goes: an existing workspace, or a new one with that name and folder. */
export type Route = { text: string } & ({ workspaceId: string } | { name: string; root: string })

/** What the brain hears of a chat. Its own replies are no part of it. */
export function globalContext({ summary, compactedThrough, messages }: GlobalChat, end = messages.length): string {
  const lines = messages.slice(compactedThrough, end).flatMap((message) => {
    const { id, kind: source, text } = message
    if (source === 'user') return JSON.stringify({ id, source, text })
    if (source !== 'workspace-result') return []
    const { workspaceId, requestId } = message
    return JSON.stringify({ id, source, text, workspaceId, requestId })
  })
  return [...(summary ? [`СЖАТАЯ ИСТОРИЯ:\n${summary}`] : []), ...lines].join('\n')
}

export interface TurnInput {
  projectsRoot: string
  workspaces: readonly CatalogWorkspace[]
  currentMessageId: string
  /** What the agent said right before the user's message, which may answer it. */
  lastReply?: string
  /** All that the chat has given out, and how each task stands. */
  tasks: readonly GlobalTask[]
}

export function turnPrompt({ workspaces, tasks, ...input }: TurnInput, context: string): string {
  const catalog = workspaces.map(({ id, name, root }) => ({ id, name, root }))
  const given = tasks.slice(-GIVEN_TASKS).map(({ id, workspaceId, text, state, asks }) => {
    return { requestId: id, workspaceId, text: cut(text, GIVEN_LENGTH), state: asks ? 'asks' : state }
  })
  return `${JSON.stringify({ ...input, workspaces: catalog, given })}\n\n${context}`
}

function checkedRoute(item: unknown, known: ReadonlySet<string>): Route {
  const { workspaceId, text, name, root: given } = objectOrEmpty(item)
  if (typeof workspaceId !== 'string' || typeof text !== 'string' || !text.trim() || text.length > TASK_MAX)
    throw new Error('Некорректная задача воркспейсу')
  if (workspaceId !== 'new') {
    if (!known.has(workspaceId)) throw new Error('Агент выбрал недоступный воркспейс')
    return { text, workspaceId }
  }
  // Models write null for what they leave empty.
  const root = given ?? ''
  const folder = trimmed(root)
  const named = textOrEmpty(name).trim()
  if (!named || textOrEmpty(name).length > NAME_MAX || typeof root !== 'string' || (folder && !isAbsolute(folder)))
    throw new Error('Для нового проекта нужна корректная папка и имя')
  return { text, name: named, root: folder }
}

/** One bad item fails the whole answer: half of a plan is none. */
export function parseRoutes(answer: string, workspaces: readonly CatalogWorkspace[]) {
  const { reply, send } = extractJson(answer) ?? {}
  if (typeof reply !== 'string' || !Array.isArray(send) || send.length > SEND_MAX)
    throw new Error('Агент вернул неверный маршрут. Повторите запрос.')
  const known = new Set(workspaces.map(({ id }) => id))
  return { reply: reply.trim(), routes: send.map((item) => checkedRoute(item, known)) }
}

export function parseSummary(answer: string): string {
  const summary = textOrEmpty(extractJson(answer)?.summary).trim()
  if (!summary || summary.length > SUMMARY_MAX) throw new Error('Не удалось сжать контекст; исходная история сохранена')
  return summary
}
