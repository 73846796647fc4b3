import { existsSync } from 'node:fs'
import type { KeyStore } from '#main/base/platform'
import { missingProgram, NO_KEYCHAIN } from '#main/base/platform'
import type { CatalogItem, InstallPreview, InstallRequest, InstallResult } from '#shared/library/items'
import { userMessage } from '#shared/platform'
import type { ClaudeRun, FindClaude, RunClaude } from '../claude-program.ts'
import {
  buildMcpJson,
  commandLine,
  installArgs,
  mcpName,
  missingInputs,
  pluginName,
  redactText,
  secretEnv,
  serverEnv,
  uninstallArgs,
} from '../recipe.ts'
import { skillTargetDirs, skillTargetHint } from '../skill-copies/places.ts'
import type { SkillCopies } from '../skill-copies/skill-copies.ts'
import { fetchServer } from './fetching.ts'
import type { InstallLog } from './install-log.ts'
import { createMarketplace, looksAlreadyThere, marketplacesOf } from './marketplace.ts'
import { Refusal, type Report, stopped, tailOf } from './outcome.ts'
import { type Replacement, replaceServer, restoreServers } from './replace-server.ts'
import { approveServer, SERVER_FILES } from './server-approval.ts'
import { configuredServer, sameMcpServer } from './server-config.ts'
import { takenVariable, variablesFor } from './variables.ts'

export interface InstallerDeps {
  findItem(id: string): Promise<CatalogItem | undefined>
  findClaude: FindClaude
  runClaude: RunClaude
  log: InstallLog
  skills: SkillCopies
  keys: Pick<KeyStore, 'rememberSecrets' | 'forgetSecrets' | 'storedSecretEnv' | 'ownNames' | 'isOthers'>
  canSeal(): boolean
  changeProject<T>(root: string, paths: readonly string[], change: () => Promise<T>): Promise<T>
  /** The item still works somewhere, and so needs its keys. */
  isAttached(item: CatalogItem): Promise<boolean>
  /** What is known of the installed items no longer holds. */
  invalidate(): void
  /** Claude Code has other servers or plugins now, in this folder or everywhere. */
  configured(root?: string, added?: boolean): void
  /** Keeps the records of servers while others take their places. */
  replaced: string
}

const KEY_LOST =
  'Подключено, но ключ не сохранился. Проверьте место на диске и доступ к папке данных YeltoCode, затем установите ещё раз.'
const NO_FOLDER = 'Выберите воркспейс — у него должна быть папка проекта.'

/** Which of a project's files change. */
const changedFiles = ({ install }: CatalogItem): string[] =>
  install.via === 'mcp-add-json' ? SERVER_FILES : ['.claude/settings.json', '.claude/settings.local.json']

