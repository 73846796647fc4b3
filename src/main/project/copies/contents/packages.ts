import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { listOrEmpty, objectOrEmpty } from '#shared/base'

const namesIn = (folder: string): string[] => {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function recordAt(path: string): Record<string, unknown> {
  try {
    return objectOrEmpty(JSON.parse(readFileSync(path, 'utf8')))
  } catch {
    return {}
  }
}

const withVersion = (name: string, { version }: Record<string, unknown>) =>
  typeof version === 'string' ? `${name}@${version}` : name

/** Python notes each package in a folder like `shop_lib-2.0.dist-info`. */
function ofPython(environment: string): string[] {
  const libraries = namesIn(join(environment, 'lib')).map((name) => join('lib', name))
  const notes = ['Lib', ...libraries].flatMap((library) => namesIn(join(environment, library, 'site-packages')))
  return notes.flatMap(
    (name) => /^(.+)-([^-]+?)(?:-py[\d.]+)?\.(?:dist|egg)-info$/.exec(name)?.slice(1, 3).join('@') ?? [],
  )
}

const ofComposer = (list: Record<string, unknown>) =>
  listOrEmpty(list.packages).map((entry) => withVersion(String(objectOrEmpty(entry).name), objectOrEmpty(entry)))

function ofNode(folder: string): string[] {
  const names = namesIn(folder).filter((name) => !name.startsWith('.'))
  return names
    .flatMap((name) => (name.startsWith('@') ? namesIn(join(folder, name)).map((part) => `${name}/${part}`) : name))
    .map((name) => withVersion(name, recordAt(join(folder, name, 'package.json'))))
}

/** What is installed in a folder of dependencies, as names with versions where it tells them. Waits for the disk. */
export function packagesIn(folder: string): string[] {
  const composer = recordAt(join(folder, 'composer', 'installed.json'))
  if (existsSync(join(folder, 'pyvenv.cfg'))) return ofPython(folder).sort()
  return (composer.packages ? ofComposer(composer) : ofNode(folder)).sort()
}

/** Lists of what is installed, programs made for the folder, compiled files, and the ways to packages of the project. */
const BY_TOOLS =
  /(?:^|\/)(?:__pycache__|[^/]+\.(?:dist|egg)-info)\/|^(?:bin|Scripts|share|etc)\/|\.(?:pth|egg-link)$|(?:^|\/)(?:__editable__[^/]*|pyvenv\.cfg)$/

/** The package that a file in such a folder belongs to. Nothing for what tools write there by themselves. */
export function packageOf(file: string): string | undefined {
  const inside = file.replace(/^.*(?:node_modules|site-packages)\//, '')
  const name = /^(?:@[^/]+\/)?[^/]+/.exec(inside)?.[0] ?? ''
  return BY_TOOLS.test(file) || name.startsWith('.') ? undefined : name
}
