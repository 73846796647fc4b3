import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { serialQueues } from '#shared/base'
import { hasChangedSince } from '../working-tree.ts'
import { broughtInto, installationsIn, isOfSameLock, lackingIn, noteBrought, noteInCopy } from './brought.ts'
import { isKeptOutside, neededIn } from './listing.ts'
import { removePackages } from './own-packages.ts'
import { withoutVersion } from './packages.ts'
import type { TreeCalls } from './thread.ts'
import type { Places } from './tree-calls.ts'
import type { Tree, TreesOutcome } from './trees.ts'

/**
 * Husky writes its folder when the project's packages are installed, and Nix makes pre-commit's settings as a link. Without them
 * the agent's commits fail, or leave out the project's hooks.
 */
const OF_HOOKS = /(?:^|\/)\.husky\/_(?:\/|$)|^\.pre-commit-config\.yaml$/

/**
 * The installation of a Python project writes its version and what it has compiled among the sources. Without them nothing could
 * import these.
 */
const OF_PYTHON = /(?:^|\/)_{0,2}version_{0,2}\.py$|\.(?:cpython-[\w-]+|abi3)\.so$|\.pyd$/

const holdsPackages = ({ kind }: Tree) => kind === 'packages'

/** What installers have written. */
const installedFor = async (places: Places): Promise<Tree[]> =>
  (await neededIn(places)).trees.filter(
    (tree) => holdsPackages(tree) || OF_HOOKS.test(tree.path) || OF_PYTHON.test(tree.path),
  )

/** By the folder that gets them. */
const queues = serialQueues()

