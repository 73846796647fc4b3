import type { CSSProperties } from 'react'
import type { PhoneAgentTouch } from '#shared/phone'
import type { Place, PressKind } from '../input/pointer.ts'

const percent = (fraction: number) => `${fraction * 100}%`
const at = ({ x = 0.5, y = 0.5 }: Partial<Place>): CSSProperties => ({ left: percent(x), top: percent(y) })

export interface PressMark extends Place {
  key: number
  kind: PressKind
}

export interface AgentMark extends PhoneAgentTouch {
  key: number
}

export interface Trail {
  points: readonly Place[]
  over: boolean
}

const Line = ({ points, className }: { points: readonly Place[]; className: string }) => (
  <svg className={className} viewBox="0 0 1 1" preserveAspectRatio="none" aria-hidden>
    <polyline points={points.map(({ x, y }) => `${x},${y}`).join(' ')} vectorEffect="non-scaling-stroke" />
  </svg>
)

const CHIPS = { type: '⌨', key: '⏎' } as const

function AgentTouch({ mark }: { mark: AgentMark }) {
  const { kind, label = '', x = 0.5, y = 0.5, x2, y2 } = mark
  if (kind === 'type' || kind === 'key') {
    return (
      <span className="phone-chip">
        {CHIPS[kind]} {label}
      </span>
    )
  }
  if (kind === 'swipe' && x2 !== undefined && y2 !== undefined) {
    return (
      <Line
        className="phone-trail phone-agent"
        points={[
          { x, y },
          { x: x2, y: y2 },
        ]}
      />
    )
  }
  return <i className="phone-ripple phone-agent" data-kind={kind} style={at(mark)} />
}

interface MarksProps {
  presses: readonly PressMark[]
  agent: readonly AgentMark[]
  trail: Trail | undefined
}

/** What human and agents have just done, laid over the picture: the phone itself answers later. */
export const Marks = ({ presses, agent, trail }: MarksProps) => (
  <div className="phone-marks" aria-hidden>
    {trail && trail.points.length > 1 && (
      <Line className={`phone-trail${trail.over ? ' over' : ''}`} points={trail.points} />
    )}
    {presses.map((press) => (
      <i key={press.key} className="phone-ripple" data-kind={press.kind} style={at(press)} />
    ))}
    {agent.map((mark) => (
      <AgentTouch key={mark.key} mark={mark} />
    ))}
  </div>
)
