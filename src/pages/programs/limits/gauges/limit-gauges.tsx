import type { KeyboardEvent } from 'react'
import { Icon } from '#pages/kit/icons'
import { isPopoutWindow } from '#pages/kit/system'
import { tip } from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import { LIMIT_PROVIDERS } from '#shared/programs/limits'
import { useLimitsStore, useVisibleLimits } from '../store.ts'
import { Gauge } from './gauge.tsx'
import { isLimitLow } from './look.ts'
import './gauges.css'

const HINT = 'Лимиты подписок Claude и Codex'

const openLimits = () => openSettings('limits')

function openByKey(event: KeyboardEvent) {
  if (event.key !== 'Enter' && event.key !== ' ') return
  event.preventDefault()
  openLimits()
}

const opensSettings = {
  role: 'button',
  'aria-label': HINT,
  tabIndex: 0,
  onClick: openLimits,
  onKeyDown: openByKey,
  ...tip(`${HINT} — нажмите, чтобы выбрать, какие шкалы показывать`),
}

/** What is left of the agent programs' subscriptions, for the head of a window. */
export function LimitGauges() {
  const limits = useVisibleLimits()
  const now = useLimitsStore((store) => store.now)
  if (limits.length === 0) return null
  const programs = LIMIT_PROVIDERS.map(({ id, label }) => ({
    id,
    label,
    items: limits.filter(({ provider }) => provider === id),
  })).filter(({ items }) => items.length > 0)
  return (
    <div className="limit-gauges" {...(isPopoutWindow() ? tip(HINT) : opensSettings)}>
      {programs.map(({ id, label, items }) => (
        <span key={id} className="limit-pill" data-low={items.some((item) => isLimitLow(item, now)) || undefined}>
          <span className="limit-program" {...tip(`Лимиты подписки ${label}, основной аккаунт`)}>
            <Icon name={id} size={14} />
          </span>
          {items.map((item) => (
            <Gauge key={item.kind + item.label} item={item} program={label} now={now} />
          ))}
        </span>
      ))}
    </div>
  )
}
