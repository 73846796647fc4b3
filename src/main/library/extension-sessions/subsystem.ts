import { readFile, realpath } from 'node:fs/promises'
import { codexOverrides, type KeyStore, yeltoPath } from '#main/base/platform'
import { stdioServerEntry } from '#main/base/rpc'
import type { Subsystem } from '#main/base/subsystem'
import type { ExtensionManager, Extensions } from '#main/library/extensions'
import type { NetPlan } from '#main/programs/chats'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import type { Launch, LaunchStage, Terminals } from '#main/programs/terminals'
import type { ProfileData } from '#main/window/profile-data'
import { createEvents } from '#shared/base'
import { isMissing, pidAlive, readJsonSync } from '#shared/platform'
import { programCan } from '#shared/programs/harness'
import { EXECUTOR_FOLDER, type ExecutorEndpoint } from '#shared/team/executor'
import { withKeyCommand } from './plan.ts'
import { createProgramStart, type ProgramStartDeps } from './program-start.ts'
import type { Session, Sessions } from './sessions.ts'

const LOST = 'Подключения расширений у этой панели закончились вместе с прошлым запуском. Перезапустите её.'

export interface ExtensionSessionsDeps {
  harness: {
    openCodeConnection: ProgramStartDeps['harness']['openCodeConnection'] & Pick<Harness['openCodeConnection'], 'on'>
  }
  keys: Pick<KeyStore, 'storedSecretEnv' | 'isLocked' | 'on'>
  stored: Pick<ProfileData, 'on' | 'keysSettled'>
  extensions: Pick<Extensions, 'installed' | 'on'>
  network: Pick<
    Network,
    'planSpawn' | 'openTunnels' | 'hasTunnelEngine' | 'on' | 'choices' | 'tellChoice' | 'followPanes' | 'noteChoice'
  >
  terminals: Pick<Terminals, 'on' | 'has' | 'kill' | 'notePane'>
  /** Ends the program of a chat; its next turn starts another. */
  endChat(chatId: string): Promise<void>
  /** Whether agents work for the task in the background, or are about to. */
  isTaskAtWork(taskId: string): boolean
  titleOf: Record<'pane' | 'chat', (id: string) => string>
}

const realPathOf = (path: string) => realpath(path).catch(() => path)

const registryFile = () => yeltoPath('extensions', 'registry.json')

/** As far as a list that can't be read still tells. */
const isNothingChosen = (): Promise<boolean> =>
  readFile(registryFile(), 'utf8').then((text) => text.includes('"selections": []'), isMissing)

const unknownChoices = (): string =>
  'Список расширений не читается, а в нём для этой папки могли быть выбраны другая сеть или другой AI-провайдер. ' +
  `Перезапустите YeltoCode. Если не поможет, уберите файл ${registryFile()} и установите расширения заново.`

/** Claude Code starts a bridge to the tools itself: a filter may keep it from loopback. */
const bridgesTo = (servers: NonNullable<NetPlan['mcpServers']>) =>
  Object.fromEntries(
    Object.entries(servers).map(([name, { url = '', timeout }]) => [name, { ...stdioServerEntry({ url }), timeout }]),
  )

