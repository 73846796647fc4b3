import { detectInputRegion } from './composer/detect.ts'
import { startInputDrag } from './composer/input-drag.ts'
import { trackTerminalMouseEncoding } from './composer/mouse-encoding.ts'
import { clickMoveSeq, eraseSeq, indexAt, regionJoinedText, regionText } from './composer/region.ts'
import { installTerminalImages, terminalImageUrl } from './images/install.ts'
import { openImageLightbox } from './images/lightbox.tsx'
import { createDocWatcher } from './links/doc-watcher.ts'
import { openLink } from './links/open-link.ts'
import { oscLinkMismatch } from './links/osc-link.ts'
import { registerTerminalLinks } from './links/provider.ts'
import { visibleRangeText } from './links/rows.ts'
import { guardCodexColorQueries } from './renderer/codex-queries.ts'
import { guardSelectionRedraw } from './renderer/selection-redraw.ts'
import { terminalTheme } from './renderer/terminal-theme.ts'
import { pinTerminalDpr } from './renderer/ui-scale.ts'
import { terminalViewport } from './renderer/viewport.ts'
import { createWebglController } from './renderer/webgl-controller.ts'
import type { PaneSupport } from './support/types.ts'

/** What the pane calls around its widget, one row for each service. */
export const support: PaneSupport = {
  registerTerminalLinks,
  createDocWatcher,
  openLink,
  oscLinkMismatch,
  visibleRangeText,

  detectInputRegion,
  indexAt,
  clickMoveSeq,
  eraseSeq,
  regionText,
  regionJoinedText,
  startInputDrag,
  trackTerminalMouseEncoding,

  pinTerminalDpr,
  terminalTheme,
  createWebglController,
  terminalViewport,
  guardCodexColorQueries,
  guardSelectionRedraw,

  installTerminalImages,
  terminalImageUrl,
  openImageLightbox,
}
