import { useState } from 'react'
import { Button, Dialog, TextInput } from '#pages/kit/ui'
import type { PhoneDevice } from '#shared/phone'

export function RenameDialog({ phone, onClose }: { phone: PhoneDevice; onClose(): void }) {
  const [name, setName] = useState(phone.name)

  function rename() {
    void yelto.phoneRename(phone.id, name)
    onClose()
  }

  return (
    <Dialog
      title="Как назвать телефон?"
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Отмена</Button>
          <Button kind="primary" onClick={rename}>
            Переименовать
          </Button>
        </>
      }
    >
      <TextInput
        label="Название телефона"
        placeholder="Название телефона (пусто — исходное)"
        value={name}
        onChange={setName}
        onEnter={rename}
        onFocus={({ target }) => target.select()}
        autoFocus
      />
    </Dialog>
  )
}
