export { areaBounds, boundsOf, canvasPlacementBounds, rememberAreaBounds } from './area.ts'
export { addToAutoGrid, removeFromAutoGrid } from './auto-grid.ts'
export { moveRect, RESIZE_HANDLES, resizeRect } from './canvas-window.ts'
export { ColumnGrip } from './column-grip.tsx'
export { buildGrid, layoutFromPanes } from './even-grid.ts'
export { beginGesture, discreteRelayoutRecent, gestureActive, markDiscreteRelayout } from './gesture.ts'
export {
  autoLayout,
  groupedOrder,
  nextSlots,
  normalizeAutoCount,
  type PaneTimes,
  prunePaneMap,
  recentPanes,
} from './main-auto.ts'
export { workspaceBlockGeoms, workspaceBlockRect } from './main-blocks.ts'
export {
  type AreaBounds,
  GRID_GAP,
  layoutMetrics,
  MIN_TERM_COLS,
  MIN_TERM_ROWS,
  minSplitCellPx,
  type Rect,
  type Size,
  usable,
} from './metrics.ts'
export { placeCanvasPane } from './placement.ts'
export { isLayoutNode, normalizeLayout } from './repair-tree.ts'
export {
  collectResizers,
  computeRects,
  findCorners,
  type PaneRect,
  paneInPlaceOf,
  type ResizerId,
  resizeSplit,
  type SplitResizer,
} from './split-geometry.ts'
export {
  collectPaneIds,
  type Direction,
  type DropPlace,
  firstPaneId,
  movePane,
  type Side,
  splitPaneEven,
  updateSplitSizes,
} from './split-tree.ts'
export { geomsFromLayout, gridGeoms, seedRect } from './tile-windows.ts'
export { closePaneInLayout, insertEqualGrid } from './workspace-tree.ts'
