import type { DesktopWindow, Rect } from '#desktop'
import type { ExtensionPage } from './page.ts'

/** The sidebar and the title bar stay free. */
const LEFT = 240
const TOP = 108
const PANEL_WIDTH = 420

export type SurfaceKind = 'tab' | 'panel'

/** Where a surface lies in a window of that size. */
export function surfaceBounds(kind: SurfaceKind, { width, height }: Pick<Rect, 'width' | 'height'>): Rect {
  const x = kind === 'tab' ? LEFT : Math.max(LEFT, width - PANEL_WIDTH)
  return { x, y: TOP, width: Math.max(1, width - x), height: Math.max(1, height - TOP) }
}

export interface Surface {
  setVisible(visible: boolean): void
  close(): void
}

/** Lays the page over a window. It ends with the page, whoever closes that; Escape does so too. */
export function showSurface({ view }: ExtensionPage, kind: SurfaceKind, window: DesktopWindow): Surface {
  const { surface } = view
  const place = () => surface.setBounds(surfaceBounds(kind, window.contentSize()))
  const mount = () => surface.mount(window)
  const endings = [
    window.on('resize', place),
    // The surface has to be mounted again after the window's own page has been loaded anew.
    window.page.on('loaded', mount),
    window.on('closed', view.close),
  ]
  view.on('closed', () => {
    for (const end of endings) end()
  })
  surface.on('key', ({ type, key }, withhold) => {
    if (type !== 'down' || key !== 'Escape') return
    withhold()
    view.close()
  })
  mount()
  place()
  return { setVisible: surface.setVisible, close: view.close }
}
