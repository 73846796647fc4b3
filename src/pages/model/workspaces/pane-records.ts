import { areaBounds, closePaneInLayout, type Direction, paneInPlaceOf } from '#pages/model/layout'
import { newPaneGeom, syncTiledCanvas } from '#pages/model/records'
import {
  HARNESS_CAPS,
  type HarnessId,
  type HarnessSubject,
  harnessOf,
  newOpencodeSessionId,
} from '#shared/programs/harness'
import {
  AGENT_TITLES,
  cid,
  isTerminalKind,
  kindSize,
  type Pane,
  type PaneBrowser,
  type PaneKind,
  uid,
  type Workspace,
} from '#shared/window/state'

/** How a new pane starts; what it leaves open comes from the last pane of the same program. */
export interface LaunchSpec {
  /** False: the pane is added in the background. */
  activate?: boolean
  engineId?: string
  model?: string
  effort?: string
  /** The pane beside which the new one is placed, in any mode but "grid". */
  nextTo?: string
  /** Divides the place of the active pane in this direction, instead of laying all panes out anew. */
  splits?: Direction
}

export const titleFor = (agent: PaneKind, title: string | undefined): string => title?.trim() || AGENT_TITLES[agent]

/** What the workspace's last pane of the same program has, unless only a usage limit wanted it so. */
const chosenIn = (
  { panes }: Workspace,
  subject: HarnessSubject,
  option: 'model' | 'effort' | 'accountId',
): string | undefined =>
  panes.findLast(
    (pane) => pane.agent === subject.agent && harnessOf(pane) === harnessOf(subject) && pane.changedAtLimit !== option,
  )?.[option]

/**
 * The account on which the workspace's agents of a program run, for one that brings its conversation. Where each account keeps
 * its own sessions it would not find that.
 */
export function accountFor(workspace: Workspace, subject: HarnessSubject): string | undefined {
  const harness = harnessOf(subject)
  return harness && !HARNESS_CAPS[harness].accountHomes ? chosenIn(workspace, subject, 'accountId') : undefined
}

export function newPane(
  workspace: Workspace,
  agent: PaneKind,
  command: string | undefined,
  title: string | undefined,
  browser: Partial<PaneBrowser> | undefined,
  spec: LaunchSpec,
): Pane {
  const terminal = isTerminalKind(agent)
  const subject = { agent, customCommand: command, engineId: spec.engineId }
  const harness = harnessOf(subject)
  const pane: Pane = { id: uid(), title: titleFor(agent, title), agent, geom: newPaneGeom(workspace, kindSize(agent)) }
  if (command) pane.customCommand = command
  if (agent === 'custom') pane.engineId = spec.engineId || (harness === 'generic' ? undefined : harness)
  if (terminal) {
    pane.model = spec.model || chosenIn(workspace, subject, 'model')
    pane.effort = spec.effort || chosenIn(workspace, subject, 'effort')
    pane.accountId = chosenIn(workspace, subject, 'accountId')
    pane.agentSessionId = newSessionId(harness, command)
    pane.conversationId = cid()
  }
  if (agent === 'browser') {
    pane.browser = { scope: 'workspace', ...browser }
    const profileId = browser?.profileId ?? workspace.browserProfileId
    if (profileId) pane.browser.profileId = profileId
  }
  return pane
}

/** A command line that says itself which session to open. */
const NAMES_SESSION = /(?:^|\s)(?:--session|-s)[\s=]/

/** Some programs create their sessions under a given id; others tell theirs later. */
export function newSessionId(harness: HarnessId | undefined, command = ''): string | undefined {
  if (harness === 'opencode' && NAMES_SESSION.test(command)) return undefined
  if (!harness || HARNESS_CAPS[harness].resume !== 'pinned') return undefined
  return harness === 'opencode' ? newOpencodeSessionId() : uid()
}

/** The next launch of the pane starts a new session, whichever window it happens in. */
export function announceFresh(paneId: string): void {
  yelto.markPaneFresh(paneId, true)
}

/** Releases what the page and the browser tabs hold for a pane that is being closed. */
export function releasePane(pane: Pane): void {
  if (pane.agent === 'browser') yelto.browserClosePane(pane.id)
}

/** The workspace without some of its panes; the others close up, and the user goes on where the active one was. */
export function withoutPanes(workspace: Workspace, gone: ReadonlySet<string>): Workspace {
  const panes = workspace.panes.filter((pane) => !gone.has(pane.id))
  if (panes.length === workspace.panes.length) return workspace
  let { layout, activePaneId, maximizedPaneId } = workspace
  for (const id of gone) layout = closePaneInLayout(workspace, layout, id)
  if (activePaneId && gone.has(activePaneId)) {
    const upper = panes.toSorted((a, b) => (a.geom?.z ?? 0) - (b.geom?.z ?? 0)).at(-1)?.id
    const next = paneInPlaceOf(activePaneId, workspace.layout, layout, areaBounds(workspace.id))
    activePaneId = workspace.layoutMode === 'canvas' ? upper : (next ?? upper)
  }
  if (maximizedPaneId && gone.has(maximizedPaneId)) maximizedPaneId = undefined
  return syncTiledCanvas({ ...workspace, panes, layout, activePaneId, maximizedPaneId, updatedAt: Date.now() })
}
