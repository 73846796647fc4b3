import { useRef, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { openFolder } from '#pages/kit/links'
import { inFileManagerLabel } from '#pages/kit/system'
import { EditableLabel, IconButton, Popover, tip } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/state'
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
        <Popover at={title.current} label="Воркспейсы" className="ui-menu" onClose={() => setOpen(false)}>
          <Switcher current={workspace} onClose={() => setOpen(false)} />
        </Popover>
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
        <button
          type="button"
          className="ui-menu-item"
          {...tip(`Открыть папку ${inFileManagerLabel()}`)}
          onClick={() => {
            onClose()
            void openFolder(current.root)
          }}
        >
          <Icon name="folder" />
          <span className="ui-menu-label">{current.root}</span>
        </button>
      )}
      {current.root && <hr />}
      <h3>Воркспейсы</h3>
      {workspaces
        .filter(({ archived }) => !archived)
        .map((workspace) => (
          <button
            key={workspace.id}
            type="button"
            className="ui-menu-item"
            aria-current={workspace.id === current.id}
            onClick={() => choose(workspace)}
          >
            <span className="ws-dot" style={{ background: workspace.selColor || workspace.color }} />
            <span className="ui-menu-label">{workspace.name}</span>
            <WorkspaceStatusBadge workspace={workspace} />
          </button>
        ))}
    </>
  )
}
