import { getTheme } from '#pages/shell/themes'
import type { PaneSupport } from './types.ts'

const nothing = { dispose() {} }

/**
 * What the pane calls around its widget, one row for each service. A row that only lets things pass stands for a
 * service that isn't there: the terminal works without it.
 */
export const support: PaneSupport = {
  registerTerminalLinks: () => nothing,
  createDocWatcher: () => ({ feed() {}, ...nothing }),
  openLink() {},
  oscLinkMismatch: () => undefined,
  visibleRangeText: () => '',

  detectInputRegion: () => undefined,
  indexAt: () => 0,
  clickMoveSeq: () => '',
  eraseSeq: () => '',
  regionText: () => '',
  regionJoinedText: () => '',
  startInputDrag: () => () => {},
  trackTerminalMouseEncoding: () => ({ sgr: false, ...nothing }),

  pinTerminalDpr: () => () => {},
  terminalTheme: (themeId) => getTheme(themeId).terminal,
  createWebglController: () => ({ setVisible() {}, active: () => false, ...nothing }),
  terminalViewport: (term) => ({
    write: (data, done) => term.write(data, done),
    fit: (resize) => resize(),
    ...nothing,
  }),
  guardCodexColorQueries: () => nothing,
  guardSelectionRedraw: () => false,

  installTerminalImages: () => ({ imageAt: () => undefined, ...nothing }),
  terminalImageUrl: async () => '',
  openImageLightbox() {},
}

export type * from './types.ts'
