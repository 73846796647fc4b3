import type { Keychain } from '#desktop'
import { gitLine } from '#main/base/git'
import { yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'

export interface IntegrationsSubsystemDeps {
  keychain: Keychain
}

/** The user's issue trackers and code hosts. Loaded when a page first asks. */
export function createIntegrations({ keychain }: IntegrationsSubsystemDeps) {
  let loading: Promise<Awaited<ReturnType<typeof load>>> | undefined
  async function load() {
    const { createIntegrationsService } = await import('./service.ts')
    return createIntegrationsService({ directory: yeltoPath('integrations'), keychain })
  }
  const service = () => (loading ??= load())

  return {
    requests: {
      'integrations:list': async () => (await service()).list(),
      'integrations:connect': async (input) => (await service()).connect(input),
      'integrations:remove': async (id, confirmed) => (await service()).remove(id, confirmed),
      'integrations:items': async (id, kind, cursor, ref) => (await service()).items(id, kind, cursor, ref),
      'integrations:operations': async () => (await service()).operations(),
      'integrations:createPull': async (input) => (await service()).createPull(input),
      'integrations:reconcile': async (id) => (await service()).reconcile(id),
      async 'integrations:branch'(root) {
        const [branch, sha] = await Promise.all([
          gitLine(root, ['symbolic-ref', 'HEAD']),
          gitLine(root, ['rev-parse', 'HEAD']),
        ])
        // Git's own short form changes when a tag has the same name.
        return { branch: branch.replace(/^refs\/heads\//, ''), sha }
      },
    },
  } satisfies Subsystem
}
