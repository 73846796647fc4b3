import { type ReactNode, useCallback, useState } from 'react'
import { baseName, fmtCount, fmtUsd } from '#pages/kit/format'
import { Button, Notice, tellWhy, tip, useClock, useLoad } from '#pages/kit/ui'
import { plural } from '#shared/base'
import type { RollingUsage, UsageSummary } from '#shared/online/statistics'
import { programsWith } from '#shared/programs/harness'
import { DayBars, SourceLabel, TokenBreakdown, TopSessions } from './charts.tsx'
import { requestsCounted } from './formats.ts'
import { drawUsageCard } from './picture-card.ts'
import './usage.css'

const StatCard = ({ label, value, sub, accent }: { label: string; value: string; sub?: string; accent?: boolean }) => (
  <div className="usage-card" data-accent={accent}>
    <small>{label}</small>
    <b>{value}</b>
    {sub && <small>{sub}</small>}
  </div>
)

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title}>
    <h3>{title}</h3>
    {children}
  </section>
)

const windowCard = ({ totals, requests }: RollingUsage) => ({
  value: fmtCount(totals.total),
  sub: requestsCounted(requests),
})

const Figures = ({ totals, bySource, rolling, today, byDay, bySession, filesScanned, updatedAt }: UsageSummary) => (
  <div className="usage-figures">
    <Section title="Всего">
      <div className="usage-cards">
        <StatCard label="Токенов" value={fmtCount(totals.total)} />
        <StatCard label="Стоимость*" value={fmtUsd(totals.costUsd)} accent />
      </div>
      <TokenBreakdown totals={totals} />
      <div className="usage-legend">
        {programsWith('tokenUse').map((source) => (
          <span key={source}>
            <SourceLabel source={source} /> {fmtCount(bySource[source].total)}
          </span>
        ))}
      </div>
    </Section>
    <Section title="Лимиты подписки · скользящие окна">
      <div className="usage-cards">
        <StatCard label="За 5 часов" {...windowCard(rolling.fiveHour)} accent />
        <StatCard label="За 7 дней" {...windowCard(rolling.sevenDay)} />
      </div>
      <small>
        Фактический расход за окна, по которым Claude считает лимиты подписки (≈5 ч и ≈неделя). Точный <b>% лимита</b>{' '}
        вашего плана знает сервер: его показывают шкалы в шапке окна и команда <code>/usage</code> в самом Claude Code.
      </small>
    </Section>
    <Section title="Сегодня">
      <div className="usage-cards">
        <StatCard label="Токенов" value={fmtCount(today.totals.total)} />
        <StatCard
          label="Темп расхода"
          value={`${fmtCount(today.tokensPerMin)}/мин`}
          sub={`${today.sessions} ${plural(today.sessions, 'сессия', 'сессии', 'сессий')}`}
          accent
        />
        <StatCard label="Стоимость*" value={fmtUsd(today.totals.costUsd)} />
      </div>
    </Section>
    <Section title="По дням">
      <DayBars days={byDay} />
    </Section>
    <Section title={`Топ сессий (${bySession.length})`}>
      <TopSessions sessions={bySession} />
    </Section>
    <small>
      * Оценка стоимости приблизительная (усреднённые ставки $/1M). Просканировано файлов: {filesScanned}. Обновлено{' '}
      {new Date(updatedAt).toLocaleTimeString('ru')}.
    </small>
  </div>
)

function Body({ summary, loading }: { summary?: UsageSummary; loading: boolean }) {
  if (!summary) return <p className="drawer-hint">{loading ? 'Считаем по файлам сессий…' : 'Нет данных.'}</p>
  if (summary.totals.total > 0) return <Figures {...summary} />
  return (
    <p className="drawer-hint">
      Расхода пока нет: считаем по файлам сессий Claude Code (<code>~/.claude/projects</code>) и Codex (
      <code>~/.codex</code>) на этом компьютере. Поработайте с агентом — и здесь появится статистика.
    </p>
  )
}

const DAY_LOOK_MS = 60_000

/** What the agents of all workspaces have spent in 30 days. */
export function UsagePanel() {
  const [refreshes, setRefreshes] = useState(0)
  const day = new Date(useClock(DAY_LOOK_MS)).toDateString()
  const [openedOn] = useState(day)
  const {
    value: summary,
    error,
    loading,
  } = useLoad(
    // «Сегодня» is another day after midnight, also when the last count is only seconds old.
    useCallback(() => yelto.usageSummary(refreshes > 0 || day !== openedOn), [refreshes, day, openedOn]),
    { otherwise: 'Не удалось прочитать логи использования' },
  )
  const [savedAs, setSavedAs] = useState<string>()

  async function savePicture() {
    try {
      if (summary) setSavedAs(await yelto.usageSaveCard(await drawUsageCard(summary)))
    } catch (failure) {
      tellWhy('Не удалось сохранить карточку')(failure)
    }
  }

  return (
    <>
      <div className="drawer-head">
        <span className="ui-label">Все воркспейсы · 30 дней</span>
        <Button
          size="small"
          disabled={!summary || loading || (summary.totals.total === 0 && 'Расхода пока нет: сохранять нечего')}
          {...tip('Сохранить карточку расхода PNG')}
          onClick={savePicture}
        >
          PNG
        </Button>
        <Button
          size="small"
          icon="refresh"
          disabled={loading}
          {...tip('Перечитать логи')}
          onClick={() => setRefreshes(refreshes + 1)}
        >
          {loading ? 'Обновляю…' : 'Обновить'}
        </Button>
      </div>
      {savedAs && (
        <Notice
          kind="done"
          action={{ label: 'Показать', run: () => yelto.showItemInFolder(savedAs) }}
          onClose={() => setSavedAs(undefined)}
        >
          Сохранено: {baseName(savedAs)}
        </Notice>
      )}
      {error ? <Notice kind="fail">{error}</Notice> : <Body summary={summary} loading={loading} />}
    </>
  )
}
