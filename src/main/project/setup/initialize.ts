import { cp, lstat, mkdir, readdir, realpath, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gitLineOrEmpty, repoPath } from '#main/base/git'
import { messageOf, objectOrEmpty, textOrEmpty } from '#shared/base'
import type { ProjectSetupFile, ProjectSetupInput, ProjectSetupPreview, ProjectSetupResult } from '#shared/team/tasks'
import { bytesAt } from './candidates.ts'
import { git, gitId, inTemporaryRepository } from './git.ts'
import { inspectProjectSetup, JOURNAL } from './inspect.ts'

const MOST_FILES = 10_000
const NAME = /^[^\r\n\0<>]{1,100}$/
const EMAIL = /^(?=.{1,200}$)[^\s<>@]+@[^\s<>@]+$/

function checkedAuthor(input: Partial<ProjectSetupInput>) {
  const { name, email } = objectOrEmpty(input.author)
  if (!textOrEmpty(name).trim() || !NAME.test(textOrEmpty(name)) || !EMAIL.test(textOrEmpty(email)))
    throw new Error('Укажите имя и email автора коммита')
  return { name: textOrEmpty(name).trim(), email: textOrEmpty(email) }
}

function chosenFiles({ files }: ProjectSetupPreview, paths: readonly unknown[]): ProjectSetupFile[] {
  const known = new Map(files.map((file) => [file.path, file]))
  return paths.map((given) => {
    const file = known.get(repoPath(given))
    if (!file?.sha256 || file.excluded) throw new Error('Выбран отсутствующий или исключённый файл')
    return file
  })
}

/** Makes the commit in the temporary repository, of exactly the bytes that the user has seen. */
async function commitFiles(
  repository: string,
  root: string,
  files: readonly ProjectSetupFile[],
  { name, email }: ProjectSetupInput['author'],
): Promise<string> {
  const entries: string[] = []
  for (const { path, sha256, mode } of files) {
    const now = await bytesAt(root, path)
    if (now.sha256 !== sha256 || now.mode !== mode) throw new Error('Файл изменился. Просмотрите первый коммит снова.')
    entries.push(`${mode} ${await gitId(repository, ['hash-object', '-w', '--stdin'], now.content)}\t${path}\0`)
  }
  if (entries.length > 0) await git(repository, ['update-index', '-z', '--index-info'], entries.join(''))
  const tree = await gitId(repository, ['write-tree'])
  const author = ['-c', `user.name=${name}`, '-c', `user.email=${email}`, '-c', 'commit.gpgSign=false']
  const message = 'Initial project snapshot (reviewed in YeltoCode)'
  const commit = await gitId(repository, [...author, 'commit-tree', tree, '-m', message])
  await git(repository, ['update-ref', 'refs/heads/main', commit, '']) // there is no such branch yet
  return commit
}

/** Without a name of their own in git, users could make no further commit here, and neither could a task. */
async function keepAuthor(repository: string, root: string, { name, email }: ProjectSetupInput['author']) {
  if (await gitLineOrEmpty(root, ['config', 'user.email'])) return
  await git(repository, ['config', 'user.name', name])
  await git(repository, ['config', 'user.email', email])
}

async function requireRealFolder(folder: string) {
  const entry = await lstat(folder)
  if (!entry.isDirectory() || (await realpath(folder)) !== folder) throw new Error('Каталог .git был заменён')
}

/** HEAD comes last: until then git takes the folder for no repository. */
async function copyRepository(from: string, to: string) {
  const names = await readdir(from)
  for (const name of [...names.filter((each) => each !== 'HEAD'), 'HEAD']) {
    await requireRealFolder(to)
    await cp(join(from, name), join(to, name), { recursive: true, force: false, errorOnExist: true })
  }
}

/** Puts a folder under git with a first commit of the chosen files. No file of the project is changed. */
export async function initializeProject(input: Partial<ProjectSetupInput>): Promise<ProjectSetupResult> {
  const { paths, confirmed } = input
  if (confirmed !== true || !Array.isArray(paths) || paths.length > MOST_FILES || new Set(paths).size < paths.length)
    throw new Error('Подтвердите выбранные файлы первого коммита')
  const author = checkedAuthor(input)
  const seen = await inspectProjectSetup(input.root)
  if (seen.state !== 'folder' || seen.digest !== input.digest)
    throw new Error('Папка изменилась или Git уже существует. Снова проверьте файлы.')
  const { root, digest } = seen
  const files = chosenFiles(seen, paths)

  return inTemporaryRepository(async (repository) => {
    const commit = await commitFiles(repository, root, files, author)
    await keepAuthor(repository, root, author)
    if ((await inspectProjectSetup(root)).digest !== digest)
      throw new Error('Папка изменилась во время подготовки. Git не создан; повторите просмотр.')
    const target = join(root, '.git')
    const journal = join(target, JOURNAL)
    await mkdir(target)
    await writeFile(journal, JSON.stringify({ root, commit, digest, paths, state: 'copying' }), { flag: 'wx' })
    try {
      await copyRepository(join(repository, '.git'), target)
      // Named, it is opened also in a folder that belongs to another user.
      if ((await gitId(root, [`--git-dir=${target}`, 'rev-parse', '--verify', 'HEAD'])) !== commit)
        throw new Error('Не совпал коммит после копирования')
      await writeFile(journal, JSON.stringify({ root, commit, digest, state: 'complete' }))
    } catch (error) {
      throw new Error(
        `Git создан не полностью. Файлы проекта не изменены. Сохранён каталог ${target}; проверьте его перед продолжением, автоматического удаления или повторного создания нет. ${messageOf(error)}`,
      )
    }
    return { root, commit, files: files.length }
  })
}
