import { randomUUID } from 'node:crypto'
import { lookup } from 'node:dns/promises'
import { basename, join, resolve } from 'node:path'
import { domainToASCII } from 'node:url'
import { objectOrEmpty, onlyObjects, text, textOnly, texts } from '#shared/base'
import {
  type DeployRequest,
  type DeployResult,
  type EnvChange,
  HOSTED_ADDONS,
  HOSTING_APP_NAME,
  type HostedApp,
  type HostedAppAction,
  type HostingJob,
  type HostingProgress,
  type HostingServer,
  type HostingSnapshot,
  hostingAppName,
  type OwnServerInput,
  type RentedServerAction,
  type ServerRuntime,
} from '#shared/online/hosting'
import type { Cloud } from './cloud/client.ts'
import { createMoney } from './cloud/money.ts'
import { type CloudService, createOverview } from './cloud/overview.ts'
import { HostError } from './errors.ts'
import { createJobs } from './jobs.ts'
import { createLink, type HostRuntime, isHostFailure, type Link, targetOf, unreachable } from './link.ts'
import { machineCommand, machineOutcome, openInput } from './machine-command.ts'
import { createOwnServers, type OwnServer } from './own-servers.ts'
import type { Project } from './project/thread.ts'
import { isTarget } from './ssh/run.ts'

const SECOND = 1_000
const MINUTE = 60_000
/** Operations on one app wait for each other on the server, up to two minutes. */
const LOCK_MS = 150_000

const NEWEST_JOBS = 20
const EXEC_OUTPUT = 200_000
const LONGEST_COMMAND = 20_000

const APP_ACTIONS: readonly HostedAppAction[] = ['start', 'stop', 'restart', 'remove', 'rollback']
const SERVER_ACTIONS: readonly RentedServerAction[] = [
  ...(['start', 'stop', 'reboot', 'cancel_renewal', 'enable_renewal', 'delete'] as const),
]

export interface ExecOptions {
  command: string
  app?: string
  addon?: string
  timeoutSec?: number
}

export interface ExecResult {
  /** Null when the time ran out. */
  exitCode: number | null
  timedOut: boolean
  output: string
  truncated: boolean
  seconds: number
}

export interface HostedAddon {
  kind: string
  [field: string]: unknown
}

export interface HostingServiceDeps {
  folder: string
  cloud: Cloud['cloud']
  paymentHosts: readonly string[]
  /** Names below it lead to the address that they hold. */
  addressDomain: string
  /** The mode in which servers get certificates; empty for the script's own choice. */
  tls: string
  /** Where servers fetch Docker's images; empty for the public registry. */
  mirror: string
  sshBinary(): string | null
  runtime(): Promise<HostRuntime>
  openProject(folder: string): Promise<Project>
  emit(progress: HostingProgress): void
  openUrl(address: string): void
}

interface Check {
  runtime: ServerRuntime
  apps: HostedApp[]
}

/** An app as its server tells it. Earlier scripts did not know all of its lists. */
function appOf(value: unknown): HostedApp {
  const app = objectOrEmpty(value)
  return { ...app, domains: texts(app.domains), addons: texts(app.addons) } as unknown as HostedApp
}

const isAddon = (kind: unknown): boolean => HOSTED_ADDONS.some((known) => known === kind)

/** The domain of a typed address, as the network writes it. */
function domainOf(typed: string): string {
  const domain = typed
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/\/.*$/, '')
  return domainToASCII(domain) || domain
}

/** Knows every server, and all that runs against one. */
export class HostingService {
  readonly money
  private readonly own
  private readonly overview
  private readonly jobs
  private readonly link: Link
  private readonly checks = new Map<string, Check>()
  /** Servers on which something is published or prepared. */
  private readonly busy = new Set<string>()
  private readonly preparing = new Map<string, Promise<HostingServer>>()
  /** Rented servers that were prepared by themselves in this run. */
  private readonly prepared = new Set<string>()

