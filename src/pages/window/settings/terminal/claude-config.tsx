import { record } from '#pages/kit/system'
import { Field, Group, Hint, Loaded, Notice, type Option, Picker, useLoad } from '#pages/kit/ui'
import { EFFORT_OPTIONS, MODEL_OPTIONS, PERMISSION_OPTIONS, THEME_OPTIONS } from '#pages/model/settings'
import type { UsageEvent } from '#shared/online/statistics'
import type { ClaudeConfig, ClaudeConfigPatch } from '#shared/programs/settings'
import { loadClaudeConfig, useClaudeConfig } from './use-claude-config.ts'

interface Row {
  key: keyof ClaudeConfigPatch
  label: string
  hint: string
  options: readonly Option[]
  event: UsageEvent
  /** The name under which the event carries the value. */
  field: string
}

const ROWS: readonly Row[] = [
  {
    key: 'model',
    label: 'Модель',
    hint: 'Модель по умолчанию для новых запусков claude. При переключении в самом claude приоритет за ним.',
    options: MODEL_OPTIONS,
    event: 'claude_model_changed',
    field: 'model',
  },
  {
    key: 'permissionMode',
    label: 'Режим разрешений',
    hint: 'permissions.defaultMode — насколько свободно агент действует без подтверждений.',
    options: PERMISSION_OPTIONS,
    event: 'claude_permission_mode_changed',
    field: 'mode',
  },
  {
    key: 'effortLevel',
    label: 'Уровень усилий',
    hint: 'effortLevel — глубина рассуждений модели. Выше — медленнее, но тщательнее.',
    options: EFFORT_OPTIONS,
    event: 'claude_effort_changed',
    field: 'effort',
  },
  {
    key: 'theme',
    label: 'Тема claude',
    hint: 'Цветовая тема интерфейса самого claude в терминале.',
    options: THEME_OPTIONS,
    event: 'claude_theme_changed',
    field: 'theme',
  },
]

/** Edits the settings file of Claude Code itself. */
export const ClaudeConfigGroup = () => (
  <Group title="Claude Code (конфиг агента)">
    <Loaded
      load={useLoad(loadClaudeConfig, { otherwise: 'не удалось прочитать конфиг' })}
      waiting="Загружаю настройки…"
      failed="Не удалось прочитать конфиг Claude"
    >
      {(loaded) => <Fields loaded={loaded} />}
    </Loaded>
  </Group>
)

function Fields({ loaded }: { loaded: ClaudeConfig }) {
  const { config, saveError, saving, save } = useClaudeConfig(loaded)
  if (!config.exists) return <Missing config={config} />

  function choose({ key, event, field }: Row, value: string) {
    void save({ [key]: value })
    record(event, { [field]: value })
  }

  return (
    <>
      {ROWS.map((row) => (
        <Field key={row.key} label={row.label} hintText={row.hint}>
          <Picker
            value={config[row.key]}
            options={row.options}
            label={row.label}
            onChange={(value) => choose(row, value)}
          />
        </Field>
      ))}
      <Hint>
        {saving ? 'Сохраняю…' : 'Пишем в'} <code>{config.path}</code>
      </Hint>
      {saveError && <Notice kind="fail">Не сохранилось: {saveError}</Notice>}
    </>
  )
}

const Missing = ({ config }: { config: ClaudeConfig }) => (
  <Hint>
    Конфиг Claude (<code>{config.path}</code>) ещё не создан. Запустите claude хотя бы раз в любой папке проекта, потом
    здесь можно будет менять модель, режим разрешений, усилия и тему.
  </Hint>
)
