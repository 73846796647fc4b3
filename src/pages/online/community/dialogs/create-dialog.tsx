import { useState } from 'react'
import { Button, Dialog, Field, Notice, Segmented, TextInput, Toggle, useRunner } from '#pages/kit/ui'
import { openChat, putChat, rt } from '#pages/model/community'
import './dialogs.css'

type Kind = 'room' | 'group' | 'channel'

const KINDS: readonly { value: Kind; label: string; title: string; emoji: string }[] = [
  { value: 'room', label: 'Комната', title: 'чат + общий холст панелей', emoji: '🧩' },
  { value: 'group', label: 'Группа', title: 'пишут все участники', emoji: '👥' },
  { value: 'channel', label: 'Канал', title: 'пишут только админы', emoji: '📣' },
]

const SHORTEST_TITLE = 2

export function CreateDialog({ onClose }: { onClose(): void }) {
  const [kind, setKind] = useState<Kind>('room')
  const [title, setTitle] = useState('')
  const [about, setAbout] = useState('')
  const [isPublic, setIsPublic] = useState(true)
  const { busy, message, run } = useRunner()
  const name = title.trim()
  const isComplete = name.length >= SHORTEST_TITLE

  const create = () =>
    run(async () => {
      const emoji = KINDS.find(({ value }) => value === kind)?.emoji
      const chat = putChat(await rt({ t: 'chat.create', kind, title: name, about, isPublic, emoji }))
      if (chat) void openChat(chat.id)
      onClose()
    })

  return (
    <Dialog
      title="Создать"
      onClose={onClose}
      className="talk-dialog"
      footer={
        <>
          <Button onClick={onClose}>Отмена</Button>
          <Button
            kind="primary"
            disabled={busy || (!isComplete && 'Сначала заполните название')}
            onClick={() => void create()}
          >
            Создать
          </Button>
        </>
      }
    >
      <Segmented<Kind> label="Вид" value={kind} options={KINDS} onChange={setKind} fill />
      <Field label="Название">
        <TextInput
          label="Название"
          value={title}
          maxLength={60}
          autoFocus
          onChange={setTitle}
          onEnter={() => isComplete && void create()}
        />
      </Field>
      <Field label="Описание">
        <TextInput label="Описание" value={about} maxLength={280} onChange={setAbout} />
      </Field>
      <Toggle
        label={`${kind === 'channel' ? 'Открытый — виден' : 'Открытая — видна'} в каталоге, вступить может любой`}
        checked={isPublic}
        onChange={setIsPublic}
      />
      {message && <Notice kind="fail">{message}</Notice>}
    </Dialog>
  )
}
