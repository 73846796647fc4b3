import { useState } from 'react'
import { type Anchor, askUser, Menu, type MenuEntry, Popover, TextInput } from '#pages/kit/ui'
import type { LabelPatch, SessionListRow } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import { messagesCounted } from '../handoff/plan-texts.ts'
import { handoffTargets, providerLabel } from '../programs.ts'
import { launchOf } from '../rows.ts'
import { forgetConversation, labelConversation, repairConversation, syncConversation } from '../store/operations.ts'
import { useSessionStore } from '../store/store.ts'

const MAX_TITLE = 200

/** What an action has to say in the panel; nothing leaves the note as it is. */
type Note = string | undefined

async function label({ conversationId }: SessionListRow, patch: LabelPatch): Promise<Note> {
  if (await labelConversation(conversationId, patch)) return ''
  return `Не удалось сохранить ${'title' in patch ? 'имя' : 'метку'} — проверьте место на диске и повторите.`
}

async function sync({ conversationId }: SessionListRow): Promise<Note> {
  const { ok, error, delivered } = await syncConversation(conversationId)
  if (!ok) return error || 'Синхронизировать не вышло.'
  const written = delivered.reduce((sum, session) => sum + session.written, 0)
  if (written === 0) return error ? `Не синхронизировано: ${error}` : 'Всё уже синхронно.'
  return `Синхронизировано: ${messagesCounted(written)} дописано.${error ? ` Не вышло: ${error}` : ''}`
}

async function repair({ conversationId }: SessionListRow): Promise<Note> {
  const { ok, error } = await repairConversation(conversationId)
  if (!ok) return error || 'Починить не вышло.'
  return error ? `Починено не всё: ${error}` : 'Связи проверены и пересобраны.'
}

async function forget({ conversationId, title }: SessionListRow): Promise<Note> {
  const text = `Забыть связи беседы «${title}»?\n\nФайлы CLI останутся на месте — исчезнут запись реестра YeltoCode и его копия беседы.`
  if (!(await askUser({ text, confirm: 'Забыть', danger: true }))) return undefined
  forgetConversation(conversationId)
  return 'Связь забыта.'
}

interface RowMenuProps {
  row: SessionListRow
  at: Anchor
  onOpen(row: SessionListRow, provider: ProviderId): void
  /** An action has ended, and the list may have changed with it. */
  onDone(note: string): void
  onClose(): void
}

export function RowMenu({ row, at, onOpen, onDone, onClose }: RowMenuProps) {
  const providers = useSessionStore((store) => store.providers)
  const busy = useSessionStore(({ busyIds }) => row.conversationId in busyIds)
  /** The text of the rename field, while that stands in the menu's place. */
  const [name, setName] = useState<string>()
  const place = { at, align: at instanceof Element ? 'end' : 'start', backdrop: true, onClose } as const
  const report = (action: Promise<Note>) => void action.then((note) => note !== undefined && onDone(note))

  if (name !== undefined) {
    return (
      <Popover {...place} label="Переименовать беседу" className="session-rename" onEscape={() => setName(undefined)}>
        <TextInput
          label="Имя беседы"
          placeholder="Имя беседы (пусто — исходное)"
          maxLength={MAX_TITLE}
          autoFocus
          value={name}
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={setName}
          onEnter={() => {
            onClose()
            report(label(row, { title: name }))
          }}
        />
      </Popover>
    )
  }

  const targets = handoffTargets(providers, launchOf(row)).map((provider) => ({
    label: `Открыть в ${providerLabel(provider)}`,
    detail: `история переедет в ${providerLabel(provider)}`,
    disabled: busy,
    run: () => onOpen(row, provider),
  }))
  const { path, pinned } = row
  const entries: MenuEntry[] = [
    ...targets,
    ...(targets.length > 0 ? ['separator' as const] : []),
    {
      label: pinned ? 'Открепить' : 'Закрепить',
      detail: 'закреплённые стоят сверху списка',
      run: () => report(label(row, { pinned: !pinned })),
    },
    {
      label: 'Переименовать…',
      detail: 'имя только в YeltoCode, файлы CLI не меняются',
      stays: true,
      run: () => setName(row.title.slice(0, MAX_TITLE)),
    },
    'separator',
    { label: 'Синхронизировать', detail: 'дописать хвост в связанные CLI', run: () => report(sync(row)) },
    { label: 'Починить', detail: 'проверить связи и пересобрать курсоры', run: () => report(repair(row)) },
    { label: 'Забыть связь', detail: 'файлы CLI останутся на месте', run: () => report(forget(row)) },
    'separator',
    {
      label: 'Показать файл',
      detail: path ?? 'путь неизвестен',
      tooltip: path,
      disabled: !path,
      run: () => path && void yelto.showItemInFolder(path),
    },
  ]
  return <Menu {...place} label="Действия с беседой" entries={entries} />
}
