import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { focusActivePane, KEEPS_PRESS } from '#pages/kit/keyboard'
import { ErrorBoundary, IconButton, type Option, Segmented, tip } from '#pages/kit/ui'
import { currentWorkspace, workspaceInUse } from '#pages/model/actions'
import { type DrawerTab, useChromeStore } from '#pages/model/modes'
import type { DrawerPanel } from '#pages/model/parts'
import { useStore } from '#pages/model/workspaces'
import { useDrawerWidth } from './use-width.ts'
import './side-drawer.css'

/** The second click of the double click that opened the drawer must not land on its content. */
const SETTLE_MS = 350

const TABS: readonly Option<DrawerTab>[] = [
  { value: 'memory', label: 'Память' },
  { value: 'sessions', label: 'Сессии' },
  { value: 'usage', label: 'Расход' },
]

interface DrawerProps {
  tab: DrawerTab
  panel: DrawerPanel
}

function Panel({ tab, panel }: DrawerProps) {
  const [inUse] = useState(() => workspaceInUse()?.id)
  // The main canvas has panes of several projects: it is about the one in which the user was as he opened it.
  const workspace = useStore(({ screen, workspaces }) => {
    const ofPane = screen === 'canvas' && workspaces.find(({ id, archived }) => id === inUse && !archived)
    return ofPane || currentWorkspace()
  })
  if (panel.of === 'all') return <panel.View />
  if (workspace) return <panel.View key={workspace.id} workspace={workspace} />
  return (
    <p className="drawer-hint">
      Откройте воркспейс — {tab === 'memory' ? 'память привязана' : 'сессии привязаны'} к папке проекта.
    </p>
  )
}

/** Floats over the panes: a terminal that changed its size would make its agent draw its screen anew. */
export function SideDrawer({ tab, panel, hidden }: DrawerProps & { hidden: boolean }) {
  const { setDrawer } = useChromeStore.getState()
  const { width, strip } = useDrawerWidth()
  const [settling, setSettling] = useState(true)
  useEffect(() => {
    const timer = setTimeout(setSettling, SETTLE_MS, false)
    return () => {
      clearTimeout(timer)
      // The keyboard was in the drawer, which its own hotkey closes too.
      if (document.activeElement === document.body) focusActivePane()
    }
  }, [])

  const tabs = useRef<HTMLElement>(null)
  // Escape closes it and does not reach the agent, letters go to the pane. A panel with a field takes the focus from here.
  useLayoutEffect(() => {
    tabs.current?.querySelectorAll('button')[TABS.findIndex(({ value }) => value === tab)]?.focus()
  }, [tab])

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    setDrawer(null)
  }

  return (
    <aside
      className="drawer"
      hidden={hidden}
      style={{ width }}
      aria-label="Боковой ящик"
      data-side-drawer
      data-key-region
      onKeyDown={onKeyDown}
    >
      <div className="drawer-strip" {...tip('Потяните, чтобы изменить ширину · двойной клик — как было')} {...strip} />
      <header ref={tabs} className="drawer-tabs" {...KEEPS_PRESS}>
        <Segmented<DrawerTab> label="Вкладки ящика" value={tab} options={TABS} onChange={setDrawer} />
        <IconButton icon="close" label="Закрыть панель" aria-label="Закрыть" onClick={() => setDrawer(null)} />
      </header>
      <div className="drawer-body" data-settling={settling || undefined}>
        <ErrorBoundary key={tab}>
          <Panel tab={tab} panel={panel} />
        </ErrorBoundary>
      </div>
    </aside>
  )
}
