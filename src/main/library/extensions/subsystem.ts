import { existsSync } from 'node:fs'
import type { AppPage } from '#desktop'
import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { createEvents, text } from '#shared/base'
import type { ExtensionOverview } from '#shared/library/items'
import type { LoadedState } from '#shared/window/state'
import type { ExtensionManager } from './manager/manager.ts'

/** The light ones among the themes of the pages. */
const LIGHT_THEMES = ['quillstone-light', 'light']

type Answer = Partial<ExtensionOverview> | undefined

const NOTHING_INSTALLED: ExtensionOverview = { extensions: [], providers: [], networks: [], selections: [] }

export interface ExtensionsDeps {
  /** The folder of the built programs. */
  dist: string
  settings: Settings
  shell: Pick<Shell, 'ui' | 'broadcast'>
  stored: Pick<ProfileData, 'on' | 'keychain'>
  /** Ends the agent sessions that use the extension. Fails when the user would rather keep them. */
  stopDependents(id: string): Promise<void>
}

/** Packages of other people, each in a cell of its own. Nothing of this is loaded until one is installed. */
export function createExtensions({ dist, settings, shell, stored, stopDependents }: ExtensionsDeps) {
  const events = createEvents<{ offersChanged: [] }>('extensions')
  const folder = yeltoPath('extensions')
  let opening: Promise<ExtensionManager> | undefined
  let state: LoadedState | undefined
  let surfaceVisible = true

  async function open(): Promise<ExtensionManager> {
    const [{ openExtensionManager }, { checksInThread }, { createExtensionRuntimes }] = await Promise.all([
      import('./manager/manager.ts'),
      import('./packages/index.ts'),
      import('./runtime/index.ts'),
    ])
    const { desktop, windows, opener } = shell.ui()
    const manager = await openExtensionManager({
      folder,
      checks: checksInThread(dist),
      desktop,
      createRuntimes: (rpc) => createExtensionRuntimes({ desktop, rpc }),
      keychain: stored.keychain,
      mainWindow: windows.main,
      openAddress: opener.openAddress,
      theme: () => (LIGHT_THEMES.includes(settings.current().themeId) ? 'light' : 'dark'),
      changed: () => shell.broadcast('extensions:changed', null),
      offersChanged: () => events.emit('offersChanged'),
      stopDependents,
    })
    manager.setSurfaceVisible(surfaceVisible)
    if (state) await manager.updateWorkspaces(state)
    return manager
  }

  /** After a failure everything stays off until the next start: what cannot be read must not be written either. */
  function manager(): Promise<ExtensionManager> {
    opening ??= open()
    return opening
  }

  /** Nothing while no extension was ever installed. */
  const installed = (): Promise<ExtensionManager> | undefined =>
    opening ?? (existsSync(`${folder}/registry.json`) ? manager() : undefined)

  /** What is open already. Why it could not be opened has been told. */
  const opened = () => opening?.catch(() => undefined)

  async function workspacesChanged(now: LoadedState) {
    state = now
    await (await opened())?.updateWorkspaces(now)
  }
  stored.on('workspacesLoaded', workspacesChanged)
  stored.on('workspacesSaved', workspacesChanged)

  async function control(action: unknown, input: Record<string, unknown>, page: AppPage): Promise<Answer> {
    if (page !== shell.ui().windows.main()?.page) throw new Error('Недопустимый отправитель управления')
    if (action === 'surface-visibility') {
      if (typeof input.visible !== 'boolean') throw new Error('Недопустимый контекст поверхности')
      surfaceVisible = input.visible
      ;(await opened())?.setSurfaceVisible(surfaceVisible)
      return
    }
    if (action === 'list' && !installed()) return NOTHING_INSTALLED
    // What the code of an extension answers to its command is passed on, and no page reads it.
    return (await (await manager()).control(text(action), input)) as Answer
  }

  return {
    requests: { 'extensions:control': control },
    start: [{ name: 'extensions', needs: ['window'], run: async () => (await installed())?.startBackground() }],
    quit: { kills: [{ name: 'extensions', run: async () => (await opened())?.dispose() }] },
    on: events.on,
    installed,
  } satisfies Subsystem & Record<string, unknown>
}

export type Extensions = ReturnType<typeof createExtensions>
