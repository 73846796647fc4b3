import { realpath } from 'node:fs/promises'
import { topLevelOf } from '#main/base/git'
import type { KeyStore } from '#main/base/platform'
import type { ExtensionSessions } from '#main/library/extension-sessions'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import { inspectWorkspace } from '#main/team/tasks'
import type { ChatEngineId } from '#shared/programs/chats'
import { agentForProvider } from '#shared/programs/sessions'
import type { GrantPlan, TaskGrant } from '#shared/team/executor'
import { type TaskCreateInput, type TaskRecord, taskIsReadOnly, taskMode } from '#shared/team/tasks'

export interface GrantDeps {
  network: Pick<Network, 'planSpawn' | 'getPolicy'>
  extensionSessions: Pick<ExtensionSessions, 'prepare'>
  harness: Pick<Harness, 'openCodeConnection'>
  /** The keys of the library's servers. */
  keys: Pick<KeyStore, 'storedSecretEnv'>
}

/** What the executor tells of the grants that it holds. */
type HeldGrant = Pick<TaskGrant, 'taskId' | 'background'>

/**
 * After its own restart the executor has no grants. After one of this process it still has them, but what they say of
 * services of this process is no longer true. `given`: the tasks whose grants this process has made.
 */
export const lacksGrant = (held: readonly HeldGrant[], id: string, given: ReadonlySet<string>): boolean =>
  !held.some(({ taskId, background }) => taskId === id && (background || given.has(id)))

export type GrantedTask = Pick<Partial<TaskCreateInput>, 'id' | 'root' | 'mode' | 'workspaceConsent'>

/** The guard plans for panes; a task passes as one of this size. */
const PSEUDO_PANE = { cols: 120, rows: 30 }

const PROXIES_AND_CERTIFICATES = new Set([
  'http_proxy',
  'https_proxy',
  'all_proxy',
  'no_proxy',
  'node_extra_ca_certs',
  'ssl_cert_file',
  'ssl_cert_dir',
])

/** A service of this process, gone when it ends. */
const isOwnService = (address = '') => address.startsWith('http://127.0.0.1:')

const ownVariables = (isWanted: (name: string) => boolean) =>
  Object.fromEntries(Object.entries(process.env).filter(([name]) => isWanted(name))) as Record<string, string>

/**
 * The variables that the folder's profile asks for. Throws unless the user has agreed to exactly that profile. `project`:
 * the folder of which it is a task's copy.
 */
export async function approvedVariables(
  folder: string,
  { mode, workspaceConsent: consent }: GrantedTask,
  project?: string,
): Promise<readonly string[]> {
  const { config, digest } = await inspectWorkspace(folder, taskIsReadOnly(taskMode(mode)), project)
  if (config.env.length > 0 && (consent?.privateData !== true || consent.digest !== digest)) {
    throw new Error('Подтвердите передачу перечисленных переменных исполнителю')
  }
  return config.env
}

/** What the user approved when the task's copy was made. It holds when the project has moved on since. */
export const variablesOf = ({ workspaceProfile }: TaskRecord): readonly string[] => workspaceProfile?.config.env ?? []

/**
 * All that a task, or a team with these engines, may use in the executor. Throws where the network guard forbids it.
 * Without variables that were approved before, the consent must fit the project as it is now.
 */
export async function grantFor(
  task: GrantedTask,
  engines: readonly ChatEngineId[],
  { network, extensionSessions, harness, keys }: GrantDeps,
  approved?: readonly string[],
): Promise<TaskGrant> {
  const { id = '', root = '' } = task
  const { mode: route, requireVpn } = network.getPolicy()
  let background = route === 'system' && !requireVpn
  const inherited = ownVariables((name) => PROXIES_AND_CERTIFICATES.has(name.toLowerCase()))

  const plans: TaskGrant['plans'] = {}
  for (const engine of new Set(engines)) {
    const agent = agentForProvider(engine)
    const pane = { paneId: `executor:${id}:${engine}`, cwd: root, agent, ...PSEUDO_PANE }
    const guarded = await network.planSpawn(pane)
    const extended =
      guarded.block || engine === 'opencode'
        ? guarded
        : await extensionSessions.prepare(guarded, { key: pane.paneId, root, engine })
    const { block, env, ...more } = extended
    if (block) throw new Error(block)
    // What extensions give is served by this process.
    if (extended !== guarded) background = false
    const stored = engine === 'opencode' ? {} : keys.storedSecretEnv()
    const plan: GrantPlan = { ...more, env: { ...inherited, ...stored, ...env } }
    if (engine === 'opencode') {
      const connection = await harness.openCodeConnection.openCodeConnectionEnvReady()
      Object.assign(plan.env, connection.env)
      plan.model = connection.model
    }
    if (engine === 'claude' && isOwnService(env.ANTHROPIC_BASE_URL || more.settingsEnv?.ANTHROPIC_BASE_URL)) {
      background = false
    }
    plans[engine] = plan
  }

  const variables = approved ?? (await approvedVariables(root, task))
  const environment = ownVariables((name) => variables.includes(name))
  return { taskId: id, root: await realpath(await topLevelOf(root)), plans, environment, background }
}
