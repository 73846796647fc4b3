import { type FormEvent, useState } from 'react'
import { Button, Field, Hint, Picker, TextInput, Toggle, UNTICKED } from '#pages/kit/ui'
import {
  INTEGRATION_BASES,
  INTEGRATION_PROVIDERS,
  type IntegrationConnection,
  type IntegrationProvider,
} from '#shared/project/integrations'
import type { Integrations } from './use-integrations.ts'

const RESOURCES: Record<IntegrationProvider, string> = {
  github: 'owner/repo (GitLab допускает вложенные группы)',
  gitlab: 'owner/repo (GitLab допускает вложенные группы)',
  jira: 'Ключ проекта (например APP)',
  linear: 'Ключ команды (например ENG)',
  sentry: 'organization/project',
}
const PROVIDERS = INTEGRATION_PROVIDERS.map((value) => ({ value, label: value }))
export const NEW_CONNECTION = {
  provider: 'github' as IntegrationProvider,
  baseUrl: INTEGRATION_BASES.github as string,
  label: '',
  resource: '',
  email: '',
  secret: '',
}

type ConnectionFields = typeof NEW_CONNECTION

interface ConnectFormProps {
  integrations: Integrations
  /** Outlive the form, which the user may fold for a moment. */
  fields: ConnectionFields
  onFields(fields: ConnectionFields): void
  /** Gets a new key, and keeps everything else. */
  renewed?: IntegrationConnection
  onConnected(connection: IntegrationConnection): void
}

export function ConnectForm({ integrations, fields, onFields, renewed, onConnected }: ConnectFormProps) {
  const { busy, run, refresh } = integrations
  const [confirmed, setConfirmed] = useState(false)
  const { provider } = fields

  function change(part: Partial<ConnectionFields>) {
    onFields({ ...fields, ...part })
    setConfirmed(false)
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    void run(async () => {
      const connected = await yelto.integrationsConnect({
        ...fields,
        id: renewed?.id ?? crypto.randomUUID(),
        confirmed,
      })
      if (connected) onConnected(connected)
      await refresh()
    })
  }

  return (
    <form className="integrations-form" onSubmit={submit}>
      <fieldset className="integrations-fields" disabled={busy}>
        <Field label="Сервис">
          <Picker
            label="Сервис"
            value={provider}
            options={PROVIDERS}
            onChange={(next) => change({ provider: next, baseUrl: INTEGRATION_BASES[next], resource: '', secret: '' })}
          />
        </Field>
        <Field label="Название">
          <TextInput required label="Название" value={fields.label} onChange={(label) => change({ label })} />
        </Field>
        <Field label="API URL">
          <TextInput
            required
            label="API URL"
            placeholder={provider === 'jira' ? 'https://team.atlassian.net' : undefined}
            value={fields.baseUrl}
            onChange={(baseUrl) => change({ baseUrl })}
          />
        </Field>
        <Field label={RESOURCES[provider]}>
          <TextInput
            required
            label={RESOURCES[provider]}
            value={fields.resource}
            onChange={(resource) => change({ resource })}
          />
        </Field>
        {provider === 'jira' && (
          <Field label="Email">
            <TextInput
              required
              type="email"
              label="Email"
              value={fields.email}
              onChange={(email) => change({ email })}
            />
          </Field>
        )}
        <Field label="API-токен / Personal Access Token">
          <TextInput
            required
            type="password"
            autoComplete="new-password"
            label="API-токен / Personal Access Token"
            value={fields.secret}
            onChange={(secret) => change({ secret })}
          />
        </Field>
        <Hint>
          Дайте минимальные права чтения. Для создания PR/MR дополнительно нужны права записи в этот репозиторий. Ключ
          хранится локально, зашифрован ключницей ОС и привязан к адресу подключения.
        </Hint>
        <Toggle
          label="Разрешаю отправить ключ указанному API для проверки и сохранить подключение"
          checked={confirmed}
          onChange={setConfirmed}
        />
        <Button kind="primary" type="submit" disabled={!confirmed && UNTICKED}>
          Проверить и подключить
        </Button>
      </fieldset>
    </form>
  )
}
