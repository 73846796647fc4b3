import { randomUUID } from 'node:crypto'
import { mkdir, realpath, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Desktop, DesktopWindow } from '#desktop'
import { messageOf, objectOrEmpty, oneOf, serialQueue, text, textOrEmpty } from '#shared/base'
import type { ExtensionOverview, ExtensionSelection, InstalledExtension } from '#shared/library/items'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '#shared/platform'
import { programsWith } from '#shared/programs/harness'
import { isKey } from '../api/arguments.ts'
import { downloadCatalogExtension, type ExtensionRecord, type ExtensionStore } from '../packages/index.ts'
import { type Connections, keyHeader } from './connections.ts'
import type { Installation } from './installation.ts'
import type { ExtensionLogs } from './logs.ts'
import { extensionOf, PROTOCOL_OF, type Providers } from './providers.ts'
import { Declined } from './questions.ts'
import type { Runs } from './runs.ts'

const SECRET_LENGTH = 20_000

export interface ControlDeps {
  store: ExtensionStore
  runs: Runs
  providers: Providers
  connections: Connections
  logs: ExtensionLogs
  installation: Installation
  dialogs: Pick<Desktop['dialogs'], 'openFile' | 'openFolder'>
  mainWindow(): DesktopWindow | undefined
  changed(): void
  /** What agents get from extensions may be another now. */
  offersChanged(): void
  stopDependents(id: string): Promise<void>
}

type Input = Record<string, unknown>
type Command = (input: Input, id: string) => unknown

/** They run an extension's own code and change nothing of ours: nobody waits for them, least of all to switch it off. */
const FOREIGN_WORK = ['page', 'command']

/** These change what an extension offers, and nothing in the list. */
const UNLISTED = ['credential', 'restart']

