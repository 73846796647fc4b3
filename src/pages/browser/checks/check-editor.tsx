import { useState } from 'react'
import { Button, Field, IconButton, Picker, TextArea, TextInput, Toggle } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { CheckTarget, SavedBrowserScenario } from '#shared/browser'
import {
  addStep,
  isAmbiguous,
  needsTarget,
  type ScenarioDraft,
  STEP_KINDS,
  type StepKind,
  valueLabel,
} from './steps.ts'
import type { Checks } from './use-checks.ts'

interface TargetPickerProps {
  label: string
  targets: readonly CheckTarget[]
  /** The chosen target's place in the list; empty for none. */
  value: string
  onChange(place: string): void
}

const KINDS = (Object.keys(STEP_KINDS) as StepKind[]).map((value) => ({ value, label: STEP_KINDS[value] }))

const TargetPicker = ({ label, targets, value, onChange }: TargetPickerProps) => (
  <Field label={label}>
    <Picker
      label={label}
      value={value}
      onChange={onChange}
      options={[
        { value: '', label: 'Выберите элемент' },
        ...targets.map((target, place) => {
          const disabled = isAmbiguous(targets, target)
          const text = `${target.role} «${target.name}»`
          return { value: String(place), label: disabled ? `${text} — неоднозначно` : text, disabled }
        }),
      ]}
    />
  </Field>
)

interface CheckEditorProps {
  checks: Checks
  draft: ScenarioDraft
  saved?: SavedBrowserScenario
  readTargets(): Promise<CheckTarget[]>
  onChange(next: Partial<ScenarioDraft>): void
  onChoose(scenario: SavedBrowserScenario): void
  onNew(): void
  onSave(): void
}

export function CheckEditor(props: CheckEditorProps) {
  const { checks, draft, saved, readTargets, onChange, onChoose, onNew, onSave } = props
  const [targets, setTargets] = useState<readonly CheckTarget[]>([])
  const [target, setTarget] = useState('')
  const [destination, setDestination] = useState('')
  const [kind, setKind] = useState<StepKind>('click')
  const [value, setValue] = useState('')
  const label = valueLabel(kind)

  async function read() {
    setTargets(await readTargets())
    setTarget('')
    setDestination('')
  }
  function add() {
    const at = (place: string) => (place ? targets[Number(place)] : undefined)
    try {
      const step = addStep({ kind, target: at(target), destination: at(destination), value })
      onChange({ steps: [...draft.steps, step] })
      setValue('')
      checks.fail('')
    } catch (error) {
      checks.fail(messageOf(error))
    }
  }

  return (
    <>
      <Field label="Сохранённые сценарии">
        <Picker
          label="Сохранённые сценарии"
          value={saved?.scenario.id ?? ''}
          options={[
            { value: '', label: 'Новый / изменённый' },
            ...checks.scenarios.map(({ scenario }) => ({ value: scenario.id, label: scenario.title })),
          ]}
          onChange={(id) => {
            const chosen = checks.scenarios.find(({ scenario }) => scenario.id === id)
            if (chosen) onChoose(chosen)
          }}
        />
      </Field>
      <Button icon="plus" onClick={onNew}>
        Новый сценарий
      </Button>
      <Field label="Название">
        <TextInput label="Название" value={draft.title} onChange={(title) => onChange({ title })} />
      </Field>
      <Field label="Начальный URL">
        <TextInput label="Начальный URL" value={draft.startUrl} onChange={(startUrl) => onChange({ startUrl })} />
      </Field>
      <Field label="Дополнительные разрешённые origin (по одному на строку)">
        <TextArea
          label="Дополнительные разрешённые origin (по одному на строку)"
          rows={2}
          placeholder="https://cdn.example.com"
          value={draft.origins}
          onChange={(origins) => onChange({ origins })}
        />
      </Field>
      <Toggle
        label="Мобильный экран 390×844 (иначе 1280×800)"
        checked={draft.mobile}
        onChange={(mobile) => onChange({ mobile })}
      />

      <section className="tool-card">
        <Button icon="refresh" onClick={() => checks.act(read)}>
          Получить элементы текущей вкладки
        </Button>
        <Field label="Действие">
          <Picker<StepKind> label="Действие" value={kind} options={KINDS} onChange={setKind} />
        </Field>
        {needsTarget(kind) && <TargetPicker label="Элемент" targets={targets} value={target} onChange={setTarget} />}
        {kind === 'drag' && (
          <TargetPicker label="Куда перенести" targets={targets} value={destination} onChange={setDestination} />
        )}
        {label && (
          <Field label={label}>
            <TextInput label={label} value={value} onChange={setValue} onEnter={add} />
          </Field>
        )}
        <Button onClick={add}>Добавить шаг</Button>
      </section>

      {draft.steps.length > 0 && (
        <ol className="checks-steps">
          {draft.steps.map((step, place) => (
            // Steps may be alike, and one is only known by its place.
            // biome-ignore lint/suspicious/noArrayIndexKey: as above
            <li key={place}>
              <code>{JSON.stringify(step)}</code>
              <IconButton
                icon="close"
                label={`Удалить шаг ${place + 1}`}
                onClick={() => onChange({ steps: draft.steps.filter((_, other) => other !== place) })}
              />
            </li>
          ))}
        </ol>
      )}
      <Button
        kind={saved ? 'plain' : 'primary'}
        disabled={draft.steps.length === 0 && 'Сначала добавьте хотя бы один шаг'}
        onClick={onSave}
      >
        Сохранить сценарий
      </Button>
    </>
  )
}
