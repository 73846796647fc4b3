import { useState } from 'react'
import { Button, Field, Hint, Row, TextInput, Toggle, UNTICKED } from '#pages/kit/ui'
import type { SavedBrowserScenario } from '#shared/browser'
import { slotsOf } from './steps.ts'
import type { Checks } from './use-checks.ts'

interface RunFormProps {
  checks: Checks
  saved: SavedBrowserScenario
}

/** What one run needs. Nothing of it is kept, and each run needs its own consent. */
export function RunForm({ checks, saved: { scenario, digest } }: RunFormProps) {
  const [inputs, setInputs] = useState<Record<string, string>>({})
  const [uploads, setUploads] = useState<Record<string, string>>({})
  const [confirmed, setConfirmed] = useState(false)
  const isRunning = checks.runs.some(({ state }) => state === 'running')

  async function pick(slot: string) {
    const path = await yelto.browserChecksPickUpload()
    if (!path) return
    setUploads((known) => ({ ...known, [slot]: path }))
    setConfirmed(false)
  }
  async function start() {
    const id = crypto.randomUUID()
    await yelto.browserChecksStart({ id, scenarioId: scenario.id, digest, confirmed, inputs, uploads })
    setConfirmed(false)
    setInputs({})
    setUploads({})
    await checks.reload()
  }

  return (
    <section className="tool-card">
      <Hint>Разрешённые адреса: {scenario.allowedOrigins.join(', ')}</Hint>
      {slotsOf(scenario.steps, 'type').map((slot) => (
        <Field key={slot} label={slot}>
          <TextInput
            type="password"
            autoComplete="off"
            label={slot}
            value={inputs[slot] ?? ''}
            onChange={(text) => {
              setInputs((known) => ({ ...known, [slot]: text }))
              setConfirmed(false)
            }}
          />
        </Field>
      ))}
      {slotsOf(scenario.steps, 'upload').map((slot) => (
        <Row key={slot}>
          <span className="checks-file">
            Файл {slot}: {uploads[slot] ?? 'не выбран'}
          </span>
          <Button onClick={() => checks.act(() => pick(slot))}>Выбрать файл…</Button>
        </Row>
      ))}
      <Toggle
        label="Разрешаю перечисленные действия, отправку выбранных файлов и локальные снимки страниц"
        checked={confirmed}
        onChange={setConfirmed}
      />
      <Button kind="primary" disabled={isRunning || (!confirmed && UNTICKED)} onClick={() => checks.act(start)}>
        Запустить проверку
      </Button>
    </section>
  )
}
