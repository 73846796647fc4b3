import { realpath } from 'node:fs/promises'
import type { Desktop, DesktopWindow, Keychain } from '#desktop'
import { serialQueue } from '#shared/base'
import type { ExtensionSelection } from '#shared/library/items'
import { requireDisk } from '#shared/platform'
import type { LoadedState } from '#shared/window/state'
import { requireGrant } from '../api/access.ts'
import { ExtensionData } from '../api/data.ts'
import { createExtensionApi } from '../api/methods.ts'
import { type ExtensionRecord, openExtensionStore, type PackageChecks } from '../packages/index.ts'
import type { ExtensionRpc, ExtensionRuntimes } from '../runtime/index.ts'
import { createToolCalls } from '../tools/calls.ts'
import { Connections, type Credential } from './connections.ts'
import { createControl } from './control.ts'
import { createInstallation } from './installation.ts'
import { ExtensionLogs } from './logs.ts'
import { OpenRequests } from './open-requests.ts'
import { extensionOf, Providers } from './providers.ts'
import { createQuestions } from './questions.ts'
import { Runs } from './runs.ts'
import { type KnownWorkspaces, NO_WORKSPACES, workspaceEvents, workspacesIn } from './workspaces.ts'

export interface ManagerDeps {
  /** Holds the registry, the packages and the data of all extensions. */
  folder: string
  checks: PackageChecks
  desktop: Desktop
  /** The cells in which extensions run; `rpc` answers them. */
  createRuntimes(rpc: ExtensionRpc): ExtensionRuntimes
  keychain: Keychain
  mainWindow(): DesktopWindow | undefined
  openAddress(url: string): void
  theme(): 'light' | 'dark'
  changed(): void
  /** What agents get from extensions may be another now: programs that start from then on have to be planned anew. */
  offersChanged(): void
  /** Ends the agent sessions that use the extension. Fails when the user would rather keep them. */
  stopDependents(id: string): Promise<void>
}

/** The installed extensions of the profile. Fails when their registry cannot be read. */
export async function openExtensionManager(deps: ManagerDeps) {
  const { folder, checks, desktop, createRuntimes, keychain, mainWindow, openAddress, theme } = deps
  const { changed, offersChanged, stopDependents } = deps
  const store = await openExtensionStore(folder, checks)
  const logs = new ExtensionLogs()
  const requests = new OpenRequests()
  const providers = new Providers()
  const connections = new Connections(store, keychain)
  const data = new ExtensionData(store)
  const tidings = serialQueue()
  let workspaces: KnownWorkspaces = NO_WORKSPACES

  const runtimes = createRuntimes((...request) => api(...request))
  const ask = createQuestions({ desktop, focusedPage: runtimes.focused })
  const runs: Runs = new Runs({
    store,
    runtimes,
    log: (id, message) => logs.add(id, message),
    changed,
    isBusy: (id) => requests.isBusy(id),
    ended(id) {
      requests.cancelAll(id)
      providers.forget(id)
    },
  })
  const api = createExtensionApi({
    store,
    runs,
    requests,
    providers,
    connections,
    data,
    logs,
    workspaces: () => workspaces,
    async askFor(id, title, detail) {
      const answered = runs.runtimeOf(id)?.questionOpen()
      return ask({ title, detail }).finally(answered)
    },
    mainWindow,
    openAddress,
    theme,
    changed,
    offersChanged,
  })
  const installation = createInstallation({
    store,
    runs,
    data,
    connections,
    requests,
    logs,
    ask,
    changed,
    stopDependents,
  })

  return {
    control: createControl({
      store,
      runs,
      providers,
      connections,
      logs,
      installation,
      dialogs: desktop.dialogs,
      mainWindow,
      changed,
      offersChanged,
      stopDependents,
    }),
    tools: createToolCalls({ store, runs, checks, ask }),
    ask,
    providers,
    record: (id: string): ExtensionRecord => store.get(id),
    selections: (): readonly ExtensionSelection[] => store.selections,
    activate: (id: string) => runs.activate(id),
    setSurfaceVisible: (visible: boolean) => runs.setSurfaceVisible(visible),

    /** The key that sessions of a registered AI provider use. */
    async providerCredential(key: string): Promise<Credential> {
      const provider = providers.ai.get(key)
      if (!provider) throw new Error('Провайдер недоступен')
      requireGrant(store.get(extensionOf(key)), 'credentials')
      return connections.credential(extensionOf(key), provider.credentialId)
    },

    /** Extensions know folders by their real paths, as the user has granted them. */
    updateWorkspaces: (state: LoadedState): Promise<void> =>
      tidings.run(async () => {
        const before = workspaces
        const known = workspacesIn(state)
        const real = async (root: string) =>
          requireDisk(root)
            .then(() => realpath(root))
            .catch(() => root)
        const all = await Promise.all(known.all.map(async (each) => ({ ...each, root: await real(each.root) })))
        workspaces = { all, active: all.find(({ id }) => id === known.active?.id) }
        for (const [id, runtime] of runs.all()) {
          const { grants, workspaceRoots } = store.get(id)
          runtime.selectWorkspace(workspaces.active?.root)
          if (!grants.includes('workspace.events')) continue
          const events = workspaceEvents(before, workspaces, (root) => workspaceRoots.includes(root))
          for (const event of events) runtime.emitWorkspace(event)
        }
      }),

    /** Extensions that the user lets run in the background start with the application. */
    async startBackground(): Promise<void> {
      const wanted = store.records().filter(({ enabled, grants, manifest }) => {
        return enabled && grants.includes('background') && manifest.activation?.includes('background')
      })
      // A failure stands in the extension's log.
      await Promise.allSettled(wanted.map(({ manifest }) => runs.activate(manifest.id)))
    },

    dispose() {
      runs.dispose()
      return store.settled()
    },
  }
}

export type ExtensionManager = Awaited<ReturnType<typeof openExtensionManager>>
