import { lookup } from 'node:dns/promises'
import { realpath } from 'node:fs/promises'
import { resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { originOf } from '#main/base/git'
import { privateAddress } from '#main/base/http'
import { fmtSize, objectOrEmpty, text, texts } from '#shared/base'
import {
  type DeployRequest,
  type DeployResult,
  HOSTING_APP_NAME,
  type HostingServer,
  hostingAppName,
  nameTaken,
} from '#shared/online/hosting'
import { appOf, type Checks } from './checks.ts'
import { HostError, SshError, type SshFailure } from './errors.ts'
import type { Jobs } from './jobs.ts'
import { APP_LOCK_MS, type Link, targetOf } from './link.ts'
import type { ProjectSummary } from './project/collect.ts'
import { ignoredInLog } from './project/lacking.ts'
import type { Project } from './project/thread.ts'
import type { Servers, ServersDeps } from './servers.ts'
import { toldLocalPages } from './shown-addresses.ts'
import { toldKeys } from './shown-keys.ts'
import { toldTrial } from './trial-variables.ts'
import { envInput } from './variables.ts'

const INFO_MS = 60_000
const SETUP_MS = 1_800_000
const VARIABLES_MS = 120_000
const DEPLOY_MS = 2_700_000
const MOST_SKIPPED_PATHS = 10
/** How long a rented machine may take from "active" to its first answer. */
const START_MS = 300_000
const START_POLL_MS = 2_000
/** Servers shut out whoever comes with a wrong key again and again. */
const REFUSED_POLL_MS = 15_000

export interface PublishingDeps {
  servers: Pick<Servers, 'server'>
  checks: Checks
  link: Link
  jobs: Jobs
  domainOfAddress: ServersDeps['domainOfAddress']
  /** Whether a server of this name was ordered here in this run. */
  hasOrdered(name: string): boolean
  /** The mode in which servers get certificates; empty for the script's own choice. */
  tls: string
  /** Where servers fetch Docker's images; empty for the public registry. */
  mirror: string
  openProject(folder: string, syncEnv: boolean): Promise<Project>
}

const OWN_COMPUTER = /\/\/(?:[^/\s]*@)?(?:localhost|127\.0\.0\.1|[\w.-]+\.test)(?=[:/?]|$)/i

/** The developer doesn't notice them: his own browser still finds the server on his computer. */
function toldLocal(names: readonly string[], env: Readonly<Record<string, string>>): string {
  const local = names.filter((name) => OWN_COMPUTER.test(env[name] ?? ''))
  if (local.length === 0) return ''
  const advice = 'Укажите настоящие адреса в .env.production и опубликуйте снова.'
  return `Эти переменные ведут на ваш компьютер, и у других проект может не работать: ${local.join(', ')}. ${advice}`
}

function toldDeleted(names: readonly string[]): string {
  if (names.length === 0) return ''
  return `Удалены на сервере и не возвращены переменные: ${names.join(', ')}. Если они нужны, впишите их у приложения в «Переменных».`
}

/** What a publication sends and what it leaves at home, in lines for its log. */
function contentsOf({ files, bytes, skipped, skippedPaths, doubtful, secretsFile }: ProjectSummary): string[] {
  const secrets = skipped.secret > 0 ? `, пропущено ключей: ${skipped.secret}` : ''
  const lines = [`Файлов: ${files}, ${fmtSize(bytes) || '0 КБ'}${secrets}`]
  if (secretsFile) lines.push(`Отправляется и файл с секретами: ${secretsFile}`)
  if (skippedPaths.length > 0) {
    const more = skippedPaths.length > MOST_SKIPPED_PATHS ? ' и др.' : ''
    const named = skippedPaths.slice(0, MOST_SKIPPED_PATHS).join(', ')
    lines.push(`Не отправлены (.env, ключи, .gitignore): ${named}${more}`)
  }
  if (doubtful.length > 0) lines.push(`Не отправлены папки, которые обычно собирают заново: ${doubtful.join(', ')}`)
  return lines
}

/** Of a project that can't be built or started: what stayed at home is often the reason. */
async function withMissing(error: unknown, left: readonly string[], source: string): Promise<unknown> {
  if (!(error instanceof HostError && ['COMMAND_FAILED', 'CRASHED'].includes(error.code))) return error
  const missing = [...(await ignoredInLog(source, error.log)), ...left]
  if (missing.length === 0) return error
  return new HostError(error.code, `${error.message}. Не отправлены: ${missing.join('; ')}`, error.log)
}

const anotherRuns = () => new HostError('BUSY', 'На этот сервер уже идёт публикация. Дождитесь её конца.')

const STARTING: readonly SshFailure[] = ['network', 'timeout', 'auth']

/** The folder by which a server knows a project, also where an agent's copy of it is published. */
export const sourceOf = async (folder: string): Promise<string> => originOf(await realpath(folder))

/** Prepares servers for apps and publishes projects on them, one at a time for each server. */
export function createPublishing(deps: PublishingDeps) {
  const { servers, checks, link, jobs, domainOfAddress, hasOrdered, tls, mirror, openProject } = deps
  /** Servers on which something is published or prepared. */
  const busy = new Set<string>()
  const preparing = new Map<string, Promise<HostingServer>>()
  /** Rented servers that were prepared by themselves in this run. */
  const prepared = new Set<string>()

  /** Whether the address in the domain of an own server leads elsewhere by now, perhaps to somebody else's machine. */
  async function hasMoved(server: HostingServer): Promise<boolean> {
    const { source, host, appsDomain: domain } = server
    const former = (domain ?? '').split('.')[0]!.replaceAll('-', '.')
    // A domain that was set by hand stays.
    if (source !== 'own' || domainOfAddress(former) !== domain || privateAddress(former)) return false
    const found = await lookup(host ?? '', { family: 4, all: true }).catch(() => [])
    const isElsewhere = found.every(
      ({ address, family }) => family === 4 && address !== former && !privateAddress(address),
    )
    if (found.length === 0 || !isElsewhere) return false
    // A server may have several addresses. Another machine has another key, which ssh refuses.
    return link.installedVersion({ ...server, host: former }).then(
      () => false,
      () => true,
    )
  }

  async function appsDomain(server: HostingServer): Promise<string> {
    if (server.appsDomain && !(await hasMoved(server))) return server.appsDomain
    const found = await lookup(server.host ?? '', 4).catch(() => undefined)
    const domain = domainOfAddress(found?.address ?? null)
    if (domain) return domain
    throw new HostError('NO_DOMAIN', 'Не удалось определить IPv4-адрес сервера для адресов приложений')
  }

  async function ensureRuntime(server: HostingServer, line: (text: string) => void): Promise<void> {
    const { RUNTIME_VERSION } = await link.runtime()
    await link.ensureScript(server, line)
    const ask = async () => objectOrEmpty(await link.host(server, ['info'], { timeoutMs: INFO_MS }))
    let info = await ask()
    if (info.version !== RUNTIME_VERSION) {
      link.doubtScript(server)
      await link.ensureScript(server, line)
      info = await ask()
    }
    // Nobody may have looked at an own server in this run, or not with success: it knows its domain best.
    const told = server.source === 'own' && text(info.domain)
    const domain = await appsDomain(told ? { ...server, appsDomain: told } : server)
    if (info.ready === true && info.domain === domain) {
      // Another look would cost two more connections.
      return checks.noteInfo(server, RUNTIME_VERSION, info)
    }
    line('Готовлю сервер: Docker и HTTPS для приложений (первый раз несколько минут)...')
    const args = ['setup', '--domain', domain, ...(tls ? ['--tls', tls] : []), ...(mirror ? ['--mirror', mirror] : [])]
    await link.host(server, args, { onLine: line, timeoutMs: SETUP_MS + APP_LOCK_MS })
    await checks.noteInfo(server, RUNTIME_VERSION, await ask())
  }

  const preparationEnd = async ({ id }: HostingServer) => {
    await preparing.get(id)?.catch(() => {})
  }

  /** One publication at a time, after a preparation that runs already. */
  async function alone<Result>(server: HostingServer, line: (text: string) => void, work: () => Promise<Result>) {
    const { id } = server
    if (preparing.has(id)) {
      line('Сервер ещё готовится, публикация начнётся сразу после этого...')
      await preparationEnd(server)
    }
    if (busy.has(id)) throw anotherRuns()
    busy.add(id)
    try {
      return await work()
    } finally {
      busy.delete(id)
    }
  }

  /** A new machine refuses connections while it starts, and gets the application's key only after that. */
  async function firstAnswer(server: HostingServer, line: (text: string) => void): Promise<void> {
    if (server.source !== 'cloud' || (await link.hasMet(server))) return
    const deadline = performance.now() + START_MS
    for (let tries = 1; ; tries++) {
      let isRefused: boolean
      try {
        await link.installedVersion(server)
        return
      } catch (error) {
        if (!(error instanceof SshError) || !STARTING.includes(error.kind) || performance.now() > deadline) throw error
        isRefused = error.kind === 'auth'
        // One that was ordered on another computer never gets this one's key.
        if (isRefused && !hasOrdered(server.name)) throw error
      }
      if (tries === 1) line('Сервер ещё запускается. Жду, когда он ответит...')
      await pause(isRefused ? REFUSED_POLL_MS : START_POLL_MS)
    }
  }

  async function runPrepare(serverId: string, by?: string): Promise<HostingServer> {
    const server = await servers.server(serverId)
    targetOf(server)
    if (busy.has(server.id)) throw new HostError('BUSY', 'С этим сервером уже идёт работа')
    busy.add(server.id)
    const job = jobs.start({ kind: 'prepare', serverId: server.id, by })
    try {
      const line = (text: string) => jobs.line(job, text)
      await firstAnswer(server, line)
      await ensureRuntime(server, line)
      jobs.line(job, 'Сервер готов к публикации приложений')
      jobs.finish(job)
    } catch (error) {
      if (error instanceof SshError) checks.noteFailure(server, error)
      // It has answered, so there is a connection.
      else if (error instanceof HostError) await checks.run(server)
      jobs.finish(job, error)
      throw error
    } finally {
      busy.delete(server.id)
    }
    // The cloud may not answer just now; the server is ready all the same.
    return servers.server(serverId).catch(() => ({ ...server, ...checks.of(server.id) }))
  }

  /** Makes the server ready for apps; whoever asks while that runs gets its outcome. */
  function prepare(serverId: string, by?: string): Promise<HostingServer> {
    let running = preparing.get(serverId)
    if (!running) {
      running = runPrepare(serverId, by).finally(() => preparing.delete(serverId))
      preparing.set(serverId, running)
    }
    return running
  }

  async function publish(
    server: HostingServer,
    name: string,
    { root, syncEnv = true, replace }: DeployRequest,
    line: (text: string) => void,
  ): Promise<DeployResult> {
    line('Собираю файлы проекта...')
    // What can't be published is told before the server is made ready for it.
    const first = await openProject(root, syncEnv)
    first.close()
    const contents = contentsOf(first.summary)
    for (const each of contents) line(each)
    await ensureRuntime(server, line)
    const source = await sourceOf(root)
    // The server has just told what runs there.
    const served = checks.of(server.id).apps.find((app) => app.name === name)
    if (served && served.source !== source && !replace) {
      const advice = served.source
        ? 'Замените его или дайте новому другое имя.'
        : 'Если это прежняя версия этого же проекта, замените её.'
      throw new HostError('NAME_TAKEN', `${nameTaken(name, served.source)} ${advice}`)
    }
    // A new server takes minutes, in which the work on the project goes on.
    const project = await openProject(root, syncEnv)
    try {
      const { files, bytes, env, envFiles, left } = project.summary
      for (const each of contentsOf(project.summary)) if (!contents.includes(each)) line(each)
      const given = syncEnv ? Object.keys(env) : []
      let kept: string[] = []
      let deleted: string[] = []
      if (given.length > 0) {
        const args = ['env', name, '--change', '--no-restart', '--published']
        const input = envInput({ set: env })
        const timeoutMs = VARIABLES_MS + APP_LOCK_MS
        // The server tells which of the variables it keeps as they are.
        const reply = objectOrEmpty(await link.host(server, args, { input, onLine: line, timeoutMs }))
        kept = texts(reply.kept)
        deleted = texts(reply.deleted)
      }
      const names = given.filter((key) => !kept.includes(key) && !deleted.includes(key))
      if (names.length > 0) line(`Переменные из ${envFiles.join(' и ')}: ${names.join(', ')}`)
      const former = texts(served?.publishedVariables).filter((key) => !Object.hasOwn(env, key))
      if (former.length > 0) {
        const advice = 'Лишние удалите у приложения в «Переменных»'
        line(`Остались переменные прошлых публикаций: ${former.join(', ')}. ${advice}`)
      }
      // Some were to get another value there, which wasn't sent or which the server hasn't taken.
      const isUnchanged = (name = '') => Object.hasOwn(env, name) && !names.includes(name)
      const envSkipped = project.summary.envSkipped.filter((each) => !isUnchanged(each.split(' ')[0]))
      const missing = [...left]
      if (envSkipped.length > 0 && syncEnv) missing.push(`переменные ${envSkipped.join(', ')}`)
      if (envSkipped.length > 0) line(`Не перенесены переменные: ${envSkipped.join(', ')}`)
      line('Отправляю проект на сервер...')
      const input = await project.pack()
      const timeoutMs = DEPLOY_MS + APP_LOCK_MS
      const args = ['deploy', name, `--source=${source}`]
      const sent = link.host(server, args, { input, onLine: line, timeoutMs })
      const reply = objectOrEmpty(
        await sent.catch(async (error: unknown) => Promise.reject(await withMissing(error, missing, source))),
      )
      const { notice: told, ...published } = reply
      const app = appOf(published)
      const keys = await toldKeys(link, server, app, project, names, kept)
      const local = await toldLocalPages(link, server, app, project, names)
      const ofVariables = [toldLocal(names, env), toldTrial(names, env), toldDeleted(deleted)]
      const notice = [text(told), keys, local, ...ofVariables].filter(Boolean).join(' ')
      return {
        app,
        ...(notice && { notice }),
        ...(names.length > 0 && { envKeys: names }),
        ...(kept.length > 0 && { envKept: kept }),
        ...(missing.length > 0 && { left: missing }),
        files,
        bytes,
      }
    } finally {
      project.close()
    }
  }

  return {
    prepare,

    /** A newly rented server is prepared as soon as it has an address, so that its first publication is quick. */
    async prepareNew(server: HostingServer): Promise<void> {
      const { id, source, simulated, status, host, runtime } = server
      const isNew = source === 'cloud' && !simulated && status === 'active' && host
      if (!isNew || runtime.state === 'ready') return
      // Somebody may have looked at it while it was still starting.
      if (runtime.state === 'unreachable' && (await link.hasMet(server))) return
      if (prepared.has(id) || busy.has(id)) return
      prepared.add(id)
      await prepare(id).catch((error) => console.warn('[hosting] сервер не подготовлен:', error))
    },

    /** Makes the server ready without a job of its own, after a preparation that runs already. */
    async ensureReady(server: HostingServer): Promise<void> {
      await preparationEnd(server)
      await ensureRuntime(server, () => {})
    },

    async deploy(
      request: DeployRequest,
      { by, onJob }: { by?: string; onJob?(id: string): void } = {},
    ): Promise<DeployResult> {
      const server = await servers.server(request.serverId)
      targetOf(server)
      if (!request.root) throw new HostError('NO_PROJECT', 'Выберите папку проекта')
      const name = request.name ? request.name.toLowerCase() : hostingAppName(resolve(request.root))
      if (!HOSTING_APP_NAME.test(name)) {
        throw new HostError('INVALID_NAME', 'Имя приложения: латиница, цифры и дефис, до 32 символов')
      }
      if (busy.has(server.id) && !preparing.has(server.id)) throw anotherRuns()
      // It counts from here on: who ends the application while the server is still being prepared breaks it off.
      const job = jobs.start({ kind: 'deploy', serverId: server.id, app: name, root: request.root, by })
      onJob?.(job.id)
      try {
        const line = (text: string) => jobs.line(job, text)
        const result = await alone(server, line, () => publish(server, name, request, line))
        checks.noteApp(server, result.app)
        jobs.finish(job, undefined, result)
        return result
      } catch (error) {
        jobs.finish(job, error)
        throw error
      }
    },
  }
}

export type Publishing = ReturnType<typeof createPublishing>
