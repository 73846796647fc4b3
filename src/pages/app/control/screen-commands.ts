import type { CommandHandlers } from '#bridge'
import { isTyping } from '#pages/kit/keyboard'
import { showCodeScreen } from '#pages/model/modes'
import { drawsWorkspace, useStore, type WorkspaceStore } from '#pages/model/workspaces'
import { gotoAttention } from '#pages/window/workspaces'
import type { Workspace } from '#shared/window/state'
import { comeForward, openWorkspaceOf, placeOf, show, workspaceOf } from './places.ts'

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
  show(workspaceOf(workspaceId).id)
}

function screenNamed(name: string): () => void {
  const open = Object.hasOwn(SCREENS, name) && SCREENS[name]
  if (!open) throw new Error(`неизвестный экран: ${name}`)
  return () => {
    open(store())
    showCodeScreen()
    comeForward()
  }
}

/** The main canvas shows only what the main window draws. */
function needHere({ id, name }: Workspace): string {
  if (!drawsWorkspace(id)) throw new Error(`«${name}» открыт в отдельном окне, на главном холсте его панелей не видно`)
  return id
}

export const screenCommands = {
  openScreen({ screen, workspaceId }) {
    const open = screen === 'workspace' ? () => showWorkspace(workspaceId || undefined) : screenNamed(screen)
    if (isTyping()) return { ok: true, screen, shown: false }
    open()
    return { ok: true, screen, shown: true }
  },

  openChat({ id, ...target }) {
    if (isTyping()) return { ok: true, shown: false }
    gotoAttention({ ...target, refId: id })
    comeForward()
    return { ok: true, shown: true }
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
      store().addToMainCanvas(needHere(openWorkspaceOf(placeOf(paneId).workspace.id)), paneId)
      return { ok: true, paneId }
    }
    if (!workspaceId) throw new Error('нужен paneId или workspaceId')
    return { ok: true, workspaceId, panes: store().addWorkspaceToMainCanvas(needHere(workspaceOf(workspaceId))) }
  },
} satisfies Partial<CommandHandlers>
