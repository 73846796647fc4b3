import { realpath } from 'node:fs/promises'
import { withDeadline } from '#shared/base'
import { byLink, isInside, requireDisk } from '#shared/platform'
import type { LoadedState, Pane } from '#shared/window/state'

/** The disk of another workspace may not answer. */
const DISK_MS = 1000

/** The workspaces and panes of the last state that was loaded or saved. */
export class KnownPanes {
  private workspaces: LoadedState['workspaces'] = []
  /** where each pane's program was last started in this run of the application */
  readonly startedIn = new Map<string, string>()
  /** A pane starts before the state that names it is saved, and is closed before the one that names it no more. */
  private readonly opened = new Set<string>()
  private readonly closed = new Set<string>()
  /** those of closed panes too */
  private readonly titles = new Map<string, string>()

  take({ workspaces }: LoadedState): void {
    this.workspaces = workspaces
    for (const { id, title } of workspaces.flatMap(({ panes }) => panes)) this.titles.set(id, title)
    for (const paneId of this.opened) if (this.find(paneId)) this.opened.delete(paneId)
    for (const paneId of this.closed) if (!this.find(paneId)) this.closed.delete(paneId)
  }

  noteStart(paneId: string): void {
    this.closed.delete(paneId)
    if (!this.find(paneId)) this.opened.add(paneId)
  }

  noteClosed(paneId: string): void {
    this.opened.delete(paneId)
    if (this.find(paneId)) this.closed.add(paneId)
  }

  /** The pane is no more, and its program has ended. Its title stays: work of it may still be named. */
  forget(paneId: string): void {
    this.opened.delete(paneId)
    this.startedIn.delete(paneId)
  }

  workspace(id: string) {
    return this.workspaces.find((workspace) => workspace.id === id)
  }

  /** The folder as the user has opened it, where that was by a link. */
  async asOpened(folder: string): Promise<string> {
    if (!folder) return folder
    const places = await Promise.all(
      this.workspaces.map(async ({ root }) => {
        const found = requireDisk(root).then(() => realpath(root))
        const real = await withDeadline(found, DISK_MS, () => root).catch(() => root)
        return { root, real }
      }),
    )
    const around = places.filter(({ real }) => isInside(real, folder))
    const [nearest] = around.sort((one, other) => other.real.length - one.real.length)
    return nearest ? byLink(nearest.root, nearest.real, folder) : folder
  }

  has(paneId: string): boolean {
    return this.opened.has(paneId) || (!this.closed.has(paneId) && this.find(paneId) !== undefined)
  }

  titleOf(paneId: string): string {
    return this.titles.get(paneId) || 'другое окно'
  }

  paneOf(paneId: string) {
    return this.find(paneId)?.pane
  }

  /** A program that outlived the last run was not started in this one. */
  folderOf(paneId: string): string | undefined {
    const found = this.find(paneId)
    return this.startedIn.get(paneId) ?? (found?.pane.cwd || found?.root)
  }

  /** The folders of all workspaces. */
  roots(): ReadonlySet<string> {
    return new Set(this.workspaces.map(({ root }) => root))
  }

  /** Where the panes work. */
  folders(): ReadonlySet<string> {
    return new Set(this.workspaces.flatMap(({ panes }) => panes.flatMap(({ id }) => this.folderOf(id) ?? [])))
  }

  saved(): readonly Pane[] {
    return this.workspaces.flatMap(({ panes }) => panes)
  }

  /** A workspace or a pane has its folder there. */
  worksIn(folder: string): boolean {
    const inside = (path: unknown) => typeof path === 'string' && path !== '' && isInside(folder, path)
    return this.workspaces.some(({ root, panes }) => inside(root) || panes.some(({ cwd }) => inside(cwd)))
  }

  private find(paneId: string) {
    for (const { root, panes } of this.workspaces) {
      const pane = panes.find(({ id }) => id === paneId)
      if (pane) return { root, pane }
    }
    return undefined
  }
}
