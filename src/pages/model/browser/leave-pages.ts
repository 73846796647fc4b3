import type { Pane } from '#shared/window/state'

/**
 * Before panes go: the web pages of those that are browsers may ask the user first. False: he stays in one. `byAgent`: he is
 * asked also about what he has written in a page that would not ask.
 */
export async function mayLeavePages(panes: readonly Pane[], byAgent = false): Promise<boolean> {
  for (const { id, agent } of panes) {
    if (agent === 'browser' && !(await yelto.browserMayLeavePages(id, byAgent).catch(() => true))) return false
  }
  return true
}
