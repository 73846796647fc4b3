import type { Subsystem } from '#main/base/subsystem'
import type { Harness } from '#main/programs/harness'
import type { LaunchStage, Terminals } from '#main/programs/terminals'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import type { ParallelPaneView } from '#shared/project/git'
import type { LoadedState } from '#shared/window/state'
import { installReleaseScript } from './instructions.ts'
import { KnownPanes } from './known-panes.ts'
import { createLaunchTrust } from './launch-trust.ts'
import { PaneCopies } from './pane-copies.ts'
import { changeInCopies } from './project-changes.ts'
import { createRegistry } from './registry.ts'
import { ReleaseQueue } from './release-queue.ts'

/** A pane that is moved, or closed by mistake, is back within this time. */
const CLEAN_UP_AFTER_MS = 20_000

export interface CopiesDeps {
  shell: Pick<Shell, 'broadcast' | 'trusts'>
  stored: Pick<ProfileData, 'on'>
  terminals: Pick<Terminals, 'on' | 'has' | 'notePane'>
  harness: Pick<Harness, 'askedBeforeStart'>
}

/** Each agent of a project works in a copy of its own, and they take turns at releasing into the main folder. */
export function createCopies({ shell, stored, terminals, harness }: CopiesDeps) {
  const registry = createRegistry()
  const panes = new KnownPanes()
  let timer: NodeJS.Timeout | undefined
  let cleaning: Promise<void> | undefined

  function parallelViews(): ParallelPaneView[] {
    return [...new Set([...registry.copies.keys(), ...queue.phases.keys()])].map((paneId) => {
      const copy = registry.copies.get(paneId)
      const place = copy && { copyPath: copy.cwd, mainPath: copy.repo, lastReleaseAt: copy.lastRelease?.at }
      return { paneId, inCopy: !!copy, ...place, ...queue.phases.get(paneId) }
    })
  }
  const changed = () => shell.broadcast('parallel:state', parallelViews())

  const queue = new ReleaseQueue({
    registry,
    changed,
    alive: terminals.has,
    titleOf: (paneId) => panes.titleOf(paneId),
    folderOf: (paneId) => panes.folderOf(paneId),
  })
  const copies = new PaneCopies({
    registry,
    panes,
    terminals,
    changed,
    moved: (paneId, cwd) => shell.broadcast('parallel:paneCwd', { paneId, cwd }),
    removed: (paneId) => queue.phases.delete(paneId),
  })

  const cleanupClosed = () => copies.cleanupClosed()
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
  stored.on('workspacesSaved', parallelOnState)
  terminals.on('exited', ({ paneId }) => queue.programEnded(paneId))
  terminals.on('suspended', (paneId) => queue.programEnded(paneId))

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
  } satisfies Record<string, LaunchStage>
  const subsystem = {
    requests: { 'parallel:list': () => registry.loaded().then(parallelViews) },
    stages,
    start: [{ name: 'parallel', after: ['window'], run: installReleaseScript }],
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
     * into the copies that agents work in. A copy whose agent has changed one of them keeps its own.
     */
    async changeProject<T>(root: string, paths: readonly string[], change: () => Promise<T>): Promise<T> {
      await registry.loaded()
      return changeInCopies(() => registry.copies.values(), root, paths, change)
    },
    /** Answers a command of the release script. */
    parallelHandle: queue.handle.bind(queue),
  }
}

export type Copies = ReturnType<typeof createCopies>
