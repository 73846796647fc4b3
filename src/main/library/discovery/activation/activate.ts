import { constants } from 'node:fs'
import { cp, lstat, mkdir, open, realpath, rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { safeFile } from '#main/base/git'
import { approveServer, SERVER_FILES } from '#main/library/items'
import type { CatalogItem, McpServerRecord } from '#shared/library/items'
import { PRIVATE_FILE, PRIVATE_FOLDER, pathFailure, writeJsonAtomic } from '#shared/platform'
import { skillPayload } from './skill-payload.ts'

const SLUG = /^[a-z\d][\w-]{0,99}$/i
const SERVER_NAME = /^[a-z\d][\w.-]{0,99}$/i

export interface Activation {
  /** The project's folder. */
  root: string
  item: CatalogItem
  /** The skill as it was looked at. */
  staging: string
  /** What the user confirmed. */
  payloadHash: string
  /** Holds the journal of this activation and its working copies. */
  directory: string
  server?: McpServerRecord
}

/** Nothing of the project has been touched: once the reason is gone, the same package can be activated. */
export class NothingChanged extends Error {}

const entryAt = (path: string) =>
  lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error
  })

/** The absolute path, when all folders on the way there are the project's own. */
async function pathInProject(root: string, path: string): Promise<string> {
  const target = await safeFile(root, path)
  for (let folder = dirname(target); folder !== root; folder = dirname(folder)) {
    if (dirname(folder) === folder) throw new Error('Путь установки вне проекта')
    const entry = await entryAt(folder)
    if (entry && !entry.isDirectory()) throw new Error('Каталог установки заменён ссылкой или файлом')
  }
  return target
}

async function expectPayload(folder: string, hash: string, otherwise: string) {
  if ((await skillPayload(folder)).hash !== hash) throw new Error(otherwise)
}

/** Never over a file that is there. */
const copyNew = (from: string, to: string) =>
  cp(from, to, { recursive: true, force: false, errorOnExist: true, mode: constants.COPYFILE_EXCL })

const isSkill = ({ install }: CatalogItem): boolean => install.via === 'skill-copy'

/** What an activation makes in the project. */
function installPaths(item: CatalogItem): string[] {
  const { slug } = item
  if (!SLUG.test(slug)) throw new Error('Некорректное имя пакета')
  return isSkill(item) ? [`.claude/skills/${slug}`, `.agents/skills/${slug}`] : ['.mcp.json']
}

/** What an activation changes in the project. */
export const changedPaths = (item: CatalogItem): string[] => (isSkill(item) ? installPaths(item) : SERVER_FILES)

async function placeSkill(root: string, paths: readonly string[], activation: Activation): Promise<void> {
  const { staging, directory, payloadHash } = activation
  const prepared = (place: number) => join(directory, `prepared-${place}`)
  const created: string[] = []
  try {
    for (const [place, path] of paths.entries()) {
      await mkdir(dirname(await pathInProject(root, path)), { recursive: true })
      await pathInProject(root, path)
      await copyNew(staging, prepared(place))
      await expectPayload(prepared(place), payloadHash, 'Копия пакета не совпала')
    }
    for (const [place, path] of paths.entries()) {
      const target = await pathInProject(root, path)
      await mkdir(target) // fails when it has appeared meanwhile
      created.push(target)
      await copyNew(prepared(place), target)
      await expectPayload(target, payloadHash, 'Установка не совпала с проверенным пакетом')
    }
  } catch (error) {
    for (const [place, target] of created.entries()) {
      // What the user has changed since, or what was copied only in part, stays for him to look at.
      await expectPayload(target, payloadHash, 'changed')
        .then(() => rename(target, join(directory, `rollback-${place}`)))
        .catch(() => {})
    }
    throw error
  }
}

async function writeServer(root: string, target: string, { item: { install }, server }: Activation): Promise<void> {
  const name = install.via === 'mcp-add-json' ? install.name : undefined
  if (!name || !SERVER_NAME.test(name) || !server) {
    throw new Error('Не поддерживается автоматическая установка этого типа')
  }
  const file = await open(target, 'wx', PRIVATE_FILE)
  try {
    await file.writeFile(`${JSON.stringify({ mcpServers: { [name]: server } }, null, 2)}\n`)
    await file.sync()
  } finally {
    await file.close()
  }
  await approveServer(root, name, true)
}

/** Where it is to go, if nothing is there and the package is still the one that was looked at. */
async function checkedTargets({ root: given, item, staging, payloadHash }: Activation) {
  const root = await realpath(given)
  const paths = installPaths(item)
  const targets: string[] = []
  for (const path of paths) {
    const target = await pathInProject(root, path)
    if (await entryAt(target)) {
      throw new Error(
        'В проекте уже есть эта установка или .mcp.json. Используйте ручную библиотеку: автоподбор её не заменит.',
      )
    }
    targets.push(target)
  }
  if (isSkill(item)) await expectPayload(staging, payloadHash, 'Пакет изменился после проверки')
  return { root, paths, targets }
}

/**
 * Puts what was probed into the project, as new paths only. `activation-intent.json` is written first, so that an
 * activation that was cut off can be traced. Answers the paths.
 */
export async function activateDiscovery(activation: Activation): Promise<string[]> {
  const { item, directory, payloadHash } = activation
  const { root, paths, targets } = await checkedTargets(activation).catch((cause: NodeJS.ErrnoException) => {
    throw new NothingChanged(pathFailure(cause), { cause })
  })

  await mkdir(directory, { recursive: true, mode: PRIVATE_FOLDER })
  const note = (state: 'activating' | 'active') =>
    writeJsonAtomic(join(directory, 'activation-intent.json'), { root, paths, itemId: item.id, payloadHash, state })
  await note('activating')
  if (isSkill(item)) await placeSkill(root, paths, activation)
  else await writeServer(root, targets[0]!, activation)
  await note('active')
  return targets
}
