import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { KeyStore } from '#main/base/platform'
import { serialQueue, textOrEmpty } from '#shared/base'
import type {
  CatalogItem,
  DiscoveryCandidate,
  DiscoveryPlan,
  DiscoveryRun,
  DiscoveryStart,
} from '#shared/library/items'
import { isUuid } from '#shared/team/tasks'
import { type Activation, NothingChanged } from './activation/activate.ts'
import { createFinder } from './candidates.ts'
import { digestOf } from './digest.ts'
import { approvedFor, projectFolder, type Raw } from './from-pages.ts'
import { createJournal } from './journal.ts'
import { createProbing, type ProbingDeps } from './probing.ts'
import { type InputValues, keysOf } from './server-entry.ts'

const MOST_CANDIDATES = 5

export interface DiscoveryDeps extends Pick<ProbingDeps, 'stageSkill' | 'probe' | 'ownPorts'> {
  directory: string
  catalog(): Promise<{ source: string; parts(): AsyncIterable<readonly CatalogItem[]> }>
  registrySearch(query: string): Promise<{ items: CatalogItem[]; note: string }>
  cancelStage(runId: string): void
  keys: Pick<KeyStore, 'checkSecureSecrets' | 'rememberSecureSecrets' | 'storedSecretEnv' | 'forgetSecrets'>
  /** Whether any project may use the item. */
  isAttached(item: CatalogItem): Promise<boolean>
  /** Answers the paths that it made. */
  activate(activation: Activation): Promise<string[]>
  changed(): void
}

/**
 * Finds servers and skills for a need in words, tries those that the user has confirmed, and activates the one that
 * passed when he has confirmed that too. What was cut off is never repeated by itself.
 */
