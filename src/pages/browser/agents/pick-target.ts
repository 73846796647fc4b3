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

type Inserted = { ok: true; title: string } | { ok: false; title?: string; reason: 'no-agent' | 'dead' | 'failed' }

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
  const workspace = findPane(useStore.getState().workspaces, browserPaneId)?.workspace
  return workspace && agentPaneFor(workspace, browserPaneId, lastAgentPane(workspace.id))
}

export const pickTargetTitle = (browserPaneId: string): string => targetOf(browserPaneId)?.title ?? ''

export async function insertPickMention(browserPaneId: string, pick: PickView): Promise<Inserted> {
  const target = targetOf(browserPaneId)
  if (!target) return { ok: false, reason: 'no-agent' }
  const { id, title } = target
  try {
    if ((await yelto.ptyHas(id)) === false) return { ok: false, title, reason: 'dead' }
    typeIntoPane(id, pickMention(pick))
    return { ok: true, title }
  } catch (error) {
    console.error('[browser] не удалось вставить упоминание элемента:', error)
    return { ok: false, title, reason: 'failed' }
  }
}

/** Every window hears of a pick; the one that shows the pane types it. */
export const followPicks = (): (() => void) =>
  yelto.onBrowserPicked(async ({ paneId, pick }) => {
    if (!browserStateOf(paneId)?.owned) return
    const inserted = await insertPickMention(paneId, pick)
    if (inserted.ok) record('browser_pick_inserted')
    else console.warn(`[browser] упоминание ${pick.id} вставить некуда:`, inserted.reason)
  }) ?? (() => {})
