export type ModelProvider = 'claude' | 'codex'

export const isModelProvider = (value: unknown): value is ModelProvider => value === 'claude' || value === 'codex'

/** One choice of a model picker. */
export interface ModelOption {
  /** what the program is given; empty for its own default */
  value: string
  label: string
  title: string
}

const BUILT_IN: Readonly<Record<ModelProvider, readonly [ModelOption, ...ModelOption[]]>> = {
  claude: [
    { value: '', label: 'авто', title: 'Модель по умолчанию Claude Code' },
    { value: 'haiku', label: 'Haiku', title: 'Текущая Haiku в Claude Code' },
    { value: 'sonnet', label: 'Sonnet', title: 'Текущая Sonnet в Claude Code' },
    { value: 'opus', label: 'Opus', title: 'Текущая Opus в Claude Code' },
  ],
  codex: [{ value: '', label: 'авто', title: 'Модель по умолчанию Codex' }],
}

/** What is offered while the program has not been asked. */
export const modelsFor = (kind: string): readonly ModelOption[] => (isModelProvider(kind) ? BUILT_IN[kind] : [])

export const defaultModel = (provider: ModelProvider): ModelOption => BUILT_IN[provider][0]

export const isModelId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_.\-[\]/:]{1,60}$/.test(value)

export const knownModelsHint = (): string =>
  Object.entries(BUILT_IN)
    .map(([provider, [, ...models]]) => `${provider}: ${models.map(({ value }) => value).join(', ')}`)
    .join('; ')
