import { pickFolder, record } from '#pages/kit/system'
import { Button, Field, Group, type Option, Picker, Row, TextInput } from '#pages/kit/ui'
import { useModelCatalogs } from '#pages/model/agent-options'
import { SettingNumber, SettingPicker, SettingToggle, useSettingsStore } from '#pages/model/settings'
import type { AppSettings } from '#shared/programs/settings'
import { SpeechGroup } from './speech-group.tsx'

const ENGINES: readonly Option<AppSettings['yeltEngine']>[] = [
  { value: 'claude', label: 'Claude Code — команда claude' },
  { value: 'codex', label: 'Codex — команда codex' },
]
const EFFORTS: readonly Option<AppSettings['yeltEffort']>[] = [
  { value: 'low', label: 'low — быстрее всего' },
  { value: 'medium', label: 'medium — по умолчанию' },
  { value: 'high', label: 'high' },
  { value: 'xhigh', label: 'xhigh' },
  { value: 'max', label: 'max — дольше всего' },
]
const MODES: readonly Option<AppSettings['yeltMode']>[] = [
  { value: 'auto', label: 'Авто — простое планом, сложное агентом' },
  { value: 'plan', label: 'Только план — один ход, показать и выполнить' },
  { value: 'agent', label: 'Только агент — многошаговая работа' },
]

/** The own agent's section of the settings. */
export const YeltPage = () => (
  <>
    <Engine />
    <Group title="Как выполнять">
      <SettingPicker
        name="yeltMode"
        label="Режим работы"
        hintText="План — один ход движка и готовый список действий: быстро, видно заранее, но посмотреть на результат такой план не умеет. Агент — движок работает нашими инструментами столько ходов, сколько нужно: создать, раздать задачи, дождаться, прочитать вывод и доложить."
        options={MODES}
      />
      <SettingNumber
        name="yeltMaxTurns"
        label="Не больше ходов у агента"
        hintText="Один ход — это один вызов инструмента или одна реплика. Крупной работе (десяток воркспейсов с задачами и ожиданием) хватает 60–120; потолок нужен только чтобы агент не крутился вечно."
        min={4}
        max={400}
      />
    </Group>
    <Group title="Что YeltoAgent позволено">
      <SettingToggle
        name="yeltAllowScreen"
        label="Открывать воркспейсы на экране"
        hintText="Разрешает заводить новый воркспейс и показывать его вам. Выключено — YeltoAgent работает только в фоне: панели поднимаются, но экран не меняется."
      />
      <SettingToggle
        name="yeltAllowDestructive"
        label="Разрешить закрывать панели и воркспейсы"
        hintText="Выключено — на просьбу «прибери лишнее» YeltoAgent ответит, что ему это запрещено, вместо того чтобы убить чужую работу. Закрытую панель не вернуть кнопкой «отмена»."
      />
      <SettingNumber
        name="yeltMaxPanes"
        label="Не больше панелей за один план"
        hintText="Потолок на случай, если модель размахнётся. Каждая панель — живой процесс агента. В агент-режиме счёт идёт ходами, и этот потолок не действует."
        min={1}
        max={64}
      />
    </Group>
    <SpeechGroup />
    <ProjectsFolder />
  </>
)

function Engine() {
  const { yeltEngine, yeltModel } = useSettingsStore(({ settings }) => settings)
  const { update } = useSettingsStore.getState()
  const modelsOf = useModelCatalogs()
  const standard = yeltEngine === 'claude' ? 'По умолчанию — Sonnet 5.5' : 'По умолчанию (как настроено в CLI)'
  const models = modelsOf(yeltEngine, yeltModel).map(({ value, label, title = label }) => ({
    value,
    label: value ? title : standard,
  }))

  function choose(engine: AppSettings['yeltEngine']) {
    const kept = !yeltModel || modelsOf(engine).some(({ value }) => value === yeltModel)
    update({ yeltEngine: engine, ...(!kept && { yeltModel: '' }) })
    record('yelt_engine_changed', { agent: engine })
  }

  return (
    <Group title="Движок">
      <Field
        label="Чем думает YeltoAgent"
        hintText="Одним ходом зовётся тот CLI, который у вас уже установлен и оплачен — своего ключа приложение не использует. Простые фразы («в воркспейсе 1 новый терминал») разбираются без движка и бесплатно, если не выбран режим «Только агент»."
      >
        <Picker label="Чем думает YeltoAgent" value={yeltEngine} options={ENGINES} onChange={choose} />
      </Field>
      <Field
        label="Модель движка"
        hintText="YeltoAgent сам задач не решает — только выбирает, какому терминалу их отдать, — поэтому тяжёлая модель ему не нужна. По умолчанию у Claude Code — Sonnet 5.5."
      >
        <Picker
          label="Модель движка"
          value={yeltModel}
          options={models}
          onChange={(model) => update({ yeltModel: model })}
        />
      </Field>
      <SettingPicker
        name="yeltEffort"
        label="Усилия движка"
        hintText="Сколько YeltoAgent думает над каждым ходом. Выбрать терминал — задача быстрая, поэтому по умолчанию medium."
        options={EFFORTS}
      />
      <SettingToggle
        name="yeltEnabled"
        label="Разрешить звать движок"
        hintText="Выключено — YeltoAgent понимает только заранее известные фразы, а на остальные честно отвечает «не понял». Ни одного обращения к модели."
        event="yelt_enabled_toggled"
      />
    </Group>
  )
}

function ProjectsFolder() {
  const root = useSettingsStore(({ settings }) => settings.yeltWorkspacesRoot)
  const { update } = useSettingsStore.getState()

  async function choose() {
    const folder = await pickFolder()
    if (folder) update({ yeltWorkspacesRoot: folder })
  }
  return (
    <Group title="Папка для новых воркспейсов">
      <Field
        label="Где заводить проекты"
        hintText="Здесь создаются папки новых воркспейсов. Пусто — YeltoAgent создаёт их в папке YeltoCode домашнего каталога, а общий YeltoAgent — на рабочем столе. Выбранная здесь папка общая для обоих."
      >
        <Row>
          <TextInput
            label="Где заводить проекты"
            placeholder="(домашняя папка)/YeltoCode"
            value={root}
            onChange={(yeltWorkspacesRoot) => update({ yeltWorkspacesRoot })}
          />
          <Button onClick={choose}>Выбрать…</Button>
        </Row>
      </Field>
    </Group>
  )
}
