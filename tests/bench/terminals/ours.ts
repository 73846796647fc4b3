import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { AppPage } from '#desktop'
import { createTerminals, DaemonPty } from '#main/terminals'
import { defaults } from '#shared/settings'
import type { PtyDataEvent } from '#shared/terminals'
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
      if (seq !== undefined) terminals.requests.ptyAck({ paneId, seq })
    },
  } as unknown as AppPage
  const terminals = createTerminals({ pages: { broadcast: () => {} }, backend: () => backend })
  const backend = new DaemonPty({
    emit: terminals.emitPty,
    getSettings: () => defaults,
    appVersion: '0.0.0',
    profile: 'default',
    daemonScript: join(dirname(fileURLToPath(import.meta.url)), 'daemon.js'),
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
  if (!(await backend.connect())) throw new Error('The terminal daemon did not start')

  let panes = 0
  return {
    name: 'YeltoCode',
    daemonPid: JSON.parse(readFileSync(join(folder, 'ptyd.json'), 'utf8')).pid,
    open(customCommand): Line {
      const paneId = `p${++panes}`
      terminals.requests.ptyWatch(paneId, page)
      terminals.requests.ptySpawn({ paneId, workspaceId: 'w', cwd: folder, agent: 'custom', customCommand, ...SIZE })
      return {
        write: (data) => terminals.requests.ptyInput({ paneId, data }),
        onData: (listener) => void listeners.set(paneId, listener),
      }
    },
    async drawn() {
      for (const paneId of terminals.mirror.all()) {
        await new Promise<void>((resolve) => terminals.mirror.afterParsed(paneId, resolve))
      }
    },
    async close() {
      await backend.shutdown()
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
