import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, join, posix, relative, sep } from 'node:path'
import { filesOf, isOfCmake, isOfConan, safeFile, worktreesWithin } from '#main/base/git'
import { hasOutsideEnvironments } from '#main/base/processes'
import { isInstalled } from '../installed.ts'
import { contentOf } from '../mirror.ts'
import type { PaneCopy } from '../pane-copy.ts'
import { entryAt, ignoredEntries, ignoredPaths } from '../working-tree.ts'
import { builtByDotnet, isBinOfDotnet, NOTES_OF_DOTNET } from './dotnet.ts'
import { isOfHugo } from './hugo.ts'
import { misnamedAmong } from './misnamed.ts'
import { PNP_MAP } from './moved-paths.ts'
import { isNativeProject, sourcesOfPods } from './native-projects.ts'
import { isEnvironment } from './packages.ts'
import { isSettings } from './settings.ts'
import type { Places } from './tree-calls.ts'
import type { Tree } from './trees.ts'

const MOST_ENTRIES = 5000
/**
 * Build outputs, caches and folders of tools, such as the environments in which tox and Nox test: every copy makes its own. In
 * theirs Astro and Trigger.dev note the server that runs: an agent could start none beside that of the user, or would end it.
 */
const OUTPUTS = new Set(
  (
    'dist out build release _site .next .nuxt .svelte-kit .astro .trigger .cache coverage tmp temp .turbo .parcel-cache __pycache__ ' +
    '.pytest_cache .mypy_cache .ruff_cache .tox .nox .vite target .gradle .kotlin .cxx .expo .idea .vs logs log cache .dart_tool .gocache .gomodcache cmakefiles'
  ).split(' '),
)
/** In such a folder a build tool has noted where the sources lie: it would go on with those of the main folder. */
const BUILD_NOTES = ['CMakeCache.txt', 'build.ninja', 'config.status', 'meson-info', NOTES_OF_DOTNET]
/**
 * Compilers and LaTeX make them anew, as Finder, Office and dbt do their own, or with these would take missing outputs for up to
 * date. By the notes of running servers mypy would check the user's files in place of the copy's, and a Clojure client run
 * them.
 */
const OF_BUILDS = new RegExp(
  [
    String.raw`\.(?:o|obj|pyc|tsbuildinfo|log|aux|bbl|bcf|blg|fls|fdb_latexmk|lof|lot|toc|nav|snm|vrb|run\.xml|synctex\.gz)$`,
    String.raw`^(?:CMakeCache\.txt|\.DS_Store|\.user\.yml|~\$.*|\.~lock\..*#|\.eslintcache|\.dmypy\.json|\.nrepl-port|\.ninja_\w+|\.[\w.-]+[._]cache)$`,
  ].join('|'),
  'i',
)
const PACKAGES = /^(?:node_modules|bower_components|vendor|Pods|\.yarn|\.bundle|libdeps)$/
const OF_AGENTS = /(?:^|\/)\.(?:claude|codex|agents|opencode)(?:\/|$)/i
/**
 * Terraform has the states of its workspaces there, each in a folder, PlatformIO its builds, beside the libraries that it has
 * fetched, direnv, devenv and Pixi virtual environments, and 1C-Bitrix its backups of the whole site, beside other things.
 */
const IN_PARTS =
  /(?:^|\/)(?:terraform\.tfstate\.d(?:\/[^/]+)?|\.pio|\.direnv|\.devenv(?:\/state)?|\.pixi(?:\/envs)?|bitrix)$/
/**
 * Nix and Pixi have links there to what they keep elsewhere, and make them anew in a copy. Where a file stood in the place of one
 * Nix would fail.
 */
const LINKED_BY_TOOLS = /(?:^|\/)\.(?:direnv|devenv|pixi)\/[^/]+$/
/**
 * Git's own, DVC's cache, Claude Code's worktrees and locks, and the copies of a repository inside this one. By what Vagrant and
 * Test Kitchen note, an agent that begins anew would destroy the user's virtual machine, jj would work on his repository, and
 * Convex on the data of his server. By the number of a process (see `entriesOf`) it would end his servers.
 */
