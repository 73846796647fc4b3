import { useEffect } from 'react'
import { Field, Hint, type Option, Picker, TextInput, useLoad } from '#pages/kit/ui'
import type { RouterView } from '#shared/online/router'
import {
  isLoopbackEndpoint,
  LOCAL_ENDPOINTS,
  type OpenCodeConnectionInput,
  type OpenCodeProtocol,
  type OpenCodeProvider,
} from '#shared/programs/harness'

export type ConnectionDraft = Required<Omit<OpenCodeConnectionInput, 'router'>> & { router?: true }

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

const ROUTER: Option<'router'> = { value: 'router', label: 'Yelto Router — без своего ключа' }
const askRouter = () => yelto.routerView()
const ROUTER_LOAD = { watch: (reload: () => void) => yelto.onRouterChanged(reload) }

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

interface FieldsProps {
  draft: ConnectionDraft
  onChange(draft: ConnectionDraft): void
}

/** A model of the router stays when the router is chosen; any other gives way to the one chosen in the settings. */
function routerDraft({ models, selectedModel }: RouterView, model: string): ConnectionDraft {
  const stays = model && (models.length === 0 || models.some(({ id }) => id === model))
  return { ...freshDraft('compatible', stays ? model : selectedModel), router: true }
}

export function OpenCodeFields({ draft, onChange }: FieldsProps) {
  const { value: router } = useLoad(askRouter, ROUTER_LOAD)
  useEffect(() => {
    // The router's models are listed anew only on request.
    if (draft.router) yelto.routerRefresh().catch(() => {})
  }, [draft.router])
  return (
    <>
      <Hint>{hintFor(draft)}</Hint>
      <Field label="Провайдер">
        <Picker
          label="Провайдер"
          value={draft.router ? 'router' : draft.provider}
          options={router?.available || draft.router ? [ROUTER, ...PROVIDERS] : PROVIDERS}
          onChange={(provider) => {
            if (provider !== 'router') onChange(freshDraft(provider, draft.model))
            else if (router) onChange(routerDraft(router, draft.model))
          }}
        />
      </Field>
      {draft.router ? (
        <Field label="Модель">
          <Picker
            label="Модель"
            value={draft.model}
            options={(router?.models ?? []).map(({ id, label, live }) => ({
              value: id,
              label: live ? label : `${label} · сейчас не отвечает`,
            }))}
            onChange={(model) => onChange({ ...draft, model })}
          />
        </Field>
      ) : (
        <OwnFields draft={draft} onChange={onChange} />
      )}
    </>
  )
}

const isLocal = ({ baseUrl }: ConnectionDraft): boolean => URL.canParse(baseUrl) && isLoopbackEndpoint(baseUrl)

function hintFor(draft: ConnectionDraft): string {
  if (draft.router) {
    return 'Без своего ключа: запросы идут через Yelto Router и оплачиваются с баланса YeltoCode (Настройки → Yelto Router).'
  }
  return isLocal(draft)
    ? 'Запросы идут на локальный сервер. Сначала запустите его и загрузите модель с поддержкой инструментов.'
    : 'Ключ хранится в ключнице компьютера. Запросы отправляются на выбранный адрес и оплачиваются у провайдера.'
}

/** A key is entered for one address: a change of the provider or the address empties it. */
function OwnFields({ draft, onChange }: FieldsProps) {
  const custom = !PROVIDERS.find(({ value }) => value === draft.provider)?.vendor
  const local = isLocal(draft)
  const keyLabel = local ? 'API-ключ (если сервер требует)' : 'API-ключ — введите заново для сохранения'
  return (
    <>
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
