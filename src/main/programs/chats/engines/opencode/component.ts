import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { extractVersion, installStep, missingProgram } from '#main/base/platform'
import { findProgram } from '#main/base/processes'
import { opencodeCliVersion } from '#main/programs/sessions'
import { objectOrEmpty } from '#shared/base'
import { fileDigest, platform } from '#shared/platform'
import { installSentence } from '#shared/programs/engines'
import { managedOpenCodeEnvironment } from './environment.ts'

const MANAGED_OPENCODE_VERSION = '1.18.31'

type Env = Record<string, string>

/** Beside the folder of the running bundle, and never in a project: the program found here is run. */
const resourcesFolder = () =>
  process.env.YELTO_EXECUTOR_RESOURCES || join(dirname(process.argv[1] ?? process.execPath), '..', 'resources')

async function checkManifest(path: string) {
  const file = join(dirname(path), 'component.json')
  if (!existsSync(file)) throw new Error('Не найден манифест компонента OpenCode')
  // A manifest that cannot be read matches no release.
  const manifest = await readFile(file, 'utf8').then(JSON.parse).then(objectOrEmpty, objectOrEmpty)
  const { version, platform: system, arch, sha256 } = manifest
  if (version !== MANAGED_OPENCODE_VERSION || system !== process.platform || arch !== process.arch) {
    throw new Error('Компонент OpenCode не соответствует этому выпуску Desktop')
  }
  if (sha256 !== (await fileDigest(path))) {
    throw new Error('Компонент OpenCode повреждён. Переустановите полный выпуск Desktop')
  }
}

async function versionOf(path: string, env: Env, anew: boolean): Promise<string> {
  const { text } = await opencodeCliVersion(path, [], { ...env, ...managedOpenCodeEnvironment() }, anew)
  const version = extractVersion(text)
  if (!version || !/^\d/.test(version)) throw new Error('OpenCode не запускается')
  return version
}

async function shipped(path: string, env: Env, anew: boolean) {
  await checkManifest(path)
  const version = await versionOf(path, env, anew)
  if (version === MANAGED_OPENCODE_VERSION) return { path, version }
  throw new Error(`Нужен OpenCode ${MANAGED_OPENCODE_VERSION}; обнаружена другая версия компонента`)
}

/** Version 2 has another HTTP interface. */
async function usersOwn(env: Env, anew: boolean) {
  const path = await findProgram('opencode', { env })
  if (!path) throw new Error(await missingProgram('opencode'))
  const version = await versionOf(path, env, anew)
  if (version.startsWith('1.')) return { path, version }
  throw new Error(`Для чатов нужен OpenCode 1.x, а у вас ${version}. ${installSentence(await installStep('opencode'))}`)
}

/**
 * The OpenCode that chats run: the one that came with this release, else the user's own. `anew`: it is asked for its version
 * although that is known, since the user may have installed another.
 */
export function findOpenCode(env: Env, anew = false): Promise<{ path: string; version: string }> {
  const component = join(resourcesFolder(), 'managed', 'opencode', platform.exeName('opencode'))
  return existsSync(component) ? shipped(component, env, anew) : usersOwn(env, anew)
}

export const managedOpenCodeBinary = async (env: Env): Promise<string> => (await findOpenCode(env)).path
