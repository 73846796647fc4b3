import { Field, Hint, type Option, Picker, TextInput } from '#pages/kit/ui'
import {
  isLoopbackEndpoint,
  LOCAL_ENDPOINTS,
  type OpenCodeConnectionInput,
  type OpenCodeProtocol,
  type OpenCodeProvider,
} from '#shared/harness'

export type ConnectionDraft = Required<OpenCodeConnectionInput>

/** A vendor's address and protocol are known to OpenCode. */
const PROVIDERS: readonly (Option<OpenCodeProvider> & { vendor?: true })[] = [
  { value: 'openai', label: 'OpenAI', vendor: true },
  { value: 'anthropic', label: 'Anthropic', vendor: true },
  { value: 'google', label: 'Google', vendor: true },
  { value: 'compatible', label: 'Свой API' },
  { value: 'ollama', label: 'Ollama' },
  { value: 'lmstudio', label: 'LM Studio' },
  { value: 'vllm', label: 'vLLM' },
]

const PROTOCOLS: readonly Option<OpenCodeProtocol>[] = [
  { value: 'chat-completions', label: 'OpenAI Chat Completions' },
  { value: 'responses', label: 'OpenAI Responses' },
  { value: 'anthropic', label: 'Anthropic Messages' },
]

export const freshDraft = (provider: OpenCodeProvider, model = ''): ConnectionDraft => ({
  provider,
  model,
  apiKey: '',
  baseUrl: LOCAL_ENDPOINTS[provider] ?? '',
  protocol: 'chat-completions',
})

/** A key is entered for one address: a change of the provider or the address empties it. */
export function OpenCodeFields({
  draft,
  onChange,
}: {
  draft: ConnectionDraft
  onChange(draft: ConnectionDraft): void
}) {
  const custom = !PROVIDERS.find(({ value }) => value === draft.provider)?.vendor
  const local = URL.canParse(draft.baseUrl) && isLoopbackEndpoint(draft.baseUrl)
  const keyLabel = local ? 'API-ключ (если сервер требует)' : 'API-ключ — введите заново для сохранения'
  return (
    <>
      <Hint>
        {local
          ? 'Запросы идут на локальный сервер. Сначала запустите его и загрузите модель с поддержкой инструментов.'
          : 'Ключ хранится в ключнице компьютера. Запросы отправляются на выбранный адрес и оплачиваются у провайдера.'}
      </Hint>
      <Field label="Провайдер">
        <Picker
          label="Провайдер"
          value={draft.provider}
          options={PROVIDERS}
          onChange={(provider) => onChange(freshDraft(provider, draft.model))}
        />
      </Field>
      <Field label="Базовый URL">
        <TextInput
          label="Базовый URL"
          type="url"
          required={custom}
          placeholder={custom ? 'https://api.example.com/v1' : 'По умолчанию — официальный API'}
          value={draft.baseUrl}
          onChange={(baseUrl) => onChange({ ...draft, baseUrl, apiKey: '' })}
        />
      </Field>
      {custom && (
        <Field label="Протокол">
          <Picker
            label="Протокол"
            value={draft.protocol}
            options={PROTOCOLS}
            onChange={(protocol) => onChange({ ...draft, protocol })}
          />
        </Field>
      )}
      <Field label="Идентификатор модели">
        <TextInput
          label="Идентификатор модели"
          required
          maxLength={200}
          placeholder="Модель из кабинета провайдера"
          value={draft.model}
          onChange={(model) => onChange({ ...draft, model })}
        />
      </Field>
      <Field label={keyLabel}>
        <TextInput
          label={keyLabel}
          type="password"
          autoComplete="off"
          required={!local}
          value={draft.apiKey}
          onChange={(apiKey) => onChange({ ...draft, apiKey })}
        />
      </Field>
    </>
  )
}
