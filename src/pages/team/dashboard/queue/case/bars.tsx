import { tip } from '#pages/kit/ui'
import type { GoalCompass, PaneRow } from '../service/records.ts'
import './bars.css'

const NO_STEPS = [0, 1, 2, 3]

/** The steps of a row, in the colour of whatever holds it. */
export function Bar({ row: { steps, done_n, total_n } }: { row: PaneRow }) {
  const progress = `${done_n} из ${total_n}`
  const current = steps.findIndex(({ done }) => !done)
  return (
    <span className="queue-bar" role="img" aria-label={progress} {...tip(progress)}>
      {steps.length === 0 && NO_STEPS.map((place) => <i key={place} data-step="none" />)}
      {steps.map(({ t, done }, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: steps have no other name
        <i key={place} data-step={done ? 'done' : place === current ? 'now' : 'next'} {...tip(done ? `✓ ${t}` : t)} />
      ))}
    </span>
  )
}

export function GoalBar({ compass: { name, goal, target, now, gap, pct } }: { compass: GoalCompass }) {
  const width = Math.min(100, Math.max(3, pct))
  return (
    <p className="queue-goal" {...tip(`${goal}\nрубеж: ${target}\nсейчас: ${now}`)}>
      <b>{name}</b>
      <span className="queue-goal-track">
        <i style={{ width: `${width}%` }} />
      </span>
      <span>{pct}%</span>
      <span className="ui-label">мешает: {gap}</span>
    </p>
  )
}
