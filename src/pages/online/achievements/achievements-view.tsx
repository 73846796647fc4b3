import { useEffect, useMemo, useState } from 'react'
import { IconButton, Meter, Notice, type Option, Segmented } from '#pages/kit/ui'
import type { StatsDisplay } from '#shared/online/statistics'
import { AchCard } from './ach-card.tsx'
import { type Filter, groupAchievements } from './groups.ts'
import { fmt, STAT_CARDS } from './stat-cards.ts'
import { useStatsStore } from './store.ts'

const FILTERS: readonly Option<Filter>[] = [
  { value: 'all', label: 'Все' },
  { value: 'unlocked', label: 'Открытые' },
  { value: 'locked', label: 'Закрытые' },
]

const StatCards = ({ display }: { display: StatsDisplay }) => (
  <dl className="ach-stats">
    {STAT_CARDS.map(({ key, label, accent }) => (
      <div key={key} data-accent={accent}>
        <dt>{label}</dt>
        <dd className="ui-label">{fmt(display[key] ?? 0)}</dd>
      </div>
    ))}
  </dl>
)

export function AchievementsView({ onClose }: { onClose(): void }) {
  const { snapshot, loading, load } = useStatsStore()
  const [filter, setFilter] = useState<Filter>('all')
  const groups = useMemo(() => groupAchievements(snapshot?.achievements ?? [], filter), [snapshot, filter])
  const [asked, setAsked] = useState(false)
  useEffect(() => void load().then(() => setAsked(true)), [load])

  const { unlockedCount = 0, total = 0, guest } = snapshot ?? {}
  const percent = total > 0 ? Math.round((unlockedCount * 100) / total) : 0
  return (
    <>
      <header className="ach-head">
        <span className="ach-icon">🏆</span>
        <div className="ach-text">
          <h2>Достижения и статистика</h2>
          <small>
            {guest
              ? 'Гостевой прогресс — войдите в аккаунт, чтобы закрепить его за собой'
              : 'Прогресс привязан к вашему аккаунту'}
          </small>
        </div>
        <div className="ach-count">
          <b>{snapshot ? `${unlockedCount} / ${total}` : '—'}</b>
          <small>открыто{snapshot && ` · ${percent}%`}</small>
        </div>
        <IconButton icon="close" label="Закрыть (Esc)" onClick={onClose} />
      </header>
      <Meter share={percent / 100} label="Открыто достижений" />
      <div className="ach-body">
        <section>
          <h3>Статистика</h3>
          {snapshot ? (
            <StatCards display={snapshot.display} />
          ) : loading || !asked ? (
            <p>Считаем…</p>
          ) : (
            <Notice kind="fail" action={{ label: 'Повторить', run: load }}>
              Не удалось загрузить статистику.
            </Notice>
          )}
        </section>
        <Segmented<Filter> label="Какие достижения показать" value={filter} options={FILTERS} onChange={setFilter} />
        {groups.map(([category, rows]) => (
          <section key={category}>
            <h3>
              {category}{' '}
              <small>
                {rows.filter(({ unlocked }) => unlocked).length}/{rows.length}
              </small>
            </h3>
            <ul className="ach-grid">
              {rows.map((view) => (
                <AchCard key={view.id} view={view} />
              ))}
            </ul>
          </section>
        ))}
        {snapshot && groups.length === 0 && <p>Пока пусто.</p>}
      </div>
    </>
  )
}
