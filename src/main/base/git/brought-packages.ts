import { existsSync } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { foldersOfCheckout } from '#main/base/trust'
import { listOrEmpty, objectOrEmpty, onlyTexts, parsedOrNothing, plainJson, textOrEmpty } from '#shared/base'
import { isInside } from '#shared/platform'
import { gitList } from './runner.ts'

const PACKAGES = 'node_modules'
/** The package of its own that OpenCode 1 looks for around the folder in which it starts. */
const SOUGHT = 'esprima'
const LONGEST = 1024 * 1024
const MOST_EXTENDED = 20

async function jsonIn(path: string): Promise<Record<string, unknown>> {
  const found = await stat(path).catch(() => undefined)
  if (!found?.isFile() || found.size > LONGEST) return {}
  return objectOrEmpty(parsedOrNothing(plainJson(await readFile(path, 'utf8').catch(() => ''))))
}

/** Whether a file is there by this path, with whatever ending. */
async function isFound(path: string): Promise<boolean> {
  const names = await readdir(dirname(path)).catch(() => [])
  return names.some((name) => name === basename(path) || name.startsWith(`${basename(path)}.`))
}

/** Whether the settings for TypeScript give out a file of the project as the package. `installed`: folders of the user's packages. */
async function isMapped(file: string, installed: readonly string[]): Promise<boolean> {
  const bases = new Set<string>()
  const targets = new Set<string>()
  const files = new Set([file])
  for (const each of files) {
    const { extends: extended, compilerOptions } = await jsonIn(each)
    const { baseUrl, paths } = objectOrEmpty(compilerOptions)
    bases.add(dirname(each))
    if (textOrEmpty(baseUrl)) {
      bases.add(join(dirname(each), textOrEmpty(baseUrl)))
      targets.add(SOUGHT)
    }
    for (const [pattern, places] of Object.entries(objectOrEmpty(paths))) {
      const [start = '', end] = pattern.split('*')
      const isMatch = end === undefined ? pattern === SOUGHT : SOUGHT.startsWith(start) && SOUGHT.endsWith(end)
      const rest = SOUGHT.slice(start.length, SOUGHT.length - (end?.length ?? 0))
      if (isMatch) for (const place of onlyTexts(listOrEmpty(places))) targets.add(place.replace('*', () => rest))
    }
    if (/^\.{1,2}[\\/]/.test(textOrEmpty(extended)) && files.size < MOST_EXTENDED)
      files.add(join(dirname(each), textOrEmpty(extended)))
  }
  const places = [...bases].flatMap((base) => [...targets].map((target) => join(base, target)))
  const ofProject = places.filter((path) => !installed.some((own) => isInside(own, path)))
  return (await Promise.all(ofProject.map(isFound))).includes(true)
}

/**
 * What came with the repository, and not by an installation of the user's, and holds packages that OpenCode 1 runs in whatever
 * folder it starts and whatever it is asked there.
 */
export async function broughtPackages(folder: string): Promise<string[]> {
  const folders = await foldersOfCheckout(folder)
  const installed = folders.map((place) => join(place, PACKAGES)).filter(existsSync)
  for (const packages of installed) {
    // No repository has brought any.
    const tracked = await gitList(dirname(packages), ['ls-files', '-z', '--', PACKAGES]).catch(() => [])
    if (tracked.length > 0) return [PACKAGES]
  }
  for (const place of folders) {
    if ((await jsonIn(join(place, 'package.json'))).name === SOUGHT) return ['package.json']
    for (const name of ['tsconfig.json', 'jsconfig.json'])
      if (await isMapped(join(place, name), installed)) return [name]
  }
  return []
}
