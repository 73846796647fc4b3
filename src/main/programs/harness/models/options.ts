import { MODEL_PROVIDERS, modelsFor } from '#shared/programs/harness'

export const knownModelsHint = (): string =>
  MODEL_PROVIDERS.map((provider) => {
    const named = modelsFor(provider).flatMap(({ value }) => value || [])
    return `${provider}: ${named.join(', ')}`
  }).join('; ')
