export { areaBounds, boundsOf, canvasPlacementBounds, rememberAreaBounds } from './area.ts'
export {
  addToAutoGrid,
  bestCut,
  type MovedTree,
  movePane,
  rectFit,
  removeFromAutoGrid,
  type Side,
  smartSplit,
  targetRows,
} from './auto-grid.ts'
export {
  GRAB_H,
  GRAB_W,
  MIN_H,
  MIN_W,
  moveRect,
  RESIZE_HANDLES,
  type ResizeHandle,
  resizeRect,
} from './canvas-window.ts'
export {
  balancedRows,
  buildGrid,
  chooseShape,
  gridFromRows,
  gridRows,
  gridShape,
  isGrid,
  layoutFromPanes,
  type RowsShape,
  rowNode,
  shapeFit,
} from './even-grid.ts'
export { freeRects, overlap } from './free-space.ts'
export { beginGesture, discreteRelayoutRecent, gestureActive, markDiscreteRelayout } from './gesture.ts'
export {
  type AutoPick,
  autoLayout,
  groupedOrder,
  nextSlots,
  normalizeAutoCount,
  type PaneTimes,
  prunePaneMap,
  recentPanes,
  swapLeaves,
} from './main-auto.ts'
export { coversExactly, workspaceBlockGeoms, workspaceBlockRect } from './main-blocks.ts'
export {
  type AreaBounds,
  GRID_GAP,
  layoutMetrics,
  MIN_TERM_COLS,
  MIN_TERM_ROWS,
  minSplitCellPx,
  paneSizeFor,
  provideFontSize,
  type Rect,
  type Size,
  type TermMetrics,
  termMetrics,
  usable,
  WANT_COLS,
  WANT_ROWS,
} from './metrics.ts'
export { GAP, placeCanvasPane, placeUnbounded } from './placement.ts'
export { isLayoutNode, migrateGridHeights, normalizeLayout } from './repair-tree.ts'
export {
  collectResizers,
  computeRects,
  findCorners,
  type PaneRect,
  type ResizerId,
  type ResizerStrip,
  resizeSplit,
  type SplitCorner,
  type SplitRects,
  type SplitResizer,
} from './split-geometry.ts'
export {
  appendPane,
  collectPaneIds,
  type Direction,
  equalizeSizes,
  firstPaneId,
  removePaneFromLayout,
  splitPaneEven,
  updateSplitSizes,
} from './split-tree.ts'
export { geomsFromLayout, gridGeoms, seedRect } from './tile-windows.ts'
export { closePaneInLayout, insertEqualGrid, isAutoGrid } from './workspace-tree.ts'