const NEVER =
  /(?:^|\/)(?:\.(?:git|jj|vagrant|kitchen|convex)(?:\/|$)|\.dvc\/cache$|\.claude\/(?:worktrees|[^/]*\.lock)$|[^/]+(?:-worktrees|\.pid)$)/i

/**
 * What Claude Code is to do later, such as every morning, and which of its programs does it. In a copy, and with the copy's paths,
 * it would be done once more: each pane would send the same report.
 */
const JOBS_OF_CLAUDE = /(?:^|\/)\.claude\/scheduled_tasks\.(?:json|lock)$/

/** `folders`: a path's folders, from the top. One that the copy has already holds tracked files, and is no output. */
const inOutputFolder = (copy: string, folders: readonly string[]) =>
  folders.some((name, at) => OUTPUTS.has(name.toLowerCase()) && !existsSync(join(copy, ...folders.slice(0, at + 1))))

const isBuildFolder = (folder: string) => BUILD_NOTES.some((note) => existsSync(join(folder, note)))

/** Unity makes it anew from the project's assets. */
const isLibraryOfUnity = (folder: string) =>
  basename(folder) === 'Library' && existsSync(join(folder, '..', 'ProjectSettings', 'ProjectVersion.txt'))

/** Other engines make these anew too; with the project's file that stands beside them. */
const OF_ENGINES: readonly (readonly [folder: RegExp, project: RegExp])[] = [
  [/^(?:Binaries|DerivedDataCache|Intermediate)$/, /\.u(?:project|plugin)$/],
  [/^\.godot$/, /^project\.godot$/],
]

/** Unreal's usual rules ignore what is in such a folder, and not the folder itself. */
function isOfEngine(root: string, path: string): boolean {
  const names = path.split('/')
  return names.some((name, at) => {
    const [, project] = OF_ENGINES.find(([folder]) => folder.test(name)) ?? []
    return (
      project !== undefined && readdirSync(join(root, ...names.slice(0, at))).some((beside) => project.test(beside))
    )
  })
}

/**
 * These frameworks make them anew; with the file that stands beside them. Brought into a copy, they would lead its pages to the
 * scripts of the user or of his Vite, each command of Laravel to his database, whatever it is told, Octane to his server, and Nx
 * to his daemon, for which his files stand for those of the copy.
 */
const OF_FRAMEWORKS: readonly (readonly [made: RegExp, project: string])[] = [
  [
    /^(.*\/)?(?:public\/hot|bootstrap\/cache\/[^/]+\.php|storage\/(?:framework\/\w+\/.+|logs\/octane-server-state\.json|debugbar(?:\/.+)?))$/,
    'artisan',
  ],
  [/^(.*\/)?(?:app\/assets\/builds|public\/(?:assets|(?:vite|packs)[\w-]*))(?:\/.+)?$/, 'bin/rails'],
  [/^(.*\/)?\.nx(?:\/workspace-data(?:\/.+)?)?$/, 'nx.json'],
  [/^(.*\/)?bitrix\/(?:backup|(?:managed_|stack_)?cache|html_pages|tmp)(?:\/.+)?$/, 'bitrix/modules'],
]

const isOfFramework = (root: string, path: string): boolean =>
  isOfHugo(root, path) ||
  OF_FRAMEWORKS.some(([made, project]) => {
    const [found, folder = ''] = made.exec(path) ?? []
    return found !== undefined && existsSync(join(root, folder, project))
  })

/**
 * To what it has built. Where the copy had a folder instead Bazel would make none, and an agent run what the user had built
 * before.
 */
const isLinkOfBazel = (root: string, path: string) =>
  basename(path).startsWith('bazel-') && !!lstatSync(join(root, path), { throwIfNoEntry: false })?.isSymbolicLink()

