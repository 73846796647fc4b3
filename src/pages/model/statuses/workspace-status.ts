import { useShallow } from 'zustand/react/shallow'
import { askUser } from '#pages/kit/ui'
import type { AgentStatus, AgentStatusEvent } from '#shared/programs/harness'
import type { Workspace } from '#shared/window/state'
import { useAgentStatusStore } from './store.ts'
import { runningIn } from './terminal-program.ts'

export const AGENT_STATUS_TITLES: Readonly<Record<AgentStatus, string>> = {
  working: 'Агент работает',
  waiting: 'Агент ждёт ответа/разрешения',
  idle: 'Агент закончил — можно смотреть результат',
}

export interface StatusCounts {
  working: number
  waiting: number
  idle: number
  total: number
}

interface WorkspaceStatus {
  counts: StatusCounts
  /** When an agent of the workspace last finished. */
  finishedAt?: number
}

type Statuses = Readonly<Record<string, AgentStatus | AgentStatusEvent | undefined>>

export function workspaceStatusCounts(statuses: Statuses, paneIds: readonly string[]): StatusCounts {
  const counts: StatusCounts = { working: 0, waiting: 0, idle: 0, total: paneIds.length }
  for (const id of paneIds) {
    const entry = statuses[id]
    if (entry) counts[typeof entry === 'string' ? entry : entry.status]++
  }
  return counts
}

/** What matters most of all that the agents of a workspace do. */
export function workspaceStatus(statuses: Statuses, paneIds: readonly string[]): AgentStatus | undefined {
  const counts = workspaceStatusCounts(statuses, paneIds)
  return (['waiting', 'working', 'idle'] as const).find((status) => counts[status] > 0)
}

function workspaceFinishedAt(
  finishedAt: Readonly<Record<string, number>>,
  paneIds: readonly string[],
): number | undefined {
  const times = paneIds.flatMap((id) => finishedAt[id] ?? [])
  return times.length > 0 ? Math.max(...times) : undefined
}

const paneIdsOf = ({ panes }: Workspace) => panes.map(({ id }) => id)

export function useWorkspaceStatus(workspace: Workspace): WorkspaceStatus {
  const paneIds = paneIdsOf(workspace)
  const counts = useAgentStatusStore(useShallow(({ statuses }) => workspaceStatusCounts(statuses, paneIds)))
  const finishedAt = useAgentStatusStore((store) => workspaceFinishedAt(store.finishedAt, paneIds))
  return { counts, finishedAt }
}

export function workspaceTitle(status: AgentStatus, counts?: StatusCounts): string {
  const { waiting = 0, working = 0, idle = 0, total = 0 } = counts ?? {}
  const parts: string[] = []
  if (waiting > 0) parts.push(`${waiting === 1 ? 'Ждёт' : 'Ждут'} ответа: ${waiting} из ${total}`)
  if (working > 0) {
    const first = working === 1 ? 'Работает' : 'Работают'
    parts.push(`${parts.length === 0 ? first : 'работают'}: ${working} из ${total}`)
  }
  if (idle > 0) parts.push(parts.length === 0 ? `Закончили: ${idle} из ${total}` : `закончили: ${idle}`)
  return parts.join(' · ') || AGENT_STATUS_TITLES[status]
}

/** What an archive would cut off: agents, or the user's own programs. Empty when nothing is at work. */
export async function cutOffByArchive(workspace: Workspace): Promise<string> {
  const { name, panes } = workspace
  const { statuses } = useAgentStatusStore.getState()
  const { working, waiting } = workspaceStatusCounts(statuses, paneIdsOf(workspace))
  const busy = working + waiting
  const running = await runningIn(panes)
  return [
    busy > 0 &&
      `В воркспейсе «${name}» агенты ещё работают или ждут вас (${busy}). Архивация остановит их процессы и оборвёт текущий ход.`,
    running && `${running} Архивация остановит всё, что там идёт.`,
  ]
    .filter(Boolean)
    .join(' ')
}

/** Asks before that. */
export async function confirmArchive(workspace: Workspace): Promise<boolean> {
  const loss = await cutOffByArchive(workspace)
  return !loss || askUser({ text: `${loss} Отправить в архив?`, confirm: 'В архив', danger: true })
}