export function createDiscoveryService(deps: DiscoveryDeps) {
  const journal = createJournal(deps.directory, deps.changed)
  const { plans, runs, save } = journal
  const chain = serialQueue()
  /** What the user typed for the candidate that passed. Never on disk, so it does not outlive the application. */
  const kept = new Map<string, InputValues>()
  let probing: { id: string; stop: AbortController; ended: Promise<void> } | undefined

  const probeCandidates = createProbing({ ...deps, journal, passed: (id, values) => kept.set(id, values) })

  let loading: Promise<void> | undefined
  const loaded = () => {
    loading ??= journal.load().catch((error) => {
      loading = undefined
      throw error
    })
    return loading
  }

  async function search(query: string, registryQuery?: string) {
    const finder = createFinder(registryQuery ? `${query} ${registryQuery}` : query)
    const catalog = await deps.catalog()
    const registry = registryQuery ? await deps.registrySearch(registryQuery) : undefined
    for await (const part of catalog.parts()) finder.look(part)
    if (registry) finder.look(registry.items)
    return { candidates: finder.candidates(), source: [catalog.source, registry?.note].filter(Boolean).join('; ') }
  }

  async function start(request: Raw<DiscoveryStart>): Promise<DiscoveryRun> {
    const { id, confirmed } = request
    if (!isUuid(id)) throw new Error('Нужен ID проверки')
    const [planId, digest] = [textOrEmpty(request.planId), textOrEmpty(request.digest)]
    const known = runs.get(id)
    if (known) {
      if (known.planId !== planId || known.digest !== digest) throw new Error('ID уже занят')
      return known
    }
    const plan = plans.get(planId)
    if (!plan || plan.digest !== digest || confirmed !== true) {
      throw new Error('Подтвердите точные источники, команды и сетевые адреса')
    }
    if (probing) throw new Error('Дождитесь окончания текущего подбора')
    const approved = approvedFor(plan, request)

    const message = 'Разрешена проверка выбранных кандидатов. Нативные подключения пока не изменяются.'
    const run = await save({ id, planId, digest, state: 'probing', events: [] }, { message })
    const stop = new AbortController()
    const ended = probeCandidates(run, plan, approved, stop.signal)
      .catch((error) => {
        console.error('[discovery]', error)
        kept.delete(id)
        journal.giveUp(id, 'interrupted')
      })
      .finally(() => {
        probing = undefined
      })
    probing = { id, stop, ended }
    return run
  }

  /** A key that was wrong, or has expired, makes room for another one when nothing uses it any more. */
  async function forgetOldKeys(item: CatalogItem, keys: Record<string, string>) {
    const stored = deps.keys.storedSecretEnv()
    const areOthers = Object.entries(keys).some(([name, key]) => name in stored && stored[name] !== key)
    if (areOthers && !(await deps.isAttached(item))) deps.keys.forgetSecrets(item.id)
  }

  async function activate(id: string, payloadHash: string, confirmed: boolean): Promise<DiscoveryRun> {
    const run = runs.get(id)
    const plan = run && plans.get(run.planId)
    if (!plan || !run.payloadHash || run.payloadHash !== payloadHash || confirmed !== true) {
      throw new Error('Подтвердите проверенный пакет и его права')
    }
    if (run.state === 'active') return run
    if (run.state !== 'ready' || probing?.id === id) {
      throw new Error('Кандидат не готов; неизвестную активацию нельзя повторять')
    }
    const { item } = plan.candidates.find((candidate) => candidate.item.id === run.selected)!
    const values = kept.get(id)
    if (run.needsCredentials && !values) {
      throw new Error('После перезапуска ключи не сохранены. Запустите новый probe с повторным вводом ключа.')
    }
    const keys = keysOf(item, values ?? {})
    await forgetOldKeys(item, keys)
    deps.keys.checkSecureSecrets(keys)

    const itemId = item.id
    const activating = await save(run, {
      state: 'activating',
      itemId,
      message: 'Разрешена активация проверенного пакета только в указанном проекте.',
    })
    try {
      const directory = journal.candidateFolder(id, itemId)
      const staging = join(directory, 'payload')
      const { root } = plan
      const installedPaths = await deps.activate({ root, item, staging, payloadHash, directory, server: run.server })
      deps.keys.rememberSecureSecrets(itemId, keys)
      kept.delete(id)
      const message = 'Активировано для новых сессий. Текущие агенты не перезапускались.'
      return await save({ ...activating, installedPaths }, { state: 'active', itemId, message })
    } catch (error) {
      console.error('[discovery]', error)
      if (error instanceof NothingChanged) {
        const message = `Не активировано: ${error.message}`
        await save(activating, { state: 'ready', itemId, message }).catch(() => journal.giveUp(id, 'ready'))
        throw error
      }
      return save(activating, {
        state: 'unknown',
        itemId,
        message:
          'Активация не завершена или её исход неизвестен. Проверьте activation-intent.json; изменённые пользователем файлы не удалялись. Автоматический повтор запрещён.',
      }).catch((failure) => {
        journal.giveUp(id, 'unknown')
        throw failure
      })
    }
  }

  function stopProbing(id?: string) {
    if (!probing || (id !== undefined && probing.id !== id)) return
    probing.stop.abort()
    deps.cancelStage(probing.id)
  }

  return {
    search,

    async plan(root: string, query: string, ids: unknown, registryQuery?: string): Promise<DiscoveryPlan> {
      await loaded()
      const isList = Array.isArray(ids) && ids.length > 0 && ids.length <= MOST_CANDIDATES
      if (!isList || new Set(ids).size < ids.length) throw new Error('Выберите от 1 до 5 кандидатов')
      const folder = await projectFolder(root)
      const found = (await search(query, registryQuery)).candidates
      const candidates = ids.map((id: unknown): DiscoveryCandidate => {
        const candidate = found.find(({ item, automatic }) => automatic && item.id === id)
        if (!candidate) throw new Error('Кандидат недоступен для автоподбора')
        return candidate
      })
      const content = { id: randomUUID(), root: folder, query, candidates, createdAt: Date.now() }
      const plan = { ...content, digest: digestOf(content) }
      await journal.addPlan(plan)
      return plan
    },

    async list() {
      await loaded()
      return { plans: [...plans.values()], runs: [...runs.values()] }
    },

    async start(request: Raw<DiscoveryStart>) {
      await loaded()
      return chain.run(() => start(request))
    },

    stop: stopProbing,

    async activate(id: string, payloadHash: string, confirmed: boolean) {
      await loaded()
      return chain.run(() => activate(id, payloadHash, confirmed))
    },

    /** Resolves when nothing of a probe runs any more. */
    async dispose() {
      stopProbing()
      kept.clear()
      await probing?.ended
    },
  }
}

export type DiscoveryService = ReturnType<typeof createDiscoveryService>
