import type { ReactNode } from 'react'
import { Button, Field, Notice, type Option, Picker, Row, TextInput } from '#pages/kit/ui'
import { fmtSize } from '#shared/base'
import type { ProfileCopy, ProfileView } from '#shared/window/profiles'
import { CategoryPicker } from './category-picker.tsx'
import { Messages } from './messages.tsx'
import type { ProfilesDialog } from './use-profiles.ts'

const EMOJI_LENGTH = 16
const NO_SOURCE: Option = { value: '', label: '— ничего не копировать —' }

/** What the dialog shows in one of its views. */
export interface ProfilesPage {
  title: string
  body: ReactNode
  footer?: ReactNode
}

interface FormProps {
  dialog: ProfilesDialog
}

function NameFields({ dialog, label, onEnter }: FormProps & { label: string; onEnter(): void }) {
  return (
    <Field label={label}>
      <Row>
        <TextInput
          className="profiles-emoji"
          label="Значок профиля"
          placeholder="🎬"
          maxLength={EMOJI_LENGTH}
          value={dialog.draft.emoji}
          onChange={(emoji) => dialog.edit({ emoji })}
        />
        <TextInput
          autoFocus
          label="Название профиля"
          placeholder="Например: Для видео"
          value={dialog.draft.name}
          onChange={(name) => dialog.edit({ name })}
          onEnter={() => dialog.busy || onEnter()}
        />
      </Row>
    </Field>
  )
}

