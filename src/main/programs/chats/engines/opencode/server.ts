import { randomBytes } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { folderOutsideProjects, guardLoopbackPort } from '#main/base/platform'
import { type Program, startProgram } from '#main/base/processes'
import { untrustedSettings } from '#main/base/trust'
import { removeLeftLocks, usersCommandEnv } from '#main/programs/sessions'
import { messageOf, withDeadline } from '#shared/base'
import { PRIVATE_FOLDER } from '#shared/platform'
import { compareVersions } from '#shared/programs/engines'
import type { ChatEngineConfig } from '../../engine.ts'
import { exitOf } from '../program.ts'
import { createClient } from './client.ts'
import { findOpenCode } from './component.ts'
import {
  connectionKey,
  inheritedEnvironment,
  managedHome,
  managedOpenCodeEnvironment,
  managedProviderConfig,
  WITHOUT_INSTALLING,
  WITHOUT_PROJECT_SKILLS,
} from './environment.ts'
import { instructionsFor } from './instructions.ts'
import { withModelFacts } from './model-facts.ts'

const NOT_TRUSTED =
  'OpenCode не запущен: он выполняет программы из папки проекта, а вы не подтвердили, что доверяете ей. Выберите ' +
  'Claude Code или Codex либо ответьте «Доверяю»: вопрос появится снова после перезапуска YeltoCode.'

/** The first version whose plugins may change the environment of commands. */
const RESTORES_COMMAND_ENV = '1.1.51'
const START_TIMEOUT_MS = 30_000
const ENDED = 'OpenCode завершился при запуске'
const OUTPUT_KEPT = 8192
/** The pipe may cut the port in two, so something must follow it. */
const ADDRESS = /http:\/\/127\.0\.0\.1:\d+(?=\D)/

export type ManagedServerHandle = Awaited<ReturnType<typeof startManagedServer>>

function serverUrl({ stdout, exited }: Program): Promise<string> {
  const printed = new Promise<string>((resolve, reject) => {
    let output = ''
    // Stays for the server's life: an output that nobody reads would stall it.
    stdout.setEncoding('utf8').on('data', (piece: string) => {
      output = output.slice(-OUTPUT_KEPT) + piece
      const address = ADDRESS.exec(output)?.[0]
      if (address) resolve(address)
    })
    void exited.then(({ started }) => reject(new Error(started ? ENDED : 'Не удалось запустить OpenCode')))
  })
  return withDeadline(printed, START_TIMEOUT_MS, () => {
    throw new Error('OpenCode не запустился за 30 секунд')
  })
}

const ownServer = (url: string | undefined) => url && { yelto_team: { type: 'remote', url, oauth: false } }

/**
 * An OpenCode server for one chat, on this machine only and with a password that nobody else knows. `cancelled` ends
 * it at any time, and a start that fails leaves no process.
 */
export async function startManagedServer(config: ChatEngineConfig, cancelled: AbortSignal) {
  const { cwd, trusted, env: given, commandPath, readOnly, mcpUrl } = config
  // OpenCode's second loader of plugins heeds neither the managed environment nor a read-only chat.
  if (!trusted && (await untrustedSettings(cwd, 'opencode'))?.hasPrograms) throw new Error(NOT_TRUSTED)
  const inherited = inheritedEnvironment(given)
  await mkdir(managedHome(), { recursive: true, mode: PRIVATE_FOLDER })
  const { path, version } = await findOpenCode(inherited, true)
  const skills = trusted ? undefined : WITHOUT_PROJECT_SKILLS
  const password = randomBytes(32).toString('base64url')
  const own = {
    ...managedOpenCodeEnvironment(),
    ...skills?.env,
    ...connectionKey(given),
    OPENCODE_SERVER_PASSWORD: password,
  }
  const changed = Object.keys({ ...own, ...WITHOUT_INSTALLING, OPENCODE_CONFIG_CONTENT: '' })
  const canRestore = compareVersions(version, RESTORES_COMMAND_ENV) >= 0
  const commands = canRestore ? usersCommandEnv(changed, inherited) : undefined
  const env = {
    ...inherited,
    ...own,
    ...(commands && { ...WITHOUT_INSTALLING, ...commands.env }),
    // OpenCode takes its working folder from this variable.
    PWD: cwd,
    OPENCODE_CONFIG_CONTENT: JSON.stringify({
      ...managedProviderConfig(await withModelFacts(given, cancelled), readOnly),
      ...skills?.config,
      instructions: await instructionsFor(config),
      mcp: ownServer(mcpUrl),
      plugin: commands && [commands.plugin],
    }),
  }
  async function start() {
    await removeLeftLocks(own)
    cancelled.throwIfAborted()
    // Where it starts it runs packages of that folder. It works in the one that each request names.
    const place = { cwd: trusted ? cwd : await folderOutsideProjects(), env, commandPath }
    const program = startProgram(path, ['serve', '--hostname', '127.0.0.1', '--port', '0'], place)
    program.closeInput()
    cancelled.addEventListener('abort', () => program.kill())
    try {
      const address = await serverUrl(program)
      guardLoopbackPort(Number(new URL(address).port), program.exited)
      return { client: createClient(address, password, cwd), exited: program.exited, version }
    } catch (error) {
      program.kill()
      await exitOf(program, 'OpenCode')
      throw error
    }
  }
  return start().catch((error) => {
    // Servers that begin together with a new store all set it up, and some end over that.
    if (messageOf(error) !== ENDED) throw error
    return start()
  })
}
