// What a copy holds beside its commits: packages, settings and data that git ignores. All of it is the copy's own.
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join, relative, sep } from 'node:path'
import { databaseOf, isOfDatabase } from '#main/base/git'
import { MEMORY_FOLDER } from '#shared/project/notes'
import { forgetLinks, unversionedAmong } from '../excludes.ts'
import type { PaneCopy } from '../pane-copy.ts'
import { type WorkApart, workApart, workInside, workUnseen } from '../work-inside.ts'
import { entryAt } from '../working-tree.ts'
import { broughtInto, lackingIn, noteBrought, watched } from './brought.ts'
import { removeCompiled } from './compiled.ts'
import { builtByDotnet } from './dotnet.ts'
import { shareCacheOfDvc } from './dvc.ts'
import {
  arePackages,
  flashedWith,
  ignoredIn,
  isOutput,
  mayHoldResults,
  neededIn,
  onlyHereIn,
  RESULTS,
} from './listing.ts'
import { misnamedAmong } from './misnamed.ts'
import { isOfMissingProject } from './native-projects.ts'
import { type NewPackages, newPackages, removePackages } from './own-packages.ts'
import { CopySettings, isFollowing, isSettings, textsIn } from './settings.ts'
import { releaseKeys } from './signing-keys.ts'
import { isNoteOfTerraform, otherEnvironments } from './terraform.ts'
import type { TreeCalls } from './thread.ts'

export interface ReleasedContents {
  /** settings files that went to the main folder with what the agent has changed in them, and keys that it has made */
  settings: string[]
  /** those of them that only the application's own rules keep out of git, by their names */
  unversioned: string[]
  /** those that the user has changed too, in the same places */
  settingsInTheWay: string[]
  /** those in which the user's own values stayed */
  settingsKept: string[]
  /** installed in the copy and not in the main folder */
  packages: NewPackages[]
  /** where Terraform would build elsewhere from the main folder */
  environments: string[]
  /** new ones that git ignores only for the name of their folder: see `misnamedAmong` */
  sources: string[]
  /** those of the main folder that the agent has otherwise */
  databases: string[]
  /** those inside the project in which the agent has worked */
  repositories: string[]
  /** new files in the folders of repositories that the copy doesn't have */
  unseen: string[]
  /** the agent's own worktrees with work that the project lacks */
  worktrees: WorkApart[]
  /** other files and folders that git ignores and the agent has changed: they stay in the copy */
  staying: string[]
}

const isLink = async (path: string) => !!(await entryAt(path))?.isSymbolicLink()

/** The path itself and the folders above it. */
const withFolders = (path: string): string[] => path.split('/').map((_, at, names) => names.slice(0, at + 1).join('/'))

/** Notes go to the main folder by themselves. */
const isOfMemory = (path: string) => path.split('/').includes(MEMORY_FOLDER)

const DATA_OF_NX = /(?<=(?:^|\/)\.nx)(?:\/workspace-data)?$/
const OF_TOOLS = new RegExp(String.raw`${DATA_OF_NX.source}|(?:^|\/)(?:\.dmypy\.json|\.nrepl-port|bazel-[^/]+)$`)

/**
 * An older version has brought these, and with them the addresses of the user's daemons and what Bazel had built for him. What
 * tools have made in the copy itself is newer.
 */
async function forgetToolsOfUser({ repo, copy }: PaneCopy): Promise<void> {
  const { trees } = await broughtInto(copy)
  for (const { path, at } of trees) {
    if (!OF_TOOLS.test(path) || !isOutput(repo, path)) continue
    const entry = await entryAt(join(copy, path.replace(DATA_OF_NX, '/workspace-data/d/server-process.json')))
    if (!entry || Math.floor(entry.ctimeMs) > at) continue
    await rm(join(copy, path), { recursive: true, force: true }).catch(() => {}) // in use: another time
  }
}