/** Installs items of the catalog into the agent programs, and removes them. */
export function createInstaller(deps: InstallerDeps) {
  const { log, skills, keys } = deps
  const running = new Map<string, Set<AbortController>>()
  /** The variables of the installs under way: their keys are stored only at the end. */
  const promised = new Map<AbortSignal, { itemId: string; env: Readonly<Record<string, string>> }>()
  const knownKeys = {
    storedSecretEnv: (): Record<string, string> =>
      Object.assign({}, keys.storedSecretEnv(), ...[...promised.values()].map(({ env }) => env)),
    isOthers: (id: string, name: string): boolean =>
      keys.isOthers(id, name) || [...promised.values()].some(({ itemId, env }) => itemId !== id && name in env),
  }
  const ensureMarketplace = createMarketplace(log)

  /** Runs work that `cancel` can stop by the item's id. */
  async function cancellable<T>(id: string, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const control = new AbortController()
    const controls = running.get(id) ?? new Set()
    running.set(id, controls.add(control))
    try {
      return await work(control.signal)
    } finally {
      controls.delete(control)
      promised.delete(control.signal)
      if (controls.size === 0) running.delete(id)
    }
  }

  async function itemOf({ itemId }: InstallRequest): Promise<CatalogItem> {
    const item = await deps.findItem(itemId)
    if (!item) throw new Refusal('unknown-item', 'Позиция каталога не найдена.')
    // Claude Code would take such a name for an option.
    if (mcpName(item).startsWith('-') || pluginName(item).startsWith('-')) {
      throw new Refusal('failed', 'У позиции каталога недопустимое имя.')
    }
    return item
  }

  async function claudeProgram(otherwise?: string): Promise<string> {
    const program = await deps.findClaude()
    if (!program) throw new Refusal('no-claude', otherwise ?? (await missingProgram('claude')))
    return program
  }

  /** Changes the agent programs' configuration at the level of the request. */
  async function atLevel(
    item: CatalogItem,
    { scope, cwd }: InstallRequest,
    installs: boolean,
    change: () => Promise<void>,
  ): Promise<void> {
    if (scope !== 'project' || !cwd) {
      await change()
      return deps.configured(undefined, installs)
    }
    // A program can't start in a folder that has gone, and the system would say that the program is missing.
    if (!existsSync(cwd)) throw new Refusal('inputs', NO_FOLDER)
    await deps.changeProject(cwd, changedFiles(item), async () => {
      await change()
      if (item.install.via === 'mcp-add-json') await approveServer(cwd, mcpName(item), installs)
    })
    deps.configured(cwd, installs)
  }

  function check(item: CatalogItem, request: InstallRequest) {
    if (item.availability === 'source-only' || item.libraryType === 'prompt') {
      throw new Refusal('inputs', 'Эта запись доступна для просмотра. Используйте исходную инструкцию.')
    }
    const missing = missingInputs(item, request.inputs ?? {})
    if (missing.length > 0) {
      throw new Refusal('inputs', `Заполните: ${missing.map(({ labelRu, key }) => labelRu || key).join(', ')}`)
    }
    if (request.scope === 'project' && !request.cwd) throw new Refusal('inputs', NO_FOLDER)
  }

  async function installByClaude(
    item: CatalogItem,
    request: InstallRequest,
    { program, signal, report }: { program: string; signal: AbortSignal; report: Report },
  ) {
    const { scope, workspaceId, inputs = {} } = request
    const cwd = scope === 'project' ? request.cwd : undefined
    const variableOf = variablesFor(item, knownKeys, request)
    const env = serverEnv(item, inputs, variableOf)
    const taken = takenVariable(item, env, knownKeys)
    if (taken) throw new Refusal('failed', `Ключ с именем ${taken} уже хранится для другой позиции каталога.`)
    promised.set(signal, { itemId: item.id, env })
    const secrets = Object.values(secretEnv(item, inputs))
    const hide = (text: string) => redactText(text, secrets)
    const run = (args: readonly string[], onLine = (line: string) => report('run', hide(line))) =>
      deps.runClaude(program, args, { cwd, env, signal, onLine })

    if (item.install.via === 'plugin') await ensureMarketplace(item.id, { run, report, signal })
    const isServer = item.install.via === 'mcp-add-json'
    let last: ClaudeRun | undefined
    for (const marketplace of marketplacesFor(item)) {
      const args = installArgs(item, scope, inputs, { marketplace, variableOf })
      const cmd = hide(commandLine(args))
      report('run', cmd)
      const server = () => (isServer ? configuredServer(mcpName(item), scope, cwd) : undefined)
      const old = await server()
      last = await run(args)
      // The stop came too late: it is there, and needs its keys.
      if (last.killed && !old && (await server())) last = { ...last, code: 0 }
      const isThere = last.code !== 0 && looksAlreadyThere(`${last.stdout}\n${last.stderr}`)
      if (isServer && isThere) last = await overExisting(item, { ...request, cwd }, last, { args, run })
      const ok = last.code === 0 || (!isServer && isThere)
      const stderrTail = ok ? undefined : tailOf(hide(last.stderr))
      await log.add({ action: 'install', itemId: item.id, scope, workspaceId, cmd, exitCode: last.code, stderrTail })
      if (ok) {
        if (Object.keys(env).length === 0) return
        const earlier = keys.ownNames(item.id)
        // Where the server was connected before, it still needs them.
        const kept = Object.fromEntries(earlier.map((name) => [name, keys.storedSecretEnv()[name] ?? '']))
        if (keys.rememberSecrets(item.id, { ...kept, ...env })) {
          const isApart = earlier.length > 0 && Object.keys(env).some((name) => !earlier.includes(name))
          if (isApart) report('run', 'Если сервер подключён ещё где-то, там остаются прежние ключи')
          return
        }
        report('error', KEY_LOST)
        throw new Refusal('failed', KEY_LOST)
      }
      if (last.killed || signal.aborted) {
        const refusal = stopped(signal)
        report('cancelled', refusal.message.replace(/\.$/, ''))
        throw refusal
      }
    }
    report('error', 'Установка не удалась')
    throw new Refusal('failed', 'Claude Code не смог установить эту позицию.', tailOf(hide(last?.stderr ?? '')))
  }

  /** The name is taken: by the same server, which is what was asked for, or by another one, which gives way. */
  async function overExisting(
    item: CatalogItem,
    { scope, cwd }: InstallRequest,
    refused: ClaudeRun,
    { args, run }: { args: string[] } & Pick<Replacement, 'run'>,
  ): Promise<ClaudeRun> {
    const name = mcpName(item)
    const old = await configuredServer(name, scope, cwd)
    if (!old) return refused
    if (sameMcpServer(old, JSON.parse(args[3] ?? '{}'))) return { ...refused, code: 0 }
    return replaceServer(deps.replaced, { name, scope, cwd }, { old, add: args, run })
  }

  /** Answers what the user has to know when that failed. */
  async function fetchFirst(
    item: CatalogItem,
    { inputs = {} }: InstallRequest,
    signal: AbortSignal,
    report: Report,
  ): Promise<string | undefined> {
    const server = buildMcpJson(item, inputs)
    const begins = () => report('download', 'Скачиваем сервер, это может занять несколько минут…')
    const isFetched = await fetchServer(server, signal, { begins })
    if (signal.aborted) {
      report('cancelled', 'Установка отменена')
      throw stopped(signal)
    }
    if (isFetched) return undefined
    const needed = server.command === 'docker' ? 'запущен ли Docker и есть ли сеть' : 'есть ли сеть'
    return `Скачать сервер не удалось: проверьте, ${needed}. Агент попробует скачать его сам, а пока может работать без него.`
  }

  async function installStoppable(request: InstallRequest, report: Report, signal: AbortSignal): Promise<void> {
    const item = await itemOf(request)
    check(item, request)
    const isSkill = item.install.via === 'skill-copy'
    const program = isSkill ? '' : await claudeProgram()
    if (Object.keys(serverEnv(item, request.inputs ?? {})).length > 0 && !deps.canSeal()) {
      throw new Refusal('failed', NO_KEYCHAIN)
    }
    if (signal.aborted) throw stopped(signal)
    report('start', 'Готовим установку…')
    deps.invalidate()
    if (isSkill) return skills.install(item, request, signal, report)
    const isServer = item.install.via === 'mcp-add-json'
    const notFetched = isServer && (await fetchFirst(item, request, signal, report))
    await atLevel(item, request, true, () => installByClaude(item, request, { program, signal, report }))
    // Last, where it is read.
    if (notFetched) report('download', notFetched)
    report('done', 'Готово')
  }

  const install = (request: InstallRequest, report: Report): Promise<void> =>
    cancellable(request.itemId, (signal) => installStoppable(request, report, signal))

  async function removeByClaude(item: CatalogItem, request: InstallRequest, report: Report) {
    const { scope, workspaceId } = request
    if (scope === 'project' && !request.cwd) throw new Refusal('inputs', NO_FOLDER)
    const program = await claudeProgram('Не найден Claude Code — удалить нечем.')
    const cwd = scope === 'project' ? request.cwd : undefined
    const onLine = (line: string) => report('run', line)
    // Where `claude mcp add` puts a server unless it is told otherwise, and `/plugin` a plugin if the user chooses so.
    const scopes = cwd ? ([scope, 'local'] as const) : [scope]
    const attempts = scopes.flatMap((place) =>
      marketplacesFor(item).map((marketplace) => uninstallArgs(item, place, marketplace)),
    )
    const said: string[] = []
    for (const args of attempts) {
      const cmd = commandLine(args)
      report('run', cmd)
      const run = (signal: AbortSignal) => deps.runClaude(program, args, { cwd, signal, onLine })
      const { code, stderr, killed } = await cancellable(item.id, run)
      said.push(stderr)
      const stderrTail = code === 0 ? undefined : tailOf(stderr)
      await log.add({ action: 'uninstall', itemId: item.id, scope, workspaceId, cmd, exitCode: code, stderrTail })
      if (code === 0) return
      if (killed) break
    }
    report('error', 'Удалить не удалось')
    throw new Refusal('failed', 'Claude Code не смог удалить эту позицию.', tailOf(said.join('\n')))
  }

  async function uninstall(request: InstallRequest, report: Report): Promise<void> {
    const item = await itemOf(request)
    deps.invalidate()
    const isSkill = item.install.via === 'skill-copy'
    if (isSkill) await skills.remove(item, request, report)
    else await atLevel(item, request, false, () => removeByClaude(item, request, report))
    if (!(await deps.isAttached(item))) keys.forgetSecrets(item.id)
    if (!isSkill) report('done', 'Удалено')
  }

  /** A removed item keeps its keys while a workspace on a disk that is away may use them. */
  async function forgetKeysOfRemoved(): Promise<void> {
    for (const id of await log.removed()) {
      const item = keys.ownNames(id).length > 0 && (await deps.findItem(id))
      if (item && !(await deps.isAttached(item))) keys.forgetSecrets(id)
    }
  }

  const answered =
    (work: typeof install, failed: string) =>
    async (request: InstallRequest, report: Report): Promise<InstallResult> => {
      const { itemId } = request
      try {
        await work(request, report)
        deps.invalidate()
        return { ok: true, itemId }
      } catch (error) {
        if (error instanceof Refusal) {
          const { code, message, stderrTail } = error
          return { ok: false, itemId, code, error: message, ...(stderrTail && { stderrTail }) }
        }
        console.error('[library]', error)
        return { ok: false, itemId, code: 'failed', error: userMessage(error) || failed }
      }
    }

  return {
    cancellable,
    forgetKeysOfRemoved,
    install: answered(install, 'Установка не удалась'),
    uninstall: answered(uninstall, 'не удалось удалить'),

    /** Stops what runs for the item; false when nothing does. */
    cancel(itemId: string): boolean {
      const controls = running.get(itemId)
      for (const control of controls ?? []) control.abort()
      return controls !== undefined
    },

    /** What an install would run now, without the keys. */
    async preview(request: InstallRequest): Promise<InstallPreview> {
      const { itemId, scope, cwd, inputs = {} } = request
      const item = await deps.findItem(itemId)
      if (!item) return { preview: '', via: '' }
      const { via } = item.install
      if (via === 'skill-copy') {
        const hint = skillTargetHint(scope, item)
        const target = skillTargetDirs(item, scope, cwd)?.join(' + ') ?? hint
        return { preview: `скачать папку скилла и положить в ${hint}`, via, target }
      }
      const plain = Object.fromEntries(
        item.inputs.filter(({ type }) => type !== 'secret').map(({ key }) => [key, inputs[key] ?? '']),
      )
      const [marketplace = ''] = marketplacesFor(item)
      const args = installArgs(item, scope, plain, { marketplace, variableOf: variablesFor(item, knownKeys, request) })
      return { preview: commandLine(args), via }
    },

    /** Ends what the application's end cut off. */
    async recover(): Promise<void> {
      await skills.recover()
      await restoreServers(deps.replaced)
    },
  }
}

/** An MCP server comes from none, and has one attempt. */
const marketplacesFor = ({ install }: CatalogItem): string[] =>
  install.via === 'plugin' ? marketplacesOf(install.marketplace) : ['']
