import type { SyntheticEvent } from 'react'
import { MenuButton } from '#pages/shell/ui'
import { useStore } from '../../store/index.ts'
import { offeredKinds, PANE_KINDS } from '../pane-kinds.ts'

const keep = (event: SyntheticEvent) => event.stopPropagation()

export function AddPaneButton({ workspaceId }: { workspaceId: string }) {
  return (
    <MenuButton
      icon="plus"
      label="Новая панель"
      align="end"
      className="pane-add"
      onPointerDown={keep}
      onMouseDown={keep}
      entries={() =>
        offeredKinds().map((kind) => ({
          label: PANE_KINDS[kind].label,
          icon: PANE_KINDS[kind].icon,
          run: () => useStore.getState().addPane(workspaceId, kind),
        }))
      }
    />
  )
}
