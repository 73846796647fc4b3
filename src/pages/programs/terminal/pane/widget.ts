import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { type ILinkHandler, type ITerminalOptions, Terminal } from '@xterm/xterm'
import { isMacPlatform, platformId } from '#pages/kit/system'
import { programCan } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import { CONPTY_DLL_BUILD, limitOutputCost, speedUpPlainText } from '#shared/programs/terminals'
import type { PaneKind } from '#shared/window/state'
import { installTerminalImages } from '../images/install.ts'
import { openLinksByClick } from '../links/pressed-link.ts'
import { guardCodexColorQueries } from '../renderer/codex-queries.ts'
import { guardSelectionRedraw } from '../renderer/selection-redraw.ts'
import { terminalTheme } from '../renderer/terminal-theme.ts'
import { pinTerminalDpr } from '../renderer/ui-scale.ts'
import { terminalViewport } from '../renderer/viewport.ts'
import { endRatioWatch, joinColorChanges } from '../support/widget-inside.ts'
import { TERM_MAX_SCROLLBACK } from './constants.ts'
import type { Widget } from './core.ts'
import { spaceFloodFrames } from './flood-frames.ts'
import { parseInTurns } from './output-turns.ts'

// A symbol font is named so that the agents' status glyphs (⏵ ✻ ⏺ ⎿), which text fonts lack, come from one known
// font instead of a font search on every redraw.
const MAC_FONTS = '"JetBrains Mono", "Cascadia Code", Menlo, "SF Mono", Consolas, "Apple Symbols", monospace'
const FONTS = '"Cascadia Code", "JetBrains Mono", Consolas, "Segoe UI Symbol", monospace'

/** While the user retypes the size, the settings field reads as 0 for a moment. */
export const usableFontSize = (size: number): number => Math.max(8, size)

export const scrollbackLines = (setting: number): number =>
  setting === 0 ? TERM_MAX_SCROLLBACK : Math.min(setting, TERM_MAX_SCROLLBACK)

export const isSeeThrough = ({ paneOpacity }: Pick<AppSettings, 'paneOpacity'>): boolean => paneOpacity < 1

/** The shipped pseudo-console passes output through: the widget rewraps lines itself on a resize. */
const windowsPty = (): ITerminalOptions['windowsPty'] =>
  platformId() === 'win32'
    ? { backend: 'conpty', buildNumber: Math.max(yelto.windowsBuild ?? 0, CONPTY_DLL_BUILD) }
    : {}

const widgetOptions = (settings: AppSettings, agent: PaneKind): ITerminalOptions => ({
  fontFamily: isMacPlatform() ? MAC_FONTS : FONTS,
  fontSize: usableFontSize(settings.fontSize),
  lineHeight: 1.2,
  cursorStyle: 'bar',
  cursorWidth: 1,
  cursorInactiveStyle: 'outline',
  allowProposedApi: true,
  // A transparent widget draws noticeably slower.
  allowTransparency: isSeeThrough(settings),
  theme: terminalTheme(settings.themeId, isSeeThrough(settings), agent),
  minimumContrastRatio: 4.5,
  scrollback: scrollbackLines(settings.scrollback),
  // The widget counts mouse reports as input; the pane scrolls down itself when something is typed.
  scrollOnUserInput: false,
  macOptionIsMeta: isMacPlatform(),
  windowsPty: windowsPty(),
  // The widget would report each malformed sequence, and binary output is full of them.
  logLevel: 'off',
})

export interface WidgetSetup {
  host: HTMLElement
  settings: AppSettings
  /** The kind of the pane's program at this moment. */
  agent(): PaneKind
  links: ILinkHandler
}

/** Agents would turn the cursor into a block, which hides the character under it. */
const guardCursorStyle = (term: Terminal, agent: () => PaneKind) =>
  term.parser.registerCsiHandler({ intermediates: ' ', final: 'q' }, () => {
    if (!programCan(agent(), 'ownKind')) return false
    term.options.cursorStyle = 'bar'
    return true
  })

export function createWidget({ host, settings, agent, links }: WidgetSetup): Widget {
  const term = new Terminal({ ...widgetOptions(settings, agent()), linkHandler: links })
  limitOutputCost(term)
  speedUpPlainText(term)
  const fit = new FitAddon()
  term.loadAddon(fit)
  const images = installTerminalImages(term, () => agent() === 'claude')
  const colorQueries = guardCodexColorQueries(term, platformId() === 'win32' && agent() === 'codex')
  guardCursorStyle(term, agent)
  try {
    term.loadAddon(new Unicode11Addon())
    term.unicode.activeVersion = '11'
  } catch (error) {
    console.warn('[terminal] ширина новых знаков Unicode неизвестна:', error)
  }
  term.open(host)
  // The browser makes every box that scrolls a stop for Tab, and on this one nothing shows it.
  host.querySelector('.xterm-viewport')?.setAttribute('tabindex', '-1')
  const unpin = pinTerminalDpr(term)
  guardSelectionRedraw(term)
  openLinksByClick(term)
  joinColorChanges(term)
  const turns = parseInTurns(term)
  const frames = spaceFloodFrames(term, turns)
  term.element?.addEventListener('keydown', turns.noteKey, true)
  term.onRender(turns.noteDrawn)
  const viewport = terminalViewport(term, host)
  return {
    term,
    proposeSize: () => fit.proposeDimensions(),
    viewport,
    images,
    dispose() {
      turns.dispose()
      frames.dispose()
      viewport.dispose()
      images.dispose()
      colorQueries.dispose()
      unpin()
      term.dispose()
      endRatioWatch(term)
    },
  }
}
