import { savedState, shellPane, workspace } from '../../journeys/support/terminal.ts'

/** Workspaces as they lie in the file, with the same number of shells each; the ids are "w1" and "w1p1". */
export const stateOfShells = (root: string, workspaces: number, panes: number) =>
  savedState(
    ...Array.from({ length: workspaces }, (_, at) => {
      const id = `w${at + 1}`
      return workspace(
        id,
        root,
        Array.from({ length: panes }, (__, pane) => shellPane(`${id}p${pane + 1}`)),
      )
    }),
  )
