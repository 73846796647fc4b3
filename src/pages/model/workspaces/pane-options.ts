import { record } from '#pages/kit/system'
import { cleanCodexPaneTitle, cutTitle, findPane, patchPane, UUID_RE } from '#pages/model/records'
import { foldSpaces } from '#shared/base'
import {
  type HarnessSubject,
  harnessCaps,
  harnessOf,
  modeForOther,
  OPENCODE_SESSION_RE,
} from '#shared/programs/harness'
import type { SwitchPatch } from '#shared/programs/sessions'
import {
  AGENT_TITLES,
  type AgentOpts,
  type BrowserTab,
  isTerminalKind,
  type Pane,
  type PaneKind,
  type PaneMedia,
  type Workspace,
} from '#shared/window/state'
import { accountFor, announceFresh, newSessionId } from './pane-records.ts'
import { changeWorkspace, type GetStore, type SetStore, workspaceById } from './state.ts'

export interface PaneOptionActions {
  /** Changes the agent program; the caller restarts the pane's process. */
  switchPaneAgent(workspaceId: string, paneId: string, agent: PaneKind, patch?: SwitchPatch): void
  /** Options that are named without a value are cleared; they take effect at the next launch. */
  setPaneAgentOpts(workspaceId: string, paneId: string, options: AgentOpts): void
  /** Binds the session that a running agent made known. */
  bindCodexSession(paneId: string, sessionId: string, copyOf?: string): void
  setPaneConversation(paneId: string, conversationId: string): void
  /** Proposes a title; one that the user gave by hand stays. */
  autoTitlePane(workspaceId: string, paneId: string, title: string): { applied: boolean; locked: boolean }
  renamePane(workspaceId: string, paneId: string, title: string): void
  setPaneSound(workspaceId: string, paneId: string, sound?: string): void
  setPaneCwd(paneId: string, folder: string): void
  setPaneBrowserProfile(workspaceId: string, paneId: string, profileId: string): void
  setPaneBrowserTabs(workspaceId: string, paneId: string, tabs: BrowserTab[], activeIndex: number): void
  setPaneMedia(workspaceId: string, paneId: string, media: PaneMedia): void
}

const programTitle = (pane: HarnessSubject & Pick<Pane, 'agent'>): string => {
  const harness = pane.agent === 'custom' ? harnessOf(pane) : undefined
  return harness && harness !== 'generic' ? harnessCaps(harness).short : AGENT_TITLES[pane.agent]
}

/** The pane keeps its conversation, which has been brought into this session. */
const goesOn = ({ agentSessionId, resume }: SwitchPatch): boolean => !!agentSessionId && resume !== false

function switched(workspace: Workspace, pane: Pane, agent: PaneKind, patch: SwitchPatch): Pane {
  const command = patch.customCommand ?? pane.customCommand
  const subject = { agent, customCommand: command, engineId: patch.engineId ?? pane.engineId }
  const harness = harnessOf(subject)
  const mode = harness && harness === harnessOf(pane) ? pane.permissionMode : modeForOther(pane.permissionMode, harness)
  const stays = agent === 'custom'
  // A pane that never got a name of its own is called after its program.
  const unnamed = !pane.titleLocked && pane.title === programTitle(pane)
  return {
    ...pane,
    ...(unnamed && { title: programTitle({ agent, customCommand: command, engineId: patch.engineId }) }),
    agent,
    agentSessionId: patch.agentSessionId || newSessionId(harness, agent === 'custom' ? command : ''),
    copyOf: goesOn(patch) ? pane.copyOf : undefined,
    customCommand: patch.customCommand ?? (stays ? pane.customCommand : undefined),
    engineId: patch.engineId ?? (stays ? pane.engineId : undefined),
    model: agent === pane.agent ? pane.model : undefined,
    accountId:
      (patch.accountId ?? (harness === harnessOf(pane) ? pane.accountId : accountFor(workspace, subject))) || undefined,
    permissionMode: mode,
  }
}

const sameTab = (a: BrowserTab, b: BrowserTab | undefined): boolean =>
  a.url === b?.url &&
  a.title === b.title &&
  a.own === b.own &&
  a.agent?.paneId === b.agent?.paneId &&
  !!a.agent?.isolated === !!b.agent?.isolated

