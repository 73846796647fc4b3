import { useState } from 'react'
import { Button, Field, Hint, type Option, TextInput } from '#pages/kit/ui'
import type { CardPartProps } from './card-part.ts'
import { Choice } from './choice.tsx'

const HEADERS: readonly Option[] = [
  { value: 'Authorization', label: 'Bearer token' },
  { value: 'x-api-key', label: 'x-api-key' },
]

/** Gives the extension the key of a service. */
export function ConnectionForm({ extension: { manifest, connections }, busy, act }: CardPartProps) {
  const services = [...new Set(manifest.network?.map(({ origin }) => origin))]
  const [key, setKey] = useState('default')
  const [origin, setOrigin] = useState(services[0] ?? '')
  const [header, setHeader] = useState('Authorization')
  const [secret, setSecret] = useState('')

  function save() {
    act('credential', { key, origin, header, secret })
    // Whatever comes of it, the key stays no longer on the screen.
    setSecret('')
  }

  return (
    <>
      <Hint>
        Ключ хранится в ключнице ОС. Если она недоступна, подключение действует только до закрытия приложения.
      </Hint>
      {connections.map(({ id, origin: service, temporary }) => (
        <Hint key={`${id} ${temporary}`}>
          {id} · {service}
          {temporary && ' · временно'}
        </Hint>
      ))}
      <div className="extension-fields">
        <Field label="Имя подключения">
          <TextInput label="Имя подключения" value={key} onChange={setKey} />
        </Field>
        <Choice
          label="Сервис"
          value={origin}
          options={services.map((service) => ({ value: service, label: service }))}
          onChange={setOrigin}
        />
        <Choice label="Авторизация" value={header} options={HEADERS} onChange={setHeader} />
        <Field label="Ключ сервиса">
          <TextInput
            type="password"
            autoComplete="off"
            label="Ключ сервиса"
            placeholder="Ключ сервиса"
            value={secret}
            onChange={setSecret}
          />
        </Field>
      </div>
      <Button disabled={busy || ((!secret || !origin) && 'Укажите адрес и ключ')} onClick={save}>
        Сохранить подключение
      </Button>
    </>
  )
}
