import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { gitFailure, type OwnStep } from '#main/base/git'
import type { Launch, SpawnOptions, Terminals } from '#main/programs/terminals'
import { serialQueues } from '#shared/base'
import { pathKey } from '#shared/platform'
import { adoptTrust, forgetCopiesForClaude, trustCopyForClaude } from './claude-trust.ts'
import { createPaneCopy, hasBranch, type RepoInfo, repoInfo } from './creation.ts'
import { copyInstructions, directInstructions, PARTICIPANTS, type Participant } from './instructions.ts'
import type { KnownPanes } from './known-panes.ts'
import { copyLocation, inOwnCopy, originOf, type PaneCopy } from './pane-copy.ts'
import type { Registry } from './registry.ts'
import { removePaneCopy } from './removal.ts'
import { refreshShared } from './shared-folders.ts'

/** Where a program starts: in its copy, or elsewhere and with or without a part in the release queue. */
type Place = PaneCopy | 'direct' | undefined

export interface PaneCopiesDeps {
  registry: Registry
  panes: KnownPanes
  terminals: Pick<Terminals, 'has' | 'notePane'>
  /** The pane works in this folder from now on. */
  moved(paneId: string, cwd: string): void
  /** A copy was made or forgotten. */
  changed(): void
  removed(paneId: string): void
}

/** Decides which pane works in a copy, and when a copy goes. */
export class PaneCopies {
  /** A second start of a pane finds the copy that the first one made; one during a removal waits for its end. */
  private readonly turns = serialQueues()
  private claudeSwept = false

  constructor(private readonly deps: PaneCopiesDeps) {}

  /** Moves the launch into the pane's copy, which is made first when it has none, and tells the agent how to release. */
  async parallelRouteSpawn(launch: Launch): Promise<undefined> {
    const { options } = launch
    const { paneId, cwd: requested } = options
    const participant = PARTICIPANTS.get(options.agent)
    if (!participant) return
    const lost = !existsSync(requested)
    // A session that is opened again names the copy of the pane that it ran in, which was removed long ago.
    if (lost && !inOwnCopy(requested, paneId)) options.cwd = originOf(requested)
    await this.deps.registry.loaded()
    const place = await this.turns.run(paneId, () => this.placeOf(options, participant))

    if (typeof place === 'object') {
      // Git makes no folder in which it tracks nothing.
      await mkdir(place.cwd, { recursive: true })
      options.cwd = place.cwd
      launch.extras.mainFolder = join(place.repo, relative(place.copy, place.cwd))
    } else if (lost && inOwnCopy(requested, paneId)) {
      options.cwd = this.deps.panes.workspace(options.workspaceId)?.root ?? requested
    }
    await participant.passAnswer(launch)
    const moved = options.cwd !== requested
    if (moved) this.deps.moved(paneId, options.cwd)
    this.deps.panes.startedIn.set(paneId, options.cwd)
    if (place)
      await participant.instruct(launch, place === 'direct' ? directInstructions() : copyInstructions(place), moved)
  }

  /** Removes the copies of closed panes, as far as all their work is released. */
  async cleanupClosed(): Promise<void> {
    const { registry, panes, terminals } = this.deps
    await registry.loaded()
    let removed = false
    for (const paneId of [...registry.copies.keys()]) {
      await this.turns.run(paneId, async () => {
        const copy = registry.copies.get(paneId)
        if (!copy || panes.has(paneId) || terminals.has(paneId) || panes.worksIn(copy.copy)) return
        await adoptTrust([copy])
        if (!(await removePaneCopy(copy))) return
        removed = true
        this.deps.removed(paneId)
        await this.register(paneId, undefined)
      })
    }
    if (removed || !this.claudeSwept) await forgetCopiesForClaude()
    this.claudeSwept = true
  }

  /** What is done for the pane in its project's repository. */
  stepsFor(options: SpawnOptions): readonly OwnStep[] {
    const hasCopy = this.deps.registry.copies.has(options.paneId)
    return PARTICIPANTS.has(options.agent) && (hasCopy || this.workspaceFor(options)) ? ['copy', 'commit'] : []
  }

  /** The workspace whose project the pane is to have a copy of. */
  private workspaceFor({ paneId, workspaceId, cwd }: SpawnOptions) {
    const workspace = this.deps.panes.workspace(workspaceId)
    if (!workspace) return undefined
    // The saved folder of a pane whose copy was lost stands for the root that it was a copy of.
    const hadCopy = inOwnCopy(cwd, paneId)
    if (!hadCopy && pathKey(cwd) !== pathKey(workspace.root)) return undefined
    return workspace.parallel === false && !(hadCopy && existsSync(cwd)) ? undefined : workspace
  }

  private async placeOf(options: SpawnOptions, { resumesInPlace }: Participant): Promise<Place> {
    const { paneId, cwd, freshSession, agentSessionId } = options
    const known = this.deps.registry.copies.get(paneId)
    if (known && existsSync(join(known.copy, '.git'))) {
      await refreshShared(known)
      return known
    }
    if (known) await this.register(paneId, undefined)

    const workspace = this.workspaceFor(options)
    if (!workspace) return undefined
    const hadCopy = inOwnCopy(cwd, paneId)
    const info = await repoInfo(workspace.root)
    if (!info) return undefined
    if (resumesInPlace && !hadCopy && !freshSession && agentSessionId) return info.obstacle ? undefined : 'direct'
    if (info.obstacle && !(await hasBranch(info.repo, copyLocation(info.repo, paneId).branch))) {
      this.noteFailure(paneId, info.obstacle)
      return undefined
    }
    return this.create(info, options)
  }

  private async create(info: RepoInfo, { paneId, workspaceId }: SpawnOptions): Promise<Place> {
    this.deps.terminals.notePane(paneId, 'Готовлю этому окну свою копию проекта, чтобы соседние окна не мешали…', 'dim')
    try {
      const copy = await createPaneCopy(info, paneId, workspaceId)
      await trustCopyForClaude(copy.repo, copy.copy)
      await this.register(paneId, copy)
      return copy
    } catch (error) {
      this.noteFailure(paneId, gitFailure(error))
      return 'direct'
    }
  }

  private noteFailure(paneId: string, reason: string) {
    // What a hook printed must not steer the terminal.
    const plain = reason.replace(/\p{Cc}+/gu, ' ').slice(0, 300)
    this.deps.terminals.notePane(paneId, `Своя копия проекта не получилась (${plain}). Окно работает в основной папке.`)
  }

  private async register(paneId: string, copy: PaneCopy | undefined) {
    const { registry, changed } = this.deps
    if (copy) registry.copies.set(paneId, copy)
    else registry.copies.delete(paneId)
    await registry.save()
    changed()
  }
}
