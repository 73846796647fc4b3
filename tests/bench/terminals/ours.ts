import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type AppPage, createMemoryDesktop } from '#desktop'
import { createSettingsInForce, createStateStore } from '#main/base/platform'
import { createTerminals } from '#main/programs/terminals'
import type { PtyDataEvent } from '#shared/programs/terminals'
import { type Line, SIZE, type Subject } from './subject.ts'

export interface Ours extends Subject {
  daemonPid: number
  /** Resolves once the mirror has drawn all that came. */
  drawn(): Promise<void>
}

/** Daemon, main process and mirror, with a page that acknowledges everything at once. */
export async function startOurs(): Promise<Ours> {
  const folder = mkdtempSync(join(tmpdir(), 'yelto-bench-'))
  process.env.YELTO_DATA_DIR = folder
  process.env.HOME = folder

  const listeners = new Map<string, (data: string) => void>()
  const page = {
    isDestroyed: () => false,
    on: () => () => {},
    send(channel: string, payload: unknown) {
      if (channel !== 'pty:data') return
      const { paneId, data, seq } = payload as PtyDataEvent
      listeners.get(paneId)?.(data)
      if (seq !== undefined) terminals.requests['pty:ack']({ paneId, seq })
    },
  } as unknown as AppPage
  const terminals = createTerminals({
    pages: { broadcast: () => {} },
    settings: createSettingsInForce(),
    state: createStateStore(folder),
    desktop: createMemoryDesktop,
    quitting: () => false,
    historyFilters: [],
    buildSpawnSpec: ({ paneId, cwd, customCommand = '' }) => ({
      ...SIZE,
      paneId,
      profile: 'default',
      file: '/bin/sh',
      args: ['-c', customCommand],
      agentCommand: null,
      cwd,
      env: { PATH: process.env.PATH ?? '', HOME: folder },
      tryConptyDll: false,
      launchCmd: null,
      missingDirNote: null,
    }),
  })
  const launcher = terminals.createLauncher([])
  if (!(await terminals.connectDaemon(dirname(fileURLToPath(import.meta.url)))))
    throw new Error('The terminal daemon did not start')

  let panes = 0
  return {
    name: 'YeltoCode',
    daemonPid: JSON.parse(readFileSync(join(folder, 'ptyd.json'), 'utf8')).pid,
    open(customCommand): Line {
      const paneId = `p${++panes}`
      terminals.requests['pty:watch'](paneId, page)
      launcher.requests['pty:spawn']({
        paneId,
        workspaceId: 'w',
        cwd: folder,
        agent: 'custom',
        customCommand,
        ...SIZE,
      })
      return {
        write: (data) => terminals.requests['pty:input']({ paneId, data, binary: false }),
        onData: (listener) => void listeners.set(paneId, listener),
      }
    },
    async drawn() {
      for (const paneId of terminals.mirror.all()) {
        await new Promise<void>((resolve) => terminals.mirror.afterParsed(paneId, resolve))
      }
    },
    async close() {
      await Promise.all(terminals.quit.kills.map(({ run }) => run()))
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
