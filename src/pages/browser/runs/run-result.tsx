import { tokensCounted } from '#pages/kit/format'
import { fmtDecimal, plural } from '#shared/base'
import type { BrowserRunEvent, BrowserRunRecord } from '#shared/browser'
import { useNow } from './use-runs.ts'

const STATES: Record<BrowserRunRecord['state'], string> = {
  running: 'Выполняется',
  completed: 'Готово · результат проверен',
  cancelled: 'Остановлено',
  needs_agent: 'Нужна проверка',
  interrupted: 'Нужна проверка',
}

const seconds = (ms: number): string => `${fmtDecimal(Math.max(0, ms) / 1000)} с`

function meanLatency(events: readonly BrowserRunEvent[]): number {
  const times = events.flatMap(({ kind, latencyMs = 0 }) => (kind === 'decision' && latencyMs > 0 ? latencyMs : []))
  return times.length > 0 ? Math.round(times.reduce((sum, ms) => sum + ms, 0) / times.length) : 0
}

const Steps = ({ run }: { run: BrowserRunRecord }) => {
  const { events, modelCalls, plannerCalls = 0, plannerMs = 0, model = '', inputTokens, outputTokens } = run
  return (
    <details>
      <summary>
        Шаги · {modelCalls} {plural(modelCalls, 'быстрое решение', 'быстрых решения', 'быстрых решений')}
        {plannerCalls > 0 && ` · обращений к агенту: ${plannerCalls}`}
      </summary>
      <ol>
        {events
          .filter(({ kind }) => kind !== 'observe')
          .map(({ at, message, latencyMs }) => (
            <li key={`${at} ${message}`}>
              {message}
              {latencyMs !== undefined && <small> {latencyMs} мс</small>}
            </li>
          ))}
      </ol>
      <p className="ui-hint">
        {model} · обработано {tokensCounted(inputTokens)}, ответ {tokensCounted(outputTokens)}.
        {plannerCalls > 0 && ` Планирование и проверка: ${seconds(plannerMs)}.`}
      </p>
    </details>
  )
}

/** How a run stands, and what it has found. */
export function RunResult({ run, withGoal }: { run: BrowserRunRecord; withGoal: boolean }) {
  const now = useNow(run.state === 'running')
  const latency = meanLatency(run.events)
  return (
    <div className="run-result" role="status">
      <div className="run-state" data-state={run.state}>
        <b>{STATES[run.state]}</b>
        <span className="ui-hint">
          {run.steps} {plural(run.steps, 'шаг', 'шага', 'шагов')} · {seconds((run.endedAt ?? now) - run.startedAt)}
          {latency > 0 && ` · решение ~${latency} мс`}
        </span>
      </div>
      {withGoal && <p className="ui-hint">{run.goal}</p>}
      <p className="run-answer">{run.answer || run.message}</p>
      <Steps run={run} />
      {!!run.evidence?.length && (
        <details>
          <summary>Подтверждения со страниц</summary>
          <ul>
            {run.evidence.map(({ quote, url }) => (
              <li key={quote}>
                {quote} · {URL.canParse(url) ? new URL(url).host : url}
              </li>
            ))}
          </ul>
        </details>
      )}
    </div>
  )
}
