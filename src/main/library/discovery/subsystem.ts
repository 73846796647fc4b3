import { configuration, SERVICE_PORTS, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { fetchServer, type Library } from '#main/library/items'
import type { Copies } from '#main/project/copies'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { messageOf } from '#shared/base'
import { fetchEnvironment } from './probe/environment.ts'
import type { DiscoveryService } from './service.ts'

export interface DiscoverySubsystemDeps {
  /** The folder of the built programs. */
  dist: string
  shell: Pick<Shell, 'broadcast'>
  stored: Pick<ProfileData, 'keys'>
  copies: Pick<Copies, 'changeProject'>
  library: Pick<Library, 'getCatalog' | 'stageDiscoverySkill' | 'cancelInstall' | 'configured' | 'isAttached'>
  /** Where services of this process listen. */
  ownPorts(): readonly number[]
}

/** Finds, tries and activates MCP servers and skills for a project. Made when a page first asks. */
export function createDiscovery({ dist, shell, stored, copies, library, ownPorts }: DiscoverySubsystemDeps) {
  async function make(): Promise<DiscoveryService> {
    const [
      { createDiscoveryService },
      { searchMcpRegistry },
      { createProbe },
      { activateDiscovery, changedPaths, NothingChanged },
    ] = await Promise.all([
      import('./service.ts'),
      import('./registry/search.ts'),
      import('./probe/process.ts'),
      import('./activation/activate.ts'),
    ])
    const probe = createProbe(dist)
    return createDiscoveryService({
      directory: yeltoPath('library-discovery'),
      catalog: library.getCatalog,
      registrySearch: searchMcpRegistry,
      stageSkill: library.stageDiscoverySkill,
      cancelStage: (runId) => void library.cancelInstall(`discovery:${runId}`),
      keys: stored.keys,
      isAttached: library.isAttached,
      async probe(request, signal) {
        await fetchServer(request.server, signal, { env: fetchEnvironment() })
        return probe(request, signal)
      },
      ownPorts: () => [...SERVICE_PORTS, ...ownPorts()],
      // The agents that work in copies of the project are to see it too.
      async activate(activation) {
        let begun = false
        const change = () => {
          begun = true
          return activateDiscovery(activation)
        }
        try {
          const made = await copies.changeProject(activation.root, changedPaths(activation.item), change)
          library.configured(activation.root, true)
          return made
        } catch (error) {
          throw begun ? error : new NothingChanged(messageOf(error), { cause: error })
        }
      },
      changed: () => shell.broadcast('discovery:changed', null),
    })
  }

  let made: Promise<DiscoveryService> | undefined
  const service = () => {
    made ??= make().catch((error) => {
      made = undefined
      throw error
    })
    return made
  }

  return {
    requests: {
      'discovery:search': async (query, registryQuery) => (await service()).search(query, registryQuery),
      'discovery:plan': async (root, query, ids, registryQuery) =>
        (await service()).plan(root, query, ids, registryQuery),
      'discovery:list': async () => ({
        ...(await (await service()).list()),
        registry: new URL(configuration.mcpRegistry).host,
      }),
      'discovery:start': async (request) => (await service()).start(request),
      'discovery:stop': async (id) => (await service()).stop(id),
      'discovery:activate': async (id, payloadHash, confirmed) =>
        (await service()).activate(id, payloadHash, confirmed),
    },
    quit: { kills: [{ name: 'discovery', run: async () => (await made)?.dispose() }] },
  } satisfies Subsystem
}
