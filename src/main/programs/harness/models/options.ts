import { MODEL_PROVIDERS, modelsFor } from '#shared/programs/harness'

export const isModelId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_.\-[\]/:]{1,60}$/.test(value)

export const knownModelsHint = (): string =>
  MODEL_PROVIDERS.map((provider) => {
    const named = modelsFor(provider).flatMap(({ value }) => value || [])
    return `${provider}: ${named.join(', ')}`
  }).join('; ')
