import { useState } from 'react'
import { Button, CopyButton, Field, Hint, Row, TextInput } from '#pages/kit/ui'
import { type HostingServer, keyCommand } from '#shared/online/hosting'
import { errText } from './format.ts'
import { Failure } from './parts.tsx'

interface Props {
  publicKey: string | null
  onAdded(server: HostingServer): void
}

/** Connects a server that the user has already. */
export function OwnServerPanel({ publicKey, onAdded }: Props) {
  const [host, setHost] = useState('')
  const [name, setName] = useState('')
  const [user, setUser] = useState('root')
  const [port, setPort] = useState('22')
  const [error, setError] = useState('')
  const [sending, setSending] = useState(false)

  async function add() {
    if (!host || sending) return
    setSending(true)
    setError('')
    try {
      const server = await yelto.hostingAddServer({
        host,
        name: (name || host).slice(0, 60),
        user,
        port: Number(port) || 22,
      })
      if (server) onAdded(server)
    } catch (failure) {
      setError(errText(failure))
    } finally {
      setSending(false)
    }
  }

  return (
    <section className="ui-card hosting-card" aria-label="Свой сервер">
      <Hint>
        Подойдёт любой VPS на Ubuntu или Debian. Сначала добавьте на него ключ приложения (команда ниже, в разделе «Ключ
        приложения»), потом впишите адрес.
      </Hint>
      <div className="hosting-fields">
        <Field label="IP или домен сервера">
          <TextInput
            autoFocus
            label="IP или домен сервера"
            placeholder="203.0.113.10"
            value={host}
            onChange={(text) => setHost(text.trim())}
            onEnter={add}
          />
        </Field>
        <Field label="Название">
          <TextInput label="Название" placeholder="мой сервер" value={name} onChange={setName} onEnter={add} />
        </Field>
        <Field label="Пользователь">
          <TextInput label="Пользователь" value={user} onChange={(text) => setUser(text.trim())} onEnter={add} />
        </Field>
        <Field label="Порт SSH">
          <TextInput
            label="Порт SSH"
            inputMode="numeric"
            value={port}
            onChange={(text) => setPort(text.replace(/\D/g, ''))}
            onEnter={add}
          />
        </Field>
      </div>
      <footer>
        <p className="ui-hint">{!publicKey && 'Ключ приложения ещё создаётся…'}</p>
        <Button kind="primary" disabled={sending || (!host && 'Сначала укажите адрес сервера')} onClick={add}>
          {sending ? 'Проверяю…' : 'Подключить'}
        </Button>
      </footer>
      <Failure>{error}</Failure>
    </section>
  )
}

/** How a server gets to know the application. */
export function KeyCard({ publicKey }: { publicKey: string }) {
  const command = keyCommand(publicKey)
  return (
    <details className="hosting-key">
      <summary>Ключ приложения</summary>
      <p className="ui-hint">
        Через этот ключ приложение заходит на серверы. На серверы YeltoCode, заказанные с этого компьютера, он ставится
        сам. Для своего сервера и для заказанного с другого компьютера выполните на нём команду:
      </p>
      <pre className="hosting-log" data-small>
        {command}
      </pre>
      <Row>
        <CopyButton text={command} label="Скопировать команду" />
        <CopyButton text={publicKey} label="Только ключ" />
      </Row>
      <p className="ui-hint">
        У каждого компьютера ключ свой. Если меняете компьютер, перенесите на новый папку .yeltocode/hosting из домашней
        папки, иначе серверы его не пустят.
      </p>
    </details>
  )
}
