import { useEffect, useState } from 'react'
import { Button } from '#pages/kit/ui'
import type { BrowserCheckRun } from '#shared/browser'
import { RUN_STATE, STEP_STATE } from './steps.ts'
import type { Checks } from './use-checks.ts'

interface RunProps {
  run: BrowserCheckRun
  onStop(): void
  onPicture(step: number): void
}

function Run({ run, onStop, onPicture }: RunProps) {
  const isRunning = run.state === 'running'
  const [open, setOpen] = useState(isRunning)
  useEffect(() => setOpen(isRunning), [isRunning])
  return (
    <li className="tool-card checks-result" data-state={run.state}>
      <h4>
        {run.title} · <span>{RUN_STATE[run.state] ?? run.state}</span>
      </h4>
      <p>Проверено условий: {run.assertions}. Это не проверка всех функций приложения.</p>
      {isRunning && <Button onClick={onStop}>Стоп</Button>}
      <details open={open} onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
        <summary>Шаги и снимки</summary>
        <ol>
          {run.events.map(({ seq, step, state, message, screenshot }) => (
            <li key={seq}>
              <span>
                #{step + 1} {STEP_STATE[state] ?? state}: {message}
              </span>
              {screenshot && (
                <Button kind="link" onClick={() => onPicture(step)}>
                  Снимок
                </Button>
              )}
            </li>
          ))}
        </ol>
      </details>
    </li>
  )
}

export function CheckResults({ checks }: { checks: Checks }) {
  const [picture, setPicture] = useState('')
  const show = async (runId: string, step: number) =>
    setPicture((await yelto.browserChecksScreenshot(runId, step)) ?? '')
  return (
    <div>
      <h3>Результаты</h3>
      {checks.runs.length === 0 && (
        <p className="checks-empty">
          Запусков пока не было. Сохраните сценарий и запустите проверку — результат появится здесь.
        </p>
      )}
      {picture && (
        <figure>
          <Button onClick={() => setPicture('')}>Закрыть снимок</Button>
          <img src={picture} alt="Снимок шага проверки" />
        </figure>
      )}
      <ul>
        {checks.runs.map((run) => (
          <Run
            key={run.id}
            run={run}
            onStop={() => checks.act(() => yelto.browserChecksStop(run.id))}
            onPicture={(step) => checks.act(() => show(run.id, step))}
          />
        ))}
      </ul>
    </div>
  )
}
