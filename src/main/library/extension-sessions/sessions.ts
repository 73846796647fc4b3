import { realpath } from 'node:fs/promises'
import { resolve } from 'node:path'
import { codexServer } from '#main/base/rpc'
import { Declined, type ExtensionManager, extensionOf, PROTOCOL_OF } from '#main/library/extensions'
import type { NetPlan } from '#main/programs/chats'
import { proxyEnv } from '#main/programs/network'
import { serialQueues } from '#shared/base'
import { userMessage } from '#shared/platform'
import { NO_WAY_OUT } from '#shared/programs/harness'
import type { Lease, Leases } from './leases.ts'
import { type Engine, withAiProvider } from './plan.ts'
import { ExtensionToolServer } from './tool-server.ts'
import type { ExtensionTunnels } from './tunnels.ts'

const SERVER_NAME = 'yelto_extensions'
const TOKEN_VARIABLE = 'YELTO_EXTENSIONS_TOKEN'
/** The user may take his time over the question, and a call that he allows late must not be made twice. */
const TOOL_TIMEOUT_MS = 660_000

export interface Session {
  /** A pane's id, "chat:" with a chat's id, or "executor:" with a task's. */
  key: string
  /** The folder that it works for; for a copy of a project the project's own. */
  root: string
  engine: Engine
}

export interface SessionsDeps {
  manager: ExtensionManager
  leases: Leases
  tunnels: ExtensionTunnels
  /** Ends the session's program. */
  end(session: string): Promise<void> | void
  /** Whether the session's program may still need what it has. */
  isAtWork(session: string): boolean
  /** In words by which the user knows it. */
  nameOf(session: string): string
}

/** The agents of a task work on while their next start is planned, in the executor and all under one name. */
const isPlannedAtWork = (key: string) => key.startsWith('executor:')

const isPane = (key: string) => !/^(?:chat|executor):/.test(key)

const KEY_IN_SETTINGS =
  'В settings.json Claude Code задан ANTHROPIC_API_KEY. В чатах и задачах AI-провайдер этой папки получил бы его вместо своего ключа. Уберите его оттуда.'

/** Who meets a refusal may have forgotten what he has chosen for the folder, and where. */
const WAY_OUT = 'Подключения этой папки меняются в «Настройки» → «Расширения приложения».'

/** The selection's extension must still be allowed to serve the folder. */
function assertAllowed({ record }: ExtensionManager, extension: string, root: string) {
  if (!record(extension).agentRoots.includes(root)) throw new Error('Доступ подключения к этой папке отозван')
}

