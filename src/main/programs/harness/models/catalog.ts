import { homedir } from 'node:os'
import { activeProfileId, profileEnv } from '#main/base/platform'
import { type Clock, systemClock } from '#main/base/timing'
import type { Network } from '#main/programs/network'
import { messageOf } from '#shared/base'
import {
  isModelProvider,
  type ModelCatalog,
  type ModelOption,
  type ModelProvider,
  modelsFor,
} from '#shared/programs/harness'
import { discoverModels } from './discover.ts'

const CATALOG_TTL_MS = 30 * 60_000
const CATALOG_ERROR_TTL_MS = 60_000

type FetchModels = (provider: ModelProvider) => Promise<ModelOption[]>

/** The models of each program in each profile. Never fails: the last good list stays, or the built-in one serves. */
export class ModelCatalogService {
  private readonly catalogs = new Map<string, ModelCatalog>()
  private readonly fetches = new Map<string, Promise<ModelCatalog>>()

  constructor(
    private readonly fetchModels: FetchModels,
    private readonly clock: Pick<Clock, 'now'>,
  ) {}

  async list(provider: ModelProvider, profile: string, force = false): Promise<ModelCatalog> {
    const key = `${profile}:${provider}`
    const known = this.catalogs.get(key)
    if (known && !force) {
      const ttl = known.error === undefined ? CATALOG_TTL_MS : CATALOG_ERROR_TTL_MS
      if (this.clock.now() - known.checkedAt < ttl) return known
    }
    const running = this.fetches.get(key)
    if (running) return running
    const fetch = this.refresh(provider, known)
    this.fetches.set(key, fetch)
    const catalog = await fetch
    this.catalogs.set(key, catalog)
    this.fetches.delete(key)
    return catalog
  }

  private async refresh(provider: ModelProvider, known: ModelCatalog | undefined): Promise<ModelCatalog> {
    try {
      const models = await this.fetchModels(provider)
      const now = this.clock.now()
      return { models, source: 'cli', updatedAt: now, checkedAt: now }
    } catch (error) {
      return {
        models: known?.models ?? modelsFor(provider),
        source: known?.updatedAt === undefined ? 'fallback' : 'cache',
        updatedAt: known?.updatedAt,
        checkedAt: this.clock.now(),
        error: messageOf(error),
      }
    }
  }
}

/** The pages' request for the models of a program. */
export function createModelsList(envForProvider: Network['envForProvider']) {
  const fetchModels: FetchModels = async (provider) => {
    const route = await envForProvider(provider)
    if (!route) throw new Error('Не удалось загрузить модели: защищённое подключение недоступно')
    return discoverModels(provider, { cwd: homedir(), env: { ...process.env, ...profileEnv(), ...route } })
  }
  const service = new ModelCatalogService(fetchModels, systemClock)
  return async (provider: unknown, force: unknown): Promise<ModelCatalog> => {
    if (!isModelProvider(provider)) throw new Error('Неизвестный провайдер моделей')
    return service.list(provider, activeProfileId(), force === true)
  }
}
