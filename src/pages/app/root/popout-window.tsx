import { EmptyState } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { TerminalPool } from '#pages/programs/terminal'
import { TitleBar, WorkspaceView } from '#pages/window/workspaces'
import type { Boot } from './boot.ts'
import { frameStyle } from './frame-style.ts'
import { Layers } from './layers.tsx'
import { Loading, PersistenceNotice } from './notices.tsx'

/** A window that shows one workspace only; it needs no settings to do so. */
export function PopoutWindow({ workspaceId, boot }: { workspaceId: string; boot: Boot }) {
  const loaded = useStore((store) => store.loaded)
  // Nothing may start in an archive, and the main window would not show it.
  const workspace = useStore(({ workspaces }) => workspaces.find(({ id, archived }) => id === workspaceId && !archived))
  const opacity = useSettingsStore(({ settings }) => settings.paneOpacity)
  return (
    <div className="page-frame" style={frameStyle(opacity)}>
      <TitleBar popout={workspace ?? null} />
      <PersistenceNotice />
      <TerminalPool />
      <div className="page-body" data-popout>
        {!loaded && <Loading boot={boot} />}
        {loaded && workspace && <WorkspaceView key={workspaceId} workspace={workspace} />}
        {loaded && !workspace && <EmptyState title="Воркспейс закрыт">Это окно можно закрыть.</EmptyState>}
        <Layers shown={({ popout, beside }) => !!popout && !!beside && loaded && !!workspace} />
      </div>
      <Layers shown={({ popout, beside, early }) => !!popout && !beside && (loaded || !!early)} />
    </div>
  )
}