/** What else has this ending may be the result of a long calculation. */
const isOutlineOfLatex = (root: string, path: string) =>
  path.endsWith('.out') && existsSync(join(root, path.replace(/out$/, 'tex')))

const isOutputByName = (path: string) => OUTPUTS.has(basename(path).toLowerCase())

/** `path`: in the folder `root`. */
export const isOutput = (root: string, path: string): boolean =>
  isOutputByName(path) ||
  OF_BUILDS.test(basename(path)) ||
  isBuildFolder(join(root, path)) ||
  isOfCmake(join(root, path)) ||
  isLibraryOfUnity(join(root, path)) ||
  isOfEngine(root, path) ||
  isOutlineOfLatex(root, path) ||
  isLinkOfBazel(root, path) ||
  isOfFramework(root, path)

export const arePackages = (root: string, path: string): boolean =>
  path.split('/').some((name) => PACKAGES.test(name)) || PNP_MAP.test(path) || isEnvironment(join(root, path))

/**
 * The main folder's counterpart of this environment lies outside the project, as Poetry and Pipenv have it by default: what is
 * installed there isn't known.
 */
export const isKeptOutside = ({ repo, copy }: Places, path: string): boolean =>
  basename(path) === '.venv' && !existsSync(join(repo, path)) && hasOutsideEnvironments(join(copy, posix.dirname(path)))

/**
 * Results, in whatever folder: trained models, tables and arrays, the course of a training, documents and films, and applications
 * built for release with what makes reports of their crashes readable. JaCoCo writes a table with each build. For firmware see
 * `flashedWith` too.
 */
export const RESULTS = new RegExp(
  [
    String.raw`\.(?:pth?|ckpt|safetensors|onnx|gguf|h5|hdf5|keras|cbm|tflite|pkl|joblib|index|data-\d+-of-\d+)$`,
    String.raw`(?<!jacoco\w*)\.(?:csv|tsv|jsonl|feather|arrow|parquet|np[yz]|ipynb)$`,
    String.raw`\.(?:pdf|docx|xlsx|pptx|mp4|mov|webm)$`,
    String.raw`(?:^|\/)(?:events\.out\.tfevents\.|saved_model\.pb$|(?:pytorch|adapter)_model[^/]*\.bin$)`,
    String.raw`\.(?:apk|aab|ipa|symbols|dmg|msi|deb|rpm|appimage)$(?<!\/intermediates\/.*|debug[^/]*)`,
    String.raw`(?:\/outputs\/mapping\/.*\/mapping\.txt|setup[^/]*\.exe)$`,
    String.raw`(?:\.(?:elf|hex|uf2)|\/partition-table\.bin)$`,
  ].join('|'),
  'i',
)

/** Beside a program for a board lies all that is flashed with it. Elsewhere tools give their notes this ending too. */
export async function flashedWith(copy: string, path: string): Promise<string[]> {
  if (!path.endsWith('.elf')) return []
  const folder = posix.dirname(path)
  const names = await readdir(join(copy, folder))
  return names.filter((name) => name.endsWith('.bin')).map((name) => `${folder}/${name}`)
}

/** To folders such as `.next` only tools write, also copies of films. */
export const mayHoldResults = (root: string, path: string): boolean =>
  !arePackages(root, path) && !/^\.|cache/i.test(basename(path)) && !isLibraryOfUnity(join(root, path))

/**
 * Newer virtual environments have a `.gitignore` by which git ignores all that is in them, and names that one by one. In parts
 * they would lose their Python, which lies outside the project.
 */
function withWholeEnvironments(dir: string, ignored: readonly string[]): string[] {
  const rules = ignored.filter((path) => path.endsWith('/.gitignore'))
  const environments = rules.map(posix.dirname).filter((folder) => isEnvironment(join(dir, folder)))
  const isPart = (path: string) => environments.some((folder) => path.startsWith(`${folder}/`))
  return [...environments, ...ignored.filter((path) => !isPart(path))]
}

