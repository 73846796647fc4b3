import { type ReactNode, useCallback, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { record } from '#pages/kit/system'
import { EmptyState } from '#pages/kit/ui'
import { ScreenActions } from '#pages/model/headers'
import { boundsOf, buildGrid, layoutMetrics, updateSplitSizes } from '#pages/model/layout'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import type { LayoutNode, Workspace } from '#shared/window/state'
import { useCanvasBounds } from '../canvas/bounds.ts'
import { shownGeom } from '../canvas/shown-geom.ts'
import { LayoutView } from '../split/layout-view.tsx'
import { useAreaDrop } from './area-drop.ts'
import { focusOnCanvas, useCanvasFocus } from './focus.ts'
import { HeaderActions } from './header-actions.tsx'
import { ImportedWindow } from './imported-window.tsx'
import {
  autoItems,
  availableWorkspaces,
  manualItems,
  manualTree,
  type ShownItem,
  tiledGeoms,
  topItem,
} from './items.ts'
import '../canvas/canvas.css'
import '../workspace/workspace.css'
import './main-canvas.css'

/** Panes of all workspaces on one screen. */
export function MainCanvasView() {
  const workspaces = useStore((state) => state.workspaces)
  const poppedOut = useStore((state) => state.poppedOut)
  const mainCanvas = useStore((state) => state.mainCanvas)
  const slots = useStore((state) => state.mainCanvasAutoSlots)
  const auto = useStore((state) => state.mainCanvasAuto)
  const mode = useStore((state) => state.mainCanvasLayoutMode)
  const autoTree = useStore((state) => state.mainCanvasAutoLayout)
  const items = useMemo(() => {
    const available = availableWorkspaces({ workspaces, poppedOut })
    return auto ? autoItems(slots, available) : manualItems(mainCanvas, available)
  }, [auto, workspaces, poppedOut, mainCanvas, slots])

  const area = useRef<HTMLDivElement>(null)
  const [dropOver, areaDrop] = useAreaDrop()
  const tree = useManualTree(items, area, auto)
  const { paneId: focused, before } = useCanvasFocus()
  const top = topItem(items)
  const shown = (id?: string) => items.find(({ pane }) => pane.id === id)?.pane.id
  const held = shown(focused)
  // The press that takes a pane off the canvas has led him there from the one in which he works.
  const active = held ?? shown(before) ?? top?.pane.id
  useKept(auto ? held : undefined)
  // The pane where he was has left the canvas. When it comes back by itself, he is at work in another one.
  useEffect(() => {
    if (focused && !held) focusOnCanvas(active)
  }, [focused, held, active])

  useEffect(() => record('main_canvas_opened'), [])

  const byPane = useMemo(() => new Map(items.map((item) => [item.pane.id, item])), [items])
  const topZ = top?.geom.z ?? 0
  const renderPane = useCallback(
    (paneId: string): ReactNode => {
      const item = byPane.get(paneId)
      return (
        item && (
          <ImportedWindow
            workspaceId={item.workspace.id}
            paneId={paneId}
            geom={item.geom}
            active={paneId === active}
            topZ={topZ}
            areaDrop={areaDrop}
            split
            auto={auto}
          />
        )
      )
    },
    [byPane, active, topZ, areaDrop, auto],
  )

  function onSplitSizes(splitId: string, sizes: number[]) {
    const { mainCanvasAutoLayout, setMainCanvasAutoLayout, setMainCanvasLayout } = useStore.getState()
    if (auto) {
      if (mainCanvasAutoLayout) setMainCanvasAutoLayout(updateSplitSizes(mainCanvasAutoLayout, splitId, sizes))
    } else if (tree.current) {
      // A corner moves several splits before the next drawing: each change builds on the one before.
      tree.current = updateSplitSizes(tree.current, splitId, sizes)
      setMainCanvasLayout(tree.current, { persist: false })
    }
  }

  function tile() {
    const store = useStore.getState()
    const size = boundsOf(area.current)
    if (auto) {
      store.syncMainCanvasAuto({ rearrange: true })
      record('main_canvas_auto_rearrange', { items: items.length })
    } else if (mode === 'split') {
      const ids = items.map(({ pane }) => pane.id)
      store.setMainCanvasLayout(buildGrid(ids, size, layoutMetrics()))
    } else if (size && items.length > 0) {
      store.applyMainGeoms(tiledGeoms(items, size))
      record('main_canvas_tile_equally', { items: items.length })
    }
  }

  const shownTree = auto ? autoTree : mode === 'split' ? tree.shown : null
  return (
    <div className="workspace-view">
      <ScreenActions>
        <HeaderActions items={items} onTile={tile} areaSize={() => boundsOf(area.current)} />
      </ScreenActions>
      <div
        ref={area}
        className={`terminals-area main-canvas mode-${mode} ${dropOver ? 'drop-over' : ''}`}
        {...areaDrop}
      >
        {items.length === 0 ? (
          <Hero auto={auto} away={mainCanvas.length > 0} />
        ) : shownTree ? (
          <LayoutView
            node={shownTree}
            workspace={splitWorkspace(items, shownTree)}
            renderPane={renderPane}
            onSplitSizes={onSplitSizes}
          />
        ) : (
          <FreeCanvas items={items} active={active} topZ={topZ} areaDrop={areaDrop} />
        )}
      </div>
    </div>
  )
}

/** The pane in which the user reads is in use as well: others don't take its place in auto mode, and the keyboard with it. */
function useKept(paneId: string | undefined): void {
  const usedAt = useStore((state) => state.paneUsedAt)
  useEffect(() => {
    const newest = Math.max(...Object.values(usedAt))
    if (paneId && (usedAt[paneId] ?? 0) < newest) useStore.getState().markPaneUsed(paneId, { ts: newest, force: true })
  }, [paneId, usedAt])
}

/** The tree of the split form. Kept while only windows move: building it anew would give its splits other names. */
function useManualTree(items: readonly ShownItem[], area: React.RefObject<HTMLElement | null>, auto: boolean) {
  const saved = useStore((state) => state.mainCanvasLayout)
  const fontSize = useSettingsStore(({ settings }) => settings.fontSize)
  const ids = auto ? '' : items.map(({ pane }) => pane.id).join(' ')
  // biome-ignore lint/correctness/useExhaustiveDependencies: the grid is measured in characters of this size
  const shown = useMemo(
    () => manualTree(saved, ids.split(' ').filter(Boolean), boundsOf(area.current)),
    [saved, ids, fontSize, area],
  )
  const current = useRef<LayoutNode | null>(shown)
  useLayoutEffect(() => {
    current.current = shown
  }, [shown])
  return {
    shown,
    get current() {
      return current.current
    },
    set current(tree) {
      current.current = tree
    },
  }
}

/** The split view lays out a workspace; this one has the panes of all. */
const splitWorkspace = (items: readonly ShownItem[], layout: LayoutNode): Workspace => ({
  id: 'main-canvas',
  name: 'Главный холст',
  root: '',
  panes: items.map(({ pane }) => pane),
  layout,
  createdAt: 0,
  updatedAt: 0,
})

/** `away`: panes were chosen, and none of them can be shown here now. */
const Hero = ({ auto, away }: { auto: boolean; away: boolean }) => (
  <EmptyState icon="grid" title={auto ? 'Здесь появятся последние панели' : 'Главный холст пуст'}>
    {!auto &&
      away &&
      'Выбранные для него панели сейчас в отдельных окнах. Они вернутся сюда вместе со своими воркспейсами. '}
    {auto
      ? 'Холст сам собирает панели, с которыми вы работали: печатали, кликали, отправляли задачу, или где агент ждёт ответа. Поработайте в любом воркспейсе — окна встанут сюда сами.'
      : 'Раскройте воркспейс слева щелчком по значку перед названием, выделите панели через Ctrl (⌘ на Mac) или диапазон через Shift и перетащите сюда. Можно также нажать «Импорт терминала». Процессы остаются в своих проектах.'}
  </EmptyState>
)

interface FreeCanvasProps extends Pick<React.ComponentProps<typeof ImportedWindow>, 'topZ' | 'areaDrop'> {
  items: readonly ShownItem[]
  active: string | undefined
}

/** Space that the hint takes above the canvas's lower edge. */
const HINT_HEIGHT = 32

function FreeCanvas({ items, active, ...rest }: FreeCanvasProps) {
  const [attach, bounds] = useCanvasBounds()
  // Between windows that reach down to it only scraps of its words would show.
  const hintFree = items.every(({ geom }) => geom.y + geom.h < (bounds?.height ?? 0) - HINT_HEIGHT)
  return (
    <div ref={attach} className="canvas" data-main-canvas>
      {items.map(({ workspace, pane, geom }) => (
        <ImportedWindow
          key={pane.id}
          workspaceId={workspace.id}
          paneId={pane.id}
          geom={shownGeom(geom, bounds)}
          active={pane.id === active}
          {...rest}
        />
      ))}
      {hintFree && <p className="canvas-hint">панели таскаются за шапку · края тянутся</p>}
    </div>
  )
}
