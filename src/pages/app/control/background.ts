import { knows } from '#pages/kit/system'
import type { Pane, Workspace } from '#shared/window/state'

/** The size of a terminal that nobody sees. */
const GRID = { cols: 120, rows: 30 }

/** Starts the process of a pane that no window shows; a window that shows it later takes it over. */
export function spawnInBackground(workspace: Workspace, pane: Pane, command?: string): void {
  if (!knows('ptySpawnBackground')) throw new Error('обновите приложение: фоновый запуск терминалов недоступен')
  const { id, agent, engineId, model, effort, permissionMode, accountId, agentSessionId, conversationId } = pane
  yelto.ptySpawnBackground({
    paneId: id,
    workspaceId: workspace.id,
    cwd: pane.cwd || workspace.root,
    agent,
    customCommand: command ?? pane.customCommand,
    ...(engineId && { engineId }),
    model,
    effort,
    permissionMode,
    accountId,
    agentSessionId,
    conversationId,
    ...GRID,
  })
}
