import { useState } from 'react'
import { Button, Dialog, Notice, TextInput } from '#pages/kit/ui'
import { messageOf } from '#shared/base'

const FAILED = 'не вышло'

interface PairDialogProps {
  onClose(): void
  onDone(message: string): void
}

/** Makes an Android phone known by the code that it shows, with no cable at all. */
export function PairDialog({ onClose, onDone }: PairDialogProps) {
  const [address, setAddress] = useState('')
  const [code, setCode] = useState('')
  const [port, setPort] = useState('')
  const [error, setError] = useState('')
  const [busy, setBusy] = useState(false)

  async function pair() {
    if (busy) return
    setBusy(true)
    setError('')
    try {
      const answer = await yelto.phonePair(address.trim(), code.trim(), port.trim())
      if (answer?.ok) {
        onDone(answer.message || 'Сопряжено')
        onClose()
      } else setError(answer?.error || FAILED)
    } catch (failure) {
      setError(messageOf(failure) || FAILED)
    } finally {
      setBusy(false)
    }
  }

  const field = { onEnter: pair, autoComplete: 'off' }
  return (
    <Dialog
      title="Android без провода"
      width={540}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Отмена</Button>
          <Button kind="primary" disabled={busy} onClick={pair}>
            {busy ? 'Сопрягаю…' : 'Сопрячь'}
          </Button>
        </>
      }
    >
      <ol className="phone-steps">
        <li>Телефон и компьютер — в одной сети Wi-Fi.</li>
        <li>
          На телефоне: Настройки → Для разработчиков → <b>Беспроводная отладка</b> → «Подключение по коду».
        </li>
        <li>
          Введите адрес с портом и 6 цифр из этого окна телефона. Сопряжённый раньше подключится без кода — по адресу и
          порту с главного экрана отладки.
        </li>
      </ol>
      <div className="phone-fields">
        <TextInput
          {...field}
          label="IP-адрес и порт"
          placeholder="IP-адрес и порт, например 192.168.1.5:37123"
          value={address}
          onChange={setAddress}
        />
        <TextInput {...field} label="Код из 6 цифр" placeholder="Код из 6 цифр" value={code} onChange={setCode} />
        <TextInput
          {...field}
          label="Порт подключения"
          placeholder="Порт подключения с главного экрана отладки (если не появится сам)"
          value={port}
          onChange={setPort}
        />
        {error && <Notice kind="fail">{error}</Notice>}
      </div>
    </Dialog>
  )
}
