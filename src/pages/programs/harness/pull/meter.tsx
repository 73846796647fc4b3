import { createPortal } from 'react-dom'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { PullAgent } from './queue.ts'
import './pull.css'

/** In pixels. */
export const METER = {
  width: 36,
  /** Of the line, for each agent. */
  perAgent: 18,
  /** Room for the readout above the window's lower edge. */
  foot: 40,
} as const

/** A meter that starts low in the window has less room for its line. */
export const lineHeight = (count: number, top: number, viewHeight: number): number =>
  Math.min(count * METER.perAgent, Math.max(0, viewHeight - top - METER.foot))

interface PullMeterProps {
  agent: PullAgent
  count: number
  top: number
  left: number
}

/** Shows under a pulled button how many agents will start. */
export function PullMeter({ agent, count, top, left }: PullMeterProps) {
  return createPortal(
    <div className="pull-meter" data-none={count === 0 || undefined} style={{ top, left }}>
      <i style={{ height: lineHeight(count, top, innerHeight) }} />
      <output aria-live="polite" aria-label={count === 0 ? 'Отмена' : `${HARNESS_CAPS[agent].short}: ${count}`}>
        {count}
      </output>
    </div>,
    document.body,
  )
}
