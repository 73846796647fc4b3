import { join } from 'node:path'
import { type DesktopWindow, startDesktop } from '#desktop'
import { DEFAULT_CHROME, installAwayTracking } from '#main/shell'
import { type Core, viewOf } from './core.ts'
import { createShell, windowTitle } from './shell.ts'

/** The windows start the panes that they show; what is left after this time is started unseen. */
const HIDDEN_TURNS_MS = 8_000
/** Asking keeps the graphics card busy for a moment, which the first terminals need more. */
const RENDERER_LOG_MS = 5_000

export async function openDesktop(core: Core): Promise<void> {
  const { dist, userData } = core.place
  const { life, settings, crashLog, requests } = core
  const desktop = await startDesktop({
    userData,
    pages: join(dist, 'pages'),
    bridgeScript: join(dist, 'bridge.js'),
    messages: requests,
    firstWindow: { title: windowTitle(), backgroundColor: DEFAULT_CHROME.color },
  })
  core.desktop = desktop
  core.shell = createShell(desktop, { userData, settings, logCrash: crashLog.log, ...life })
}

export function openWindows(core: Core): void {
  const { control, turns } = core.panes
  const { windows, scale } = viewOf(core).shell
  windows.onMainCreated((window) => {
    control.control.followPage(window.page)
    const forget = window.page.on('loaded', () => {
      forget()
      restorePopouts(core)
      setTimeout(() => turns.resumeHiddenTurns(), HIDDEN_TURNS_MS).unref()
    })
  })
  windows.openMain()
  scale.hookScreenChanges()
}

function restorePopouts(core: Core): void {
  const { places, windows } = viewOf(core).shell
  // Workspaces that could not be read have not vanished: their windows keep their places.
  if (!core.savedState) return
  const known = new Set(core.savedState.workspaces.map(({ id }) => id))
  for (const saved of places.loadPopouts()) {
    if (known.has(saved.workspaceId)) windows.openPopout(saved.workspaceId, saved)
    else places.forgetPopout(saved.workspaceId)
  }
}

export function followUser(core: Core): void {
  const { desktop, shell } = viewOf(core)
  installAwayTracking({
    windows: desktop.windows,
    power: desktop.power,
    isUiWindow: (window) => /^($|popout=)/.test(shell.pages.kindOf(window) ?? '-'),
  })
}

export function hideWindows({ desktop }: Core): void {
  for (const window of desktop?.windows.list() ?? []) window.hide()
}

/** Pages hand over their last changes when they close; then nothing needs the desktop any more. */
export async function closePages({ desktop, shell, state, settingsFile }: Core): Promise<void> {
  const closed = (window: DesktopWindow) =>
    new Promise<void>((resolve) => {
      window.on('closed', resolve)
      window.close()
    })
  await Promise.all((desktop?.windows.list() ?? []).map(closed))
  await Promise.all([state.flush(), settingsFile.settled(), shell?.places.settled()])
  await desktop?.close()
}

/** Tells from a log whether slow terminals were drawn without the graphics card. */
export function logRenderer(core: Core): void {
  const { desktop } = viewOf(core)
  setTimeout(async () => {
    // A browser that cannot answer knows of none.
    const renderer = await desktop.graphicsRenderer().catch(() => undefined)
    console.log('[gpu] renderer:', renderer ?? 'unknown')
  }, RENDERER_LOG_MS).unref()
}