export function createContents(calls: TreeCalls) {
  async function bringSettings(paneCopy: PaneCopy): Promise<void> {
    const { repo, copy } = paneCopy
    const paths = (await neededIn(paneCopy)).trees.map(({ path }) => path)
    const named = paths.filter((path) => isSettings(path) || isFollowing(path))
    await new CopySettings(paneCopy).bring(named.filter((path) => !isOfMissingProject(repo, copy, path)))
  }

  async function bringAll(paneCopy: PaneCopy): Promise<void> {
    const { repo, copy, cwd } = paneCopy
    await shareCacheOfDvc(paneCopy)
    await forgetToolsOfUser(paneCopy)
    const { trees: needed, beyond } = await neededIn(paneCopy)
    await new CopySettings(paneCopy).bring(needed.map(({ path }) => path))
    const trees = await lackingIn(calls, paneCopy, needed)
    if (trees.length === 0) return forgetLinks(repo)
    const outcome = await calls.bringTrees({
      repo,
      copy,
      trees,
      sub: relative(copy, cwd).replaceAll(sep, '/'),
      isReturn: paneCopy.isEmptied,
    })
    await noteBrought(copy, { ...outcome, leftOut: [...outcome.leftOut, ...beyond] })
    const links = await Promise.all(paneCopy.links.map(isLink))
    paneCopy.links = paneCopy.links.filter((_, at) => links[at])
    await forgetLinks(repo)
  }

  /** Files that git ignores and only the copy has as they are. Without packages, settings and outputs. */
  async function ownData(
    paneCopy: PaneCopy,
    ignored: readonly string[],
    misnamed: ReadonlySet<string>,
  ): Promise<string[]> {
    const { repo, copy } = paneCopy
    const named = await textsIn(
      copy,
      ignored.filter((path) => isSettings(path) || isFollowing(path)),
    )
    const changed = await new CopySettings(paneCopy).changed(named)
    const settings = new Set(named.filter((path) => isSettings(path) || !changed.includes(path)))
    const isData = (path: string) =>
      !settings.has(path) && !arePackages(copy, path) && (misnamed.has(path) || !isOutput(copy, path))
    const isBuilt = builtByDotnet(copy, ignored)
    const own: string[] = []
    for (const path of await calls.onlyInCopy({ repo, copy }, await watched(copy, ignored.filter(isData)))) {
      if (!(await isBuilt(path))) own.push(path)
    }
    return own
  }

  /** Build outputs go with the copy, results don't. */
  async function ownResults(paneCopy: PaneCopy, ignored: readonly string[]): Promise<string[]> {
    const { repo, copy } = paneCopy
    const isPlace = (path: string) => isOutput(copy, path) && mayHoldResults(copy, path)
    const results = await calls.onlyInCopy({ repo, copy }, await watched(copy, ignored.filter(isPlace)), RESULTS)
    const isOnlyHere = await onlyHereIn(paneCopy)
    const own: string[] = []
    for (const path of results) if (await isOnlyHere(path)) own.push(path, ...(await flashedWith(copy, path)))
    return own
  }

  return {
    /**
     * Brings what the copy lacks, and what has changed in the main folder since and not in the copy. Never rejects: a copy
     * without some of it is still of use.
     */
    async bring(paneCopy: PaneCopy): Promise<void> {
      await bringAll(paneCopy).catch((error: unknown) =>
        console.warn(`[parallel] копия ${paneCopy.copy} без части файлов вне git:`, error),
      )
    },
    /** Only the settings, which takes no time. Never rejects. */
    async bringSettings(paneCopy: PaneCopy): Promise<void> {
      await bringSettings(paneCopy).catch((error: unknown) =>
        console.warn(`[parallel] настройки не дошли до копии ${paneCopy.copy}:`, error),
      )
    },
    /**
     * With a release, asked for from `folder`: brings the settings that the agent has changed to the main folder, and tells what
     * stays behind.
     */
    async release(paneCopy: PaneCopy, folder: string): Promise<ReleasedContents> {
      const ignored = await ignoredIn(paneCopy.copy)
      const { released, inTheWay, kept } = await new CopySettings(paneCopy).release(ignored)
      const told = ignored.filter((path) => !isOfMemory(path) && !isNoteOfTerraform(path))
      const misnamed = await misnamedAmong(paneCopy.copy, told)
      const [installed, own] = await Promise.all([
        newPackages(calls, paneCopy, ignored),
        ownData(paneCopy, told, misnamed),
      ])
      const keys = await releaseKeys(paneCopy, own)
      const databases = new Set<string>()
      for (const path of own) {
        if (await isOfDatabase(paneCopy.repo, databaseOf(path))) databases.add(databaseOf(path))
      }
      const isStaying = (path: string) => !keys.includes(path) && !databases.has(databaseOf(path))
      // There may be tens of thousands of both.
      const inside = await workInside(paneCopy)
      const isInside = (path: string) => inside.some((repository) => path.startsWith(`${repository.path}/`))
      const changed = new Set(own.filter((path) => isStaying(path) && !isInside(path)).flatMap(withFolders))
      const data = ignored.filter((path) => changed.has(path))
      // What the user has there too, and doesn't commit, is for him to decide about.
      const sources = data.filter((path) => misnamed.has(path) && !existsSync(join(paneCopy.repo, path)))
      const isGenerated = (name: string) => name.startsWith('.')
      const generated = installed.flatMap(({ folder, packages }) =>
        packages.filter(isGenerated).map((name) => `${folder}/${name}`),
      )
      const packages = installed
        .map(({ folder, packages }) => ({ folder, packages: packages.filter((name) => !isGenerated(name)) }))
        .filter(({ packages }) => packages.length > 0)
      return {
        settings: [...released, ...keys],
        unversioned: await unversionedAmong(paneCopy.copy, released),
        settingsInTheWay: inTheWay,
        settingsKept: kept,
        packages,
        environments: await otherEnvironments(paneCopy, ignored),
        databases: [...databases],
        sources,
        repositories: inside.filter(({ files, commits }) => files + commits > 0).map(({ path }) => path),
        unseen: await workUnseen(paneCopy),
        worktrees: await workApart(paneCopy, 'inTarget', folder),
        staying: [...data.filter((path) => !sources.includes(path)), ...generated],
      }
    },
    /** Files that no release took along and that exist nowhere else: removing the copy must not lose them. */
    async onlyHere(paneCopy: PaneCopy): Promise<string[]> {
      // Without its rules git would take the files beside a .gitignore for new work.
      const ignored = (await ignoredIn(paneCopy.copy)).filter((path) => basename(path) !== '.gitignore')
      const settings = await new CopySettings(paneCopy).changed(ignored.filter(isSettings))
      const misnamed = await misnamedAmong(paneCopy.copy, ignored)
      const outputs = ignored.filter((path) => !misnamed.has(path))
      const [data, results] = [await ownData(paneCopy, ignored, misnamed), await ownResults(paneCopy, outputs)]
      return [...new Set([...settings, ...data, ...results])]
    },
    /** Removes what compilers make anew, and the installed packages: see `removePackages`. */
    async saveRoom(paneCopy: PaneCopy): Promise<boolean> {
      await removeCompiled(paneCopy.copy)
      return removePackages(calls, paneCopy)
    },
    /** What was too large to be copied, or not readable. */
    async leftOut({ copy }: PaneCopy): Promise<string[]> {
      const { leftOut, noRoom } = await broughtInto(copy)
      // The agent may have installed them since.
      return [...leftOut, ...noRoom.filter((path) => !existsSync(join(copy, path)))]
    },
  }
}

export type Contents = ReturnType<typeof createContents>