function SourceChoice({ dialog, label, without }: FormProps & { label: string; without?: string }) {
  const { snapshot, draft } = dialog
  const source = snapshot?.profiles.find(({ id }) => id === draft.copyFrom)
  const sources = (snapshot?.profiles ?? []).flatMap(({ id, name }) =>
    id === without ? [] : { value: id, label: name },
  )
  return (
    <>
      <Field label={label}>
        <Picker
          label={label}
          value={draft.copyFrom}
          options={without === undefined ? [NO_SOURCE, ...sources] : sources}
          onChange={(copyFrom) => dialog.edit({ copyFrom, chosen: new Set(), collisions: [] })}
        />
      </Field>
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
  return <Button onClick={dialog.backToList}>{label}</Button>
}

export function createPage(dialog: ProfilesDialog): ProfilesPage {
  const { busy } = dialog
  return {
    title: 'Новый профиль',
    body: (
      <>
        <NameFields dialog={dialog} label="Название профиля" onEnter={() => dialog.create(false)} />
        <p className="profiles-hint">
          Профиль создастся пустым: свои настройки, ни одного воркспейса, чистые скиллы и MCP, пустая история агентов.
        </p>
        <SourceChoice dialog={dialog} label="Скопировать из профиля (необязательно)" />
        <Messages notice={busy ? dialog.notice : ''} error={dialog.error} />
      </>
    ),
    footer: (
      <>
        <BackButton dialog={dialog} />
        <Button disabled={busy} onClick={() => dialog.create(true)}>
          Создать и войти
        </Button>
        <Button kind="primary" disabled={busy} onClick={() => dialog.create(false)}>
          Создать
        </Button>
      </>
    ),
  }
}

const SHOWN_NAMES = 8

function Collisions({ of, target }: { of: ProfileCopy['collisions']; target: ProfileView }) {
  const rest = (names: string[]) => (names.length > SHOWN_NAMES ? ` и ещё ${names.length - SHOWN_NAMES}` : '')
  return (
    <Notice kind="warn">
      В профиле «{target.name}» это уже есть, но другое:
      <ul className="profiles-collisions">
        {of.map(({ category, names }) => (
          <li key={category}>
            {category}
            {names.length > 0 && `: ${names.slice(0, SHOWN_NAMES).join(', ')}${rest(names)}`}
          </li>
        ))}
      </ul>
      Заменить тем, что вы переносите, или оставить прежнее? Остальное добавится в любом случае.
    </Notice>
  )
}

export function copyPage(dialog: ProfilesDialog, target: ProfileView): ProfilesPage {
  const { busy, draft } = dialog
  const asks = draft.collisions.length > 0
  return {
    title: 'Импорт в профиль',
    body: (
      <>
        <p className="profiles-hint">
          Что перенести <b>в профиль «{target.name}»</b>. Всё, что в нём уже есть, останется; если данные двух профилей
          различаются, вы выберете, какие нужны.
        </p>
        <SourceChoice dialog={dialog} label="Откуда" without={target.id} />
        {asks && <Collisions of={draft.collisions} target={target} />}
        <Messages error={dialog.error} />
      </>
    ),
    footer: asks ? (
      <>
        <BackButton dialog={dialog} />
        <Button kind="danger" disabled={busy} onClick={() => dialog.copy(target, 'replace')}>
          Заменить
        </Button>
        <Button kind="primary" disabled={busy} onClick={() => dialog.copy(target, 'keep')}>
          Оставить прежнее
        </Button>
      </>
    ) : (
      <>
        <BackButton dialog={dialog} />
        <Button
          kind="primary"
          disabled={
            busy || ((!draft.copyFrom || draft.chosen.size === 0) && 'Выберите профиль и отметьте, что перенести')
          }
          onClick={() => dialog.copy(target)}
        >
          Перенести ({draft.chosen.size})
        </Button>
      </>
    ),
  }
}

export function renamePage(dialog: ProfilesDialog, target: ProfileView): ProfilesPage {
  const named = dialog.draft.name.trim() !== ''
  const save = () => named && dialog.rename(target)
  return {
    title: 'Переименовать профиль',
    body: (
      <>
        <NameFields dialog={dialog} label="Значок и название" onEnter={save} />
        <Messages error={dialog.error} />
      </>
    ),
    footer: (
      <>
        <BackButton dialog={dialog} />
        <Button kind="primary" disabled={dialog.busy || (!named && 'Сначала введите название')} onClick={save}>
          Сохранить
        </Button>
      </>
    ),
  }
}

export function deletePage(dialog: ProfilesDialog, target: ProfileView): ProfilesPage {
  const size = fmtSize(dialog.sizes[target.id])
  return {
    title: 'Удалить профиль',
    body: (
      <>
        <Notice kind="fail">
          Удалить профиль «{target.name}» вместе со всеми его данными{size && ` (${size})`}? Воркспейсы, история
          агентов, скиллы, MCP и сохранённые входы этого профиля исчезнут без корзины, и с ними файлы, которые агенты
          сделали в чатах без проекта и в домашних папках напарников.
        </Notice>
        <p className="profiles-hint">
          Проекты останутся на диске. Копии, в которых работали агенты профиля, удалятся, кроме тех, где есть
          невыпущенная работа: её можно продолжить в другом профиле, в окне «Агент в своей ветке…» того же проекта.
        </p>
        <p className="profiles-path" title={target.root}>
          {target.root}
        </p>
      </>
    ),
    footer: (
      <>
        <BackButton dialog={dialog} label="Отмена" />
        <Button kind="danger" disabled={dialog.busy} onClick={() => dialog.remove(target)}>
          Удалить навсегда
        </Button>
      </>
    ),
  }
}

export function openPage(dialog: ProfilesDialog, target: ProfileView): ProfilesPage {
  const { busy } = dialog
  return {
    title: 'Открыть профиль',
    body: (
      <>
        <p>
          Открыть профиль «{target.name}» в отдельном окне? Это окно останется на месте: его терминалы и агенты
          продолжат работать.
        </p>
        <Messages notice={busy ? dialog.notice : ''} error={dialog.error} />
      </>
    ),
    footer: (
      <>
        <BackButton dialog={dialog} label="Отмена" />
        <Button kind="primary" disabled={busy} onClick={() => dialog.open(target.id)}>
          Открыть в новом окне
        </Button>
      </>
    ),
  }
}
