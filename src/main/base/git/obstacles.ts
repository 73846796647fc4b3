// Where the application makes no commits and copies by itself, and what it asks the user to trust for them.

import { lstat, readdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { isTrusted } from '#main/base/trust'
import { isAboutFiles, leftOutOf, type OwnStep, settingsOf, untrustedIn } from './guard.ts'
import { mayExist, settingsInForce } from './own-settings.ts'
import { ofAnother, ownerOf } from './ownership.ts'
import { isFolder } from './process.ts'
import { commonDirOf, topLevelOf } from './repository.ts'
import { gitList } from './runner.ts'
import { filesOf } from './working-tree.ts'

/** Git only reads the first two, and names the files in the others by their content. */
const HARMLESS_LINKS = new Set(['hooks', 'config', 'lfs', 'objects'])

/**
 * A link in the place of a file that git writes: each commit adds a line to some, with a name of the repository's choice. Or
 * a pipe, on which git would wait.
 */
async function oddFileIn(gitDir: string): Promise<string | undefined> {
  const below = ['info', 'logs', 'refs'].map(async (name) => {
    const folder = join(gitDir, name)
    if (!(await mayExist(folder))) return []
    const list = () => readdir(folder, { withFileTypes: true, recursive: true })
    return list().catch(list) // git may just have removed an empty folder
  })
  const all = (await Promise.all([readdir(gitDir, { withFileTypes: true }), ...below])).flat()
  const odd = all.filter((entry) => entry.isSymbolicLink() || entry.isFIFO())
  const found = odd.find(({ name, parentPath }) => parentPath !== gitDir || !HARMLESS_LINKS.has(name))
  return found && relative(gitDir, join(found.parentPath, found.name))
}

/** So many files tell how a checkout was written: to read all of them may take minutes. */
const MOST_READ = 100
/** Pictures and films tell nothing, and git reads them whole. */
const LARGEST_READ = 1024 * 1024
const PLAIN_TEXT = /^i\/lf +w\/(crlf|lf) +attr\/ *\t/

/**
 * Git for Windows writes files with line ends that its commits don't have, and says so in no setting of the repository. To another
 * git, as in WSL, all of them are changed, and each commit would rewrite whole files.
 */
async function isWrittenByWindows(top: string): Promise<boolean> {
  const settings = await settingsInForce(top)
  if (settings.get('core.filemode') !== 'false' || settings.has('core.autocrlf')) return false
  const files = await filesOf(top)
  const some: string[] = []
  for (const path of files.filter((_, at) => at % Math.ceil(files.length / MOST_READ) === 0)) {
    // Of a file that isn't checked out, git may have to fetch the content first.
    const file = await lstat(join(top, path)).catch(() => undefined)
    if (file?.isFile() && file.size <= LARGEST_READ) some.push(path)
  }
  if (some.length === 0) return false // git would take no names for all files
  const ends = (await gitList(top, ['ls-files', '--eol', '-z', '--', ...some])).map(
    (file) => PLAIN_TEXT.exec(file)?.[1],
  )
  return ends.filter((end) => end === 'crlf').length > ends.filter((end) => end === 'lf').length
}

const OF_WINDOWS: Obstacle = {
  reason:
    'у файлов переводы строк Windows, и git считает все их изменёнными. ' +
    'Выполните в папке проекта git config core.autocrlf true и повторите',
}

/** Why the application makes no commits and copies in a folder. */
export interface Obstacle {
  reason: string
  /** What of the repository the user has to trust for them; nothing where that doesn't help. */
  toTrust?: string
}

export async function obstacleTo(folder: string): Promise<Obstacle | undefined> {
  const top = await topLevelOf(folder)
  const common = await commonDirOf(top)
  const owner = await ownerOf(folder, top, common)
  if (owner === 'another') return { reason: ofAnother(common) }
  if (await isWrittenByWindows(top)) return OF_WINDOWS

  const checkouts = await untrustedIn(top)
  if (!checkouts?.[0]) return undefined
  const untilTrusted = (why: string, toTrust: string): Obstacle => ({
    reason: `${why}: сначала подтвердите доверие к папке`,
    toTrust,
  })
  if (owner === 'unknown') return untilTrusted(`репозиторий ${common} не называет эту папку своей`, '.git')
  const setting = settingsOf(checkouts).find(isAboutFiles)
  if (setting) return untilTrusted(`в .git проекта есть команда ${setting[0]}`, '.git/config')
  try {
    const link = (await oddFileIn(common)) ?? (await oddFileIn(checkouts[0].gitDir))
    return link ? untilTrusted(`в .git проекта есть ссылка ${link}`, `.git/${link}`) : undefined
  } catch {
    return untilTrusted('в .git проекта есть папки, которые не удалось просмотреть', '.git')
  }
}

/** Throws where the application makes no commits and copies. */
export async function requireNoObstacle(folder: string): Promise<void> {
  const obstacle = await obstacleTo(folder)
  if (obstacle) throw new Error(`Ничего не записано: ${obstacle.reason}.`)
}

/** What of a folder's repository waits for the user's trust, for an agent that works there and for these steps. */
export async function gitToTrust(folder: string, steps: readonly OwnStep[] = []): Promise<string[]> {
  if (!isFolder(folder)) return []
  try {
    if (await isTrusted(folder)) return []
    const found = await leftOutOf(folder, steps)
    // Without a repository the step itself tells why.
    const obstacle = steps.length > 0 ? await obstacleTo(folder).catch(() => undefined) : undefined
    return [...new Set([...found, ...(obstacle?.toTrust ? [obstacle.toTrust] : [])])]
  } catch {
    return ['.git'] // what can't be read may say anything
  }
}
