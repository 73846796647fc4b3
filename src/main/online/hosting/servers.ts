import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import {
  type HostingServer,
  isUsable,
  type OwnServerInput,
  type RentedServerAction,
  SERVERS_HIDDEN,
} from '#shared/online/hosting'
import type { Checks } from './checks.ts'
import type { Cloud } from './cloud/client.ts'
import type { CloudService, Overview } from './cloud/overview.ts'
import { HostError } from './errors.ts'
import type { Link } from './link.ts'
import { createOwnServers, type OwnServer } from './own-servers.ts'
import { isTarget } from './ssh/run.ts'

const RENTED_SSH_PORT = 22

const ACTIONS: readonly RentedServerAction[] = ['start', 'stop', 'reboot', 'cancel_renewal', 'enable_renewal', 'delete']

export interface ServersDeps {
  folder: string
  cloud: Cloud['cloud']
  overview: Overview
  checks: Checks
  link: Link
  /** The domain whose names lead to an IPv4 address; null for what is none. */
  domainOfAddress(host: string | null): string | null
}

/** The listed server that `hint` names: its id, name or address. With several of them the first may be the wrong one. */
export function namedServer(listed: readonly HostingServer[], hint: string): HostingServer | undefined {
  const name = hint.trim().toLowerCase()
  const found = listed.filter((one) => one.id === hint || one.name.toLowerCase() === name || one.host === hint)
  if (found.length > 1) {
    const ids = found.map((one) => `${one.name} [${one.id}]`).join(', ')
    throw new HostError('AMBIGUOUS', `Серверов «${hint}» несколько, укажи в server id нужного: ${ids}`)
  }
  return found[0]
}

