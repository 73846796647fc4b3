import { randomUUID } from 'node:crypto'
import type { Desktop, DesktopWindow } from '#desktop'
import { withDeadline } from '#shared/base'
import { addressPath, HOST_PAGE, servePackage } from './files.ts'
import { Invocations } from './invocations.ts'
import { type ExtensionPage, openExtensionPage } from './page.ts'
import { createPulse } from './pulse.ts'
import { type Surface, showSurface } from './surface.ts'
import type { ExtensionRpc, ExtensionRuntime, RuntimeOptions } from './types.ts'

const ACTIVATION_MS = 10_000
const WINDOWS = 5
const WINDOW_SIZE = { width: 1050, height: 760 }

const STOPPED = 'Расширение остановлено'

export interface RuntimeDeps {
  desktop: Pick<Desktop, 'web' | 'windows'>
  rpc: ExtensionRpc
  /** The windows of all extensions. */
  windows: Set<DesktopWindow>
}

export function createExtensionRuntime(
  { desktop, rpc, windows }: RuntimeDeps,
  { manifest, folder, failed }: RuntimeOptions,
): ExtensionRuntime {
  const generation = randomUUID()
  const pages = new Set<ExtensionPage>()
  const ownWindows = new Set<DesktopWindow>()
  const answer = servePackage(manifest, folder, () => !disposed)
  let disposed = false
  let windowsComing = 0
  let host: ExtensionPage | undefined
  let activation: Promise<void> | undefined
  let ready = () => {}
  let surface: (Surface & { root: string }) | undefined
  let surfaceVisible = true

  const invocations = new Invocations((invocation) => host?.tell({ invoke: invocation }), fail)

  const pulse = createPulse(fail)

  /** One page that dies, hangs or does not answer ends the whole extension, and nothing else. */
  function fail() {
    if (disposed) return
    runtime.dispose()
    failed()
  }

  async function openPage(isHost: boolean): Promise<ExtensionPage> {
    const web = await desktop.web()
    if (disposed) throw new Error(STOPPED)
    const page = openExtensionPage({
      web,
      id: manifest.id,
      answer,
      runtime: isHost,
      request: ({ view, tell }, method, args) =>
        rpc(
          {
            id: manifest.id,
            generation,
            runtime: isHost,
            isGone: view.isClosed,
            sendChunk: (chunk) => tell({ chunk }),
          },
          method,
          args,
        ),
      ready: () => ready(),
      finished: (requestId, outcome) => invocations.finish(requestId, outcome),
    })
    pages.add(page)
    page.view.on('crashed', fail)
    page.view.on('closed', (by) => {
      pages.delete(page)
      // A window may close itself; the page that does the work may not.
      if (by === 'lost' || (isHost && by === 'page')) fail()
    })
    pulse.watch(page)
    return page
  }

  async function start() {
    try {
      host = await openPage(true)
      const isReady = new Promise<void>((resolve) => {
        ready = resolve
      })
      const late = () => {
        throw new Error('Расширение не активировалось за 10 секунд')
      }
      const { view } = host
      const loaded = host.load(`/${HOST_PAGE}`)
      // The browser of the first extension takes a while to start, which is not this one's fault.
      await Promise.race([loaded, new Promise((resolve) => view.on('navigationStart', resolve))])
      await withDeadline(Promise.all([loaded, isReady]), ACTIVATION_MS, late)
    } catch (error) {
      runtime.dispose()
      throw error
    }
  }

  /** A page that the manifest declares, loaded. */
  async function openDeclared(entry: string): Promise<ExtensionPage> {
    const page = await openPage(false)
    try {
      await page.load(addressPath(entry))
    } catch (error) {
      page.view.close()
      throw error
    }
    return page
  }

  const runtime: ExtensionRuntime = {
    generation,

    async activate() {
      if (disposed) throw new Error(STOPPED)
      activation ??= start()
      return activation
    },

    async openPage(id) {
      await runtime.activate()
      const declared = manifest.pages.find((page) => page.id === id)
      if (!declared) throw new Error('Страница не объявлена')
      if (ownWindows.size + windowsComing >= WINDOWS) throw new Error('Закройте одну из страниц расширения')
      windowsComing++
      try {
        const web = await desktop.web()
        const { view } = await openDeclared(declared.entry)
        const inactive = !desktop.windows.focused() && ![...windows].some((window) => window.isFocused())
        const title = `${manifest.name} · ${declared.title}`
        const window = web.openWindow(view, { title, keepsTitle: true, ...WINDOW_SIZE, inactive })
        for (const known of [windows, ownWindows]) {
          known.add(window)
          window.on('closed', () => known.delete(window))
        }
        if (inactive) window.flash(true)
      } finally {
        windowsComing--
      }
    },

    async openSurface(id, root, kind, window) {
      await runtime.activate()
      const declared = manifest.pages.find((page) => page.id === id && page.surface === kind)
      if (!declared) throw new Error('Поверхность не объявлена в манифесте')
      runtime.closeSurface()
      const page = await openPage(false)
      const { view } = page
      if (window.isDestroyed()) {
        view.close()
        throw new Error('Окно закрыто')
      }
      // Another call may have opened a surface meanwhile.
      runtime.closeSurface()
      const opened = { ...showSurface(page, kind, window), root }
      surface = opened
      view.on('closed', () => {
        if (surface === opened) surface = undefined
      })
      opened.setVisible(surfaceVisible)
      try {
        await page.load(addressPath(declared.entry))
      } catch (error) {
        view.close()
        throw error
      }
    },

    closeSurface: () => surface?.close(),

    setSurfaceVisible(visible) {
      surfaceVisible = visible
      surface?.setVisible(visible)
    },

    selectWorkspace(root) {
      if (surface && surface.root !== root) runtime.closeSurface()
    },

    emitWorkspace(event) {
      for (const page of pages) page.tell({ workspace: event })
    },

    async invoke(kind, id, input) {
      await runtime.activate()
      return invocations.run(kind, id, input)
    },

    questionOpen: () => invocations.questionOpen(),
    hasWork: () => ownWindows.size + windowsComing > 0 || surface !== undefined || invocations.size > 0,

    dispose() {
      if (disposed) return
      disposed = true
      pulse.stop()
      for (const window of [...ownWindows]) window.destroy()
      for (const { view } of [...pages]) view.close()
      invocations.fail(new Error(STOPPED))
    },
  }
  return runtime
}
