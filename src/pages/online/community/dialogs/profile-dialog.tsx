import { useState } from 'react'
import { Button, Dialog, Field, Notice, TextArea, TextInput, useRunner } from '#pages/kit/ui'
import { rt, useCommunity } from '#pages/model/community'
import './dialogs.css'

export function ProfileDialog({ onClose }: { onClose(): void }) {
  const [me] = useState(() => useCommunity.getState().me)
  const [name, setName] = useState(me?.name ?? '')
  const [about, setAbout] = useState(me?.about ?? '')
  const { busy, message, run } = useRunner()

  const save = () =>
    run(async () => {
      await rt({ t: 'profile.set', name, about })
      onClose()
    })

  return (
    <Dialog
      title={`Профиль @${me?.nick}`}
      onClose={onClose}
      className="talk-dialog"
      footer={
        <Button kind="primary" disabled={busy} onClick={() => void save()}>
          Сохранить
        </Button>
      }
    >
      <Field label="Имя">
        <TextInput label="Имя" value={name} maxLength={40} onChange={setName} autoFocus />
      </Field>
      <Field label="О себе">
        <TextArea label="О себе" value={about} maxLength={280} rows={3} onChange={setAbout} />
      </Field>
      {message && <Notice kind="fail">{message}</Notice>}
    </Dialog>
  )
}
