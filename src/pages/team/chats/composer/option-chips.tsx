import { useState } from 'react'
import { Button, type Option, tip } from '#pages/kit/ui'
import { EFFORTS, permissionModesFor, refreshModels, useModelCatalogs, useModelStore } from '#pages/model/agent-options'
import type { ChatEngineId, EngineOptions } from '#shared/programs/chats'
import type { ModelProvider } from '#shared/programs/harness'
import { ChipSelect } from '../engines/chip-select.tsx'
import { EngineSelect } from '../engines/engine-select.tsx'
import { OpenCodeConnection } from '../engines/opencode-connection.tsx'

/** The plan mode has a button of its own, and a chat never goes by the program's own setting: without a choice it asks. */
const rightsOf = (engine: ChatEngineId) =>
  permissionModesFor(engine).filter(({ value }) => value !== '' && value !== 'plan')

const labelOf = (options: readonly Option[], current: string) => options.find(({ value }) => value === current)?.label

interface ChipProps {
  current: string
  disabled?: boolean
  onPick(value: string): void
}

function ModelChip({ provider, ...chip }: ChipProps & { provider: ModelProvider }) {
  const models = useModelCatalogs(provider)(provider, chip.current)
  const loading = useModelStore((store) => store.loading[provider])
  const error = useModelStore((store) => store.catalogs[provider]?.error)
  return (
    <ChipSelect
      {...chip}
      label="Модель"
      title="Модель этой беседы"
      value={labelOf(models, chip.current) || chip.current || 'авто'}
      items={models}
      status={loading ? 'Обновляю модели…' : error && `Не удалось обновить модели. ${error}`}
      onOpen={() => void refreshModels(provider, true)}
    />
  )
}

function planTooltip(on: boolean, readOnly?: boolean): string {
  if (readOnly) return 'Эта задача только для чтения. Для изменений создайте новую задачу.'
  if (on) return 'Режим плана: агент только исследует и планирует. Нажмите, чтобы вернуться к работе'
  return 'Режим плана: сначала план, потом правки'
}

type PlanToggleProps = ChipProps & Pick<OptionChipsProps, 'readOnly' | 'modeBeforePlan'>

function PlanToggle({ current, onPick, disabled, readOnly, modeBeforePlan }: PlanToggleProps) {
  // For a chat that is still to be made, and until the answer of another.
  const [before, setBefore] = useState('default')
  const on = current === 'plan'

  function toggle() {
    if (!on) setBefore(current || 'default')
    onPick(on ? (modeBeforePlan ?? before) : 'plan')
  }

  return (
    // On the span, since a disabled button would show none.
    <span {...tip(planTooltip(on, readOnly))}>
      <Button
        kind="quiet"
        size="small"
        icon="prompt"
        className="chat-chip"
        aria-pressed={on}
        disabled={disabled || readOnly}
        onClick={toggle}
      >
        {on ? 'План · выйти' : 'План'}
      </Button>
    </span>
  )
}

interface OptionChipsProps {
  engine: ChatEngineId
  onEngineChange?(engine: ChatEngineId): void
  options?: EngineOptions
  onOptions(change: EngineOptions): void
  /** The program can't be exchanged during a turn. */
  busy: boolean
  disabled?: boolean
  readOnly?: boolean
  /** The chat belongs to a task, which has settled all but the rights. */
  ofTask?: boolean
  /** To which a chat returns that is planning. */
  modeBeforePlan?: string
}

export function OptionChips({ engine, onEngineChange, options, onOptions, ...state }: OptionChipsProps) {
  const { disabled, readOnly, ofTask } = state
  const locked = state.busy || !!disabled
  const chip = (name: keyof EngineOptions): ChipProps => ({
    current: options?.[name] ?? '',
    disabled,
    onPick: (value) => onOptions({ [name]: value }),
  })
  const effort = chip('effort')
  const mode = chip('permissionMode')
  const rights = rightsOf(engine)
  const rightsChip = engine !== 'opencode' && mode.current !== 'plan' && !readOnly && (
    <ChipSelect
      {...mode}
      label="Права"
      title="Что агент делает без вопросов"
      current={labelOf(rights, mode.current) ? mode.current : 'default'}
      value={labelOf(rights, mode.current) ?? 'спрашивать'}
      items={rights}
    />
  )
  // All chats of OpenCode share the connection, and a task can't begin without one.
  const connection = engine === 'opencode' && <OpenCodeConnection busy={locked} />
  if (ofTask) return connection || rightsChip
  return (
    <>
      {onEngineChange && <EngineSelect value={engine} disabled={locked} onChange={onEngineChange} />}
      {engine === 'opencode' ? (
        connection
      ) : (
        <>
          <ModelChip provider={engine} {...chip('model')} />
          <ChipSelect
            {...effort}
            label="Усилия"
            title="Сколько думать над каждым ходом"
            value={labelOf(EFFORTS, effort.current) ?? 'авто'}
            items={EFFORTS}
          />
          {rightsChip}
        </>
      )}
      <PlanToggle {...mode} readOnly={readOnly} modeBeforePlan={state.modeBeforePlan} />
    </>
  )
}
