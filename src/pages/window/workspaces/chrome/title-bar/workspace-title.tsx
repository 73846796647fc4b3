import { useRef, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { openFolder } from '#pages/kit/links'
import { inFileManagerLabel } from '#pages/kit/system'
import { EditableLabel, IconButton, ListHeading, ListItem, ListPopover, tip } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { WorkspaceStatusBadge } from '../workspace-status.tsx'

/** The workspace on screen: renames it and leads to the others. */
export function WorkspaceTitle({ workspace, popout }: { workspace: Workspace; popout: boolean }) {
  const title = useRef<HTMLDivElement>(null)
  const [open, setOpen] = useState(false)
  return (
    <div ref={title} className="title-workspace">
      <EditableLabel
        className="title-place"
        value={workspace.name}
        title={`${workspace.name}\nДвойной клик — переименовать`}
        onSubmit={(name) => useStore.getState().renameWorkspace(workspace.id, name)}
      />
      {!popout && (
        <IconButton
          icon="chevron-down"
          size={12}
          label="Переключить воркспейс, открыть папку"
          aria-label="Переключить воркспейс"
          aria-expanded={open}
          className="title-caret"
          onClick={() => setOpen(!open)}
        />
      )}
      {open && title.current && (
        <ListPopover at={title.current} label="Воркспейсы" onClose={() => setOpen(false)}>
          <Switcher current={workspace} onClose={() => setOpen(false)} />
        </ListPopover>
      )}
    </div>
  )
}

function Switcher({ current, onClose }: { current: Workspace; onClose(): void }) {
  const workspaces = useStore((store) => store.workspaces)

  function choose({ id }: Workspace) {
    onClose()
    if (id !== current.id) useStore.getState().setActiveWorkspace(id)
  }

  return (
    <>
      {current.root && (
        <ListItem
          sign={<Icon name="folder" />}
          label={current.root}
          {...tip(`Открыть папку ${inFileManagerLabel()}`)}
          onClick={() => {
            onClose()
            void openFolder(current.root)
          }}
        />
      )}
      {current.root && <hr />}
      <ListHeading>Воркспейсы</ListHeading>
      {workspaces
        .filter(({ archived }) => !archived)
        .map((workspace) => (
          <ListItem
            key={workspace.id}
            sign={<span className="ws-dot" style={{ background: workspace.selColor || workspace.color }} />}
            label={workspace.name}
            aside={<WorkspaceStatusBadge workspace={workspace} />}
            aria-current={workspace.id === current.id}
            onClick={() => choose(workspace)}
          />
        ))}
    </>
  )
}
