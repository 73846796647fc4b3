import { isPopoutWindow } from '#pages/kit/system'
import { useThreads } from '#pages/model/chats'
import { resolveMainView, useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { activePaneId } from '#pages/model/records'
import { useAgents } from '#pages/model/teammates'
import { drawsWorkspace, shownWorkspaceId, useStore } from '#pages/model/workspaces'

/** The pane or chat that this window shows to the user who works in it; empty for anything else. */
function inView(): string {
  const { mode, agentSurface } = useChromeStore.getState()
  const { open, peek } = useSettingsOpen.getState()
  const { screen, workspaces } = useStore.getState()
  const view = resolveMainView({ mode, screen, settingsOpen: open && !peek, popout: isPopoutWindow() })
  if (view === 'workspace') {
    const shown = shownWorkspaceId()
    const workspace = workspaces.find(({ id }) => id === shown)
    return (workspace && drawsWorkspace(workspace.id) && activePaneId(workspace)) || ''
  }
  if (view === 'chat') return useThreads.getState().activeId ?? ''
  if (view !== 'agent' || agentSurface !== 'team') return ''
  const { activeId, activeChat, page, creating } = useAgents.getState()
  return (activeId && page === 'chat' && !creating && activeChat[activeId]) || ''
}

/** Keeps the main process informed: nobody is called for what he looks at. */
export function reportInView(): () => void {
  // What the page showed before a reload is still known there.
  let told: string | undefined
  const report = () => {
    const now = inView()
    if (now === told) return
    told = now
    yelto.reportInView(now)
  }
  const ends = [useChromeStore, useSettingsOpen, useStore, useThreads, useAgents].map((store) =>
    store.subscribe(report),
  )
  report()
  return () => {
    for (const end of ends) end()
  }
}
