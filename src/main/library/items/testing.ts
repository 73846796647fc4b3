import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createKeyStore, createSettingsInForce, yeltoDir } from '#main/base/platform'
import { testKeychain } from '#main/base/platform/testing'
import { createEvents } from '#shared/base'
import type { CatalogItem, InstallProgress, LibraryCatalog } from '#shared/library/items'
import type { LoadedState } from '#shared/window/state'
import { createAgentHome } from '../../../../tests/agents/home.ts'
import { readCatalog } from './catalog/reader.ts'
import { createLibrary } from './subsystem.ts'

export async function startService(answer: RequestListener) {
  const server = createServer(answer)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close().closeAllConnections())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

export const testItem = (item: Partial<CatalogItem> & Pick<CatalogItem, 'id' | 'install'>): CatalogItem => ({
  kind: item.install.via === 'mcp-add-json' ? 'mcp' : 'skill',
  slug: item.id.split(/[:/]/).at(-1) ?? '',
  title: { ru: item.id },
  icon: null,
  tags: [],
  inputs: [],
  popularity: {},
  pins: {},
  ...item,
})

export const testCatalog = (items: CatalogItem[], version = '7'): LibraryCatalog => ({
  version,
  generatedAt: '2026-01-02T03:04:05Z',
  schema: 'yelto-library-catalog/1',
  categories: [],
  items,
})

/**
 * The whole subsystem over the stand-ins of the agent programs, in a home folder of its own. `exported`: the folder in it
 * that the user has named to Claude Code.
 */
export function openLibrary(items: CatalogItem[], { keychain = testKeychain(), exported = '' } = {}) {
  const agents = createAgentHome()
  onTestFinished(() => {
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    agents.remove()
  })
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  vi.stubEnv('YELTO_PROFILE', 'default')
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME']) vi.stubEnv(name, undefined)
  vi.stubEnv('CLAUDE_CONFIG_DIR', exported ? join(agents.home, exported) : undefined)

  const cache = join(agents.home, '.yeltocode/catalog')
  mkdirSync(cache, { recursive: true })
  writeFileSync(join(cache, 'catalog.json'), JSON.stringify(testCatalog(items)))
  writeFileSync(join(cache, 'meta.json'), JSON.stringify({ fetchedAt: Date.now() }))

  const progress: InstallProgress[] = []
  const page = {
    isDestroyed: () => false,
    send: (_channel: string, line: InstallProgress) => void progress.push(line),
  }
  const keys = createKeyStore({ folder: yeltoDir(), keychain })
  const stored = createEvents<{ workspacesLoaded: [LoadedState] }>('stored')
  const library = createLibrary(
    {
      dist: '',
      settings: createSettingsInForce(),
      shell: { broadcast: vi.fn() },
      stored: { on: stored.on, keys, keychain } as never,
      network: { envForLocalWork: async () => ({}) },
      copies: { changeProject: (_root, _paths, change) => change() },
    },
    readCatalog,
  )
  const { requests } = library
  return {
    ...library,
    agents,
    keys,
    progress,
    on: library.on,
    /** As at the application's start. */
    loadWorkspaces: (...roots: string[]) =>
      stored.emit('workspacesLoaded', { workspaces: roots.map((root) => ({ root })) } as LoadedState),
    install: (request: object) => requests['library:install'](request as never, page as never),
    uninstall: (request: object) => requests['library:uninstall'](request as never, page as never),
    preview: (request: object) => requests['library:preview'](request as never),
  }
}
