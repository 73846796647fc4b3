import { useState } from 'react'
import { record } from '#pages/kit/system'
import { THEMES } from '#pages/kit/themes'
import { Field, Group, Hint, IconButton, type Option, Picker, Row, Slider } from '#pages/kit/ui'
import { resolveQuickBar } from '#pages/model/actions'
import { BACKGROUND_NONE, BackgroundPicker, BUILTIN_BACKGROUNDS, backgroundName } from '#pages/model/backgrounds'
import { useSettingsOpen } from '#pages/model/modes'
import { SettingToggle, useOwnBackgrounds, useSettingsStore } from '#pages/model/settings'
import type { BackgroundItem } from '#shared/project/media'
import { AppearancePreview } from './preview.tsx'
import { QuickBarGroup } from './quick-bar-group.tsx'

const THEME_CHOICES: readonly Option[] = THEMES.map(({ id, name }) => ({ value: id, label: name }))

export const AppearancePage = () => (
  <>
    <Group>
      <Preview />
      <PreviewHint />
    </Group>
    <QuickBarGroup />
    <Group title="Тема">
      <ThemeField />
    </Group>
    <Group title="Фон рабочей области">
      <BackgroundFields />
    </Group>
    <Group title="Запуск">
      <SettingToggle
        name="startOnDashboard"
        label="Открывать дашборд при запуске"
        hintText="Стартовый экран со всеми проектами и конструктором нового воркспейса. Выключено — приложение сразу открывает последний активный воркспейс и поднимает его терминалы."
        event="start_on_dashboard_toggled"
      />
    </Group>
    <Group title="Окно">
      <SettingToggle
        name="scaleOnShrink"
        label="Уменьшать окно целиком"
        hintText="Окно меньше своего самого большого размера показывает то же приложение уменьшенной копией: панели, терминалы, кнопки и шрифты не перестраиваются и не меняют размер относительно друг друга. Пока окно уменьшено, оно тянется с теми же пропорциями. Выключено — раскладка подстраивается под размер окна, как раньше."
        event="scale_on_shrink_toggled"
      />
    </Group>
  </>
)

function PreviewHint() {
  const besideApp = useSettingsOpen(({ peek }) => peek)
  return (
    <Hint>
      {besideApp
        ? 'Всё меняется сразу: и макет, и само приложение рядом с настройками.'
        : 'Макет меняется сразу — а чтобы увидеть само приложение, нажмите «Не заслонять» вверху.'}
    </Hint>
  )
}

function Preview() {
  const settings = useSettingsStore((store) => store.settings)
  return (
    <AppearancePreview
      background={settings.backgroundId}
      dim={settings.backgroundDim}
      blur={settings.backgroundBlur}
      opacity={settings.paneOpacity}
      icons={resolveQuickBar(settings).map(({ icon }) => icon)}
      gauges={settings.limitsShow !== false}
      voice={settings.quickBarVoice !== false}
    />
  )
}

function ThemeField() {
  const theme = useSettingsStore(({ settings }) => settings.themeId)
  function choose(themeId: string) {
    useSettingsStore.getState().update({ themeId })
    record('app_theme_changed', { theme: themeId })
  }
  return (
    <Field label="Цветовая схема" hintText="Палитра приложения и терминалов.">
      <Picker value={theme} options={THEME_CHOICES} label="Цветовая схема" onChange={choose} />
    </Field>
  )
}

function backgroundOptions(current: string, pictures: readonly BackgroundItem[]): Option[] {
  const options = [
    { value: BACKGROUND_NONE, label: 'Без фона (точечная сетка)' },
    ...BUILTIN_BACKGROUNDS.map(({ id, name }) => ({ value: id, label: name })),
    ...pictures.map(({ id, name }) => ({ value: `custom:${id}`, label: `${name} (своя)` })),
  ]
  if (options.some(({ value }) => value === current)) return options
  return [{ value: current, label: backgroundName(current, pictures) }, ...options]
}

function BackgroundFields() {
  const { backgroundId, backgroundDim, backgroundBlur, paneOpacity } = useSettingsStore(({ settings }) => settings)
  const { update } = useSettingsStore.getState()
  const [picking, setPicking] = useState(false)
  const { value: pictures = [] } = useOwnBackgrounds()

  function choose(background: string) {
    update({ backgroundId: background })
    record('background_set', { background })
  }

  return (
    <>
      <Row>
        <Picker
          value={backgroundId}
          options={backgroundOptions(backgroundId, pictures)}
          label="Фон по умолчанию"
          onChange={choose}
        />
        <IconButton icon="image" label="Библиотека фонов и свои картинки" onClick={() => setPicking(true)} />
      </Row>
      <Hint>
        Фон по умолчанию — сейчас {backgroundName(backgroundId, pictures)}. Отдельному воркспейсу можно задать свой в
        его меню ⋯ → «Фон воркспейса».
      </Hint>
      <Slider
        label={`Затемнение фона — ${Math.round(backgroundDim * 100)}%`}
        hintText="Свои картинки затемняются не меньше чем на 35%, иначе вывод терминалов не прочитать."
        min={0}
        max={90}
        value={Math.round(backgroundDim * 100)}
        disabled={backgroundId === BACKGROUND_NONE}
        onChange={(position) => update({ backgroundDim: position / 100 })}
      />
      <Slider
        label={`Размытие фона — ${Math.round(backgroundBlur)} px`}
        hintText="Работает только для своих картинок: встроенные фоны — градиенты, размывать в них нечего."
        min={0}
        max={24}
        value={Math.round(backgroundBlur)}
        disabled={!backgroundId.startsWith('custom:')}
        onChange={(position) => update({ backgroundBlur: position })}
      />
      <Slider
        label={`Прозрачность панелей — ${Math.round((1 - paneOpacity) * 100)}%`}
        hintText="Сквозь терминалы становится виден фон. Полупрозрачные панели рисуются canvas-рендерером (WebGL прозрачность не умеет), а сами терминалы при переключении пересоздаются — процессы при этом не перезапускаются."
        min={60}
        max={100}
        value={Math.round(paneOpacity * 100)}
        onChange={(position) => update({ paneOpacity: position / 100 })}
      />
      {picking && (
        <BackgroundPicker
          target="Фон по умолчанию (все воркспейсы)"
          value={backgroundId}
          noInherit
          onChange={(choice) => update({ backgroundId: choice ?? BACKGROUND_NONE })}
          onClose={() => setPicking(false)}
        />
      )}
    </>
  )
}
