import { fmtCount, fmtUsd, tokensCounted } from '#pages/kit/format'
import { Meter, tip } from '#pages/kit/ui'
import { plural } from '#shared/base'
import type { DayUsage, SessionUsage, TokenCounts, UsageSource } from '#shared/online/statistics'
import { requestsCounted, shortDate } from './formats.ts'

const TOP_SESSIONS = 8
const BARS_HEIGHT = 72
/** A day with any usage stands out from an empty one. */
const LEAST_BAR = 3

const KINDS: readonly [kind: keyof TokenCounts, label: string][] = [
  ['input', 'Ввод'],
  ['output', 'Вывод'],
  ['cacheCreate', 'Кэш-запись'],
  ['cacheRead', 'Кэш-чтение'],
]

export const SourceLabel = ({ source }: { source: UsageSource }) => (
  <span style={{ color: `var(--${source})` }}>{source}</span>
)

export function TokenBreakdown({ totals }: { totals: TokenCounts }) {
  const kept = KINDS.filter(([kind]) => totals[kind] > 0)
  return (
    <>
      <div className="usage-breakdown">
        {kept.map(([kind, label]) => (
          <span
            key={kind}
            data-tokens={kind}
            style={{ flexGrow: totals[kind] }}
            {...tip(`${label}: ${fmtCount(totals[kind])}`)}
          />
        ))}
      </div>
      <div className="usage-legend">
        {kept.map(([kind, label]) => (
          <span key={kind}>
            <i data-tokens={kind} />
            {label} {fmtCount(totals[kind])}
          </span>
        ))}
      </div>
    </>
  )
}

export function DayBars({ days }: { days: readonly DayUsage[] }) {
  const most = Math.max(1, ...days.map(({ totals }) => totals.total))
  return (
    <>
      <div className="usage-days" style={{ height: BARS_HEIGHT }}>
        {days.map(({ date, totals: { total, costUsd } }) => (
          // The whole column has the tooltip: nobody hits a bar of one pixel.
          <span key={date} {...tip(`${date}: ${tokensCounted(total)} · ${fmtUsd(costUsd)}`)}>
            <i
              data-empty={total === 0 || undefined}
              style={{ height: total > 0 ? Math.max(LEAST_BAR, (total / most) * BARS_HEIGHT) : 1 }}
            />
          </span>
        ))}
      </div>
      <div className="usage-axis">
        <span>{shortDate(days[0]?.date ?? '')}</span>
        <span>
          {plural(days.length, 'последний', 'последние', 'последние')} {days.length}{' '}
          {plural(days.length, 'день', 'дня', 'дней')}
        </span>
        <span>{shortDate(days.at(-1)?.date ?? '')}</span>
      </div>
    </>
  )
}

export function TopSessions({ sessions }: { sessions: readonly SessionUsage[] }) {
  const most = sessions[0]?.totals.total || 1
  if (sessions.length === 0) return <small>Сессий пока нет.</small>
  return sessions.slice(0, TOP_SESSIONS).map(({ id, source, project, requests, model, totals }) => (
    <div key={id} className="usage-session" data-source={source}>
      <SourceLabel source={source} />
      <span className="ui-label" {...tip([project, requestsCounted(requests), model].filter(Boolean).join(' · '))}>
        {project}
      </span>
      <span>{fmtCount(totals.total)}</span>
      <Meter share={totals.total / most} label={project} />
    </div>
  ))
}
