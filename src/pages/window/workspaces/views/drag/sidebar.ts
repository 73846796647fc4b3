import { type DragEvent, useState } from 'react'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import type { PaneRef } from './payload.ts'

export interface PaneSelection {
  /** In the order in which the panes were chosen. */
  selected: readonly string[]
  /** Where a range begins. */
  anchor?: string
}

/** The selection of pane rows after a click; `visible` are the rows that a range may span. */
export function selectSidebarPanes(
  selected: readonly string[],
  anchor: string | undefined,
  target: string,
  visible: readonly string[],
  { toggle, range }: { toggle: boolean; range: boolean },
): PaneSelection {
  const from = anchor === undefined ? -1 : visible.indexOf(anchor)
  const to = visible.indexOf(target)
  if (range && from >= 0 && to >= 0) {
    const span = visible.slice(Math.min(from, to), Math.max(from, to) + 1)
    return { selected: [...new Set(toggle ? [...selected, ...span] : span)], anchor }
  }
  if (!toggle) return { selected: [target], anchor: target }
  const rest = selected.filter((id) => id !== target)
  return { selected: rest.length < selected.length ? rest : [...selected, target], anchor: target }
}

/** What a drag of selected pane rows carries, in the order of the list. */
export const draggedPanes = (
  workspaces: readonly Workspace[],
  poppedOut: readonly string[],
  ids: readonly string[],
): PaneRef[] =>
  workspaces
    .filter(({ id, archived }) => !archived && !poppedOut.includes(id))
    .flatMap(({ id, panes }) =>
      panes.filter((pane) => ids.includes(pane.id)).map((pane) => ({ workspaceId: id, paneId: pane.id })),
    )

/** Where the pointer holds the row that is dragged. */
const HOLD_PX = 16

export interface InsertionMark {
  id: string
  place: 'before' | 'after'
}

/** Reordering the sidebar's workspaces by their handles; lives in the list. */
export function useWorkspaceReorder() {
  const [dragged, setDragged] = useState<string>()
  const [mark, setMark] = useState<InsertionMark>()

  const takes = ({ archived }: Workspace): boolean => dragged !== undefined && !archived
  const end = (): void => {
    setDragged(undefined)
    setMark(undefined)
  }
  return {
    dragged,
    mark,
    /** `row` is the drag image: the workspace without its panes. */
    onHandleDragStart(event: DragEvent, workspace: Workspace, row: Element): void {
      event.stopPropagation()
      if (workspace.archived) {
        event.preventDefault()
        return
      }
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', workspace.id)
      event.dataTransfer.setDragImage(row, HOLD_PX, HOLD_PX)
      setDragged(workspace.id)
    },
    onHandleDragEnd: end,
    onRowDragOver(event: DragEvent, workspace: Workspace): void {
      if (!takes(workspace)) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'move'
      const { top, height } = event.currentTarget.getBoundingClientRect()
      const place = event.clientY < top + height / 2 ? 'before' : 'after'
      if (mark?.id !== workspace.id || mark.place !== place) setMark({ id: workspace.id, place })
    },
    onRowDrop(event: DragEvent, workspace: Workspace): void {
      if (!takes(workspace) || !dragged) return
      event.preventDefault()
      useStore.getState().moveWorkspace(dragged, workspace.id, mark?.id === workspace.id ? mark.place : 'before')
      end()
    },
  }
}
