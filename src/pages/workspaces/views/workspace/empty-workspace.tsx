import { Button } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/state'
import { bridge } from '../bridge.ts'
import { offeredKinds, PANE_KINDS } from '../pane-kinds.ts'

/** The first step of a workspace without panes: its folder, then its first pane. */
export function EmptyWorkspace({ workspace: { id, name, root } }: { workspace: Workspace }) {
  async function chooseFolder() {
    const folder = await bridge().pickFolder?.()
    if (folder) useStore.getState().setWorkspaceRoot(id, folder)
  }
  return (
    <div className="area-hero">
      <h2>{name}</h2>
      <p>
        {root ? 'Откройте первую панель: агента или терминал.' : 'Выберите папку проекта — панели откроются в ней.'}
      </p>
      <div className="area-hero-actions">
        {root ? (
          offeredKinds().map((kind) => (
            <Button key={kind} icon={PANE_KINDS[kind].icon} onClick={() => useStore.getState().addPane(id, kind)}>
              {PANE_KINDS[kind].label}
            </Button>
          ))
        ) : (
          <Button icon="folder" kind="primary" onClick={chooseFolder}>
            Выбрать папку
          </Button>
        )}
      </div>
    </div>
  )
}