/** What the user has chosen of extensions for the sessions of agent programs, and which session uses what. */
export function createSessions({ manager, leases, tunnels, end, isAtWork, nameOf }: SessionsDeps) {
  const { providers, tools } = manager
  const toolServer = new ExtensionToolServer({ tools, leases })
  const plans = serialQueues()

  async function tunnelFor(provider: string, port?: number) {
    const known = providers.networks.get(provider)
    if (!known) throw new Error('Сетевой провайдер не зарегистрирован')
    return tunnels.open(provider, known.config, port)
  }

  async function payWith(plan: NetPlan, engine: Engine, key: string, model: string) {
    const provider = providers.ai.get(key)
    if (!provider) throw new Error('AI-провайдер не зарегистрирован')
    if (!provider.protocols.includes(PROTOCOL_OF[engine])) throw new Error('Несовместимый протокол AI-провайдера')
    if (!provider.models.some(({ id }) => id === model)) throw new Error('Выбранная модель недоступна')
    const credential = await manager.providerCredential(key)
    if (new URL(provider.baseUrl).origin !== credential.origin) throw new Error('Ключ принадлежит другому сервису')
    return withAiProvider(plan, engine, provider, model, credential)
  }

  async function withTools(plan: NetPlan, engine: Engine, token: string): Promise<NetPlan> {
    const url = (await toolServer.start()).urlFor(token)
    if (engine === 'claude') {
      return { ...plan, mcpServers: { [SERVER_NAME]: { url, timeout: TOOL_TIMEOUT_MS } } }
    }
    const { env, server } = codexServer(url, TOKEN_VARIABLE, plan.env)
    const patient = { ...server, tool_timeout_sec: TOOL_TIMEOUT_MS / 1000 }
    return { ...plan, env: { ...plan.env, ...env }, mcpServers: { [SERVER_NAME]: patient } }
  }

  const chosenFor = (root: string, engine: string) =>
    manager.selections().find((each) => each.root === root && each.engine === engine)

  /** Names the service and the way out that the user has chosen for the programs of this folder. */
  function choiceIn(root: string, engine: string): string {
    const { ai, model, network } = chosenFor(root, engine) ?? {}
    return [ai, ai && model, network].join(' ').trim()
  }

  async function extend(guarded: NetPlan, { key, root, engine }: Session): Promise<NetPlan> {
    let plan = guarded
    const chosen = chosenFor(root, engine)
    const extensions = [chosen?.ai, chosen?.network].flatMap((provider) => (provider ? extensionOf(provider) : []))
    const lease: Lease = { extensions, root }
    for (const extension of extensions) {
      assertAllowed(manager, extension, root)
      await manager.activate(extension)
    }
    if (chosen?.network) {
      const { url, port } = await tunnelFor(chosen.network)
      lease.tunnel = { provider: chosen.network, port }
      const env = proxyEnv(url)
      plan = { ...plan, env: { ...plan.env, ...env }, settingsEnv: { ...plan.settingsEnv, ...env } }
    }
    if (chosen?.ai) {
      plan = await payWith(plan, engine, chosen.ai, chosen.model)
      // Only a pane gets the provider's key by a command. The settings win over the environment, and without any key the
      // program would send the user's own login.
      if (!isPane(key) && plan.settingsEnv?.ANTHROPIC_API_KEY === '') throw new Error(KEY_IN_SETTINGS)
    }
    const offered = tools.list(root)
    if (offered.length > 0) {
      lease.extensions.push(...offered.map(({ extension }) => extension))
      const held = isPlannedAtWork(key) ? leases.of(key) : undefined
      lease.token = (held?.root === root && held.token) || toolServer.newToken()
      plan = await withTools(plan, engine, lease.token)
    }
    if (!lease.token || leases.of(key)?.token !== lease.token) await release(key)
    lease.extensions = [...new Set(lease.extensions)]
    if (lease.extensions.length > 0) await leases.set(key, lease)
    return plan
  }

  async function release(session: string): Promise<void> {
    const lease = leases.remove(session)
    if (lease) await toolServer.release(lease)
  }

  return {
    /** What is being prepared for the session's next program comes after it, and stays. */
    release: (session: string): Promise<void> => plans.run(session, () => release(session)),
    choiceIn,
    /** Whose choices hold in a worktree: its own, where the user has made any for it, else those of its project. */
    placeOf(folder: string, project: string, engine: string): string {
      const places = [folder, project]
      const withChoice = places.find((place) => choiceIn(place, engine))
      return withChoice ?? places.find((place) => tools.list(place).length > 0) ?? project
    },
    loaded: () => leases.loaded(),

    /** Never fails: a session that cannot have what was chosen for it is blocked, and takes no other way out. */
    async prepare(plan: NetPlan, session: Session): Promise<NetPlan> {
      const root = await realpath(session.root).catch(() => resolve(session.root))
      try {
        await leases.loaded()
        return await plans.run(session.key, () => extend(plan, { ...session, root }))
      } catch (error) {
        const reason = userMessage(error) || 'Не удалось подключить расширение'
        const { ai, network } = chosenFor(root, session.engine) ?? {}
        const block = ai || network ? `${reason.replace(/\.$/, '')}. ${WAY_OUT}` : reason
        return { ...plan, block, ...(network && { failure: NO_WAY_OUT }) }
      }
    },

    /** Before an extension is switched off, started anew or loses its folders. Fails when the user keeps the sessions. */
    async stopDependents(extension: string): Promise<void> {
      await leases.loaded()
      const dependents = leases.entries().filter(([, { extensions }]) => extensions.includes(extension))
      const keys = dependents.map(([session]) => session)
      const atWork = keys.filter(isAtWork)
      if (atWork.length > 0) {
        const title = 'Завершить зависимые сессии и выключить расширение?'
        const names = new Set(atWork.map(nameOf))
        const detail = `${[...names].join('\n')}\n\nБез перезапуска эти процессы сохраняют прежние подключения.`
        if (!(await manager.ask({ title, detail }))) throw new Declined('Выключение отменено')
      }
      for (const key of keys) {
        await end(key)
        await release(key)
      }
      await tunnels.stopOf(extension)
    },

    /**
     * Programs that have outlived the last run look for tools and tunnels where these were. Answers the sessions that
     * cannot have theirs again.
     */
    async restore(): Promise<string[]> {
      await leases.loaded()
      const { port } = leases
      const lost = new Set<string>()
      for (const [session, { token, tunnel }] of leases.entries()) {
        if (token && (await toolServer.start()).port !== port) lost.add(session)
        if (!tunnel) continue
        const open = manager
          .activate(extensionOf(tunnel.provider))
          .then(() => tunnelFor(tunnel.provider, tunnel.port))
          .then(({ port: now }) => now === tunnel.port)
        if (!(await open.catch(() => false))) lost.add(session)
      }
      return [...lost]
    },

    async close(): Promise<void> {
      await Promise.all([toolServer.stop(), tunnels.close(), leases.settled()])
    },
  }
}

export type Sessions = ReturnType<typeof createSessions>
