/** The pane that the plan created last. */
export const LAST_PANE = '$last'
/** The workspace that the plan created. */
export const NEW_WORKSPACE = '$ws'

const NUMBERED = /^\$(\d{1,2})$/

/** How many panes the plan must have created for the reference, counted from 1; nothing when it is the id of a pane. */
export function createdPane(reference: string, created: number): number | undefined {
  if (reference === LAST_PANE) return created
  const number = NUMBERED.exec(reference)?.[1]
  return number === undefined ? undefined : Number(number)
}
