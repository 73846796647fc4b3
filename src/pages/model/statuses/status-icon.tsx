import { tip } from '#pages/kit/ui'
import type { AgentStatus } from '#shared/programs/harness'
import { AGENT_STATUS_TITLES, type StatusCounts, workspaceTitle } from './workspace-status.ts'
import './status-icon.css'

/** So long a finish catches the eye. */
const FRESH_MS = 6000

export interface AgentStatusIconProps {
  status?: AgentStatus
  scope?: 'pane' | 'workspace'
  finishedAt?: number
  counts?: StatusCounts
  size?: number
}

const SHAPES: Readonly<Record<AgentStatus, React.ReactNode>> = {
  working: (
    <>
      <circle className="agent-status-track" cx="8" cy="8" r="6" />
      <path d="M8 2a6 6 0 0 1 6 6" />
    </>
  ),
  waiting: (
    <>
      <circle cx="8" cy="8" r="6.5" />
      <path d="M8 4.5v4M8 11.25v.01" />
    </>
  ),
  idle: (
    <>
      <circle className="agent-status-track" cx="8" cy="8" r="6.5" />
      <path className="agent-status-check" pathLength="1" d="m5 8.25 2.1 2.1L11 6.2" />
    </>
  ),
}

export function AgentStatusIcon({ status, scope = 'pane', finishedAt, counts, size = 10 }: AgentStatusIconProps) {
  if (!status) return null
  const title = scope === 'workspace' ? workspaceTitle(status, counts) : AGENT_STATUS_TITLES[status]
  const fresh = finishedAt !== undefined && Date.now() - finishedAt < FRESH_MS
  return (
    // A new React key restarts the animation at the next finish.
    <span
      key={finishedAt}
      className={`agent-status agent-status-${status}`}
      data-fresh={fresh || undefined}
      role="img"
      aria-label={title}
      style={{ width: size, height: size }}
      {...tip(title)}
    >
      <svg viewBox="0 0 16 16" width={size} height={size} aria-hidden>
        {SHAPES[status]}
      </svg>
    </span>
  )
}
