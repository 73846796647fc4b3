import { panesCounted } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { record } from '#pages/kit/system'
import { Button, ListEmpty, ListHeading, ListItem, tip } from '#pages/kit/ui'
import type { AreaBounds } from '#pages/model/layout'
import { kindOf } from '#pages/model/panes'
import { useStore } from '#pages/model/workspaces'
import type { Pane, Workspace } from '#shared/window/state'
import { bringToCanvas, focusOnCanvas } from './focus.ts'
import { availableWorkspaces, type ShownItem } from './items.ts'

interface ImportPickerProps {
  items: readonly ShownItem[]
  areaSize(): AreaBounds | undefined
  onClose(): void
}

/** The panes that the main canvas doesn't show yet, by workspace. */
export function ImportPicker({ items, areaSize, onClose }: ImportPickerProps) {
  const workspaces = useStore((state) => state.workspaces)
  const poppedOut = useStore((state) => state.poppedOut)
  const auto = useStore((state) => state.mainCanvasAuto)
  const shown = new Set(items.map(({ pane }) => pane.id))
  const groups = availableWorkspaces({ workspaces, poppedOut })
    .map((workspace) => ({ workspace, panes: workspace.panes.filter(({ id }) => !shown.has(id)) }))
    .filter(({ panes }) => panes.length > 0)

  function importPane(workspace: Workspace, pane: Pane) {
    const { mainCanvas } = useStore.getState()
    bringToCanvas([{ workspaceId: workspace.id, paneId: pane.id }])
    if (!auto) record('main_canvas_import', { size: mainCanvas.length + 1 })
    onClose()
  }

  function importAll({ id }: Workspace) {
    const placed = useStore.getState().addWorkspaceToMainCanvas(id, auto ? undefined : areaSize())
    if (!auto && placed > 0) {
      record('main_canvas_import', { size: useStore.getState().mainCanvas.length, items: placed })
      focusOnCanvas()
    }
    onClose()
  }

  if (groups.length === 0) {
    return <ListEmpty>{auto ? 'Все панели уже на холсте' : 'Все терминалы уже на холсте'}</ListEmpty>
  }
  return groups.map(({ workspace, panes }) => (
    <section key={workspace.id}>
      <header className="import-group">
        <span className="import-dot" style={{ background: workspace.selColor || workspace.color || 'var(--accent)' }} />
        <ListHeading>{workspace.name}</ListHeading>
        <Button
          kind="quiet"
          onClick={() => importAll(workspace)}
          {...tip(
            auto
              ? `Показать панели «${workspace.name}» (сколько поместится в выбранное число окон)`
              : `Импортировать ${panesCounted(workspace.panes.length)} «${workspace.name}» одним блоком — как они лежат в воркспейсе`,
          )}
        >
          {auto ? 'весь проект' : 'все блоком'}
        </Button>
      </header>
      {panes.map((pane) => (
        <ListItem
          key={pane.id}
          sign={<Icon name={kindOf(pane).icon} style={{ color: kindOf(pane).color }} />}
          label={pane.title}
          onClick={() => importPane(workspace, pane)}
        />
      ))}
    </section>
  ))
}
