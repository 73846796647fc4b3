import { Meter, tip } from '#pages/kit/ui'
import type { AchievementView } from '#shared/online/statistics'
import { fmt } from './stat-cards.ts'
import { TIER_LABEL } from './tiers.ts'

const MASK = {
  icon: '❓',
  title: '??????',
  description: 'Скрытое достижение. Делайте своё дело — оно само найдёт вас.',
  flavor: 'Секретное достижение — откроется по факту',
}

export function AchCard({ view }: { view: AchievementView }) {
  const { tier, unlocked, cur, need } = view
  const masked = view.secret && !unlocked
  const { icon, title, description, flavor } = masked ? MASK : view
  return (
    <li className="ach-card" data-tier={tier} data-unlocked={unlocked || undefined} {...tip(flavor || description)}>
      <span className="ach-icon">{icon}</span>
      <div className="ach-text">
        <div className="ach-title">
          <b>{title}</b>
          <span className="ach-tier">{TIER_LABEL[tier]}</span>
          {unlocked && <span className="ach-done">✓</span>}
        </div>
        <small>{description}</small>
        {!unlocked && !masked && need > 1 && (
          <div className="ach-progress">
            <Meter share={cur / need} label={title} />
            <small>
              {fmt(cur)} / {fmt(need)}
            </small>
          </div>
        )}
      </div>
    </li>
  )
}
