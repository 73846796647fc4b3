import type { CommandHandlers } from '#bridge'
import { useStore, type WorkspaceStore } from '#pages/model/workspaces'
import { placeOf, workspaceOf } from './places.ts'

const store = () => useStore.getState()

const SCREENS: Readonly<Record<string, (store: WorkspaceStore) => void>> = {
  dashboard: ({ openDashboard }) => openDashboard(),
  canvas: ({ openMainCanvas }) => openMainCanvas(),
  library: ({ openLibrary }) => openLibrary(),
  hosting: ({ openHosting }) => openHosting(),
  messenger: ({ openMessenger }) => openMessenger(),
  games: ({ openGames }) => openGames(),
}

function showWorkspace(workspaceId = store().activeWorkspaceId): void {
  if (!workspaceId) throw new Error('нет воркспейса, который можно показать')
  store().setActiveWorkspace(workspaceId)
}

export const screenCommands = {
  openScreen({ screen, workspaceId }) {
    if (screen === 'workspace') showWorkspace(workspaceId || undefined)
    else if (Object.hasOwn(SCREENS, screen)) SCREENS[screen]?.(store())
    else throw new Error(`неизвестный экран: ${screen}`)
    return { ok: true, screen }
  },

  setCanvasAuto({ on, count }) {
    if (typeof count === 'number') store().setMainCanvasAutoCount(count)
    if (typeof on === 'boolean') store().setMainCanvasAuto(on)
    else if (typeof count === 'number') store().setMainCanvasAuto(true)
    const { mainCanvasAuto, mainCanvasAutoCount, mainCanvasAutoSlots } = store()
    return { ok: true, on: mainCanvasAuto, count: mainCanvasAutoCount, panes: mainCanvasAutoSlots }
  },

  addToCanvas({ paneId, workspaceId }) {
    if (paneId) {
      store().addToMainCanvas(placeOf(paneId).workspace.id, paneId)
      return { ok: true, paneId }
    }
    if (!workspaceId) throw new Error('нужен paneId или workspaceId')
    workspaceOf(workspaceId)
    return { ok: true, workspaceId, panes: store().addWorkspaceToMainCanvas(workspaceId) }
  },
} satisfies Partial<CommandHandlers>
