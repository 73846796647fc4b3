import { setTimeout as pause } from 'node:timers/promises'
import { yeltoPath } from '#main/platform'
import { platform, readJsonSync, writeJsonAtomicSync } from '#shared/platform'
import type { AppSettings } from '#shared/settings'
import type { PtyBackend } from './backend.ts'
import { appendTermDebug } from './debug-log.ts'
import type { PaneNeighbours } from './neighbours.ts'
import type { PageSender } from './page-watchers.ts'
import { type PaneFacts, PaneSleeper } from './pane-sleeper.ts'
import type { Terminals } from './terminals.ts'

const MINUTE = 60_000
const POLL_MS = 100
const RELEASE_POLLS = 30
const WAKE_POLLS = 100

export interface SleepingPanesDeps {
  /** These come into being after the sleeper that they are made with. */
  terminals(): Pick<Terminals, 'output' | 'watchers' | 'files'>
  backend(): PtyBackend
  pages: PageSender
  settings(): Pick<AppSettings, 'agentStatusHooks' | 'paneSleepMin' | 'paneSleepVisible'>
  statusOf(paneId: string): PaneFacts['status']
  sessionOf(paneId: string): string | undefined
  /** A limit wait, a continue after a network failure or a turn after a restart will go on in the pane. */
  isBusy(paneId: string): boolean
  /** Has the main window start the pane. */
  ensurePane(paneId: string): Promise<unknown>
}

/** The sleep of panes as terminals, windows and the disk see it. */
export interface SleepingPanes extends Omit<PaneNeighbours['sleeper'], 'wakeAndWait'> {
  /** Starts a sleeping pane and waits for its process; true only when it slept. */
  wakeAndWait(paneId: string): Promise<boolean>
  /** Hooks of Claude Code report from the pane. */
  noteClaudeHooks(paneId: string): void
  forgetClaudeHooks(paneId: string): void
  /** One pass over the idle panes. */
  tick(): Promise<string[]>
}

async function until(holds: () => boolean, polls: number): Promise<boolean> {
  for (let poll = 0; poll < polls && !holds(); poll++) await pause(POLL_MS)
  return holds()
}

export function createSleepingPanes(deps: SleepingPanesDeps): SleepingPanes {
  const { terminals, backend, settings } = deps
  const file = yeltoPath('asleep-panes.json')
  const hooked = new Set<string>()
  /** panes that stay on the screen while they sleep */
  const inPlace = new Set<string>()
  /** panes that fell asleep and whose processes have not ended yet */
  const ending = new Set<string>()

  const save = () => {
    try {
      writeJsonAtomicSync(file, sleeper.asleepIds(), { backup: false })
    } catch {
      // a pane that is not known to sleep just starts again
    }
  }

  const sleep = async (paneId: string, undisturbed: () => boolean) => {
    const { files, watchers } = terminals()
    const stillRests = () => {
      if (!undisturbed()) throw new Error('в панель снова пишут')
    }
    await files.savePanes([paneId])
    stillRests()
    const watched = watchers.isWatched(paneId)
    const staysShown = watched && settings().paneSleepVisible && watchers.isShown(paneId)
    if (staysShown) inPlace.add(paneId)
    if (watched) deps.pages.broadcast('pane:sleep', paneId)
    if (watched && !staysShown) {
      const released = await until(() => !watchers.isWatched(paneId), RELEASE_POLLS)
      if (!released) throw new Error('окно не отпустило панель')
      stillRests()
    }
    ending.add(paneId)
    backend().kill(paneId)
    save()
    void appendTermDebug({ ev: 'pane-sleep', paneId, inPlace: staysShown })
  }

  const sleeper = new PaneSleeper({
    now: Date.now,
    idleMs: () => (settings().agentStatusHooks ? settings().paneSleepMin * MINUTE : 0),
    sleepsShown: () => settings().paneSleepVisible,
    panes: () =>
      terminals()
        .output.launches()
        .map(([paneId, { agent }]) => ({
          paneId,
          agent,
          sessionId: deps.sessionOf(paneId),
          status: deps.statusOf(paneId),
          shown: terminals().watchers.isShown(paneId),
          busy: deps.isBusy(paneId),
          hooked: hooked.has(paneId),
        })),
    processTable: () => platform.processTable(),
    sleep,
    log: (msg) => void appendTermDebug({ ev: 'pane-sleep-error', msg }),
  })
  const saved = readJsonSync<unknown>(file)
  if (Array.isArray(saved)) sleeper.restore(saved.map(String))

  const wake = (paneId: string) => {
    const slept = sleeper.isAsleep(paneId)
    sleeper.wake(paneId)
    inPlace.delete(paneId)
    if (slept) save()
  }

  return {
    isAsleep: (paneId) => sleeper.isAsleep(paneId),
    wake,
    touch: (paneId) => sleeper.touch(paneId),
    tick: () => sleeper.tick(),
    noteClaudeHooks: (paneId) => void hooked.add(paneId),
    forgetClaudeHooks: (paneId) => void hooked.delete(paneId),

    staysAsleep(paneId) {
      ending.delete(paneId)
      if (!sleeper.isAsleep(paneId)) return false
      // A window that came back to the pane must hear that its program has ended.
      const sleeps = inPlace.has(paneId) || !terminals().watchers.isWatched(paneId)
      if (!sleeps) wake(paneId)
      return sleeps
    },

    async wakeAndWait(paneId) {
      if (!sleeper.isAsleep(paneId)) return false
      if (backend().has(paneId)) {
        if (!ending.has(paneId)) {
          // It is only about to fall asleep: what is submitted now keeps it awake.
          sleeper.touch(paneId)
          return false
        }
        await until(() => !backend().has(paneId), WAKE_POLLS)
      }
      await deps.ensurePane(paneId)
      await until(() => backend().has(paneId), WAKE_POLLS)
      return true
    },
  }
}
