import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Browser } from '#main/browser/panes'
import type { Network } from '#main/programs/network'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import type { startRuns } from './runs.ts'
import { SETTINGS_FILE } from './settings.ts'

export interface BrowserRunsDeps {
  settings: Pick<Settings, 'on'>
  shell: Pick<Shell, 'broadcast'>
  stored: Pick<ProfileData, 'keychain'>
  network: Network
  browser: Pick<Browser, 'agents' | 'on'>
}

/** Goals that the application itself pursues on the pages of browser panes. */
export function createBrowserRuns({ settings, shell, stored, network, browser }: BrowserRunsDeps) {
  const folder = yeltoPath('browser-run')
  type Runs = Awaited<ReturnType<typeof startRuns>>
  let started: Promise<Runs> | undefined
  let loaded: Runs | undefined

  async function load(): Promise<Runs> {
    const [{ startRuns }, tabs] = await Promise.all([import('./runs.ts'), browser.agents()])
    loaded = await startRuns({
      folder,
      keychain: stored.keychain,
      network,
      tabs,
      changed: () => shell.broadcast('browserRun:changed', null),
    })
    return loaded
  }
  const ready = () => (started ??= load())

  settings.on('saved', (now, before) => {
    if (before.browserMcp && !now.browserMcp) loaded?.runs.stopAgents()
  })
  browser.on('takenOver', (paneId) => loaded?.runs.stopPane(paneId))

  const subsystem = {
    requests: {
      'browserRun:list': async (paneId) => (await ready()).runs.list(paneId),
      'browserRun:config': async () => (await ready()).config(),
      'browserRun:save': async (input) => (await ready()).save(input),
      'browserRun:localStatus': async () => (await ready()).localModel.status(),
      'browserRun:localRemove': async () => (await ready()).localModel.remove(),
      'browserRun:install': async () => (await ready()).localModel.install(),
      'browserRun:start': async (paneId, tabId, request) => (await ready()).runs.start(paneId, tabId, 'user', request),
      'browserRun:stop': async (id) => (await ready()).runs.stop(id),
      'browserRun:demo': async (paneId) => (await ready()).startDemo(paneId),
    },
    quit: { kills: [{ name: 'browserRuns', run: () => loaded?.dispose() }] },
  } satisfies Subsystem

  return {
    ...subsystem,
    /** For the browser tools of agents. */
    runs: {
      /** The user has chosen a model that decides. */
      areSetUp: () => existsSync(join(folder, SETTINGS_FILE)),
      start: async (paneId: string, tabId: string, owner: string, request: unknown) =>
        (await ready()).runs.start(paneId, tabId, owner, request),
      /** The run when it has ended, or as it stands after `ms`, at most 90 s. */
      wait: async (id: string, owner: string, ms: number) => (await ready()).runs.wait(id, owner, ms),
      stop: async (id: string, owner: string) => (await ready()).runs.stop(id, owner),
    },
  }
}

export type BrowserRuns = ReturnType<typeof createBrowserRuns>
