import type { ProfileView } from '#bridge'
import { CategoryPicker } from './category-picker.tsx'
import { fmtSize } from './format.ts'
import { Messages } from './messages.tsx'
import type { ProfilesDialog } from './use-profiles.ts'

const EMOJI_LENGTH = 16

/** The same function at each render: the field takes the focus once, when it appears. */
const focusField = (field: HTMLInputElement | null) => field?.focus()

interface FormProps {
  dialog: ProfilesDialog
}
interface TargetProps extends FormProps {
  target: ProfileView
}

function NameFields({ dialog, label, onEnter }: FormProps & { label: string; onEnter(): void }) {
  return (
    <fieldset className="profiles-name">
      <legend>{label}</legend>
      <input
        aria-label="Значок профиля"
        placeholder="🎬"
        maxLength={EMOJI_LENGTH}
        value={dialog.draft.emoji}
        onChange={(event) => dialog.edit({ emoji: event.target.value })}
      />
      <input
        ref={focusField}
        aria-label="Название профиля"
        placeholder="Например: Для видео"
        value={dialog.draft.name}
        onChange={(event) => dialog.edit({ name: event.target.value })}
        onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && !dialog.busy && onEnter()}
      />
    </fieldset>
  )
}

function SourceChoice({ dialog, label, without }: FormProps & { label: string; without?: string }) {
  const { snapshot, draft } = dialog
  const source = snapshot?.profiles.find(({ id }) => id === draft.copyFrom)
  return (
    <>
      <label className="profiles-source">
        {label}
        <select
          value={draft.copyFrom}
          onChange={(event) => dialog.edit({ copyFrom: event.target.value, chosen: new Set() })}
        >
          {without === undefined && <option value="">— ничего не копировать —</option>}
          {snapshot?.profiles
            .filter(({ id }) => id !== without)
            .map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
        </select>
      </label>
      {snapshot && source && (
        <CategoryPicker
          categories={snapshot.categories}
          available={source.hasData}
          chosen={draft.chosen}
          onToggle={dialog.toggle}
        />
      )}
    </>
  )
}

function BackButton({ dialog, label = 'Назад' }: FormProps & { label?: string }) {
  return (
    <button type="button" onClick={dialog.backToList}>
      {label}
    </button>
  )
}

export function CreateForm({ dialog }: FormProps) {
  const { busy } = dialog
  return (
    <>
      <div className="profiles-body">
        <NameFields dialog={dialog} label="Название профиля" onEnter={() => dialog.create(false)} />
        <p className="profiles-hint">
          Профиль создастся пустым: свои настройки, ни одного воркспейса, чистые скиллы и MCP, пустая история агентов.
        </p>
        <SourceChoice dialog={dialog} label="Скопировать из профиля (необязательно)" />
        <Messages notice={busy ? dialog.notice : ''} error={dialog.error} />
      </div>
      <footer className="profiles-footer">
        <button type="button" className="profiles-primary" disabled={busy} onClick={() => dialog.create(false)}>
          Создать
        </button>
        <button type="button" disabled={busy} onClick={() => dialog.create(true)}>
          Создать и войти
        </button>
        <BackButton dialog={dialog} />
      </footer>
    </>
  )
}

export function CopyForm({ dialog, target }: TargetProps) {
  const { busy, draft } = dialog
  return (
    <>
      <div className="profiles-body">
        <p className="profiles-hint">
          Что перенести <b>в профиль «{target.name}»</b>. Уже существующие файлы в приёмнике будут заменены.
        </p>
        <SourceChoice dialog={dialog} label="Откуда" without={target.id} />
        <Messages error={dialog.error} />
      </div>
      <footer className="profiles-footer">
        <button
          type="button"
          className="profiles-primary"
          disabled={busy || !draft.copyFrom || draft.chosen.size === 0}
          onClick={() => dialog.copy(target)}
        >
          Перенести ({draft.chosen.size})
        </button>
        <BackButton dialog={dialog} />
      </footer>
    </>
  )
}

export function RenameForm({ dialog, target }: TargetProps) {
  const named = dialog.draft.name.trim() !== ''
  const save = () => named && dialog.rename(target)
  return (
    <>
      <div className="profiles-body">
        <NameFields dialog={dialog} label="Значок и название" onEnter={save} />
        <Messages error={dialog.error} />
      </div>
      <footer className="profiles-footer">
        <button type="button" className="profiles-primary" disabled={dialog.busy || !named} onClick={save}>
          Сохранить
        </button>
        <BackButton dialog={dialog} />
      </footer>
    </>
  )
}

export function DeleteQuestion({ dialog, target }: TargetProps) {
  const size = fmtSize(dialog.sizes[target.id])
  return (
    <>
      <div className="profiles-body">
        <p className="profiles-error">
          Удалить профиль «{target.name}» вместе со всеми его данными{size && ` (${size})`}? Воркспейсы, история
          агентов, скиллы, MCP и сохранённые входы этого профиля исчезнут без корзины.
        </p>
        <p className="profiles-path" title={target.root}>
          {target.root}
        </p>
      </div>
      <footer className="profiles-footer">
        <button type="button" className="profiles-danger" disabled={dialog.busy} onClick={() => dialog.remove(target)}>
          Удалить навсегда
        </button>
        <BackButton dialog={dialog} label="Отмена" />
      </footer>
    </>
  )
}

export function OpenQuestion({ dialog, target }: TargetProps) {
  const { busy } = dialog
  return (
    <>
      <div className="profiles-body">
        <p>
          Открыть профиль «{target.name}» в отдельном окне? Это окно останется на месте: его терминалы и агенты
          продолжат работать.
        </p>
        <Messages notice={busy ? dialog.notice : ''} error={dialog.error} />
      </div>
      <footer className="profiles-footer">
        <button type="button" className="profiles-primary" disabled={busy} onClick={() => dialog.open(target.id)}>
          Открыть в новом окне
        </button>
        <BackButton dialog={dialog} label="Отмена" />
      </footer>
    </>
  )
}