  constructor(private readonly deps: HostingServiceDeps) {
    const { folder, cloud, openUrl, paymentHosts } = deps
    this.own = createOwnServers(join(folder, 'servers.json'))
    this.overview = createOverview(cloud)
    this.jobs = createJobs(deps.emit)
    this.link = createLink(deps)
    const { overview, publicKey } = this
    this.money = createMoney({ cloud, overview, publicKey, openUrl, paymentHosts })
  }

  async snapshot(force = false): Promise<HostingSnapshot> {
    await this.overview.load(force)
    const cloud = this.overview.state()
    const [servers, key] = await Promise.all([this.servers(), this.link.ensureKey().catch(() => null)])
    for (const server of servers) this.autoPrepare(server)
    return {
      cloud,
      servers,
      publicKey: key?.publicKey ?? null,
      sshAvailable: this.deps.sshBinary() !== null,
      jobs: this.jobs.newest(NEWEST_JOBS),
    }
  }

  async servers(): Promise<HostingServer[]> {
    const { services = [], mode } = this.overview.value() ?? {}
    const rented = services.map((service) => this.rentedServer(service, mode === 'sandbox'))
    return [...rented, ...(await this.own.list()).map((entry) => this.ownServer(entry))]
  }

  async server(id: string): Promise<HostingServer> {
    const find = async () => (await this.servers()).find((server) => server.id === id)
    let found = await find()
    if (!found && id.startsWith('cloud:')) {
      await this.overview.load(true)
      found = await find()
    }
    if (!found) throw new HostError('NOT_FOUND', 'Сервер не найден')
    return found
  }

