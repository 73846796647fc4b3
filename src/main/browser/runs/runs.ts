// Loaded when a page or an agent first asks for runs.
import { join } from 'node:path'
import type { Keychain } from '#desktop'
import { configuration, globalPath } from '#main/base/platform'
import type { AgentTabs } from '#main/browser/panes'
import type { Network } from '#main/programs/network'
import type { BrowserRunConfig, RunProvider } from '#shared/browser'
import { type ChatModel, chatModel } from './decision/chat-model.ts'
import { createLocalModel } from './decision/local-model.ts'
import { createVuzu } from './decision/vuzu.ts'
import { BROWSER_RUN_DEMO_TASK, createDemo } from './demo.ts'
import { createHelper } from './helper.ts'
import { createRunService } from './service.ts'
import { createRunSettings } from './settings.ts'

export interface RunsDeps {
  folder: string
  keychain: Keychain
  network: Pick<Network, 'envForProvider' | 'fetchForService'>
  tabs: AgentTabs
  changed(): void
}

const SERVICES: Record<Exclude<RunProvider, 'local'>, { name: string; base: string }> = {
  typesafe: { name: 'TypeSafe API', base: configuration.typesafeApi },
  openrouter: { name: 'OpenRouter API', base: configuration.openrouterApi },
}

export async function startRuns({ folder, keychain, network, tabs, changed }: RunsDeps) {
  const settings = createRunSettings(folder, keychain)
  const vuzu = createVuzu({
    folder: globalPath('models', 'vuzu'),
    source: configuration.vuzuPackage,
    busy: () => runs.running,
    changed,
  })
  const localModel = createLocalModel(settings.config, vuzu)
  const demo = createDemo()

  async function connect({ provider, model }: BrowserRunConfig): Promise<ChatModel> {
    if (provider === 'local') return localModel.connection()
    const { name, base } = SERVICES[provider]
    if (!base) throw new Error(`Адрес ${name} в этой сборке не задан. Выберите другую модель браузера.`)
    const key = await settings.secret()
    if (!key) throw new Error(`Нет ключа ${name}. Сохраните его в настройках «Модель».`)
    return chatModel({ base, model, key, fetch: network.fetchForService })
  }

  const runs = await createRunService({
    folder,
    driver: tabs.driverForTab,
    spawned: tabs.takeSpawned,
    activity: tabs.noteAgentActivity,
    changed,
    config: settings.config,
    model: connect,
    helper: ({ planner }, runId) =>
      createHelper({
        program: planner,
        folder: join(folder, 'planning'),
        env: () => network.envForProvider(planner),
        runId,
      }),
  })

  return {
    runs,
    config: settings.config,
    localModel,

    async save(input: unknown): Promise<BrowserRunConfig> {
      if (runs.running) throw new Error('Сначала остановите текущую задачу')
      const config = await settings.save(input)
      changed()
      return config
    },

    /** Opens the demo page in a new tab of the pane, and a run on it. */
    async startDemo(paneId: string) {
      const url = await demo.url()
      const tabId = tabs.openTab(paneId, undefined, { activate: true })
      if (!tabId) throw new Error('Браузер недоступен')
      const driver = tabs.driverForTab(paneId, tabId)
      if (!driver) throw new Error('Вкладка недоступна')
      await driver.navigate(url)
      return runs.start(paneId, tabId, 'user', BROWSER_RUN_DEMO_TASK)
    },

    async dispose(): Promise<void> {
      await Promise.all([runs.dispose(), demo.close(), vuzu.dispose()])
    },
  }
}