/** With what is in the folders of `IN_PARTS` one by one. */
async function inParts(dir: string, paths: readonly string[]): Promise<string[]> {
  const found: string[] = []
  for (const path of paths) {
    if (IN_PARTS.test(path) && (await entryAt(join(dir, path)))?.isDirectory()) {
      const names = await readdir(join(dir, path))
      found.push(
        ...(await inParts(
          dir,
          names.map((name) => `${path}/${name}`),
        )),
      )
    } else found.push(path)
  }
  return found
}

/**
 * With what is in agents' folders one by one: some files are settings, and some never belong into a copy. So it is with native
 * projects, which have their outputs among their sources. Worktrees that the user or an agent has made in there are no contents,
 * but checkouts of their own.
 */
export async function ignoredIn(dir: string): Promise<string[]> {
  const found: string[] = []
  const worktrees = (await worktreesWithin(dir, dir)).map((place) => relative(dir, place).replaceAll(sep, '/'))
  const { folders, files } = await ignoredEntries(dir)
  // To look for a project in each of a hundred thousand files would take seconds.
  const known = new Set(files)
  const waiting = (await inParts(dir, withWholeEnvironments(dir, [...folders, ...files]))).reverse()
  while (waiting.length > 0) {
    const path = waiting.pop()!
    if (worktrees.includes(path) || JOBS_OF_CLAUDE.test(path)) continue
    // So it would in each of a thousand folders that are something else by their names alone.
    const mayBeProject = !known.has(path) && !isOutputByName(path) && !PACKAGES.test(basename(path))
    const isProject =
      mayBeProject && isNativeProject(join(dir, path)) && !isOutput(dir, path) && !arePackages(dir, path)
    const hasParts =
      isProject ||
      (OF_AGENTS.test(path) && !NEVER.test(path)) ||
      worktrees.some((worktree) => worktree.startsWith(`${path}/`))
    if (hasParts && (await entryAt(join(dir, path)))?.isDirectory()) {
      waiting.push(...(await readdir(join(dir, path))).map((name) => `${path}/${name}`))
    } else found.push(path)
  }
  return found
}

/**
 * So many bytes of a copy are read to compare its files, since other steps of git in the project wait meanwhile. What is
 * beyond, such as data for a training, counts as being only there.
 */
const MOST_COMPARED = 256 * 1024 * 1024
/** To open a file takes as long as to read so many bytes. */
const OPENING_BYTES = 64 * 1024

/**
 * Answers a test that tells whether a file would be lost with the copy. The user may have the same in his own folder, and
 * builds of sites copy films and documents from among the sources, also under other names.
 */
export async function onlyHereIn({ repo, copy }: Places): Promise<(path: string) => Promise<boolean>> {
  const sources = (await filesOf(copy)).filter((path) => RESULTS.test(path)).map((path) => join(copy, path))
  const entries = await Promise.all(sources.map(entryAt))
  let left = MOST_COMPARED
  return async (path) => {
    const [own, main] = [join(copy, path), join(repo, path)]
    const entry = await entryAt(own)
    // A link, a folder that can't be read, or a name that is no UTF-8.
    if (!entry?.isFile()) return true
    const alike = sources.filter((_, at) => entries[at]?.size === entry.size)
    if ((await entryAt(main))?.size === entry.size) alike.push(main)
    const cost = Math.max(entry.size, OPENING_BYTES)
    if (alike.length === 0 || cost > left) return true
    left -= cost
    const [content = '', ...others] = await Promise.all([own, ...alike].map(contentOf))
    return !others.includes(content)
  }
}

