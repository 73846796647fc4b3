import { lstat, readFile, realpath, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { buildsIn, headOf, OUTPUT_FOLDERS, projectTopOrNone } from '#main/base/git'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'
import { orMissing, sha256 } from '#shared/platform'
import type { ProjectSetupFile, ProjectSetupPreview } from '#shared/team/tasks'
import { candidateAt } from './candidates.ts'
import { git, inTemporaryRepository, isTooLong } from './git.ts'

const MOST_FILES = 10_000
const TOO_MANY = 'Больше 10 000 файлов. Исключите зависимости и сборки в .gitignore.'
const MOST_BYTES = 128 * 1024 * 1024

/** In the new `.git` folder: tells a set-up that was cut off. */
export const JOURNAL = 'yelto-initialization.json'

async function requireNoJournal(root: string) {
  const journal = await orMissing(readFile(join(root, '.git', JOURNAL), 'utf8'))
  if (journal === undefined) return
  if (objectOrEmpty(parsedOrNothing(journal)).state !== 'complete')
    throw new Error(
      'Начальное создание Git прервано. Каталог .git сохранён; сначала проверьте журнал yelto-initialization.json.',
    )
}

/** The repository that the folder belongs to, if any. */
async function repositoryOf(root: string): Promise<Pick<ProjectSetupPreview, 'state' | 'repository' | 'checkpoint'>> {
  const top = await projectTopOrNone(root)
  if (!top) {
    if (await lstat(join(root, '.git')).catch(() => undefined))
      throw new Error(
        'В папке уже есть .git с неизвестным состоянием. Проверьте его вручную; YeltoCode его не заменит.',
      )
    return { state: 'folder' }
  }
  if ((await realpath(top)) !== root) return { state: 'nested', repository: top }
  const checkpoint = await headOf(root)
  return checkpoint ? { state: 'repository', repository: top, checkpoint } : { state: 'unborn', repository: top }
}

/** Installed packages are named as left out, but in a project without a `.gitignore` there may be too many of them. */
const pathsIn = (root: string): Promise<string[]> =>
  inTemporaryRepository(async (repository) => {
    const list = async (...more: string[]) => {
      const others = [`--work-tree=${root}`, 'ls-files', '--others', '--exclude-standard', ...more, '-z']
      return (await git(repository, others)).split('\0').filter(Boolean)
    }
    const all = await list().catch(() => undefined) // longer than an answer may be
    if (all && all.length <= MOST_FILES) return all
    return list(...OUTPUT_FOLDERS.map((name) => `--exclude=${name}/`)).catch((error) => {
      throw isTooLong(error) ? new Error(TOO_MANY) : error
    })
  })

async function candidates(root: string): Promise<ProjectSetupFile[]> {
  const paths = await pathsIn(root)
  if (paths.length > MOST_FILES) throw new Error(TOO_MANY)
  const files: ProjectSetupFile[] = []
  let total = 0
  const builtPlace = buildsIn(root, async () => [])
  for (const path of paths.sort((a, b) => (a < b ? -1 : 1))) {
    const file = await candidateAt(root, path, builtPlace)
    total += file.size
    if (total > MOST_BYTES) throw new Error('Снимок проекта превышает 128 МБ')
    files.push(file)
  }
  return files
}

export async function inspectProjectSetup(given: unknown): Promise<ProjectSetupPreview> {
  if (typeof given !== 'string' || !given.trim()) throw new Error('Выберите папку проекта')
  const root = await realpath(resolve(given))
  if (!(await stat(root)).isDirectory() || dirname(root) === root)
    throw new Error('Нужна отдельная папка проекта, не корень диска')
  await requireNoJournal(root)
  const { state, repository, checkpoint } = await repositoryOf(root)
  const files = state === 'folder' ? await candidates(root) : []
  const found = { root, state, repository, checkpoint, files }
  return { ...found, digest: sha256(JSON.stringify(found)) }
}
