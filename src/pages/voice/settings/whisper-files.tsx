import { useEffect, useState } from 'react'
import { Button, Field, Hint, Loaded, Notice, Picker, Progress, Row, useLoad } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { WHISPER_MODELS, type WhisperModel, type WhisperProgress, type WhisperStatus } from '#shared/voice'

const MEGABYTE = 1024 * 1024
const FOLLOW_MS = 1000
const PHASES = { runtime: 'Скачиваю Whisper', model: 'Скачиваю модель', verify: 'Проверяю файлы' } as const
const NAMES: Record<WhisperModel, string> = {
  tiny: 'Быстрая',
  base: 'Обычная',
  small: 'Точная, для мощных компьютеров',
}

const askStatus = () => yelto.whisperStatus()

/** The local recogniser's model, and what is missing before it can work. */
export function WhisperFiles() {
  const model = useSettingsStore(({ settings }) => settings.voiceWhisperModel)
  const load = useLoad(askStatus)
  return (
    <>
      <Loaded load={load} waiting="Проверяю Whisper…">
        {(status) => (
          <>
            <Field label="Модель">
              <Picker
                label="Модель"
                value={model}
                options={WHISPER_MODELS.map((id) => ({ value: id, label: labelOf(id, status) }))}
                onChange={(id) => useSettingsStore.getState().update({ voiceWhisperModel: id })}
              />
            </Field>
            <Missing status={status} model={model} reload={load.reload} />
          </>
        )}
      </Loaded>
      <Hint>Речь не покидает компьютер. Текст появляется после паузы.</Hint>
    </>
  )
}

function labelOf(id: WhisperModel, { models }: WhisperStatus): string {
  const { bytes = 0, ready = false } = models.find((each) => each.id === id) ?? {}
  return `${NAMES[id]} — ${id}, ${Math.round(bytes / MEGABYTE)} МБ${ready ? '' : ', не скачана'}`
}

interface MissingProps {
  status: WhisperStatus
  model: WhisperModel
  reload(): void
}

function Missing({ status, model, reload }: MissingProps) {
  const { supported, runtimeReady, models, folder } = status
  const chosen = models.find(({ id }) => id === model)
  const modelReady = chosen?.ready === true
  if (supported)
    return <Installation model={model} ready={runtimeReady && modelReady} status={status} reload={reload} />
  if (runtimeReady && modelReady) return null
  return (
    <Notice kind="warn" action={{ label: 'Проверить снова', run: reload }}>
      {!runtimeReady && (
        <p>
          Установите whisper.cpp, чтобы команда <code>whisper-cli</code> была доступна в терминале.
        </p>
      )}
      {!modelReady && (
        <p>
          Положите{' '}
          <Button kind="link" onClick={() => void yelto.openExternal(chosen?.url ?? '')}>
            файл модели ggml-{model}.bin
          </Button>{' '}
          в папку <code>{folder}</code>
        </p>
      )}
    </Notice>
  )
}

function Installation({ status, model, ready, reload }: MissingProps & { ready: boolean }) {
  const [progress, setProgress] = useState<WhisperProgress>()
  const [started, setStarted] = useState(false)
  const [error, setError] = useState('')
  useEffect(() => yelto.onWhisperProgress(setProgress), [])
  // The settings were closed since it began, and with them went whoever waited for its end.
  const isOlder = status.downloading && !started
  useEffect(() => {
    if (!isOlder) return
    const timer = setInterval(reload, FOLLOW_MS)
    return () => clearInterval(timer)
  }, [isOlder, reload])

  async function install() {
    setStarted(true)
    setError('')
    const answer = await yelto.whisperInstall(model)
    setStarted(false)
    setProgress(undefined)
    if (answer && !answer.ok) setError(answer.error)
    reload()
  }

  if (started || isOlder) {
    const percent = progress?.total ? ` — ${Math.round((progress.received / progress.total) * 100)}%` : ''
    return (
      <Row>
        <Progress>
          {PHASES[progress?.phase ?? 'runtime']}
          {percent}
        </Progress>
        <Button onClick={() => void yelto.whisperCancel()}>Остановить</Button>
      </Row>
    )
  }
  return (
    <>
      {error && <Notice kind="fail">{error}</Notice>}
      {!ready && (
        <Button kind="primary" onClick={install}>
          Скачать
        </Button>
      )}
    </>
  )
}
