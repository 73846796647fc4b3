import { isInside } from '#shared/platform'
import type { LoadedState } from '#shared/window/state'

/** The workspaces and panes of the last state that was loaded or saved. */
export class KnownPanes {
  private workspaces: LoadedState['workspaces'] = []
  /** where each pane's program was last started in this run of the application */
  readonly startedIn = new Map<string, string>()

  take({ workspaces }: LoadedState): void {
    this.workspaces = workspaces
  }

  workspace(id: string) {
    return this.workspaces.find((workspace) => workspace.id === id)
  }

  has(paneId: string): boolean {
    return this.find(paneId) !== undefined
  }

  titleOf(paneId: string): string {
    return this.find(paneId)?.pane.title || 'другое окно'
  }

  /** A program that outlived the last run was not started in this one. */
  folderOf(paneId: string): string | undefined {
    const found = this.find(paneId)
    return this.startedIn.get(paneId) ?? (found?.pane.cwd || found?.root)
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
