import { spawn } from 'node:child_process'
import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ownNode } from '#main/base/platform'
import { bareEnvironment } from '#main/team/tasks'
import type { ExecutorEndpoint } from '#shared/team/executor'

const MOST_ENDPOINT = 4096

/** Where the user has his agent programs keep their own. */
const HOMES = ['claude_config_dir', 'codex_home', 'xdg_config_home', 'xdg_data_home', 'xdg_state_home']

/** By these git signs commits where the user wants that: they lead to his agents for keys, and to his passphrase dialog. */
const KEY_AGENTS = [
  'ssh_auth_sock',
  'ssh_agent_pid',
  'gnupghome',
  'xdg_runtime_dir',
  'dbus_session_bus_address',
  'display',
  'wayland_display',
  'xauthority',
]

/** Secrets of the application stay out: what a task may use comes with its grant. */
export const executorEnvironment = (source: NodeJS.ProcessEnv, profile: string): NodeJS.ProcessEnv => ({
  ...bareEnvironment(source, ['shell', 'yelto_data_dir', ...HOMES, ...KEY_AGENTS]),
  YELTO_PROFILE: profile,
})

export async function readEndpoint(directory: string): Promise<ExecutorEndpoint> {
  const path = join(directory, 'endpoint.json')
  const file = await lstat(path)
  if (!file.isFile() || file.size > MOST_ENDPOINT) throw new Error('Некорректный endpoint исполнителя')
  return JSON.parse(await readFile(path, 'utf8'))
}

/** Starts the executor away from this process, which it is to outlive. */
export function startExecutorProcess(entry: string, env: NodeJS.ProcessEnv): void {
  const executor = spawn(ownNode(), [entry], { detached: true, stdio: 'ignore', windowsHide: true, env })
  executor.on('error', (error) => console.error('[executor] не удалось запустить исполнитель:', error))
  executor.unref()
}
