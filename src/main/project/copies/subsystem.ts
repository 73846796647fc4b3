import { statSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import { bringBackTakenOut, hooksEnvironment, whenUnlocked } from '#main/base/git'
import type { Subsystem } from '#main/base/subsystem'
import type { Continuation } from '#main/programs/continuation'
import type { PaneLinks } from '#main/programs/conversations'
import type { Harness } from '#main/programs/harness'
import type { LaunchStage, Terminals } from '#main/programs/terminals'
import type { Trash } from '#main/project/files'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { withDeadline } from '#shared/base'
import { isInside, isThere, pathKey, requireDisk } from '#shared/platform'
import { harnessOf } from '#shared/programs/harness'
import type { ParallelPaneView, UnreleasedWork } from '#shared/project/git'
import type { LoadedState } from '#shared/window/state'
import { createContents } from './contents/contents.ts'
import { taskPackages } from './contents/task-packages.ts'
import type { TreeCalls } from './contents/thread.ts'
import { whyShared } from './creation.ts'
import { hiddenWork, isInstalled } from './installed.ts'
import { installReleaseScript, sweepNotes } from './instructions.ts'
import { KnownPanes } from './known-panes.ts'
import { packLargeVersions } from './large-versions.ts'
import { createLaunchTrust } from './launch-trust.ts'
import { joinMemory } from './memory.ts'
import { followProject, tellOfBranch } from './own-branch.ts'
import { PaneCopies } from './pane-copies.ts'
import { beginningOf, type PaneCopy, placeToGoOn } from './pane-copy.ts'
import { bringRules, changeInCopies } from './project-changes.ts'
import { requireAttached } from './reattachment.ts'
import { createRegistry } from './registry.ts'
import { ReleaseQueue } from './release-queue.ts'
import { unreleasedWork, workOnlyIn } from './removal.ts'
import { bringAfterRewind } from './rewind.ts'
import { workUnseen } from './work-inside.ts'
import { bringToWorktrees, joinProject, restorePackages } from './worktrees.ts'
import { removeBuildsOfXcode } from './xcode.ts'

/** A pane that is moved, or closed by mistake, is back within this time. */
const CLEAN_UP_AFTER_MS = 20_000
/** So long somebody who closes a pane waits for git at most. */
const ANSWER_MS = 2000

export interface CopiesDeps {
  shell: Pick<Shell, 'broadcast' | 'trusts'>
  stored: Pick<ProfileData, 'on'>
  terminals: Pick<Terminals, 'on' | 'has' | 'notePane'>
  harness: Pick<Harness, 'askedBeforeStart' | 'on'>
  trees: TreeCalls
  continuation: Pick<Continuation, 'goesOn'>
  conversations: { panes: Pick<PaneLinks, 'folderOf'> }
  trash: Trash
}

/** Each agent of a project works in a copy of its own, and they take turns at releasing into the main folder. */
export function createCopies(deps: CopiesDeps) {
  const { shell, stored, terminals, harness, trees, continuation, conversations, trash } = deps
  const { goesOn } = continuation
  const contents = createContents(trees)
  const packages = taskPackages(trees)
  const registry = createRegistry()
  const panes = new KnownPanes()
  /** Panes whose agent asks the user in the middle of its turn. */
  const asking = new Set<string>()
  /** When the agents that rest now have started, or ended their turns. */
  const restsSince = new Map<string, number>()
  /** By pane: when the settings of its project were saved that its copy has followed amid a turn. */
  const permissionsOf = new Map<string, number>()
  let timer: NodeJS.Timeout | undefined
  let cleaning: Promise<void> | undefined

  function parallelViews(): ParallelPaneView[] {
    const paneIds = new Set([...registry.copies.keys(), ...registry.phases.keys(), ...registry.withoutCopy.keys()])
    return [...paneIds].map((paneId) => {
      const copy = registry.copies.get(paneId)
      const place = copy
        ? {
            copyPath: copy.cwd,
            mainPath: copy.repo,
            lastReleaseAt: copy.lastRelease?.at,
            beginning: beginningOf(copy) || undefined,
          }
        : { noCopy: registry.withoutCopy.get(paneId) }
      const closed = copy && !panes.has(paneId) && { closed: copy.title ?? panes.titleOf(paneId) }
      return { paneId, inCopy: !!copy, ...place, ...closed, ...queue.phaseOf(paneId) }
    })
  }
  const changed = () => shell.broadcast('parallel:state', parallelViews())

  const queue = new ReleaseQueue({
    registry,
    contents,
    changed,
    alive: (paneId) => terminals.has(paneId) || goesOn(paneId),
    titleOf: (paneId) => panes.titleOf(paneId),
    folderOf: (paneId) => panes.folderOf(paneId),
  })
  const copies = new PaneCopies({
    registry,
    contents,
    panes,
    terminals,
    conversations,
    trash,
    changed,
    moved: (paneId, cwd) => shell.broadcast('parallel:paneCwd', { paneId, cwd }),
    removed: (paneId) => queue.forgetPhase(paneId),
  })

  async function unreleasedIn(paneIds: readonly string[]): Promise<UnreleasedWork[]> {
    await registry.loaded()
    const found = await Promise.all(
      paneIds.map(async (paneId) => {
        const copy = registry.copies.get(paneId)
        if (!copy) return []
        const work = requireAttached(copy).then(() => workOnlyIn(copy))
        const amount = await withDeadline(work, ANSWER_MS, () => undefined).catch(() => undefined)
        return amount && amount.files + amount.commits === 0 ? [] : [{ paneId, amount }]
      }),
    )
    return found.flat()
  }

  /** Copies keep their names when they follow a project that was moved, and a conversation may name the old place for good. */
  async function whereToGoOn(folder: string) {
    await registry.loaded()
    const [, name, inside = ''] = /-worktrees[\\/](p-[0-9a-f]{12})(?=[\\/]|$)(.*)$/.exec(folder) ?? []
    const followed = [...registry.copies.values()].find(({ copy }) => basename(copy) === name)
    const place = await placeToGoOn(followed && !(await isThere(folder)) ? followed.copy + inside : folder)
    return { folder: await panes.asOpened(place.folder), project: await panes.asOpened(place.project) }
  }

  /** What the user has changed in the project since is what he talks about. */
  async function userAnswered(copy: PaneCopy, amidTurn: boolean) {
    const [rested, now] = [restsSince.get(copy.paneId), Date.now()]
    restsSince.delete(copy.paneId)
    // A release that the agent asks for meanwhile comes after it.
    const brought = queue.commands.run(copy.paneId, async () => {
      try {
        // Another account that can't see the copy may have taken it for gone, and the agent would be without git.
        await requireAttached(copy)
        // First: it gives way to an agent that has begun to write.
        if (!amidTurn) {
          const bring = async () => rested && (await bringAfterRewind(copy, [rested, now]))
          await bring().catch((error: unknown) =>
            console.warn(`[parallel] после отката в ${copy.copy} остались прежние файлы:`, error),
          )
          await whenUnlocked(() => followProject(copy, registry.save))
        } else await bringRules(copy)
      } finally {
        // Such as a key that the agent has asked him for.
        await contents.bringSettings(copy)
      }
    })
    await brought.catch((error: unknown) => console.warn(`[parallel] копия ${copy.copy} не обновлена:`, error))
  }

  /** The user may see what an agent is about to do, and forbid it in the project's settings. */
  function followPermissions(paneId: string) {
    const copy = registry.copies.get(paneId)
    if (!copy) return
    const settings = join(copy.repo, relative(copy.copy, copy.cwd), '.claude/settings.json')
    const savedAt = statSync(settings, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (permissionsOf.get(paneId) === savedAt) return
    permissionsOf.set(paneId, savedAt)
    void queue.commands.run(paneId, () => bringRules(copy))
  }

  /** The end of a turn may be told more than once. */
  function noteRest(paneId: string) {
    if (!asking.has(paneId) && !restsSince.has(paneId)) restsSince.set(paneId, Date.now())
  }

  /** A release is no news any more once the agent has done something new. */
  async function turnEnded(copy: PaneCopy) {
    const { paneId } = copy
    noteRest(paneId)
    const phase = queue.phaseOf(paneId)
    // It asks no more, and the user may want it to.
    if (phase?.phase === 'queued') queue.forgetPhase(paneId)
    if (phase?.phase !== 'released') return
    const work = requireAttached(copy).then(() => unreleasedWork(copy))
    const { files, commits } = await work.catch(() => ({ files: 0, commits: 0 })) // then the badge stays as it is
    if (files + commits === 0 || queue.phaseOf(paneId) !== phase) return
    queue.forgetPhase(paneId)
  }

  const cleanupClosed = () => copies.closed.cleanUp()
  const stop = () => clearTimeout(timer)
  /** Only a state starts a clean-up: without one every pane would look closed. */
  function parallelOnState(state: LoadedState) {
    panes.take(state)
    stop()
    timer = setTimeout(() => {
      cleaning = cleanupClosed()
    }, CLEAN_UP_AFTER_MS).unref()
  }

  stored.on('workspacesLoaded', parallelOnState)
  stored.on('workspacesLoaded', ({ workspaces }) => {
    for (const { root } of workspaces) {
      const broughtBack = requireDisk(root).then(() => bringBackTakenOut(root))
      broughtBack.catch(() => {}) // most often it has no git
    }
  })
  stored.on('workspacesSaved', parallelOnState)
  terminals.on('spawned', ({ options: { paneId } }) => {
    noteRest(paneId)
    if (!goesOn(paneId)) queue.programEnded(paneId)
  })
  terminals.on('exited', ({ paneId }) => {
    asking.delete(paneId)
    queue.programEnded(paneId)
    const copy = registry.copies.get(paneId)
    if (copy) void turnEnded(copy)
  })
  terminals.on('suspended', (paneId) => queue.programEnded(paneId))
  terminals.on('removed', (paneId) => panes.noteClosed(paneId))
  terminals.on('gone', (paneId) => {
    restsSince.delete(paneId)
    permissionsOf.delete(paneId)
    panes.forget(paneId)
  })
  harness.on('status', ({ paneId, status, error }) => {
    const copy = registry.copies.get(paneId)
    const goesOnWithTurn = asking.delete(paneId)
    // A limit or a lost login has ended the turn.
    if (status === 'waiting' && !error) asking.add(paneId)
    if (!copy) return
    if (status === 'working') {
      if (!goesOnWithTurn) tellOfBranch(copy)
      return void userAnswered(copy, goesOnWithTurn)
    }
    void joinMemory([copy])
    void turnEnded(copy)
  })

  harness.on('beganAnew', (paneId, folder) => {
    copies
      .beganAnew(paneId, folder)
      .catch((error: unknown) => console.warn('[parallel] агент не узнал о своей копии:', error))
  })

  harness.on('claudeHook', ({ paneId, event, source, sessionId }) => {
    if (event === 'PreToolUse' || event === 'PostToolUse') return followPermissions(paneId)
    if (event !== 'SessionStart' || source !== 'resume') return
    copies
      .wentOnWith(paneId, sessionId)
      .catch((error: unknown) => console.warn('[parallel] агент не узнал, где работа разговора:', error))
  })

  const trust = createLaunchTrust({
    registry,
    terminals,
    trusts: shell.trusts,
    askedBeforeStart: harness.askedBeforeStart,
    stepsFor: (options) => copies.stepsFor(options),
  })
  const stages = {
    trust: { name: 'trust', run: trust },
    parallel: { name: 'parallel', run: (launch) => copies.parallelRouteSpawn(launch) },
    worktree: {
      name: 'worktree',
      async run(launch) {
        const { options, extras } = launch
        await restorePackages(packages, options.cwd)
        // The git of the user's own shell works as in any other terminal.
        if (harnessOf(options)) Object.assign(extras.env, await hooksEnvironment(options.cwd, extras.env))
        return joinProject(launch, panes)
      },
    },
  } satisfies Record<string, LaunchStage>
  const subsystem = {
    requests: {
      'parallel:list': () => registry.loaded().then(parallelViews),
      'parallel:obstacle': whyShared,
      'parallel:unreleased': unreleasedIn,
      'parallel:instructions': (paneId) => copies.untoldInstructions(paneId),
      'parallel:placeToGoOn': whereToGoOn,
    },
    stages,
    start: [
      { name: 'parallel', after: ['window'], run: installReleaseScript },
      // By then it is known which programs have outlived the last run, and no new one has started.
      { name: 'releases', after: ['ptyd'], run: () => queue.forgetLost() },
    ],
    upkeep: [
      { name: 'pane-notes', run: () => sweepNotes((paneId) => panes.has(paneId) || terminals.has(paneId)) },
      { name: 'builds-of-xcode', run: removeBuildsOfXcode },
      {
        name: 'task-packages',
        keeps: true,
        // A shell may stay open for weeks.
        async run() {
          for (const folder of panes.folders()) await restorePackages(packages, folder)
        },
      },
      {
        name: 'large-versions',
        keeps: true,
        async run() {
          for (const root of panes.roots()) {
            await packLargeVersions(root).catch((error: unknown) => console.warn(`[parallel] git в ${root}:`, error))
          }
        },
      },
    ],
    quit: {
      first: [{ name: 'parallel', run: stop }],
      kills: [{ name: 'parallel', run: () => cleaning }],
    },
  } satisfies Subsystem

  return {
    ...subsystem,
    cleanupClosed,
    stop,
    /**
     * Runs a change of these files or folders of a project, named by their paths in it, and brings what came of it
     * into the copies and worktrees that agents work in. A copy whose agent has changed one of them keeps its own.
     */
    async changeProject<T>(root: string, paths: readonly string[], change: () => Promise<T>): Promise<T> {
      await registry.loaded()
      // Where it has been moved away, the change would make a new folder with nothing else in it.
      if (!(await isThere(root))) throw new Error(`Папки проекта больше нет на месте: ${root}`)
      try {
        return await changeInCopies(() => registry.copies.values(), root, paths, change)
      } finally {
        await bringToWorktrees(root, panes)
      }
    },
    /** Joins the notes of a project, or of the project of a copy, with those of all its copies. Never rejects. */
    async joinMemory(root: string): Promise<void> {
      await registry.loaded()
      const all = [...registry.copies.values()]
      const repo = all.find(({ repo, copy }) => isInside(repo, root) || isInside(copy, root))?.repo
      const own = all.filter((copy) => copy.repo === repo)
      const there = await Promise.all(own.map(({ copy }) => isThere(copy)))
      await joinMemory(own.filter((_, at) => there[at]))
    },
    /** Where the folder lies in a copy: brings there what has changed in `.env` and the like of the project since. */
    async refreshSettings(folder: string): Promise<void> {
      await registry.loaded()
      const copy = [...registry.copies.values()].find((each) => isInside(each.copy, folder))
      if (copy) await contents.bringSettings(copy)
    },
    /** See `hiddenWork`, also for the copies of panes. */
    async hiddenWork(worktree: string): Promise<string[]> {
      await registry.loaded()
      const copy = [...registry.copies.values()].find((each) => pathKey(each.copy) === pathKey(worktree))
      if (!copy) return hiddenWork(worktree)
      return [...(await contents.onlyHere(copy)).filter(isInstalled), ...(await workUnseen(copy))]
    },
    titleOf: (paneId: string): string => panes.titleOf(paneId),
    /** Answers a command of the release script. */
    parallelHandle: queue.handle.bind(queue),
  }
}

export type Copies = ReturnType<typeof createCopies>
