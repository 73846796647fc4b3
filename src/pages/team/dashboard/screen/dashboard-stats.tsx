import { useEffect, useState } from 'react'
import { Button, Meter } from '#pages/kit/ui'
import { type StoreState, useStore } from '#pages/model/workspaces'
import { useStatsStore } from '#pages/online/achievements'
import { plural } from '#shared/base'
import type { StatsDisplay } from '#shared/online/statistics'
import './dashboard-stats.css'

const REFRESH_MS = 30_000

const { format } = new Intl.NumberFormat('ru', { maximumFractionDigits: 1 })

/** As many as the dashboard has cards for. The statistics only know how many were created, by each account. */
const openWorkspaces = ({ workspaces }: StoreState): number => workspaces.filter(({ archived }) => !archived).length

interface Figures {
  display: StatsDisplay
}

/** What is counted, with 1, 2 and 5 of it. */
type Forms = [one: string, few: string, many: string]

const Figure = ({ value, forms }: { value: number; forms: Forms }) => (
  <p className="dash-figure">
    <b>{format(value)}</b> {plural(value, ...forms)}
  </p>
)

function Totals({ display }: Figures) {
  const { total_hours, sessions, avg_session_min, agents_launched, favorite_agent, max_terminals } = display
  const workspaces = useStore(openWorkspaces)
  const terminals = plural(max_terminals, 'терминал', 'терминала', 'терминалов')
  const totals: [value: number, forms: Forms, detail: string][] = [
    [total_hours, ['час в работе', 'часа в работе', 'часов в работе'], 'Время активности'],
    [sessions, ['сессия', 'сессии', 'сессий'], `${format(avg_session_min)} мин в среднем`],
    [
      agents_launched,
      ['запуск агента', 'запуска агентов', 'запусков агентов'],
      `Любимый агент: ${favorite_agent || '—'}`,
    ],
    [workspaces, ['воркспейс', 'воркспейса', 'воркспейсов'], `${format(max_terminals)} ${terminals} разом · рекорд`],
  ]
  return (
    <div className="dash-totals">
      {totals.map(([value, forms, detail]) => (
        <div key={forms[0]}>
          <Figure value={value} forms={forms} />
          <small>{detail}</small>
        </div>
      ))}
    </div>
  )
}

function Regularity({ display: { active_days: active, days_since_first, busiest_weekday } }: Figures) {
  const span = Math.max(active, days_since_first + 1)
  const share = Math.round((active / span) * 100)
  return (
    <div>
      <h3>Регулярность</h3>
      <div className="dash-regularity">
        <div className="dash-ring" role="img" aria-label={`Активных дней: ${active} из ${span}, ${share}%`}>
          <svg viewBox="0 0 104 104" aria-hidden>
            <circle cx="52" cy="52" r="49" />
            <circle cx="52" cy="52" r="49" pathLength="100" strokeDasharray={`${share} 100`} />
          </svg>
          <b>{share}%</b>
          <small>активных дней</small>
        </div>
        <div>
          <Figure value={active} forms={['день', 'дня', 'дней']} />
          <p>с активностью</p>
          <small>
            из {format(span)} {plural(span, 'дня', 'дней', 'дней')} с первого входа, включая сегодня
          </small>
        </div>
      </div>
      <small>
        Пиковый день <b>{busiest_weekday || '—'}</b>
      </small>
    </div>
  )
}

/** Labelled values; with `most`, each has a bar. */
const Values = ({ values, most }: { values: Record<string, number>; most?: number }) => (
  <dl className="dash-values">
    {Object.entries(values).map(([label, value]) => (
      <div key={label}>
        <dt>{label}</dt>
        <dd>{format(value)}</dd>
        {most && <Meter share={value / most} label={label} />}
      </div>
    ))}
  </dl>
)

const Rhythm = ({ display }: Figures) => (
  <>
    {display.sessions === 0 && display.active_days === 0 && (
      <p>Начните работать с агентами — здесь появится ваш рабочий ритм.</p>
    )}
    <Totals display={display} />
    <div className="dash-panels">
      <Regularity display={display} />
      <div>
        <h3>Серия активных дней</h3>
        <Figure value={display.current_streak} forms={['день подряд', 'дня подряд', 'дней подряд']} />
        <Values
          values={{ Сейчас: display.current_streak, Рекорд: display.best_streak }}
          most={Math.max(display.best_streak, display.current_streak, 1)}
        />
      </div>
      <div>
        <h3>От идеи к действию</h3>
        <Figure
          value={display.commands}
          forms={['команда · нажатие Enter', 'команды · нажатия Enter', 'команд · нажатий Enter']}
        />
        <Values
          values={{
            'Строк введено': display.lines_typed,
            'Символов набрано': display.typed_chars,
            'Символов голосом': display.voice_chars,
          }}
        />
      </div>
    </div>
  </>
)

export function DashboardStats() {
  const { snapshot, loading, load } = useStatsStore()
  const [ready, setReady] = useState(false)

  useEffect(() => {
    void load().then(() => setReady(true))
    const timer = setInterval(() => document.hidden || load(), REFRESH_MS)
    addEventListener('focus', load)
    return () => {
      clearInterval(timer)
      removeEventListener('focus', load)
    }
  }, [load])

  const waiting =
    !ready || loading ? (
      'Загружаем статистику…'
    ) : (
      <>
        Не удалось загрузить статистику. <Button onClick={load}>Повторить</Button>
      </>
    )
  return (
    <section className="dash-stats" aria-label="Работа в цифрах">
      <header>
        <div>
          <small>ВАШ РИТМ</small>
          <h2>Работа в цифрах</h2>
        </div>
        <small>За всё время{snapshot?.guest && ' · Гостевой профиль'}</small>
      </header>
      {snapshot ? <Rhythm display={snapshot.display} /> : <p>{waiting}</p>}
    </section>
  )
}
