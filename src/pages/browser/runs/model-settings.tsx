import { useState } from 'react'
import { askUser, Button, Hint, type Option, Picker, Row, TextInput } from '#pages/kit/ui'
import type { BrowserRunConfig, BrowserRunConfigInput, LocalModelState, RunProvider } from '#shared/browser'

const PROVIDERS: readonly (Option<RunProvider> & { model: string })[] = [
  { value: 'local', label: 'Vuzu · локально', model: 'multilingual' },
  { value: 'typesafe', label: 'Zuz · TypeSafe API', model: 'zuz-1.13.0' },
  { value: 'openrouter', label: 'Zuz · OpenRouter API', model: 'typesafe/zuz-1.13' },
]
const PLANNERS: readonly Option<BrowserRunConfig['planner']>[] = [
  { value: 'codex', label: 'Codex' },
  { value: 'claude', label: 'Claude Code' },
]

interface Props {
  config: BrowserRunConfig
  local: LocalModelState
  disabled: boolean
  onSave(change: BrowserRunConfigInput): void
  onInstall(): void
  onRemove(): void
}

/** Which model decides on the page, and which agent program helps it. */
export function ModelSettings({ config, local, disabled, onSave, onInstall, onRemove }: Props) {
  const [key, setKey] = useState('')
  const [address, setAddress] = useState(config.localUrl)
  const isLocal = config.provider === 'local'

  function choose(provider: RunProvider) {
    setKey('')
    onSave({ provider, model: PROVIDERS.find(({ value }) => value === provider)?.model })
  }
  async function remove() {
    const text = 'Удалить локальную модель Vuzu (около 2 ГБ)? Её можно будет установить заново.'
    if (await askUser({ text, confirm: 'Удалить' })) onRemove()
  }
  function saveKey() {
    onSave({ apiKey: key })
    setKey('')
  }

  return (
    <div className="run-fold">
      <Picker
        label="Модель браузера"
        value={config.provider}
        options={PROVIDERS}
        disabled={disabled}
        onChange={choose}
      />
      {isLocal ? (
        <>
          <Row>
            <TextInput
              label="Адрес локальной модели"
              placeholder="http://127.0.0.1:11434 — сервер с API OpenAI: Ollama, llama.cpp, LM Studio"
              value={address}
              disabled={disabled}
              onChange={setAddress}
              onEnter={() => onSave({ localUrl: address })}
            />
            <Button
              disabled={disabled || (address === config.localUrl && 'Адрес прежний')}
              onClick={() => onSave({ localUrl: address })}
            >
              Сохранить
            </Button>
          </Row>
          <Hint>{local.message}</Hint>
          {local.canInstall && (
            <Row>
              <Button disabled={disabled} onClick={onInstall}>
                {['missing', 'error'].includes(local.state) ? 'Установить' : 'Подготовить'}
              </Button>
              {['installed', 'ready'].includes(local.state) && (
                <Button disabled={disabled} title="Освободит около 2 ГБ" onClick={() => void remove()}>
                  Удалить модель
                </Button>
              )}
            </Row>
          )}
        </>
      ) : (
        <Row>
          <TextInput
            type="password"
            autoComplete="off"
            label="API-ключ"
            placeholder={config.hasKey ? 'Ключ сохранён' : 'API-ключ'}
            value={key}
            onChange={setKey}
          />
          <Button disabled={disabled || (!key && 'Сначала вставьте ключ')} onClick={saveKey}>
            Сохранить
          </Button>
        </Row>
      )}
      <Row>
        Помощник:
        <Picker
          label="Помощник браузера"
          value={config.planner}
          options={PLANNERS}
          disabled={disabled}
          onChange={(planner) => onSave({ planner })}
        />
      </Row>
      <Hint>
        {isLocal ? 'Планирует этапы и проверяет результат.' : 'Проверяет результат и помогает при затруднениях.'}
      </Hint>
    </div>
  )
}
