import { objectOrEmpty, onlyObjects, textOnly, texts } from '#shared/base'
import type { HostedApp, HostingServer, ServerRuntime } from '#shared/online/hosting'
import { type Link, unreachable } from './link.ts'

const INFO_MS = 45_000

interface Check {
  runtime: ServerRuntime
  apps: HostedApp[]
}

/** An app as its server tells it. Earlier scripts did not know all of its lists. */
export function appOf(value: unknown): HostedApp {
  const app = objectOrEmpty(value)
  return { ...app, domains: texts(app.domains), addons: texts(app.addons) } as unknown as HostedApp
}

/** What each server last told of itself and its apps. */
export function createChecks(link: Link) {
  const checks = new Map<string, Check>()
  /** How often apps of each server were changed from here. */
  const changes = new Map<string, number>()
  const noteChange = (id: string) => changes.set(id, (changes.get(id) ?? 0) + 1)

  const of = (serverId: string): Check => checks.get(serverId) ?? { runtime: { state: 'unknown' }, apps: [] }

  function note({ id }: HostingServer, runtime: ServerRuntime, apps = of(id).apps) {
    checks.set(id, { runtime: { ...runtime, checkedAt: Date.now() }, apps })
  }

  const noteFailure = (server: HostingServer, error: unknown) => note(server, unreachable(error))

  /** `info`: what the host script says of the server and its apps. */
  async function noteInfo(server: HostingServer, version: number, info: Record<string, unknown>): Promise<void> {
    const { RUNTIME_VERSION } = await link.runtime()
    const runtime: ServerRuntime = {
      state: version < RUNTIME_VERSION ? 'outdated' : info.ready === true ? 'ready' : 'missing',
      version,
      domain: textOnly(info.domain),
      memoryMb: Number(info.memoryMb) || undefined,
      diskFreeGb: typeof info.diskFreeGb === 'number' ? info.diskFreeGb : undefined,
    }
    // While Docker itself starts, nobody can tell of its apps.
    note(server, runtime, info.docker === false ? undefined : onlyObjects(info.apps).map(appOf))
  }

  return {
    of,
    noteFailure,
    noteInfo,

    /** Asks the server. Never fails: what went wrong is in its check. */
    async run(server: HostingServer): Promise<void> {
      if (server.simulated || !server.host) return
      try {
        const version = await link.installedVersion(server)
        if (version === 0) return note(server, { state: 'missing' }, [])
        const before = changes.get(server.id)
        const info = objectOrEmpty(await link.host(server, ['info'], { timeoutMs: INFO_MS }))
        // It may tell how things stood before a change that has just ended.
        if (changes.get(server.id) === before) await noteInfo(server, version, info)
      } catch (error) {
        noteFailure(server, error)
      }
    },

    noteApp({ id }: HostingServer, app: HostedApp): HostedApp {
      const check = checks.get(id)
      if (check) {
        const others = check.apps.filter(({ name }) => name !== app.name)
        check.apps = [...others, app].sort((one, other) => (one.name < other.name ? -1 : 1))
        // What has just been started may crash in the next moment.
        check.runtime = { ...check.runtime, checkedAt: 0 }
        noteChange(id)
      }
      return app
    },
    noteAddons({ id }: HostingServer, appName: string, addons: string[]) {
      const app = of(id).apps.find(({ name }) => name === appName)
      if (app) app.addons = addons
    },
    forgetApp({ id }: HostingServer, appName: string) {
      const check = checks.get(id)
      if (!check) return
      check.apps = check.apps.filter(({ name }) => name !== appName)
      noteChange(id)
    },
    forget: (serverId: string) => checks.delete(serverId),
  }
}

export type Checks = ReturnType<typeof createChecks>
