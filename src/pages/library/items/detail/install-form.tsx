import { useCallback, useState } from 'react'
import { Button, Field, Hint, IconButton, Picker, TextInput, useLoad } from '#pages/kit/ui'
import { asWritten } from '#shared/base'
import type { CatalogInput, CatalogItem, InstallScope } from '#shared/library/items'
import type { Workspace } from '#shared/window/state'
import { needsSecret, viaLabel } from '../catalog/item.ts'
import { Choices } from '../choices.tsx'
import type { InstallPlace } from './use-install.ts'

/** What the user has answered so far; it outlives a failed try. */
export interface InstallDraft {
  scope: InstallScope
  workspaceId?: string
  /** By the keys of the item's inputs. */
  values: Readonly<Record<string, string>>
}

interface InstallFormProps {
  item: CatalogItem
  projects: readonly Workspace[]
  draft: InstallDraft
  onChange(draft: InstallDraft): void
  onInstall(place: InstallPlace, inputs: Record<string, string>): void
  onCancel(): void
}

const labelOf = ({ labelRu, key }: CatalogInput): string => labelRu || key

function InputField({ input, value, onChange }: { input: CatalogInput; value: string; onChange(value: string): void }) {
  const [shown, setShown] = useState(false)
  const secret = input.type === 'secret'
  return (
    <div className="lib-input">
      <span>
        {labelOf(input)}
        {input.required && ' *'}
      </span>
      <div className="ui-row">
        <TextInput
          label={labelOf(input)}
          type={secret && !shown ? 'password' : 'text'}
          // The browser offers no saved password for a field that asks for a new one.
          autoComplete={secret ? 'new-password' : 'off'}
          placeholder={input.placeholder || (secret ? 'ключ доступа' : '')}
          value={value}
          onChange={onChange}
        />
        {secret && (
          <IconButton
            icon={shown ? 'eyeOff' : 'eye'}
            label={shown ? 'Скрыть' : 'Показать'}
            onClick={() => setShown(!shown)}
          />
        )}
      </div>
    </div>
  )
}

/** The very command, before anything runs. The main process leaves the secrets out. */
function Preview({ item, place, values }: { item: CatalogItem; place: InstallPlace; values: InstallDraft['values'] }) {
  const { scope, workspaceId, cwd } = place
  const { value, error } = useLoad(
    useCallback(
      async () => yelto.libraryPreview({ itemId: item.id, scope, workspaceId, cwd, inputs: { ...values } }),
      [item.id, scope, workspaceId, cwd, values],
    ),
  )
  const text = value && !error ? [value.preview, value.target && `→ ${value.target}`].filter(Boolean).join('\n') : ''
  return (
    <>
      <Hint>{viaLabel(item)}</Hint>
      <pre>{asWritten(text) || (error ? `Команду показать не удалось: ${error}` : 'команда собирается…')}</pre>
    </>
  )
}

export function InstallForm({ item, projects, draft, onChange, onInstall, onCancel }: InstallFormProps) {
  const [unfolded, setUnfolded] = useState(false)
  const { scope, workspaceId, values } = draft
  const project = projects.find(({ id }) => id === workspaceId)
  const place: InstallPlace = scope === 'user' ? { scope } : { scope, workspaceId, cwd: project?.root ?? '' }
  const missing = item.inputs.filter(({ key, required }) => required && !values[key]?.trim())
  const ready = missing.length === 0 && place.cwd !== ''

  return (
    <div className="lib-stack">
      <Field label="Куда установить">
        <Choices
          label="Куда установить"
          value={scope}
          options={[
            {
              value: 'project',
              label: 'Этот воркспейс',
              disabled: projects.length === 0,
              title: projects.length
                ? 'Только для выбранного проекта — безопаснее по умолчанию'
                : 'Нужен воркспейс с папкой проекта',
            },
            { value: 'user', label: 'Везде (для всех проектов)', title: 'Во всех проектах на этом компьютере' },
          ]}
          onChange={(scope) => onChange({ ...draft, scope })}
        />
        {scope === 'project' && projects.length > 0 && (
          <Picker
            label="Воркспейс"
            value={workspaceId ?? ''}
            options={projects.map(({ id, name, root }) => ({ value: id, label: `${name} — ${root}` }))}
            onChange={(workspaceId) => onChange({ ...draft, workspaceId })}
          />
        )}
        {scope === 'project' && projects.length === 0 && (
          <Hint>Нет ни одного воркспейса с папкой проекта — создайте его или ставьте «везде».</Hint>
        )}
      </Field>
      {item.inputs.length > 0 && (
        <Field
          label="Доступ к сервису"
          hintText={
            needsSecret(item) &&
            'Ключ уходит только в переменную окружения — ни в команду, ни в наши файлы в открытом виде он не попадает.'
          }
        >
          {item.inputs.map((input) => (
            <InputField
              key={input.key}
              input={input}
              value={values[input.key] ?? ''}
              onChange={(value) => onChange({ ...draft, values: { ...values, [input.key]: value } })}
            />
          ))}
        </Field>
      )}
      <div className="lib-preview">
        <Button kind="link" aria-expanded={unfolded} onClick={() => setUnfolded(!unfolded)}>
          <span aria-hidden>{unfolded ? '▾' : '▸'}</span> Что именно запустится
        </Button>
        {unfolded && <Preview item={item} place={place} values={values} />}
      </div>
      <div className="lib-actions lib-form-actions">
        <Button onClick={onCancel}>Отмена</Button>
        <Button
          kind="primary"
          disabled={missing.length > 0 ? `Заполните: ${missing.map(labelOf).join(', ')}` : !ready}
          onClick={() => onInstall(place, { ...values })}
        >
          {missing.length > 0 ? '🔑 Требуется ключ' : 'Установить сюда'}
        </Button>
      </div>
    </div>
  )
}
