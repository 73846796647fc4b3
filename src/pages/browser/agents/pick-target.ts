// Which agent is shown what the human points at in a browser pane.

import { record } from '#pages/kit/system'
import { browserStateOf } from '#pages/model/browser'
import { findPane } from '#pages/model/records'
import { lastAgentPane, useStore } from '#pages/model/workspaces'
import { typeIntoPane } from '#pages/programs/terminal'
import type { PickView } from '#shared/browser'
import { harnessOf, programCan } from '#shared/programs/harness'
import type { Pane, Workspace } from '#shared/window/state'
import { pickMention } from './pick-words.ts'

/** A pane whose program gets the browser's tools. */
const isAgentPane = (pane: Pane | undefined): boolean => programCan(harnessOf(pane), 'browserMcp')

/** The pane to which the browser belongs, else the one that the human uses or used last. */
export function agentPaneFor(
  { panes, activePaneId }: Workspace,
  browserPaneId: string,
  lastAgentPaneId: string | undefined,
): Pane | undefined {
  const byId = (wanted: string | undefined) => panes.find(({ id }) => id === wanted)
  return [
    byId(byId(browserPaneId)?.browser?.boundPaneId),
    byId(activePaneId),
    byId(lastAgentPaneId),
    panes.findLast(({ agent }) => agent === 'claude'),
    panes.findLast(isAgentPane),
  ].find(isAgentPane)
}

function targetOf(browserPaneId: string): Pane | undefined {
  const { workspaces, screen } = useStore.getState()
  const workspace = findPane(workspaces, browserPaneId)?.workspace
  if (!workspace) return undefined
  const last = lastAgentPane(workspace.id)
  if (screen !== 'canvas') return agentPaneFor(workspace, browserPaneId, last)
  // The workspace's active pane is that of its own screen.
  return agentPaneFor({ ...workspace, activePaneId: last }, browserPaneId, workspace.activePaneId)
}

export const pickTargetTitle = (browserPaneId: string): string | undefined => targetOf(browserPaneId)?.title

/** Answers the agent's pane, if there is one. A program that sleeps gets the mention when it wakes. */
export function insertPickMention(browserPaneId: string, pick: PickView): Pane | undefined {
  const target = targetOf(browserPaneId)
  if (target) typeIntoPane(target.id, pickMention(pick))
  return target
}

/** Every window hears of a pick; the one that shows the pane types it. */
export const followPicks = (): (() => void) =>
  yelto.onBrowserPicked(({ paneId, pick }) => {
    if (browserStateOf(paneId)?.owned && insertPickMention(paneId, pick)) record('browser_pick_inserted')
  }) ?? (() => {})
