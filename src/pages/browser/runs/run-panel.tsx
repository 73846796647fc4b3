import { type KeyboardEvent, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Badge, Button, IconButton, Notice, TextArea, TextInput, useFocusBack } from '#pages/kit/ui'
import { dropSent, useTypedText } from '#pages/model/chats'
import type { BrowserRunConfigInput } from '#shared/browser'
import type { PaneToolProps } from '../tool-props.ts'
import { fieldData } from './field-data.ts'
import { ModelSettings } from './model-settings.tsx'
import { RunResult } from './run-result.tsx'
import { useRuns } from './use-runs.ts'
import './runs.css'

const NO_MODEL = 'Сначала установите локальную модель или выберите другую'

/** Hands a short goal on the open page to the fast browser, and shows how far it is. */
export function RunPanel({ state: { paneId, activeTabId: tabId }, onClose }: PaneToolProps) {
  const { config, local, run, busy, error, act } = useRuns(paneId, tabId)
  const [goal, setGoal] = useTypedText(`run:${paneId}`)
  const [data, setData] = useState('')
  const expectedPlace = `run-expected:${paneId}`
  const [expected, setExpected] = useTypedText(expectedPlace)
  /** What the goal that still stands there was checked by. */
  const [checkedBy, setCheckedBy] = useTypedText(`run-checked:${paneId}`)
  const [modelOpen, setModelOpen] = useState(false)
  const [dataOpen, setDataOpen] = useState(expected !== '')
  const running = run?.state === 'running'
  const isLocal = config?.provider !== 'typesafe' && config?.provider !== 'openrouter'
  const lacksModel = isLocal && local?.state === 'missing'
  const preparing = isLocal && (local?.state === 'installing' || local?.state === 'starting')
  const lacking =
    (lacksModel && NO_MODEL) ||
    (!tabId && 'Сначала откройте страницу в браузере') ||
    (!goal.trim() && 'Сначала напишите, что сделать на странице')
  useFocusBack()

  /** The result needs the room. */
  const begin = (work: () => unknown) =>
    act(async () => {
      await work()
      setModelOpen(false)
    })
  const start = () =>
    begin(async () => {
      const inputs = fieldData(data)
      if (!tabId) throw new Error('Откройте страницу в браузере')
      await yelto.browserRunStart(paneId, tabId, { goal, inputs, ...(expected && { expectedText: expected }) })
      setCheckedBy(expected)
    })
  /** The same goal may have to be tried again. Another one has another result. */
  function changeGoal(text: string) {
    dropSent(expectedPlace, checkedBy)
    setCheckedBy('')
    setGoal(text)
  }
  const install = () => void act(() => yelto.browserRunInstall())
  const save = (change: BrowserRunConfigInput) => void act(() => yelto.browserRunSave({ ...config, ...change }))

  /** What the user can do about a model that is not ready. */
  function modelHelp() {
    if (preparing) return undefined
    if (local?.canInstall) return { label: 'Установить модель', run: install }
    if (lacksModel) return { label: 'Указать адрес', run: () => setModelOpen(true) }
    return { label: 'Проверить снова', run: install }
  }

  function onGoalKey(event: KeyboardEvent) {
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey) && goal.trim() && !running && !busy) void start()
  }

  /** Keys pressed in here are not the browser pane's. A written goal is not lost to Escape. */
  function onKeyDown(event: KeyboardEvent) {
    event.stopPropagation()
    if (event.key === 'Escape' && !goal.trim()) onClose()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears the keys of its fields
    <div className="run-panel" onKeyDown={onKeyDown}>
      <div className="run-head">
        <Icon name="sparkle" />
        <b>Быстрый браузер</b>
        <Badge>{isLocal ? 'Vuzu · локально' : 'Zuz · API'}</Badge>
        <Button kind="link" aria-expanded={modelOpen} onClick={() => setModelOpen(!modelOpen)}>
          Модель
        </Button>
        <IconButton icon="close" label="Свернуть быстрый браузер" onClick={onClose} />
      </div>
      {modelOpen && config && local && (
        <ModelSettings
          config={config}
          local={local}
          disabled={busy || running || preparing}
          onSave={save}
          onInstall={install}
          onRemove={() => void act(() => yelto.browserRunLocalRemove())}
        />
      )}
      {isLocal && local && (lacksModel || preparing || local.state === 'error') && !modelOpen && (
        <Notice kind="warn" action={modelHelp()}>
          {local.message}
        </Notice>
      )}
      <div className="run-goal">
        <TextArea
          label="Задача быстрого браузера"
          placeholder={'Что сделать на открытой странице?\nНапример: найди слово «экскурсия» и открой первый результат'}
          rows={3}
          autoFocus
          value={goal}
          disabled={running}
          onChange={changeGoal}
          onKeyDown={onGoalKey}
        />
        {running ? (
          <Button onClick={() => act(() => yelto.browserRunStop(run.id))}>Стоп</Button>
        ) : (
          <Button kind="primary" disabled={busy || preparing || lacking} onClick={start}>
            Выполнить
          </Button>
        )}
      </div>
      <div className="run-head">
        <Button kind="link" aria-expanded={dataOpen} onClick={() => setDataOpen(!dataOpen)}>
          Данные и проверка {dataOpen ? '▴' : '▾'}
        </Button>
        <Button
          kind="link"
          disabled={busy || running || preparing || (lacksModel && NO_MODEL)}
          onClick={() => begin(() => yelto.browserRunDemo(paneId))}
        >
          Попробовать на демо ↗
        </Button>
      </div>
      {dataOpen && (
        <div className="run-fold">
          <TextArea
            label="Данные для полей"
            placeholder={'Данные полей, если нужны:\nИмя = Мирон'}
            rows={2}
            value={data}
            disabled={running}
            onChange={setData}
          />
          <TextInput
            label="Текст для проверки результата"
            placeholder="Какой текст должен появиться в результате?"
            value={expected}
            disabled={running}
            onChange={setExpected}
          />
        </div>
      )}
      {error && <Notice kind="fail">{error}</Notice>}
      {run && <RunResult run={run} withGoal={!goal.trim()} />}
    </div>
  )
}
