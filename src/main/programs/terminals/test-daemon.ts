import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { build } from 'vite'
import type { DaemonInfo, PtySpawnSpec } from '#daemon/terminals'
import { pidAlive } from '#main/base/platform'
import type { PtyDataEvent, PtyExitEvent } from '#shared/programs/terminals'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import type { PtyBackend, SpawnExtras, SpawnOptions } from './backend.ts'
import { readInfo } from './daemon-link.ts'
import { DaemonPty, type DaemonPtyDeps } from './daemon-pty.ts'

/** Bundles programs of this checkout, so that tests can run them as processes of their own. */
export async function bundlePrograms(input: Record<string, string>) {
  const cache = resolve('node_modules/.cache') // beside the packages, which stay outside the bundle
  mkdirSync(cache, { recursive: true })
  const outDir = mkdtempSync(join(cache, 'programs-'))
  await build({
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    build: { ssr: true, target: 'node20', outDir, rollupOptions: { input, output: { entryFileNames: '[name].js' } } },
  })
  return {
    path: (name: string) => join(outDir, `${name}.js`),
    remove: () => removeFolder(outDir),
  }
}

/** Points this process at a data folder of its own; the returned function ends its daemon and removes it. */
export function ownDataDir(name = ''): () => Promise<void> {
  const before = process.env.YELTO_DATA_DIR
  const dir = mkdtempSync(join(tmpdir(), 'yelto-'))
  process.env.YELTO_DATA_DIR = join(dir, name)
  return async () => {
    const pid = readInfo()?.pid
    try {
      if (pidAlive(pid)) process.kill(pid!, 'SIGKILL')
    } catch {} // it has just left by itself
    await until(() => !pidAlive(pid))
    if (before === undefined) delete process.env.YELTO_DATA_DIR
    else process.env.YELTO_DATA_DIR = before
    removeFolder(dir)
  }
}

export const daemonInfo = (): DaemonInfo => readInfo()!
export const daemonLog = (): string => readFileSync(join(process.env.YELTO_DATA_DIR!, 'ptyd.log'), 'utf8')

export async function until(holds: () => unknown, ms = 80_000): Promise<void> {
  const deadline = performance.now() + ms
  while (!holds()) {
    if (performance.now() > deadline) throw new Error(`Not within ${ms} ms: ${holds}`)
    await new Promise((next) => setTimeout(next, 10))
  }
}

/** What a back-end reported for each pane, with acknowledgements like those of a page that keeps up. */
export class Panes {
  readonly ends: PtyExitEvent[] = []
  /** panes whose pages never acknowledge */
  readonly silent = new Set<string>()
  private readonly batches: PtyDataEvent[] = []
  backend: PtyBackend | undefined

  emit = (channel: 'pty:data' | 'pty:exit', event: PtyDataEvent | PtyExitEvent): void => {
    if (channel === 'pty:exit') {
      this.ends.push(event as PtyExitEvent)
      return
    }
    const batch = event as PtyDataEvent
    this.batches.push(batch)
    if (batch.seq !== undefined && !this.silent.has(batch.paneId)) this.backend?.ack(batch.paneId, batch.seq)
  }

  of(paneId: string): PtyDataEvent[] {
    return this.batches.filter((batch) => batch.paneId === paneId)
  }

  text(paneId: string): string {
    return this.of(paneId)
      .map(({ data }) => data)
      .join('')
  }

  endOf(paneId: string): PtyExitEvent | undefined {
    return this.ends.find((end) => end.paneId === paneId)
  }
}

/** Runs the custom command as the pane's program itself, without a login shell's own output. */
export function directSpec({ paneId, cwd, customCommand, cols, rows }: SpawnOptions): PtySpawnSpec {
  return {
    paneId,
    profile: 'default',
    file: '/bin/sh',
    args: customCommand ? ['-c', customCommand] : [],
    agentCommand: null,
    cols: cols ?? 80,
    rows: rows ?? 24,
    cwd,
    env: { PATH: process.env.PATH!, PS1: '$ ' },
    tryConptyDll: false,
    launchCmd: null,
    missingDirNote: null,
  }
}

export const noExtras: SpawnExtras = { env: {}, settingsEnv: {}, configOverrides: [] }

export const shellPane = (paneId: string, customCommand?: string): SpawnOptions => ({
  paneId,
  workspaceId: 'w1',
  cwd: tmpdir(),
  agent: 'custom',
  customCommand,
})

export function daemonClient(panes: Panes, deps: Partial<DaemonPtyDeps> & { daemonScript: string }): DaemonPty {
  const client = new DaemonPty({
    emit: panes.emit,
    launched() {},
    getSettings: () => ({}) as never,
    buildSpawnSpec: directSpec,
    appVersion: '1.0.0',
    profile: 'default',
    ...deps,
  })
  panes.backend = client
  return client
}
