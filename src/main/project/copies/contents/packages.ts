import { existsSync, lstatSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { listOrEmpty, objectOrEmpty } from '#shared/base'
import { namesIn } from '#shared/platform'
import { PNP_MAP } from './moved-paths.ts'

/** Empty for what is no file: in an unpacked project a link may lead to a device that never ends. */
const textAt = (path: string) => (statSync(path, { throwIfNoEntry: false })?.isFile() ? readFileSync(path, 'utf8') : '')

function recordAt(path: string): Record<string, unknown> {
  try {
    return objectOrEmpty(JSON.parse(textAt(path)))
  } catch {
    return {}
  }
}

const withVersion = (name: string, { version }: Record<string, unknown>) =>
  typeof version === 'string' ? `${name}@${version}` : name

/** One of Python, made by `venv` or by conda. */
export const isEnvironment = (folder: string): boolean =>
  ['pyvenv.cfg', 'conda-meta'].some((name) => existsSync(join(folder, name)))

/** Python notes each package in a folder like `shop_lib-2.0.dist-info`. */
function ofPython(environment: string): string[] {
  const libraries = namesIn(join(environment, 'lib')).map((name) => join('lib', name))
  const notes = ['Lib', ...libraries].flatMap((library) => namesIn(join(environment, library, 'site-packages')))
  return notes.flatMap(
    (name) => /^(.+)-([^-]+?)(?:-py[\d.]+)?\.(?:dist|egg)-info$/.exec(name)?.slice(1, 3).join('@') ?? [],
  )
}

/** Conda and Pixi note each of theirs, also a compiler or Node.js, in a file like `cmake-3.31.1-h74e3db0_0.json`. */
const ofConda = (environment: string): string[] =>
  namesIn(join(environment, 'conda-meta')).flatMap(
    (name) => /^(.+)-([^-]+)-[^-]+\.json$/.exec(name)?.slice(1, 3).join('@') ?? [],
  )

const ofComposer = (list: Record<string, unknown>) =>
  listOrEmpty(list.packages).map((entry) => withVersion(String(objectOrEmpty(entry).name), objectOrEmpty(entry)))

/**
 * In such a folder of their own pnpm and Bun keep all packages, with names such as `@acme+shop@2.0.0_react@18.0.0` and
 * `react-dom@18.0.0+f1e2d3`.
 */
const STORES = ['.pnpm', '.bun']

export const hasStore = (folder: string): boolean => STORES.some((name) => existsSync(join(folder, name)))

const inStores = (folder: string): string[] =>
  STORES.flatMap((store) => namesIn(join(folder, store))).flatMap(
    (name) => /^@?[^@]+@(?:\d[^@_(+]*|[^@_(]+)/.exec(name)?.[0].replace(/^(@[^+]+)\+/, '$1/') ?? [],
  )

/** As a link to its sources, whose version comes and goes with the commits. */
function isOfProject(place: string): boolean {
  if (!lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) return false
  return !resolve(dirname(place), readlinkSync(place)).includes('node_modules')
}

function ofNode(folder: string): string[] {
  const names = namesIn(folder).filter((name) => !name.startsWith('.'))
  const listed = names
    .flatMap((name) => (name.startsWith('@') ? namesIn(join(folder, name)).map((part) => `${name}/${part}`) : name))
    .map((name) =>
      isOfProject(join(folder, name)) ? name : withVersion(name, recordAt(join(folder, name, 'package.json'))),
    )
  return [...new Set([...listed, ...inStores(folder)])]
}

/** In the way in which Yarn names where a package comes from. */
const VERSION = /(?<=npm:|::version=)[\w.+-]+/

/** Its map names a package, as in `["left", "npm:1.0.0"]`, for each that needs it: one more tells of a change too. */
const ofYarn = (map: string) =>
  [...map.matchAll(/\[\s*"([^"]+)",\s*"([^"]+:[^"]*)"\s*\]/g)].map(([, name = '', origin = '']) =>
    withVersion(name, { version: VERSION.exec(origin)?.[0] }),
  )

export const withoutVersion = (entry: string): string => entry.replace(/(?<=.)@.*$/, '')

/** There PlatformIO has a project's libraries. Each build fetches what is missing: nobody has to install or hear of it. */
export const isFilledByBuilds = (folder: string): boolean => basename(folder) === 'libdeps'

/** What is installed in a folder of dependencies, as names with versions where it tells them. Waits for the disk. */
export function packagesIn(folder: string): string[] {
  if (isFilledByBuilds(folder)) return []
  if (PNP_MAP.test(basename(folder))) return ofYarn(textAt(folder)).sort()
  const composer = recordAt(join(folder, 'composer', 'installed.json'))
  if (isEnvironment(folder)) return [...new Set([...ofPython(folder), ...ofConda(folder)])].sort()
  return (composer.packages ? ofComposer(composer) : ofNode(folder)).sort()
}

/** Lists of what is installed, programs made for the folder, compiled files, and the ways to packages of the project. */
const BY_TOOLS =
  /(?:^|\/)(?:__pycache__|[^/]+\.(?:dist|egg)-info)\/|^(?:bin|Scripts|share|etc|conda-meta)\/|\.(?:pth|egg-link)$|(?:^|\/)(?:__editable__[^/]*|pyvenv\.cfg)$/

/** Folders of installers and caches, which everybody gets by installing. */
const OF_INSTALLERS = 'bin|cache|vite|vite-temp|tmp|pnpm|store|yarn|bun'
const GENERATED = new RegExp(String.raw`(?:^|node_modules/)(\.(?!(?:${OF_INSTALLERS})/)[^/]+)/`)

/** The folder that a generator has written beside the packages, such as `.prisma`. */
export const generatedFolderOf = (file: string): string | undefined => GENERATED.exec(file)?.[1]

/** The package that a file in such a folder belongs to. Nothing for what tools write there by themselves. */
export function packageOf(file: string): string | undefined {
  const inside = file.replace(/^.*(?:node_modules|site-packages)\//, '')
  const name = /^(?:@[^/]+\/)?[^/]+/.exec(inside)?.[0] ?? ''
  return BY_TOOLS.test(file) || name === '' || name.startsWith('.') ? undefined : name
}