  /** The server that a publication means; `hint` is its id, name or address. */
  async pickServer(hint?: string): Promise<HostingServer> {
    await this.overview.load()
    const usable = (await this.servers()).filter(
      ({ simulated, host, source, status }) => !simulated && host && (source === 'own' || status === 'active'),
    )
    const names = usable.map(({ name }) => name).join(', ')
    if (hint) {
      const name = hint.trim().toLowerCase()
      const found = usable.find((one) => one.id === hint || one.name.toLowerCase() === name || one.host === hint)
      if (found) return found
      throw new HostError('NOT_FOUND', `Сервер «${hint}» не найден. Доступны: ${names || 'нет'}`)
    }
    if (usable.length === 0) {
      const next = 'Закажите сервер или добавьте свой в разделе «Хостинг» приложения YeltoCode.'
      throw new HostError('NO_SERVER', `Серверов для публикации нет. ${next}`)
    }
    if (usable.length > 1) throw new HostError('AMBIGUOUS', `Серверов несколько, укажи server: ${names}`)
    return usable[0]!
  }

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
    await this.own.change((servers) => {
      if (servers.some((known) => known.host === entry.host && known.port === entry.port)) {
        throw new HostError('DUPLICATE', 'Этот сервер уже добавлен')
      }
      return [...servers, entry]
    })
    return this.inspect(entry.id)
  }

  async removeOwnServer(id: string): Promise<void> {
    let removed: OwnServer | undefined
    let isShared = false
    await this.own.change((servers) => {
      removed = servers.find((known) => known.id === id)
      if (!removed) throw new HostError('NOT_FOUND', 'Сервер не найден')
      const others = servers.filter((known) => known !== removed)
      isShared = others.some((known) => known.host === removed!.host && known.port === removed!.port)
      return others
    })
    this.checks.delete(id)
    const { host, port } = removed!
    if (!isShared) await this.link.forgetKey(host, port)
    await this.link.forgetKey(host, port, id)
  }

  jobInfo = (id: string): HostingJob | null => this.jobs.info(id)
  runningJob = (serverId: string): HostingJob | null => this.jobs.running(serverId)
  waitJob = (id: string, ms: number, signal?: AbortSignal): Promise<HostingJob> => this.jobs.wait(id, ms, signal)
  loadOverview = (force: boolean): Promise<void> => this.overview.load(force)
  publicKey = async (): Promise<string> => (await this.link.ensureKey()).publicKey

  /** Checks a server. Only an unknown one is an error. */
  async inspect(id: string): Promise<HostingServer> {
    await this.check(await this.server(id))
    return this.server(id)
  }

  private async check(server: HostingServer): Promise<void> {
    if (server.simulated || !server.host) return
    try {
      const version = await this.link.installedVersion(server)
      if (version === 0) this.remember(server, { state: 'missing' }, [])
      else {
        const info = objectOrEmpty(await this.link.host(server, ['info'], { timeoutMs: 45 * SECOND }))
        await this.noteInfo(server, version, info)
      }
    } catch (error) {
      this.remember(server, unreachable(error))
    }
  }

  /** Makes the server ready for apps; whoever asks while that runs gets its outcome. */
  prepare(serverId: string, by?: string): Promise<HostingServer> {
    let running = this.preparing.get(serverId)
    if (!running) {
      running = this.runPrepare(serverId, by).finally(() => this.preparing.delete(serverId))
      this.preparing.set(serverId, running)
    }
    return running
  }

  async deploy(
    request: DeployRequest,
    { by, onJob }: { by?: string; onJob?(id: string): void } = {},
  ): Promise<DeployResult> {
    const server = await this.server(request.serverId)
    targetOf(server)
    if (!request.root) throw new HostError('NO_PROJECT', 'Выберите папку проекта')
    const name = request.name ? request.name.toLowerCase() : hostingAppName(basename(resolve(request.root)))
    if (!HOSTING_APP_NAME.test(name)) {
      throw new HostError('INVALID_NAME', 'Имя приложения: латиница, цифры и дефис, до 32 символов')
    }
    await this.preparing.get(server.id)?.catch(() => {})
    if (this.busy.has(server.id)) {
      throw new HostError('BUSY', 'На этот сервер уже идёт публикация. Дождитесь её конца.')
    }
    this.busy.add(server.id)
    const job = this.jobs.start({ kind: 'deploy', serverId: server.id, app: name, root: request.root, by })
    onJob?.(job.id)
    try {
      const result = await this.publish(server, name, request, (line) => this.jobs.line(job, line))
      this.noteApp(server, result.app)
      this.jobs.finish(job, undefined, result)
      return result
    } catch (error) {
      this.jobs.finish(job, error)
      throw error
    } finally {
      this.busy.delete(server.id)
    }
  }

  /** Null after the app was removed. */
  async appAction(serverId: string, name: string, action: HostedAppAction): Promise<HostedApp | null> {
    const server = await this.serverOf(serverId, name)
    if (!APP_ACTIONS.includes(action)) throw new HostError('INVALID_ACTION', 'Неизвестное действие')
    const reply = objectOrEmpty(await this.link.host(server, [action, name], { timeoutMs: 180 * SECOND + LOCK_MS }))
    if ('removed' in reply) {
      const check = this.checks.get(server.id)
      if (check) check.apps = check.apps.filter((app) => app.name !== name)
      return null
    }
    return this.noteApp(server, appOf(reply))
  }

  async appLogs(serverId: string, name: string, lines = 200): Promise<string> {
    const server = await this.serverOf(serverId, name)
    const count = String(Math.min(Math.max(1, Math.floor(lines)), 2_000))
    return text(
      objectOrEmpty(await this.link.host(server, ['logs', name, '--lines', count], { timeoutMs: MINUTE })).logs,
    )
  }

  /** The names of the app's variables; their values are never read back. */
  appEnv = async (serverId: string, name: string, change?: EnvChange): Promise<string[]> =>
    (await this.changeEnv(serverId, name, change)).keys

  /** `kept`: names that the server leads itself and left as they were. */
  async changeEnv(serverId: string, name: string, change?: EnvChange): Promise<{ keys: string[]; kept: string[] }> {
    const server = await this.serverOf(serverId, name)
    const args = ['env', name, ...(change ? ['--change'] : [])]
    const timeoutMs = (change ? 180 : 120) * SECOND + LOCK_MS
    const reply = await this.link.host(server, args, { timeoutMs, ...(change && { input: JSON.stringify(change) }) })
    const { keys, kept } = objectOrEmpty(reply)
    return { keys: texts(keys), kept: texts(kept) }
  }

  async appDomain(serverId: string, name: string, action: 'add' | 'remove', domain: string): Promise<HostedApp> {
    const server = await this.serverOf(serverId, name)
    // What follows `--` is no option, whatever it begins with.
    const args = ['domain', action, name, '--', domainOf(domain)]
    return this.noteApp(server, appOf(await this.link.host(server, args, { timeoutMs: 120 * SECOND + LOCK_MS })))
  }

  /** Runs a command as root on the machine, or in an app or its database. */
  async exec(serverId: string, options: ExecOptions, signal?: AbortSignal): Promise<ExecResult> {
    const server = await this.server(serverId)
    const { command, app, addon, timeoutSec = 120 } = options
    if (!command.trim() || command.length > LONGEST_COMMAND) {
      throw new HostError('INVALID_COMMAND', 'Команда пустая или длиннее 20000 символов')
    }
    if (app !== undefined) checkName(app)
    if (addon !== undefined && (!app || !isAddon(addon))) {
      throw new HostError('INVALID_ADDON', 'База: postgres или redis, и нужно имя приложения')
    }
    const seconds = Math.min(Math.max(1, Math.round(timeoutSec)), 1_800)
    if (!app) return this.execOnMachine(server, command, seconds, signal)
    await this.link.ensureScript(server)
    const args = ['exec', '--timeout', String(seconds), '--app', app, ...(addon ? ['--addon', addon] : [])]
    const timeoutMs = (seconds + 60) * SECOND
    return (await this.link.host(server, args, { input: command, timeoutMs, signal })) as ExecResult
  }

  async database(
    serverId: string,
    app: string,
    action: 'add' | 'remove' | 'list',
    kind?: string,
    purge = false,
  ): Promise<HostedAddon[]> {
    const server = await this.serverOf(serverId, app)
    if (action !== 'list' && !isAddon(kind)) throw new HostError('INVALID_ADDON', 'База: postgres или redis')
    if (action === 'add') {
      await this.preparing.get(server.id)?.catch(() => {})
      await this.ensureRuntime(server, () => {})
    } else await this.link.ensureScript(server)
    const args = ['db', action, app, ...(kind ? ['--kind', kind] : []), ...(purge ? ['--purge'] : [])]
    const reply = objectOrEmpty(await this.link.host(server, args, { timeoutMs: 20 * MINUTE + LOCK_MS }))
    const addons = onlyObjects(reply.addons) as HostedAddon[]
    const known = this.checks.get(server.id)?.apps.find(({ name }) => name === app)
    if (known) known.addons = addons.map((addon) => addon.kind)
    return addons
  }

  async serverAction(serverId: string, action: RentedServerAction): Promise<void> {
    const server = await this.server(serverId)
    if (!server.cloud) throw new HostError('NOT_CLOUD', 'Это не сервер облака YeltoCode')
    if (!SERVER_ACTIONS.includes(action)) throw new HostError('INVALID_ACTION', 'Неизвестное действие')
    const path = `/v1/services/${encodeURIComponent(server.cloud.serviceId)}/actions`
    await this.deps.cloud(path, { method: 'POST', body: { action }, idempotent: true })
    this.overview.drop()
    if (action !== 'delete') return
    this.checks.delete(server.id)
    if (server.host) {
      await this.link.forgetKey(server.host, 22)
      await this.link.forgetKey(server.host, 22, server.id)
    }
  }

  private async serverOf(serverId: string, app: string): Promise<HostingServer> {
    const server = await this.server(serverId)
    checkName(app)
    return server
  }

  private remember(server: HostingServer, runtime: ServerRuntime, apps = this.checks.get(server.id)?.apps ?? []) {
    this.checks.set(server.id, { runtime: { ...runtime, checkedAt: Date.now() }, apps })
  }

  /** `info`: what the host script says of itself and its apps. */
  private async noteInfo(server: HostingServer, version: number, info: Record<string, unknown>) {
    const { RUNTIME_VERSION } = await this.link.runtime()
    const runtime: ServerRuntime = {
      state: version < RUNTIME_VERSION ? 'outdated' : info.ready === true ? 'ready' : 'missing',
      version,
      domain: textOnly(info.domain),
      memoryMb: Number(info.memoryMb) || undefined,
      diskFreeGb: typeof info.diskFreeGb === 'number' ? info.diskFreeGb : undefined,
    }
    this.remember(server, runtime, onlyObjects(info.apps).map(appOf))
  }

  private noteApp({ id }: HostingServer, app: HostedApp): HostedApp {
    const check = this.checks.get(id)
    if (check) {
      const others = check.apps.filter(({ name }) => name !== app.name)
      check.apps = [...others, app].sort((one, other) => (one.name < other.name ? -1 : 1))
    }
    return app
  }

  /** The domain whose names lead to an address; null for what is none. */
  private addressDomain = (host: string | null): string | null =>
    host && /^\d{1,3}(?:\.\d{1,3}){3}$/.test(host) ? `${host.replaceAll('.', '-')}.${this.deps.addressDomain}` : null

  private checkOf = (id: string): Check => this.checks.get(id) ?? { runtime: { state: 'unknown' }, apps: [] }

  private ownServer({ id, name, host, port, user }: OwnServer): HostingServer {
    const { runtime, apps } = this.checkOf(id)
    const appsDomain = runtime.domain ?? this.addressDomain(host)
    return { id, source: 'own', name, host, port, user, status: 'ready', appsDomain, runtime, apps }
  }

  private rentedServer(
    { hostname, ipv4, status, appsDomain, ...cloud }: CloudService,
    simulated: boolean,
  ): HostingServer {
    const id = `cloud:${cloud.serviceId}`
    return {
      id,
      source: 'cloud',
      name: hostname,
      host: ipv4,
      port: 22,
      user: 'root',
      status,
      appsDomain: appsDomain || this.addressDomain(ipv4),
      ...(simulated && { simulated }),
      cloud,
      ...this.checkOf(id),
    }
  }

  /** A newly rented server is prepared as soon as it has an address, so that its first publication is quick. */
  private autoPrepare({ id, source, simulated, status, host, runtime }: HostingServer) {
    const isNew = source === 'cloud' && !simulated && status === 'active' && host
    if (!isNew || this.prepared.has(id) || this.busy.has(id)) return
    if (runtime.state === 'ready' || runtime.state === 'unreachable') return
    this.prepared.add(id)
    this.prepare(id).catch((error) => console.warn('[hosting] сервер не подготовлен:', error))
  }

  private async appsDomain({ appsDomain, host }: HostingServer): Promise<string> {
    if (appsDomain) return appsDomain
    const found = await lookup(host ?? '', 4).catch(() => undefined)
    const domain = this.addressDomain(found?.address ?? null)
    if (domain) return domain
    throw new HostError('NO_DOMAIN', 'Не удалось определить IPv4-адрес сервера для адресов приложений')
  }

  private async ensureRuntime(server: HostingServer, line: (text: string) => void): Promise<void> {
    await this.link.ensureScript(server, line)
    const domain = await this.appsDomain(server)
    const info = objectOrEmpty(await this.link.host(server, ['info'], { timeoutMs: MINUTE }))
    if (info.ready === true && info.domain === domain) {
      const { RUNTIME_VERSION } = await this.link.runtime()
      // Another look would cost two more connections.
      return this.noteInfo(server, RUNTIME_VERSION, info)
    }
    line('Готовлю сервер: Docker и HTTPS для приложений (первый раз несколько минут)...')
    const { tls, mirror } = this.deps
    const args = ['setup', '--domain', domain, ...(tls ? ['--tls', tls] : []), ...(mirror ? ['--mirror', mirror] : [])]
    await this.link.host(server, args, { onLine: line, timeoutMs: 30 * MINUTE + LOCK_MS })
    await this.check(server)
  }

  private async runPrepare(serverId: string, by?: string): Promise<HostingServer> {
    const server = await this.server(serverId)
    targetOf(server)
    if (this.busy.has(server.id)) throw new HostError('BUSY', 'С этим сервером уже идёт работа')
    this.busy.add(server.id)
    const job = this.jobs.start({ kind: 'prepare', serverId: server.id, by })
    try {
      await this.ensureRuntime(server, (line) => this.jobs.line(job, line))
      this.jobs.line(job, 'Сервер готов к публикации приложений')
      this.jobs.finish(job)
    } catch (error) {
      if (isHostFailure(error)) this.remember(server, unreachable(error))
      this.jobs.finish(job, error)
      throw error
    } finally {
      this.busy.delete(server.id)
    }
    // The cloud may not answer just now; the server is ready all the same.
    return this.server(serverId).catch(() => ({ ...server, ...this.checkOf(server.id) }))
  }

  private async publish(
    server: HostingServer,
    name: string,
    { root, syncEnv }: DeployRequest,
    line: (text: string) => void,
  ): Promise<DeployResult> {
    line('Собираю файлы проекта...')
    const project = await this.deps.openProject(root)
    try {
      const { files, bytes, env, envFiles, envSkipped, skipped, skippedPaths } = project.summary
      const secrets = skipped.secret > 0 ? `, пропущено ключей: ${skipped.secret}` : ''
      line(`Файлов: ${files}, ${(bytes / 1_048_576).toFixed(1)} МБ${secrets}`)
      if (skippedPaths.length > 0) {
        const more = skippedPaths.length > 10 ? ' и др.' : ''
        line(`Не отправлены (.env, ключи, .gitignore): ${skippedPaths.slice(0, 10).join(', ')}${more}`)
      }
      await this.ensureRuntime(server, line)
      const names = syncEnv === false ? [] : Object.keys(env)
      if (names.length > 0) {
        const args = ['env', name, '--change', '--no-restart']
        const input = JSON.stringify({ set: env })
        // The server tells which of them it keeps as they are.
        await this.link.host(server, args, { input, onLine: line, timeoutMs: 120 * SECOND + LOCK_MS })
        line(`Переменные из ${envFiles.join(' и ')}: ${names.join(', ')}`)
      }
      if (envSkipped.length > 0) line(`Не перенесены переменные: ${envSkipped.join(', ')}`)
      line('Отправляю проект на сервер...')
      const input = await project.pack()
      const timeoutMs = 45 * MINUTE + LOCK_MS
      const reply = objectOrEmpty(await this.link.host(server, ['deploy', name], { input, onLine: line, timeoutMs }))
      const { notice, ...app } = reply
      return {
        app: appOf(app),
        ...(notice ? { notice: text(notice) } : undefined),
        ...(names.length > 0 && { envKeys: names }),
        files,
        bytes,
      }
    } finally {
      project.close()
    }
  }

  private async execOnMachine(server: HostingServer, command: string, seconds: number, signal?: AbortSignal) {
    const startedAt = Date.now()
    const input = openInput()
    const timeoutMs = (seconds + 30) * SECOND
    const result = await this.link.raw(server, machineCommand(command, seconds), { input, timeoutMs, signal })
    const { output, exitCode } = machineOutcome(result)
    // One that ignores the request to end is killed, and then has another status.
    const timedOut = exitCode === 124 || (exitCode === 137 && Date.now() - startedAt >= seconds * SECOND)
    return {
      exitCode: timedOut ? null : exitCode,
      timedOut,
      output: output.slice(-EXEC_OUTPUT),
      truncated: output.length > EXEC_OUTPUT,
      seconds: Math.round((Date.now() - startedAt) / 100) / 10,
    }
  }
}

function checkName(app: string) {
  if (!HOSTING_APP_NAME.test(app)) throw new HostError('INVALID_NAME', 'Некорректное имя приложения')
}
