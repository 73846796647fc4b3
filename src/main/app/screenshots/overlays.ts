import type { Send } from '#bridge'
import type { AppPage, DesktopWindow, Display, WindowHost } from '#desktop'
import type { Pages } from '#main/window/shell'

/** What shows before the page has drawn: the colour of a dimmed dark screen. */
const BACKGROUND = '#0a0a0a'

interface Overlay {
  window: DesktopWindow
  /** Resolves once the window's page takes events; what comes earlier would be lost. */
  loaded: Promise<void>
}

export interface OverlaysDeps {
  windows: WindowHost
  pages: Pick<Pages, 'load'>
}

/**
 * One window for each display, exactly over it and above all others. They open with the first screenshot, out of sight,
 * and wait there for the next one.
 */
export interface Overlays {
  /** Opens the windows that are missing and closes those whose display has gone. */
  warm(displays: readonly Display[]): void
  /** The window of the display `first` gets the keyboard. */
  show(displays: readonly { id: number }[], first: { id: number } | undefined): void
  hide(): void
  /** The next screenshot opens new ones. */
  close(): void
  /** Gives the keyboard to the window of this page. */
  focus(page: AppPage): void
  hasFocus(): boolean
  sendTo(displayId: number): Send
  /** To all of them but `except`. */
  broadcast(except?: AppPage): Send
}

export function createOverlays({ windows, pages }: OverlaysDeps): Overlays {
  const overlays = new Map<number, Overlay>()

  const open = ({ id, bounds }: Display) => {
    const window = windows.create({ title: 'YeltoCode', ...bounds, backgroundColor: BACKGROUND, floating: true })
    const loaded = new Promise<void>((resolve) => window.page.on('loaded', resolve))
    const overlay = { window, loaded }
    overlays.set(id, overlay)
    window.on('closed', () => overlays.get(id) === overlay && overlays.delete(id))
    // The next screenshot opens a new one.
    window.page.on('gone', ({ reason }) => reason !== 'clean-exit' && window.destroy())
    pages.load(window, `shot=${id}`)
  }
  const sendEach = (chosen: readonly (Overlay | undefined)[]): Send => {
    return (channel, payload) => {
      for (const overlay of chosen) void overlay?.loaded.then(() => overlay.window.page.send(channel, payload))
    }
  }

  return {
    warm(displays) {
      for (const [id, { window }] of overlays) if (!displays.some((display) => display.id === id)) window.destroy()
      for (const display of displays) {
        const known = overlays.get(display.id)
        if (known) known.window.setBounds(display.bounds)
        else open(display)
      }
    },
    show(displays, first) {
      for (const { id } of displays) overlays.get(id)?.window.showInactive()
      if (first) overlays.get(first.id)?.window.focus()
    },
    hide() {
      for (const { window } of overlays.values()) window.hide()
    },
    close() {
      for (const { window } of [...overlays.values()]) window.destroy()
    },
    focus(page) {
      if (!page.window.isFocused()) page.window.focus()
    },
    hasFocus: () => [...overlays.values()].some(({ window }) => window.isFocused()),
    sendTo: (displayId) => sendEach([overlays.get(displayId)]),
    broadcast: (except) => sendEach([...overlays.values()].filter(({ window }) => window.page !== except)),
  }
}
