import { type CSSProperties, useId, useState } from 'react'
import { Overlay, tip } from '#pages/kit/ui'
import { type LimitItem, limitCapacity, type PooledAccount, remainingPct } from '#shared/programs/limits'
import { fmtReset, fmtResetShort } from '../reset-text.ts'
import { isLimitLow, limitColor, scopeText, staleNote, valueText } from './look.ts'

interface Props {
  item: LimitItem
  /** The program's name. */
  program: string
  now: number
}

const RADIUS = 5.5
const LENGTH = 2 * Math.PI * RADIUS

const Ring = ({ share }: { share: number }) => (
  <svg className="limit-ring" viewBox="0 0 14 14" aria-hidden="true">
    <circle cx="7" cy="7" r={RADIUS} />
    <circle cx="7" cy="7" r={RADIUS} strokeDasharray={`${share * LENGTH} ${LENGTH}`} />
  </svg>
)

/** One window: a ring as full as what is left, its name, the number and the time until the reset. */
export function Gauge({ item, program, now }: Props) {
  const capacity = limitCapacity(item)
  const value = valueText(item)
  const pooled = !!item.accounts?.length
  const look = {
    className: 'limit-gauge',
    'data-low': isLimitLow(item, now) || undefined,
    style: { '--limit': limitColor(item, now) } as CSSProperties,
    role: 'img',
    // The keyboard reaches the details too.
    tabIndex: pooled ? 0 : undefined,
    'aria-label': `${program} — ${scopeText(item)}: ${value.replace(/%$/, '')} из ${capacity}%`,
  }
  const face = (
    <>
      <Ring share={value === '—' ? 0 : remainingPct(item) / capacity} />
      <span className="limit-label">{item.label}</span>
      <b>{value}</b>
      {pooled && <span className="limit-label">/{capacity}</span>}
      {item.resetsAt > 0 && <span className="limit-label">{fmtResetShort(item.resetsAt, now)}</span>}
    </>
  )
  if (pooled) {
    return (
      <PooledGauge item={item} now={now} look={look}>
        {face}
      </PooledGauge>
    )
  }
  const text = `${program} — ${scopeText(item)}: осталось ${remainingPct(item)}%`
  const reset = fmtReset(item.resetsAt, now)
  return (
    <span {...look} {...tip(text + (reset && `\n${reset}`) + staleNote(item, now))}>
      {face}
    </span>
  )
}

interface PooledProps extends Pick<Props, 'item' | 'now'> {
  look: object
  children: React.ReactNode
}

/** There is one tooltip at a time: ending this empty one also ends that of the row around. */
const rowTip = tip('')
const DETAILS = { width: 324, height: 220, gap: 9 }

/** A limit of several accounts: their parts show while it is pointed at or has the focus. */
function PooledGauge({ item, now, look, children }: PooledProps) {
  const id = useId()
  const [at, setAt] = useState<DOMRect>()
  const show = ({ currentTarget }: { currentTarget: Element }) => {
    rowTip.onPointerLeave()
    setAt(currentTarget.getBoundingClientRect())
  }
  const hide = () => setAt(undefined)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it always has a role
    <span
      {...look}
      aria-describedby={at && id}
      onPointerEnter={show}
      onPointerLeave={hide}
      onFocus={show}
      onBlur={hide}
    >
      {children}
      {at && (
        <Overlay>
          <div
            id={id}
            className="limit-details"
            role="tooltip"
            style={{
              width: DETAILS.width,
              left: Math.max(8, Math.min(at.left, innerWidth - DETAILS.width - 24)),
              top: Math.min(at.bottom + DETAILS.gap, innerHeight - DETAILS.height),
            }}
          >
            <div className="limit-details-head">
              {scopeText(item)}
              <b>
                {valueText(item).replace(/%$/, '')} / {limitCapacity(item)}%
              </b>
            </div>
            {item.accounts?.map((account) => (
              <Account key={account.id} account={account} now={now} />
            ))}
            <p className="ui-hint">Остатки двух подписок складываются. Сброс у каждой свой.</p>
          </div>
        </Overlay>
      )}
    </span>
  )
}

function Account({ account, now }: { account: PooledAccount; now: number }) {
  const { label, email, percent = 100, resetsAt, status } = account
  const counted = status === 'ok'
  const reset = fmtReset(resetsAt, now) || 'Окно ещё не началось'
  return (
    <div>
      <div className="limit-details-head">
        <b>{label}</b>
        {counted ? `${Math.max(0, Math.round(100 - percent))}% / 100%` : 'Нет данных'}
      </div>
      {email && <div className="ui-hint">{email}</div>}
      <div className="ui-hint">{counted ? reset : 'Не удалось обновить — в сумму не включён'}</div>
    </div>
  )
}