/** The user's servers: those rented in the cloud and his own. */
export function createServers({ folder, cloud, overview, checks, link, domainOfAddress }: ServersDeps) {
  const own = createOwnServers(join(folder, 'servers.json'))
  /** The names of rented servers to which something could be published at some time in this run. */
  const rentedOnce = new Map<string, string>()

  function ownServer({ id, name, host, port, user }: OwnServer): HostingServer {
    const { runtime, apps } = checks.of(id)
    const appsDomain = runtime.domain ?? domainOfAddress(host)
    return { id, source: 'own', name, host, port, user, status: 'ready', appsDomain, runtime, apps }
  }

  function rentedServer(
    { hostname, ipv4, status, appsDomain, ...rented }: CloudService,
    simulated: boolean,
  ): HostingServer {
    const id = `cloud:${rented.serviceId}`
    return {
      id,
      source: 'cloud',
      name: hostname,
      host: ipv4,
      port: RENTED_SSH_PORT,
      user: 'root',
      status,
      appsDomain: appsDomain || domainOfAddress(ipv4),
      ...(simulated && { simulated }),
      cloud: rented,
      ...checks.of(id),
    }
  }

  async function servers(): Promise<HostingServer[]> {
    const { services = [], mode } = overview.value() ?? {}
    const rented = services.map((service) => rentedServer(service, mode === 'sandbox'))
    const listed = [...rented, ...(await own.list()).map(ownServer)]
    for (const { id, source, name } of listed.filter(isUsable)) if (source === 'cloud') rentedOnce.set(id, name)
    return listed
  }

  async function server(id: string): Promise<HostingServer> {
    const find = async () => (await servers()).find((known) => known.id === id)
    let found = await find()
    if (!found && id.startsWith('cloud:')) {
      await overview.load(true)
      found = await find()
    }
    if (!found) throw new HostError('NOT_FOUND', 'Сервер не найден')
    return found
  }

  /** Checks a server. Only an unknown one is an error. */
  async function inspect(id: string): Promise<HostingServer> {
    await checks.run(await server(id))
    return server(id)
  }

  return {
    servers,
    server,
    inspect,

    /** The account has changed, and the next one knows nothing of these. */
    forgetRented: () => rentedOnce.clear(),

    /** The server that a publication means; `hint` is its id, name or address. */
    async pickServer(hint?: string): Promise<HostingServer> {
      await overview.load()
      const listed = await servers()
      const usable = listed.filter(isUsable)
      const names = usable.map(({ name }) => name).join(', ')
      if (hint) {
        const found = namedServer(listed, hint)
        if (found && isUsable(found)) return found
        throw new HostError('NOT_FOUND', `Сервер «${hint}» не найден. Доступны: ${names || 'нет'}`)
      }
      const { hidesServers } = overview.state()
      if (usable.length === 0) {
        if (hidesServers) throw new HostError('NO_SERVER', `${SERVERS_HIDDEN}. Повторите позже.`)
        const next = 'Закажите сервер или добавьте свой в разделе «Хостинг» приложения YeltoCode.'
        throw new HostError('NO_SERVER', `Серверов для публикации нет. ${next}`)
      }
      if (usable.length > 1) throw new HostError('AMBIGUOUS', `Серверов несколько, укажи server: ${names}`)
      // The project may belong on one that just can't be seen.
      const gone = [...rentedOnce].filter(([id]) => id !== usable[0]!.id).map(([, name]) => name)
      if (gone.length > 0) {
        const away = `Сервер ${gone.join(', ')} сейчас недоступен`
        throw new HostError('AMBIGUOUS', `${away}. Чтобы публиковать на другой, укажи server: ${names}`)
      }
      if (hidesServers) {
        throw new HostError('AMBIGUOUS', `${SERVERS_HIDDEN}. Чтобы публиковать на свой, укажи server: ${names}`)
      }
      return usable[0]!
    },

    async addOwnServer({ name, host, port, user }: OwnServerInput): Promise<HostingServer> {
      const entry: OwnServer = {
        id: `own:${randomUUID()}`,
        name: (name || host).trim().slice(0, 60) || host.trim(),
        host: host.trim(),
        port: Number(port) || 22,
        user: user?.trim() || 'root',
        addedAt: Date.now(),
      }
      if (!isTarget(entry)) throw new HostError('INVALID_SERVER', 'Проверьте адрес, порт и пользователя сервера')
      await own.change((listed) => {
        if (listed.some((known) => known.host === entry.host && known.port === entry.port)) {
          throw new HostError('DUPLICATE', 'Этот сервер уже добавлен')
        }
        return [...listed, entry]
      })
      return inspect(entry.id)
    },

    async removeOwnServer(id: string): Promise<void> {
      let removed: OwnServer | undefined
      let isShared = false
      await own.change((listed) => {
        removed = listed.find((known) => known.id === id)
        if (!removed) throw new HostError('NOT_FOUND', 'Сервер не найден')
        const others = listed.filter((known) => known !== removed)
        isShared = others.some((known) => known.host === removed!.host && known.port === removed!.port)
        return others
      })
      checks.forget(id)
      const { host, port } = removed!
      if (!isShared) await link.forgetKey(host, port)
      await link.forgetKey(host, port, id)
    },

    async serverAction(serverId: string, action: RentedServerAction): Promise<void> {
      const { id, host, cloud: rented } = await server(serverId)
      if (!rented) throw new HostError('NOT_CLOUD', 'Это не сервер облака YeltoCode')
      if (!ACTIONS.includes(action)) throw new HostError('INVALID_ACTION', 'Неизвестное действие')
      const path = `/v1/services/${encodeURIComponent(rented.serviceId)}/actions`
      await cloud(path, { method: 'POST', body: { action }, idempotent: true })
      overview.drop()
      if (action !== 'delete') return
      checks.forget(id)
      rentedOnce.delete(id)
      if (host) {
        await link.forgetKey(host, RENTED_SSH_PORT)
        await link.forgetKey(host, RENTED_SSH_PORT, id)
      }
    },
  }
}

export type Servers = ReturnType<typeof createServers>
