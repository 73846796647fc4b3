import { realpath } from 'node:fs/promises'
import { topLevelOf } from '#main/base/git'
import { ownEnvironment } from '#main/base/processes'
import type { ExtensionSessions } from '#main/library/extension-sessions'
import type { Network } from '#main/programs/network'
import { inspectWorkspace } from '#main/team/tasks'
import type { ChatEngineId } from '#shared/programs/chats'
import type { TaskGrant } from '#shared/team/executor'
import { type TaskCreateInput, type TaskRecord, taskIsReadOnly, taskMode } from '#shared/team/tasks'
import { variablesOfProgram } from './sign-in.ts'

export interface GrantDeps {
  network: Pick<Network, 'getPolicy'>
  extensionSessions: Pick<ExtensionSessions, 'planProgram'>
  /** Names the user's choices as they are now. */
  choices(): string
}

export type GrantedTask = Pick<Partial<TaskCreateInput>, 'id' | 'root' | 'folder' | 'mode' | 'workspaceConsent'>

/** Without its certificates an agent's programs fail at a company's mirrors, and the agent would turn the check off. */
const PROXIES_AND_CERTIFICATES = new RegExp(
  `^(?:${[
    'https?_proxy|all_proxy|no_proxy',
    'node_extra_ca_certs|node_use_system_ca|node_tls_reject_unauthorized|ssl_cert_file|ssl_cert_dir',
    'requests_ca_bundle|curl_ca_bundle|git_ssl_cainfo|pip_cert',
    'xdg_\\w+_home',
  ].join('|')})$`,
  'i',
)

const ownVariables = (isWanted: (name: string) => boolean) =>
  Object.fromEntries(Object.entries(ownEnvironment()).filter(([name]) => isWanted(name)))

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
 * All that a task, or a team with these engines, may use in the executor. Where the network guard forbids an engine, its
 * plan says why. Without variables that were approved before, the consent must fit the project as it is now.
 */
export async function grantFor(
  task: GrantedTask,
  engines: readonly ChatEngineId[],
  { network, extensionSessions, choices }: GrantDeps,
  approved?: readonly string[],
): Promise<TaskGrant> {
  const { id = '', root = '', folder = root } = task
  // Before the plans: what is chosen meanwhile makes them old.
  const chosen = choices()
  const { mode: route, requireVpn } = network.getPolicy()
  let background = route === 'system' && !requireVpn

  const plans: TaskGrant['plans'] = {}
  for (const engine of new Set(engines)) {
    const start = { key: `executor:${id}:${engine}`, cwd: root, root: folder, engine }
    const { needsApplication, env, ...plan } = await extensionSessions.planProgram(start)
    if (needsApplication) background = false
    const isOfProgram = await variablesOfProgram(engine, ownEnvironment())
    const inherited = ownVariables((name) => PROXIES_AND_CERTIFICATES.test(name) || isOfProgram(name))
    plans[engine] = { ...plan, env: { ...inherited, ...env } }
  }

  const variables = approved ?? (await approvedVariables(root, task))
  const environment = ownVariables((name) => variables.includes(name))
  const top = await realpath(await topLevelOf(root))
  return { taskId: id, root: top, plans, environment, background, needsVpn: requireVpn, choices: chosen }
}

/** Fails with the guard's words when a program of the grant must not start now. */
export function assertOpen({ plans }: TaskGrant): void {
  const closed = Object.values(plans).find(({ block }) => block)
  if (closed) throw new Error(closed.block)
}