/** Installed packages for the copies of tasks, which have settings and data in other ways than those of panes. */
export function taskPackages(calls: TreeCalls) {
  return {
    /**
     * What brings a copy the packages that it lacks, and those that have changed in the main folder since, unless somebody
     * has installed others in the copy. Nothing when it has all. `former`: a copy whose work goes on in this one, with what
     * was installed there. `isFollowing`: what has changed in the main folder is meant for the copy too. `sub`: where the
     * user's workspace lies in the repository. The answer names what stays out.
     */
    async newIn(
      { repo, copy }: Places,
      { former = repo, isFollowing = true, sub = '' } = {},
    ): Promise<(() => Promise<string[]>) | undefined> {
      const isFirst = former === repo
      const findLacking = async () => {
        const places = { repo: former, copy }
        const ofFormer: Tree[] = []
        for (const tree of isFirst ? [] : await lackingIn(calls, places, await installedFor(places))) {
          if (await isOfSameLock(places, tree.path)) ofFormer.push(tree)
        }
        const taken = new Set(ofFormer.map(({ path }) => path))
        const lacking = await lackingIn(calls, { repo, copy }, await installedFor({ repo, copy }), isFollowing)
        return { ofFormer, ofMain: lacking.filter(({ path }) => !taken.has(path)) }
      }
      const found = await findLacking()
      if (found.ofFormer.length + found.ofMain.length === 0) return undefined

      const bring = async (from: string, trees: readonly Tree[], noted = (outcome: TreesOutcome) => outcome) => {
        if (trees.length === 0) return []
        const outcome = await calls.bringTrees({ repo: from, copy, trees, sub })
        await noteBrought(copy, noted(outcome))
        return [...outcome.leftOut, ...outcome.noRoom]
      }
      return () =>
        queues.run(copy, async () => {
          // A copying that was under way may have brought them.
          const { ofFormer, ofMain } = await findLacking()
          const before = isFirst ? [] : (await broughtInto(former)).trees
          // They go on following the main folder, from where the former copy did.
          const asBefore = (outcome: TreesOutcome) => ({
            ...outcome,
            brought: before.filter(({ path }) => outcome.brought.some((tree) => tree.path === path)),
          })
          return [...(await bring(former, ofFormer, asBefore)), ...(await bring(repo, ofMain))]
        })
    },

    /**
     * What is installed in the copy and was never in the main folder, as names with versions where they tell them. `isSetUp`:
     * the project's own commands have installed it there, and not the agent.
     */
    async missingInMain({ repo, copy }: Places, isSetUp: boolean): Promise<string[]> {
      const brought = new Map((await broughtInto(copy)).trees.map(({ path, packages }) => [path, packages]))
      const folders = (await installedFor({ repo: copy, copy: repo }))
        .filter((tree) => holdsPackages(tree) && !isKeptOutside({ repo, copy }, tree.path))
        .map(({ path }) => path)
      const installed = await calls.installedIn(folders.flatMap((path) => [join(repo, path), join(copy, path)]))
      const missing = folders.flatMap((path, at) => {
        const [main = [], own = []] = installed.slice(at * 2)
        // Whoever has installed nothing there runs the project elsewhere, or knows that he has to: no news with each task.
        if (isSetUp && main.length === 0) return []
        const before = brought.get(path)
        // What was installed anew may have newer versions without any need.
        const nameOf = (entry: string) => (before ? entry : withoutVersion(entry))
        const known = new Set([...main, ...(before ?? [])].map(nameOf))
        return own.filter((entry) => !known.has(nameOf(entry)))
      })
      return [...new Set(missing)]
    },

    /**
     * What was installed in a copy goes with its work to the main folder, which is a copy itself: others begin from there. It
     * keeps its own when it has got some since that the copy lacks.
     */
    async handOver({ repo, copy }: Places): Promise<void> {
      const { trees } = await broughtInto(copy)
      const installations = await installationsIn(calls, { repo, copy }, trees)
      const changed = installations.filter(({ before, main, own }) => {
        const has = new Set([...before, ...own].flat())
        return !isDeepStrictEqual(own, before) && main.flat().every((name) => has.has(name))
      })
      const paths = new Set(changed.flatMap((installation) => installation.trees.map(({ path }) => path)))
      const back = { repo: copy, copy: repo }
      const isNew = ({ path }: Tree) => paths.has(path) || !existsSync(join(repo, path))
      const handed = (await installedFor(back)).filter(isNew)
      // Not noted: there they count as installed by its own agent, and the user's don't take their place.
      if (handed.length > 0) await queues.run(repo, () => calls.bringTrees({ ...back, trees: handed }))
    },

    /** Takes them out of a copy in which nobody has worked since then, if the main folder can restore all of them. */
    async saveRoom({ repo, copy }: Places, unusedSince: number): Promise<void> {
      await queues.run(copy, async () => {
        const { trees, usedAt = 0, restoredFrom } = await broughtInto(copy)
        const present = trees.filter((tree) => holdsPackages(tree) && existsSync(join(copy, tree.path)))
        // Whoever has needed them again may go on there, and a shell that waits for him shows in no other way.
        if (present.length === 0 || usedAt > unusedSince || present.some(({ at }) => at > unusedSince)) return
        if (await hasChangedSince(copy, unusedSince)) return
        // First, since the removal takes a while and may be cut off.
        await noteInCopy(copy, { restoredFrom: repo })
        if (!(await removePackages(calls, { repo, copy }))) await noteInCopy(copy, { restoredFrom })
      })
    },

    /** For whoever uses the copy: restores what `saveRoom` has taken out, and keeps the rest from it. */
    async restore(copy: string): Promise<void> {
      // They may just be on their way out.
      await queues.run(copy, async () => {
        const { trees, restoredFrom: repo } = await broughtInto(copy)
        const packages = trees.filter(holdsPackages)
        if (packages.length === 0) return
        await noteInCopy(copy, { usedAt: Date.now() })
        if (!repo) return
        const findGone = () => packages.filter(({ path }) => !existsSync(join(copy, path)))
        const gone = findGone()
        if (gone.length > 0)
          await noteBrought(copy, await calls.bringTrees({ repo, copy, trees: gone, isReturn: true }))
        // What the user deletes there himself must not come back.
        if (findGone().length === 0) await noteInCopy(copy, { restoredFrom: undefined })
      })
    },
  }
}

export type TaskPackages = ReturnType<typeof taskPackages>