export function paneOptionActions(set: SetStore, get: GetStore): PaneOptionActions {
  const paneOf = (workspaceId: string, paneId: string): Pane | undefined =>
    workspaceById(get(), workspaceId)?.panes.find((pane) => pane.id === paneId)
  const edit = (workspaceId: string, paneId: string, change: (pane: Pane) => Pane): void => {
    changeWorkspace(set, workspaceId, (workspace) => patchPane(workspace, paneId, change))
    get().persist()
  }
  /** Sets one field of a pane of any workspace, unless it has that value already. */
  const setField = (paneId: string, field: 'conversationId' | 'cwd', value: string): void => {
    const place = findPane(get().workspaces, paneId)
    if (!value || !place || place.pane[field] === value) return
    edit(place.workspace.id, paneId, (pane) => ({ ...pane, [field]: value }))
  }

  return {
    switchPaneAgent(workspaceId, paneId, agent, patch = {}) {
      const workspace = workspaceById(get(), workspaceId)
      const pane = paneOf(workspaceId, paneId)
      if (!workspace || !pane || !isTerminalKind(pane.agent) || !isTerminalKind(agent)) return
      if (goesOn(patch)) yelto.markPaneFresh(paneId, false)
      else announceFresh(paneId)
      edit(workspaceId, paneId, (present) => switched(workspace, present, agent, patch))
      record('pane_agent_switched', { agent, paneId })
    },

    setPaneAgentOpts(workspaceId, paneId, options) {
      edit(workspaceId, paneId, (pane) => {
        const next = { ...pane, ...options }
        for (const key of ['model', 'effort', 'permissionMode', 'accountId'] as const) next[key] ||= undefined
        // Whatever the user chooses himself counts for new panes too.
        if (pane.changedAtLimit && pane.changedAtLimit in options) next.changedAtLimit = options.changedAtLimit
        return next
      })
      const { model = '', effort = '', permissionMode: mode = '' } = options
      record('pane_agent_opts_set', { model, effort, mode })
    },

    bindCodexSession(paneId, sessionId, copyOf) {
      const { workspace, pane } = findPane(get().workspaces, paneId) ?? {}
      const accepts = UUID_RE.test(sessionId)
        ? pane?.agent === 'codex' || pane?.agent === 'claude'
        : OPENCODE_SESSION_RE.test(sessionId) && harnessOf(pane) === 'opencode'
      if (!workspace || !accepts || pane?.agentSessionId === sessionId) return
      edit(workspace.id, paneId, (present) => ({ ...present, agentSessionId: sessionId, copyOf }))
    },

    setPaneConversation: (paneId, conversationId) => setField(paneId, 'conversationId', conversationId),

    autoTitlePane(workspaceId, paneId, proposal) {
      const pane = paneOf(workspaceId, paneId)
      if (!pane || pane.titleLocked) return { applied: false, locked: !!pane }
      const title = pane.agent === 'codex' ? cleanCodexPaneTitle(proposal) : cutTitle(foldSpaces(proposal))
      if (!title || title === pane.title) return { applied: false, locked: false }
      edit(workspaceId, paneId, (present) => ({ ...present, title }))
      record('pane_auto_titled')
      return { applied: true, locked: false }
    },

    renamePane(workspaceId, paneId, title) {
      edit(workspaceId, paneId, (pane) => ({ ...pane, title: title.trim() || pane.title, titleLocked: true }))
      record('rename')
    },

    setPaneSound(workspaceId, paneId, sound) {
      edit(workspaceId, paneId, (pane) => ({ ...pane, sound: sound || undefined }))
      record('pane_sound_set', { sound: sound || 'inherit' })
    },

    setPaneCwd: (paneId, folder) => setField(paneId, 'cwd', folder),

    setPaneBrowserProfile: (workspaceId, paneId, profileId) =>
      edit(workspaceId, paneId, (pane) => ({ ...pane, browser: { scope: 'workspace', ...pane.browser, profileId } })),

    setPaneBrowserTabs(workspaceId, paneId, tabs, activeIndex) {
      const pane = paneOf(workspaceId, paneId)
      if (!pane) return
      const saved = pane.browser?.tabs
      const unchanged =
        pane.browser?.activeIndex === activeIndex &&
        saved?.length === tabs.length &&
        tabs.every((tab, i) => sameTab(tab, saved[i]))
      if (unchanged) return
      edit(workspaceId, paneId, (present) => ({
        ...present,
        browser: { scope: 'workspace', ...present.browser, tabs, activeIndex },
      }))
    },

    setPaneMedia: (workspaceId, paneId, media) => edit(workspaceId, paneId, (pane) => ({ ...pane, media })),
  }
}