/** What extensions give to the sessions of Claude Code and Codex: tools, a way into the network, a model service. */
export function createExtensionSessions(deps: ExtensionSessionsDeps) {
  const { keys, stored, extensions, network, terminals, endChat, isTaskAtWork, titleOf } = deps
  const folder = yeltoPath('extensions', 'sessions')
  const events = createEvents<{ choicesChanged: []; keysAdded: [] }>('extension-sessions')
  let offers = 0
  const renewAll = () => {
    offers++
    network.tellChoice()
  }
  extensions.on('offersChanged', renewAll)
  /** Programs have started without the keys of the library's servers, since the key ring stayed closed. */
  let someLackKeys = false
  stored.on('keysOpenedLate', () => someLackKeys && renewAll())
  network.on('choicesChanged', () => events.emit('choicesChanged'))
  // A key or a model service that the user has taken away: also tasks in the background must not go on with it.
  const outdate = () => {
    offers++
    events.emit('choicesChanged')
  }
  keys.on('changed', outdate)
  deps.harness.openCodeConnection.on('changed', outdate)
  keys.on('added', () => {
    offers++
    events.emit('keysAdded')
  })
  let opening: Promise<Sessions | undefined> | undefined
  let opened: Sessions | undefined
  /** Why no session may start: another way out than the chosen one could cost the user his account. */
  let refusal: string | undefined
  network.followPanes(
    ({ root = '', project = root, agent, chosen = '', lacksKeys }) =>
      (lacksKeys && !keys.isLocked()) ||
      (opened !== undefined && root !== '' && opened.choiceIn(opened.placeOf(root, project, agent), agent) !== chosen),
  )

  /** A program that starts without the keys of the library's servers misses them until its end. False for such a one. */
  async function keysOpened(): Promise<boolean> {
    if (keys.isLocked()) await stored.keysSettled()
    const isOpen = !keys.isLocked()
    someLackKeys ||= !isOpen
    return isOpen
  }

  async function end(session: string): Promise<void> {
    if (session.startsWith('chat:')) await endChat(session.slice('chat:'.length))
    // A task in the background loses its tools and tunnels, and nothing else.
    else if (!session.startsWith('executor:')) terminals.kill(session)
  }

  /** Panes and chats tell when their programs end. An agent of a task stays for its next turn, which is planned anew. */
  function isAtWork(session: string): boolean {
    const [kind, taskId = ''] = session.split(':')
    return kind !== 'executor' || isTaskAtWork(taskId)
  }

  function nameOf(session: string): string {
    const [kind, id = ''] = session.split(':')
    if (kind === 'executor') return 'Задача в фоне'
    return kind === 'chat' ? `Чат «${titleOf.chat(id)}»` : `Терминал «${titleOf.pane(session)}»`
  }

  /** The program has outlived the last run, and so may the tasks of the executor have. */
  function outlived(session: string): boolean {
    if (!session.startsWith('executor:')) return terminals.has(session)
    const { pid } = readJsonSync<Partial<ExecutorEndpoint>>(yeltoPath(EXECUTOR_FOLDER, 'endpoint.json')) ?? {}
    return pid !== undefined && pidAlive(pid)
  }

  async function open(installed: Promise<ExtensionManager>): Promise<Sessions> {
    const [manager, { createSessions }, { Leases }, { ExtensionTunnels }] = await Promise.all([
      installed,
      import('./sessions.ts'),
      import('./leases.ts'),
      import('./tunnels.ts'),
    ])
    const leases = new Leases(folder, outlived)
    const tunnels = new ExtensionTunnels(folder, network, leases.ports)
    opened = createSessions({ manager, leases, tunnels, end, isAtWork, nameOf })
    return opened
  }

  /** Nothing while no extension is installed, and when their registry cannot be read. */
  function sessions(): Promise<Sessions | undefined> | undefined {
    const installed = opening ? undefined : extensions.installed()
    if (installed) {
      opening = open(installed).catch(async (error) => {
        console.error('[extension-sessions]', error)
        if (!(await isNothingChosen())) refusal = unknownChoices()
        return undefined
      })
    }
    return opening
  }

  /** Adds to the guard's plan what the user has chosen for the session's folder, or says why it must not start. */
  async function prepare(plan: NetPlan, session: Session): Promise<NetPlan> {
    const known = await sessions()
    return refusal ? { ...plan, block: refusal } : (known?.prepare(plan, session) ?? plan)
  }

  async function extendLaunch({ options, extras }: Launch) {
    const { paneId: key, agent, cwd } = options
    if (!programCan(agent, 'oneShot')) return
    const lacksKeys = !(await keysOpened())
    const { env, pinnedEnv = {}, settingsEnv, mainFolder = cwd } = extras
    const [folder, project] = [await realPathOf(cwd), await realPathOf(mainFolder)]
    // Before the plan: what is chosen meanwhile makes the program one that has to start anew.
    await sessions()
    const root = opened?.placeOf(folder, project, agent) ?? project
    network.noteChoice(key, agent, { root: folder, project, chosen: opened?.choiceIn(root, agent), lacksKeys })
    const guarded = { env, settingsEnv, apiKeyHelper: extras.apiKeyHelper, model: extras.model }
    const plan = withKeyCommand(await prepare(guarded, { key, root, engine: agent }))
    const { block, model, apiKeyHelper, mcpServers, providerConfig } = plan
    if (block) return { refuse: block }
    const pinned = Object.entries(plan.env).filter(([name, value]) => name in pinnedEnv || env[name] !== value)
    Object.assign(extras, {
      env: plan.env,
      pinnedEnv: Object.fromEntries(pinned),
      settingsEnv: plan.settingsEnv,
      model,
      apiKeyHelper,
    } satisfies Partial<Launch['extras']>)
    if (agent === 'codex') {
      extras.configOverrides.push(...codexOverrides({ ...providerConfig, mcp_servers: mcpServers }))
    }
    if (agent === 'claude' && mcpServers) extras.mcpServers = { ...extras.mcpServers, ...bridgesTo(mcpServers) }
  }

  /** The session's program has ended. */
  function release(session: string): void {
    opening?.then((known) => known?.release(session)).catch((error) => console.error('[extension-sessions]', error))
  }
  terminals.on('released', release)
  terminals.on('removed', release)

  const extensionSessions: LaunchStage = { name: 'extensionSessions', run: extendLaunch }
  const subsystem = {
    stages: { extensionSessions },
    start: [
      {
        name: 'extension-sessions',
        needs: ['window'],
        async run() {
          for (const session of (await (await sessions())?.restore()) ?? []) {
            if (terminals.has(session)) terminals.notePane(session, LOST)
          }
        },
      },
    ],
    quit: { kills: [{ name: 'extensionSessions', run: async () => (await opening)?.close() }] },
  } satisfies Subsystem

  return {
    ...subsystem,
    planProgram: createProgramStart({ ...deps, keysOpened, prepare }),
    /**
     * `choicesChanged`: what `planProgram` has answered before holds no longer. `keysAdded`: it lacks a key of the library,
     * which concerns only who gets the key's server too.
     */
    on: events.on,
    /** Names the choices that it follows, for this run of the application. */
    choices: () => `${network.choices()} ${offers}`,
    /** From then on the network knows the tunnels of sessions that have outlived the last run. */
    loaded: async () => (await sessions())?.loaded(),
    release,
    stopDependents: async (extension: string) => (await sessions())?.stopDependents(extension),
  }
}

export type ExtensionSessions = ReturnType<typeof createExtensionSessions>
