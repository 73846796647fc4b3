import type { Pane } from '#shared/window/state'

/** Before panes go: the web pages of those that are browsers may ask the user first. False: he stays in one. */
export async function mayLeavePages(panes: readonly Pane[]): Promise<boolean> {
  for (const { id, agent } of panes) {
    if (agent === 'browser' && !(await yelto.browserMayLeavePages(id).catch(() => true))) return false
  }
  return true
}
