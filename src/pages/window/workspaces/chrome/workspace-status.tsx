import { tip } from '#pages/kit/ui'
import { AgentStatusIcon, type StatusCounts, useWorkspaceStatus } from '#pages/model/statuses'
import type { AgentStatus } from '#shared/programs/harness'
import type { Workspace } from '#shared/window/state'

/** In the order of their weight for the user. */
const STATUSES: readonly [status: AgentStatus, one: string, more: string][] = [
  ['waiting', 'ждёт ответа', 'ждут ответа'],
  ['working', 'работает', 'работают'],
  ['idle', 'закончили', 'закончили'],
]

export function statusTitle(counts: StatusCounts): string {
  const parts = STATUSES.filter(([status]) => counts[status] > 0).map(
    ([status, one, more]) => `${counts[status] === 1 ? one : more}: ${counts[status]}`,
  )
  const text = parts.join(' · ')
  return text.charAt(0).toUpperCase() + text.slice(1)
}

export const hasStatus = ({ waiting, working, idle }: StatusCounts): boolean => waiting + working + idle > 0

/** How many agents wait, work and have finished. */
export function WsStatus({ counts, title, finishedAt }: { counts: StatusCounts; title: string; finishedAt?: number }) {
  if (!hasStatus(counts)) return null
  return (
    <span className="ws-status" {...tip(title)}>
      {STATUSES.filter(([status]) => counts[status] > 0).map(([status]) => (
        <span key={status} className={`ws-status-${status}`}>
          <AgentStatusIcon
            status={status}
            scope="workspace"
            size={10}
            counts={counts}
            finishedAt={status === 'idle' ? finishedAt : undefined}
          />
          {counts[status]}
        </span>
      ))}
    </span>
  )
}

export function WorkspaceStatusBadge({ workspace }: { workspace: Workspace }) {
  const { counts, finishedAt } = useWorkspaceStatus(workspace)
  return <WsStatus counts={counts} title={statusTitle(counts)} finishedAt={finishedAt} />
}