/** The file itself, or those in the folder. One that can't be read whole stands for itself. What a link leads to stays. */
export async function filesAt(copy: string, path: string): Promise<string[]> {
  const place = join(copy, path)
  const entry = await entryAt(place)
  if (entry?.isSymbolicLink()) return []
  if (!entry?.isDirectory()) return [path]
  const entries = await readdir(place, { recursive: true, withFileTypes: true }).catch(() => undefined)
  const files = entries?.filter((each) => each.isFile()).map(({ parentPath, name }) => join(parentPath, name))
  return files?.map((file) => relative(copy, file).replaceAll(sep, '/')) ?? [path]
}

/**
 * What an agent has made in a task's copy and git ignores, such as reports and data. Not what can be had again: packages,
 * outputs of builds, and what tools keep in folders with a `.gitignore` of their own. For servers and skills see `hiddenWork`.
 */
export async function ignoredWork(places: Places): Promise<string[]> {
  const { copy } = places
  const ignored = await inParts(copy, await ignoredPaths(copy))
  const ofTools = ignored.filter((path) => basename(path) === '.gitignore').map((path) => `${posix.dirname(path)}/`)
  const isOwn = (path: string) =>
    !isInstalled(path) &&
    !OF_AGENTS.test(path) &&
    !ofTools.some((folder) => path.startsWith(folder)) &&
    !arePackages(copy, path)
  const isOfBuild = (path: string) =>
    path.split('/').some((name) => OUTPUTS.has(name.toLowerCase())) || isOutput(copy, path)
  const isOnlyHere = await onlyHereIn(places)
  const isInBin = builtByDotnet(copy, ignored)
  const found: string[] = []
  for (const path of ignored.filter(isOwn)) {
    const isBuilt = isOfBuild(path)
    if (isBuilt && !mayHoldResults(copy, path)) continue
    for (const file of await filesAt(copy, path)) {
      if ((isBuilt && !RESULTS.test(file)) || (await isInBin(file)) || !(await isOnlyHere(file))) continue
      found.push(isBuilt ? file : path)
      if (!isBuilt) break
    }
  }
  return found
}

export interface Needed {
  trees: Tree[]
  /** Folders with so many files that git ignores one by one that the rest of them stays out. */
  beyond: string[]
}

/** What git ignores in the main folder and a copy needs. */
export async function neededIn({ repo, copy }: Pick<PaneCopy, 'repo' | 'copy'>): Promise<Needed> {
  const needed: Tree[] = []
  const all = await ignoredIn(repo)
  const ofPods = all.flatMap((path) => sourcesOfPods(repo, path))
  const sources = new Set([...ofPods, ...(await misnamedAmong(repo, all))])
  const ignored = [...all.filter(isSettings), ...ofPods, ...all.filter((path) => !isSettings(path))]
  const beyond = new Set(ignored.slice(MOST_ENTRIES).map((path) => `${posix.dirname(path)}/*`))
  for (const path of ignored.slice(0, MOST_ENTRIES)) {
    if (NEVER.test(path)) continue
    const place = join(repo, path)
    const entry = await entryAt(place)
    // Where a link leads; nothing for a broken one.
    const target = entry?.isSymbolicLink() ? await stat(place).catch(() => undefined) : entry
    const isFolder = target?.isDirectory()
    if (!isFolder && !target?.isFile()) continue
    const names = path.split('/')
    const isBuilt = inOutputFolder(copy, isFolder ? names : names.slice(0, -1)) || OF_BUILDS.test(basename(path))
    if (isBuilt && !sources.has(path)) continue
    if (isOfFramework(repo, path) || isLinkOfBazel(repo, path) || isOfConan(place)) continue
    if (isFolder && (isBuildFolder(place) || isBinOfDotnet(place))) continue
    // A link of the same name in the last commit would lead out of the copy.
    if (!(await safeFile(copy, path).catch(() => undefined))) continue
    const kind = arePackages(repo, path) ? 'packages' : 'data'
    if (kind === 'data' && entry?.isSymbolicLink() && LINKED_BY_TOOLS.test(path)) continue
    needed.push({ path, kind })
  }
  return { trees: needed, beyond: [...beyond] }
}
