import { CanvasAddon } from '@xterm/addon-canvas'
import type { AppSettings } from '#shared/programs/settings'
import { changeHistoryDepth } from '#shared/programs/terminals'
import { terminalTheme } from '../renderer/terminal-theme.ts'
import { createWebglController } from '../renderer/webgl-controller.ts'
import type { WebglController } from '../support/types.ts'
import type { PaneCore } from './core.ts'
import { pickLineHeight } from './gpu-slots.ts'
import { isSeeThrough, scrollbackLines, usableFontSize } from './widget.ts'

/** How the widget draws: GPU, canvas or plain elements, in which colours and size. */
export interface Renderer {
  /** Takes over what changed in the settings or the pane's program. */
  applySettings(): void
  setVisible(visible: boolean): void
  /** Resolves when cells have the size of the terminal's own font. */
  fontReady(): Promise<void>
  /** Stray glyphs can stay behind while a program echoes keys. */
  leavesGhosts(): boolean
}

/** Fonts come in pieces by alphabet; these letters bring the pieces that nearly every screen needs. */
const FONT_SAMPLE = 'aя─'

type Kind = AppSettings['renderer']

/** The GPU renderer draws see-through panes wrongly. */
const effectiveRenderer = (settings: AppSettings): Kind =>
  settings.renderer === 'webgl' && isSeeThrough(settings) ? 'canvas' : settings.renderer

export function createRenderer(core: PaneCore): Renderer {
  const { page, state, widget } = core
  const { term } = widget
  let kind: Kind
  let gpu: WebglController | undefined
  let canvas: CanvasAddon | undefined

  const loadCanvas = (): CanvasAddon | undefined => {
    const addon = new CanvasAddon()
    try {
      term.loadAddon(addon)
      return addon
    } catch (error) {
      console.warn('[terminal] canvas недоступен, рисуем без него:', error)
    }
  }

  const setUp = (): void => {
    kind = effectiveRenderer(page.settings())
    if (kind === 'webgl') gpu = createWebglController(term, state.shown)
    if (kind === 'canvas') canvas = loadCanvas()
    term.options.lineHeight = pickLineHeight(kind, canvas !== undefined, state.shown ? gpu?.active() : undefined)
  }

  const takeDown = (): void => {
    try {
      gpu?.dispose()
      canvas?.dispose()
    } catch {
      // A renderer whose context was lost is gone already.
    }
    gpu = undefined
    canvas = undefined
  }

  const look = () => {
    const settings = page.settings()
    const { themeId, fontSize, scrollback, renderer } = settings
    return { themeId, fontSize, scrollback, renderer, seeThrough: isSeeThrough(settings), agent: page.pane().agent }
  }
  let applied = look()

  const redraw = (): void => {
    core.fitting.doFit()
    term.clearTextureAtlas()
    term.refresh(0, term.rows - 1)
  }

  /** The widget measures its font only when told another one. */
  const measureFont = (): void => {
    const { fontFamily } = term.options
    term.options.fontFamily = 'monospace'
    term.options.fontFamily = fontFamily
  }

  setUp()
  core.onEnd(takeDown)
  // Glyphs of a font that was not there yet were drawn, and kept, in another one.
  document.fonts.addEventListener(
    'loadingdone',
    () => {
      measureFont()
      redraw()
    },
    { signal: core.signal },
  )

  return {
    applySettings() {
      const before = applied
      const now = look()
      applied = now
      if (now.scrollback !== before.scrollback) changeHistoryDepth(term, scrollbackLines(now.scrollback))
      const swaps = now.renderer !== before.renderer || now.seeThrough !== before.seeThrough
      const repaints = now.themeId !== before.themeId || now.fontSize !== before.fontSize || now.agent !== before.agent
      if (!swaps && !repaints) return
      if (swaps) takeDown()
      term.options.allowTransparency = now.seeThrough
      term.options.theme = terminalTheme(now.themeId, now.seeThrough, now.agent)
      term.options.fontSize = usableFontSize(now.fontSize)
      if (swaps) setUp()
      redraw()
    },
    async fontReady() {
      const { fontSize, fontFamily } = term.options
      const load = (weight: number) => document.fonts.load(`${weight} ${fontSize}px ${fontFamily}`, FONT_SAMPLE)
      await Promise.all([load(400), load(700), document.fonts.ready])
      if (!state.disposed) measureFont()
    },
    setVisible: (visible) => gpu?.setVisible(visible),
    leavesGhosts: () => canvas !== undefined || gpu?.active() === true,
  }
}
