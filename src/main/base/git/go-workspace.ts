// A developer with several Go modules often lists them in a `go.work` above them. Go finds it from a worktree too, and builds nothing
// there: only the main folder is on the list.
import { existsSync } from 'node:fs'
import { copyFile, readFile, realpath, writeFile } from 'node:fs/promises'
import { dirname, join, relative, resolve } from 'node:path'
import { isInside } from '#shared/platform'
import { placeAround } from './place.ts'

const NAME = 'go.work'
/** Those of modules, which stand in it with or without quotes. */
const PATHS = /(?<=^|[\s(])(["`]?)(\.\.?(?:[\\/][^\s"`)]*)?)\1(?=[\s)]|$)/gm

export const foldersAbove = (folder: string): string[] =>
  dirname(folder) === folder ? [] : [dirname(folder), ...foldersAbove(dirname(folder))]

const hasList = (folder: string) => existsSync(join(folder, NAME))

async function makeFor(folder: string): Promise<string> {
  if (process.env.GOWORK === 'off') return '' // the user has the list for his editor alone
  const real = await realpath(folder)
  const { top = '', gitDir = '', common = '' } = (await placeAround(real)) ?? {}
  if (gitDir === common) return ''
  if ([real, ...foldersAbove(real)].some((each) => isInside(top, each) && hasList(each))) return ''
  const project = dirname(common)
  const above = foldersAbove(project).find(hasList)
  if (!above) return ''
  let isListed = false
  const text = (await readFile(join(above, NAME), 'utf8')).replace(PATHS, (_all, _quote, path: string) => {
    const module = resolve(above, path)
    const own = isInside(project, module) ? join(top, relative(project, module)) : ''
    const hasOwn = own !== '' && existsSync(join(own, 'go.mod'))
    isListed ||= hasOwn
    return JSON.stringify(hasOwn ? own : module)
  })
  if (!isListed) return ''
  const file = join(gitDir, NAME)
  if ((await readFile(file, 'utf8').catch(() => '')) !== text) await writeFile(file, text)
  await copyFile(join(above, `${NAME}.sum`), `${file}.sum`).catch(() => {}) // Go makes it when it needs one
  return file
}

/**
 * For commands in a worktree: the same list with the worktree in the place of the main folder, in git's folder for it. Empty where
 * Go needs none.
 */
export const goWorkspaceFor = (folder: string): Promise<string> => makeFor(folder).catch(() => '')

/** Names it to Go. */
export async function goEnvironment(folder: string): Promise<Record<string, string>> {
  const file = await goWorkspaceFor(folder)
  return file ? { GOWORK: file } : {}
}
