import { domainToASCII } from 'node:url'
import { objectOrEmpty, onlyObjects, text, texts } from '#shared/base'
import {
  type EnvChange,
  HOSTED_ADDONS,
  HOSTING_APP_NAME,
  type HostedApp,
  type HostedAppAction,
  type HostingServer,
} from '#shared/online/hosting'
import { appOf, type Checks } from './checks.ts'
import { HostError, plainLog } from './errors.ts'
import { APP_LOCK_MS, type Link } from './link.ts'
import type { Publishing } from './publishing.ts'
import type { Servers } from './servers.ts'
import { envInput } from './variables.ts'

const LOGS_MS = 60_000
/** An operation that leaves the app's program alone. */
const CHANGE_MS = 120_000
/** An operation that starts the app's program anew. */
const RESTART_MS = 180_000
const DATABASE_MS = 1_200_000
const MOST_LOG_LINES = 2_000

const ACTIONS: readonly HostedAppAction[] = ['start', 'stop', 'restart', 'remove', 'rollback']

export interface HostedAddon {
  kind: string
  [field: string]: unknown
}

export interface AppsDeps {
  servers: Pick<Servers, 'server'>
  checks: Checks
  link: Link
  publishing: Pick<Publishing, 'ensureReady'>
}

/** The domain of a typed address, as the network writes it. */
function domainOf(typed: string): string {
  const domain = typed
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/\/.*$/, '')
  return domainToASCII(domain) || domain
}

export function checkAppName(app: string) {
  if (!HOSTING_APP_NAME.test(app)) throw new HostError('INVALID_NAME', 'Некорректное имя приложения')
}

export const isAddon = (kind: unknown): boolean => HOSTED_ADDONS.some((known) => known === kind)

/** What is done with a published app: its program, log, variables, domains and databases. */
export function createApps({ servers, checks, link, publishing }: AppsDeps) {
  async function serverOf(serverId: string, app: string): Promise<HostingServer> {
    const server = await servers.server(serverId)
    checkAppName(app)
    return server
  }

  /**
   * `kept`: names that the server leads itself and left as they were. `restarted`: the app runs with the change already;
   * earlier scripts don't tell.
   */
  async function changeEnv(serverId: string, name: string, change?: EnvChange) {
    const server = await serverOf(serverId, name)
    if (change) await link.ensureScript(server)
    const args = ['env', name, ...(change ? ['--change'] : [])]
    const timeoutMs = (change ? RESTART_MS : CHANGE_MS) + APP_LOCK_MS
    const reply = await link.host(server, args, { timeoutMs, ...(change && { input: envInput(change) }) })
    const { keys, kept, restarted } = objectOrEmpty(reply)
    return { keys: texts(keys), kept: texts(kept), restarted: restarted !== false }
  }

  return {
    changeEnv,
    /** The names of the app's variables; their values are never read back. */
    async appEnv(serverId: string, name: string, change?: EnvChange): Promise<string[]> {
      const { keys, kept } = await changeEnv(serverId, name, change)
      if (change && kept.length > 0) throw new HostError('ENV_KEPT', `Не изменены, их ведёт сервер: ${kept.join(', ')}`)
      return keys
    },

    /** Null after the app was removed. */
    async appAction(serverId: string, name: string, action: HostedAppAction): Promise<HostedApp | null> {
      const server = await serverOf(serverId, name)
      if (!ACTIONS.includes(action)) throw new HostError('INVALID_ACTION', 'Неизвестное действие')
      // Earlier scripts lose what a program has written beside itself when they start it anew.
      await link.ensureScript(server)
      const timeoutMs = RESTART_MS + APP_LOCK_MS
      const reply = objectOrEmpty(await link.host(server, [action, name], { timeoutMs }))
      if (!('removed' in reply)) return checks.noteApp(server, appOf(reply))
      checks.forgetApp(server, name)
      return null
    },

    async appLogs(serverId: string, name: string, lines = 200): Promise<string> {
      const server = await serverOf(serverId, name)
      const count = String(Math.min(Math.max(1, Math.floor(lines)), MOST_LOG_LINES))
      const reply = await link.host(server, ['logs', name, '--lines', count], { timeoutMs: LOGS_MS })
      return plainLog(text(objectOrEmpty(reply).logs))
    },

    async appDomain(serverId: string, name: string, action: 'add' | 'remove', domain: string): Promise<HostedApp> {
      const server = await serverOf(serverId, name)
      // What follows `--` is no option, whatever it begins with.
      const args = ['domain', action, name, '--', domainOf(domain)]
      return checks.noteApp(server, appOf(await link.host(server, args, { timeoutMs: CHANGE_MS + APP_LOCK_MS })))
    },

    async database(
      serverId: string,
      app: string,
      action: 'add' | 'remove' | 'list',
      kind?: string,
      purge = false,
    ): Promise<HostedAddon[]> {
      const server = await serverOf(serverId, app)
      if (action !== 'list' && !isAddon(kind)) throw new HostError('INVALID_ADDON', 'База: postgres или redis')
      if (action === 'add') await publishing.ensureReady(server)
      else await link.ensureScript(server)
      const args = ['db', action, app, ...(kind ? ['--kind', kind] : []), ...(purge ? ['--purge'] : [])]
      const reply = objectOrEmpty(await link.host(server, args, { timeoutMs: DATABASE_MS + APP_LOCK_MS }))
      const addons = onlyObjects(reply.addons) as HostedAddon[]
      checks.noteAddons(
        server,
        app,
        addons.map((addon) => addon.kind),
      )
      return addons
    },
  }
}