/** What the user does with extensions. One command at a time; the list never waits. */
export function createControl(deps: ControlDeps) {
  const { store, runs, providers, connections, logs, installation, dialogs, mainWindow } = deps
  const { changed, offersChanged, stopDependents } = deps
  const commands = serialQueue()

  async function viewOf(record: ExtensionRecord): Promise<InstalledExtension> {
    const { manifest, enabled, grants, workspaceRoots, agentRoots, development, previous } = record
    const { id } = manifest
    let { error } = record
    // One damaged file must not take the whole list with it.
    const saved = await connections.list(id).catch((failure) => {
      error ??= `Подключения не читаются: ${messageOf(failure)}`
      return []
    })
    return {
      manifest,
      enabled,
      active: runs.runtimeOf(id) !== undefined,
      grants,
      workspaceRoots,
      agentRoots,
      development,
      error,
      previousVersion: previous?.manifest.version,
      connections: saved,
      logs: [...logs.of(id)],
    }
  }

  /** The first start of each extension whose providers nobody has needed yet. */
  const firstStarts = new Map<string, Promise<unknown>>()

  /** Extensions register their providers as they start. One that fails is not started again for a list. */
  async function registerProviders(): Promise<void> {
    for (const { enabled, grants, manifest } of store.records()) {
      const { id } = manifest
      if (!enabled || firstStarts.has(id)) continue
      if (!grants.includes('aiProviders') && !grants.includes('networkProviders')) continue
      const start = runs.activate(id).catch(() => {}) // the reason stands on the extension's card
      firstStarts.set(id, start)
    }
    await Promise.all(firstStarts.values())
  }

  async function overview(): Promise<ExtensionOverview> {
    const extensions = await Promise.all(store.records().map(viewOf))
    return { extensions, ...providers.overview(), selections: store.selections }
  }

  async function installed(
    source: string | undefined,
    development: boolean,
  ): Promise<Pick<ExtensionOverview, 'extensions'> | undefined> {
    const record = source && (await installation.installPath(source, development))
    return record ? { extensions: [await viewOf(record)] } : undefined
  }

  async function saveChange(): Promise<null> {
    await store.save()
    changed()
    return null
  }

  async function selectionFrom(id: string, root: string, given: Input): Promise<ExtensionSelection> {
    const engine = oneOf(programsWith('oneShot'), undefined)(given.engine)
    const [ai, network, model] = [text(given.ai), text(given.network), text(given.model)]
    const extensions = new Set([ai, network].filter(Boolean).map(extensionOf))
    const serving = store.records().filter(({ manifest }) => extensions.has(manifest.id))
    // The way back to the user's own account and network is open also where an extension has lost its rights, or is gone.
    if (extensions.size > 0 && ![store.get(id), ...serving].every(({ agentRoots }) => agentRoots.includes(root))) {
      throw new Error('Сначала разрешите эту папку для агентов')
    }
    if (!engine) throw new Error('Неверный движок')
    // Only one that has started since the application did has told of its providers.
    await Promise.all(serving.map(({ manifest }) => runs.activate(manifest.id).catch(() => {})))
    const provider = providers.ai.get(ai)
    if ((ai && !provider) || (network && !providers.networks.has(network))) throw new Error('Провайдер недоступен')
    if (provider && !provider.protocols.includes(PROTOCOL_OF[engine])) {
      throw new Error('Провайдер не поддерживает протокол этого CLI')
    }
    if (provider && !provider.models.some(({ id }) => id === model)) throw new Error('Выберите модель провайдера')
    return { root, engine, ai: ai || undefined, network: network || undefined, model: provider ? model : '' }
  }

  const table: Partial<Record<string, Command>> = {
    async install() {
      const filters = [{ name: 'YeltoCode plugin', extensions: ['yelto-plugin'] }]
      return installed(
        await dialogs.openFile({ title: 'Установить расширение YeltoCode', filters }, mainWindow()),
        false,
      )
    },

    async develop() {
      return installed(await dialogs.openFolder({ title: 'Папка собранного плагина' }, mainWindow()), true)
    },

    async 'install-url'({ url, sha256 }) {
      const bytes = await downloadCatalogExtension(text(url), text(sha256))
      const file = join(store.staging, `${randomUUID()}.yelto-plugin`)
      await mkdir(store.staging, { recursive: true, mode: PRIVATE_FOLDER })
      try {
        await writeFile(file, bytes, { mode: PRIVATE_FILE })
        return await installed(file, false)
      } finally {
        await rm(file, { force: true }).catch(() => {}) // the next start clears what is left here
      }
    },

    enable: ({ grants }, id) => installation.enable(id, grants),
    disable: (_, id) => installation.disable(id),

    async restart(_, id) {
      await stopDependents(id)
      runs.stop(id)
      await runs.activate(id)
      return null
    },

    reload(_, id) {
      const { development } = store.get(id)
      if (!development) throw new Error('Это не плагин разработки')
      return installed(development, true)
    },

    async page({ page }, id) {
      await (await runs.activate(id)).openPage(text(page))
      return null
    },

    async command({ command }, id) {
      const { commands: declared = [] } = store.get(id).manifest
      if (!declared.some((each) => each.id === text(command))) throw new Error('Команда не объявлена')
      return (await runs.activate(id)).invoke('command', text(command), null)
    },

    async rollback(_, id) {
      await installation.rollback(id)
      return null
    },

    uninstall: async ({ clearData }, id) => ((await installation.uninstall(id, clearData === true)) ? null : undefined),

    async grantRoot({ agents }, id) {
      const [list, title] =
        agents === true
          ? (['agentRoots', 'Разрешить инструменты агентам этой папки'] as const)
          : (['workspaceRoots', 'Разрешить доступ к файлам этой папки'] as const)
      const record = store.get(id)
      const chosen = await dialogs.openFolder({ title }, mainWindow())
      const root = chosen && (await realpath(chosen))
      if (!root || record[list].includes(root)) return null
      record[list].push(root)
      return saveChange()
    },

    async revokeRoots(_, id) {
      const record = store.get(id)
      await stopDependents(id)
      Object.assign(record, { agentRoots: [], workspaceRoots: [] })
      return saveChange()
    },

    async credential({ key, origin, secret, header }, id) {
      const { permissions, network = [] } = store.get(id).manifest
      if (!permissions.includes('credentials')) throw new Error('Подключения не объявлены')
      const [name, given, service] = [textOrEmpty(key), textOrEmpty(secret), textOrEmpty(origin)]
      const isSecret = given.length > 0 && given.length <= SECRET_LENGTH && !/[\r\n]/.test(given)
      if (!isKey(name) || !isSecret || !network.some((rule) => rule.origin === service)) {
        throw new Error('Неверное подключение')
      }
      await connections.save(id, name, { origin: service, header: keyHeader(header), secret: given })
      changed()
      return null
    },

    async selection({ root, selection }, id) {
      const real = await realpath(text(root)).catch(() => text(root))
      const chosen = await selectionFrom(id, real, objectOrEmpty(selection))
      const others = store.selections.filter((each) => each.root !== real || each.engine !== chosen.engine)
      store.selections = [...others, chosen]
      return saveChange()
    },
  }

  /** What the list tells of the tools, the network and the model services that agents get. */
  const offers = () =>
    JSON.stringify([
      store.records().map(({ manifest, hash, enabled, error, grants, agentRoots }) => {
        return [manifest.id, hash, enabled, error, grants, agentRoots]
      }),
      store.selections,
    ])

  /** The programs of agents start anew for this, and end what they have running: not after a question that he declined. */
  async function tellingOffers(action: string, run: () => Promise<unknown>): Promise<unknown> {
    const before = offers()
    let isInList = false
    try {
      const answer = await run()
      isInList = !UNLISTED.includes(action)
      return answer
    } catch (error) {
      // Any other failure may have come half-way.
      isInList = error instanceof Declined
      throw error
    } finally {
      if (!isInList || offers() !== before) offersChanged()
    }
  }

  return async function control(action: string, input: Input = {}): Promise<unknown> {
    if (action === 'list') {
      if (input.providers === true) await registerProviders()
      return overview()
    }
    const command = Object.hasOwn(table, action) ? table[action] : undefined
    if (!command) throw new Error('Неизвестная команда управления')
    const run = async () => command(input, text(input.id))
    if (FOREIGN_WORK.includes(action)) return run()
    return commands.run(() => tellingOffers(action, run))
  }
}
