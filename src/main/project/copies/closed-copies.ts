import { realpath } from 'node:fs/promises'
import type { PaneLinks } from '#main/programs/conversations'
import type { Terminals } from '#main/programs/terminals'
import type { Trash } from '#main/project/files'
import type { serialQueues } from '#shared/base'
import { isInside, onAnsweringDisks } from '#shared/platform'
import { adoptTrust, forgetCopiesForClaude } from './claude-trust.ts'
import type { Contents } from './contents/contents.ts'
import { removeDoubledReferences } from './doubled-references.ts'
import type { KnownPanes } from './known-panes.ts'
import { joinMemory } from './memory.ts'
import { placesOfWork } from './new-work.ts'
import type { PaneCopy } from './pane-copy.ts'
import type { Registry } from './registry.ts'
import { removePaneCopy } from './removal.ts'
import { isScheduled } from './schedules.ts'
import { hasChangedSince } from './working-tree.ts'

/** To look through a copy takes git long in a large project, and hardly anybody changes files there once its pane is closed. */
const LOOK_AGAIN_MS = 3_600_000
/** Hundreds of megabytes in each copy. Whoever goes on with the work often does so within days. */
const PACKAGES_STAY_MS = 7 * 86_400_000

interface ClosedCopiesDeps {
  registry: Registry
  contents: Contents
  panes: KnownPanes
  terminals: Pick<Terminals, 'has'>
  conversations: { panes: Pick<PaneLinks, 'folderOf'> }
  trash: Trash
  removed(paneId: string): void
  /** By pane id. In its turn no program is started in the pane's copy. */
  turns: ReturnType<typeof serialQueues>
  /** Notes the copy that a pane has from now on, if any. */
  register(paneId: string, copy: PaneCopy | undefined): Promise<void>
}

/** The copies of closed panes. They go when all their work is released, and until then make room after a while. */
export class ClosedCopies {
  private claudeSwept = false
  /** by pane id: when the copies were found to stay, and `placesOfWork` at that time */
  private readonly holding = new Map<string, { at: number; places: string }>()

  constructor(private readonly deps: ClosedCopiesDeps) {}

  /** Somebody may change something in the pane's copy again. */
  noteStart(paneId: string): void {
    this.holding.delete(paneId)
  }

  /** Removes the copies of closed panes, as far as all their work is released. */
  async cleanUp(): Promise<void> {
    const { registry, turns } = this.deps
    await registry.loaded()
    await registry
      .takeOverDeleted()
      .catch((error) => console.warn('[parallel] копии удалённого профиля не приняты:', error))
    this.forgetWithoutCopy()
    const copies = await onAnsweringDisks([...registry.copies].map(([paneId, { repo }]) => ({ paneId, root: repo })))
    for (const repo of new Set(copies.map(({ root }) => root))) {
      await removeDoubledReferences(repo).catch(() => {}) // the project may be gone
    }
    let isAnyGone = false
    for (const { paneId } of copies) {
      if (await turns.run(paneId, () => this.removeReleased(paneId))) isAnyGone = true
    }
    if (isAnyGone || !this.claudeSwept) await forgetCopiesForClaude()
    this.claudeSwept = true
  }

  private isClosed(paneId: string): boolean {
    const { panes, terminals } = this.deps
    return !panes.has(paneId) && !terminals.has(paneId)
  }

  /** Another pane has gone on there with a conversation, as the user is told to when two panes have it open. */
  private async goesOn({ paneId, copy }: PaneCopy): Promise<boolean> {
    const { panes, conversations } = this.deps
    // Some programs name the folder behind a link.
    const places = [copy, await realpath(copy)]
    for (const pane of panes.saved()) {
      const folder = pane.id !== paneId && (await conversations.panes.folderOf(pane))
      if (folder && places.some((place) => isInside(place, folder))) return true
    }
    return false
  }

  /** Also panes that have shared the main folder are in the registry. */
  private forgetWithoutCopy(): void {
    const { registry, removed } = this.deps
    for (const paneId of [...registry.withoutCopy.keys(), ...registry.phases.keys()]) {
      if (!this.isClosed(paneId) || registry.copies.has(paneId)) continue
      registry.withoutCopy.delete(paneId)
      removed(paneId)
    }
  }

  /** Answers whether the copy is gone. */
  private async removeReleased(paneId: string): Promise<boolean> {
    const { registry, panes, contents, trash, removed, register } = this.deps
    const copy = registry.copies.get(paneId)
    if (!copy || !this.isClosed(paneId) || panes.worksIn(copy.copy)) return false
    const at = Date.now()
    const places = await placesOfWork(copy).catch(() => '') // then it is looked through
    const held = this.holding.get(paneId)
    if (places && held?.places === places && Math.abs(at - held.at) < LOOK_AGAIN_MS) return false
    this.holding.delete(paneId)
    await adoptTrust([copy])
    await joinMemory([copy])
    const { title, closedAt } = copy
    copy.title ??= panes.titleOf(paneId)
    copy.closedAt ??= at
    const outcome = await removePaneCopy(copy, contents.onlyHere, trash, () => this.goesOn(copy))
    if (outcome === 'gone') {
      removed(paneId)
      await register(paneId, undefined)
      return true
    }
    if (outcome !== 'kept') this.holding.set(paneId, { at, places })
    if (outcome === 'hasWork') await this.saveRoom(copy, at)
    // By the title the user knows the work again.
    if (!title || closedAt !== copy.closedAt) await register(paneId, copy)
    return false
  }

  /** The work of a closed pane stays for as long as the user wants, and he may have dozens of them. */
  private async saveRoom(copy: PaneCopy, now: number) {
    if (copy.isEmptied || now - (copy.closedAt ?? now) < PACKAGES_STAY_MS) return
    // Packages that have to stay are looked at again in a week.
    copy.closedAt = now
    try {
      const isInUse = (await hasChangedSince(copy.copy, now - PACKAGES_STAY_MS)) || (await isScheduled(copy.copy))
      copy.isEmptied = !isInUse && (await this.deps.contents.saveRoom(copy))
    } catch (error) {
      console.warn(`[parallel] пакеты остались в ${copy.copy}:`, error)
    }
  }
}
