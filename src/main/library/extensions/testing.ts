import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createMemoryDesktop, createMemoryKeychain } from '#desktop'
import type { ExtensionManifest, ExtensionWorkspaceEvent } from '#shared/library/items'
import type { LoadedState } from '#shared/window/state'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { type ManagerDeps, openExtensionManager } from './manager/manager.ts'
import { checks } from './packages/checks.ts'
import { type ExtensionRpc, type ExtensionRuntime, JsonAnswer, type RuntimeOptions } from './runtime/index.ts'

const MANIFEST: ExtensionManifest = {
  manifestVersion: 1,
  id: 'acme.calc',
  name: 'Счёт',
  version: '1.0.0',
  publisher: 'Acme',
  description: 'Считает.',
  engines: { yelto: '^2.0.0' },
  main: 'main.js',
  pages: [],
  commands: [{ id: 'count', title: 'Посчитать' }],
  tools: [
    {
      id: 'add',
      title: 'Сложить',
      description: 'Adds two numbers.',
      effect: 'read',
      inputSchema: {
        type: 'object',
        properties: { a: { type: 'number' }, b: { type: 'number' } },
        required: ['a', 'b'],
      },
    },
  ],
  permissions: ['storage', 'credentials', 'http', 'background', 'agentTools', 'aiProviders', 'networkProviders'],
  network: [{ origin: 'https://acme.test', methods: ['GET', 'POST'] }],
}

/** The code of an extension, played by the test. */
export interface ExtensionCode {
  activate?(call: ExtensionCall): unknown
  invoke?(kind: string, id: string, input: unknown): unknown
}

/** A request of the extension's hidden page. */
export type ExtensionCall = (method: string, ...args: unknown[]) => Promise<unknown>

/** The cells of extensions without a browser. */
function createTestRuntimes(rpc: ExtensionRpc, code: ExtensionCode) {
  const running: (ExtensionRuntime & { call: ExtensionCall; fail(): void })[] = []
  const events: ExtensionWorkspaceEvent[] = []
  let lastGeneration = 0

  function create({ manifest: { id }, failed }: RuntimeOptions): ExtensionRuntime {
    const generation = String(++lastGeneration)
    let disposed = false
    const caller = { id, generation, runtime: true, isGone: () => disposed, sendChunk: vi.fn() }
    const call: ExtensionCall = async (method, ...args) => {
      const answer = await rpc(caller, method, args)
      return answer instanceof JsonAnswer ? JSON.parse(answer.json) : answer
    }
    let activation: Promise<void> | undefined
    const runtime = {
      generation,
      call,
      fail: failed,
      activate() {
        activation ??= Promise.resolve().then(async () => void (await code.activate?.(call)))
        return activation
      },
      openPage: vi.fn(async () => {}),
      openSurface: vi.fn(async () => {}),
      closeSurface: vi.fn(),
      setSurfaceVisible: vi.fn(),
      selectWorkspace: vi.fn(),
      emitWorkspace: (event: ExtensionWorkspaceEvent) => void events.push(event),
      invoke: async (kind: 'command' | 'tool', tool: string, input: unknown) => code.invoke?.(kind, tool, input),
      questionOpen: () => () => {},
      hasWork: () => false,
      dispose() {
        disposed = true
        running.splice(running.indexOf(runtime), 1)
      },
    }
    running.push(runtime)
    return runtime
  }
  return { create, focused: () => undefined, running, events }
}

/** An extension on real files. The test plays the user, who allows everything, and the extension's code. */
export async function openTestExtensions(
  change: Partial<ExtensionManifest> = {},
  code: ExtensionCode = {},
  deps: Partial<ManagerDeps> = {},
) {
  const place = realpathSync(mkdtempSync(join(tmpdir(), 'extensions-')))
  onTestFinished(() => removeFolder(place))
  const [source, project] = [join(place, 'source'), join(place, 'project')]
  for (const folder of [source, project]) mkdirSync(folder)

  const desktop = createMemoryDesktop()
  desktop.windows.create({ title: '', width: 1000, height: 700, backgroundColor: '' }).show()
  desktop.dialogs.answer = {
    button: () => 1,
    path: (title) => (title === 'Папка собранного плагина' ? source : project),
  }
  const changed = vi.fn()
  const offersChanged = vi.fn()
  const stopDependents = vi.fn(async () => {})
  const openAddress = vi.fn()
  let runtimes!: ReturnType<typeof createTestRuntimes>
  const open = () =>
    openExtensionManager({
      folder: join(place, 'extensions'),
      checks,
      desktop,
      createRuntimes(rpc) {
        runtimes = createTestRuntimes(rpc, code)
        return runtimes
      },
      keychain: createMemoryKeychain(),
      mainWindow: () => desktop.windows.list()[0],
      openAddress,
      theme: () => 'dark',
      changed,
      offersChanged,
      stopDependents,
      ...deps,
    })
  const manager = await open()
  onTestFinished(manager.dispose)
  const id = change.id ?? MANIFEST.id

  /** Writes the extension's files, of which the next installation makes a version. */
  function write(manifest: Partial<ExtensionManifest> = {}, main = '') {
    writeFileSync(join(source, 'yelto-plugin.json'), JSON.stringify({ ...MANIFEST, ...change, ...manifest }))
    writeFileSync(join(source, 'main.js'), main)
  }
  write()

  return {
    manager,
    desktop,
    id,
    place,
    project,
    changed,
    offersChanged,
    stopDependents,
    openAddress,
    write,
    /** Another run of the application on the same files. */
    reopen: open,
    running: () => runtimes.running,
    events: () => runtimes.events,
    /** As the code of the extension asks. */
    call: ((method, ...args) => runtimes.running[0]!.call(method, ...args)) as ExtensionCall,
    control: (action: string, input: Record<string, unknown> = {}) => manager.control(action, { id, ...input }),
    view: async () => {
      const { extensions } = (await manager.control('list')) as { extensions: { manifest: { id: string } }[] }
      return extensions.find(({ manifest }) => manifest.id === id)
    },
    /** Installs it, switches it on with all that it asks for, and opens the project to agents and files. */
    async start(grants = change.permissions ?? MANIFEST.permissions) {
      await manager.control('develop')
      await manager.control('enable', { id, grants })
      await manager.control('grantRoot', { id, agents: true })
      await manager.control('grantRoot', { id })
    },
  }
}

export const savedState = (workspaces: { id: string; root: string }[], activeWorkspaceId = workspaces[0]?.id ?? null) =>
  ({ version: 2, activeWorkspaceId, workspaces: workspaces.map((each) => ({ name: each.id, ...each })) }) as LoadedState
