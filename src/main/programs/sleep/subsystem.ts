import { existsSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Continuation } from '#main/programs/continuation'
import type { Harness } from '#main/programs/harness'
import type { LimitFallback } from '#main/programs/limit-fallback'
import type { Network } from '#main/programs/network'
import type { PaneHands } from '#main/programs/pane-hands'
import { appendTermDebug, type Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { platform, readJsonSync, writeJsonAtomicSync } from '#shared/platform'
import { PaneSleeper } from './pane-sleeper.ts'

const MINUTE = 60_000
/** How often idle panes are looked at. */
const PASS_MS = 30_000
const POLL_MS = 100
const RELEASE_POLLS = 30

export interface SleepDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast'>
  terminals: Terminals
  network: Pick<Network, 'on' | 'panesBehind'>
  harness: Pick<Harness, 'on' | 'statusOf' | 'sessionOf' | 'willContinue'> & {
    prompts: Pick<Harness['prompts'], 'hasDraft'>
  }
  paneHands: Pick<PaneHands, 'on'>
  limitFallback: Pick<LimitFallback, 'isWaiting'>
  continuation: Pick<Continuation, 'isRunning'>
}

async function until(holds: () => boolean, polls: number): Promise<boolean> {
  for (let poll = 0; poll < polls && !holds(); poll++) await pause(POLL_MS)
  return holds()
}

/** Ends the programs of idle agent panes, and brings them back when they are needed. */
export function createSleep(deps: SleepDeps) {
  const { settings, shell, terminals, network, harness, paneHands, limitFallback, continuation } = deps
  const { files, watchers, output, has } = terminals
  const file = yeltoPath('asleep-panes.json')
  /** panes from which hooks of Claude Code report */
  const hooked = new Set<string>()
  /** by pane: where Claude Code says that it keeps the conversation; it may be set to keep none */
  const transcripts = new Map<string, string>()
  /** by pane: the processes at its agent's first prompt; nothing until then, and for a program of an earlier run */
  const before = new Map<string, ReadonlySet<number> | undefined>()

  async function noteFirstPrompt(paneId: string) {
    if (!before.has(paneId) || before.get(paneId)) return
    const table = await platform.processTable()
    if (table && before.has(paneId)) before.set(paneId, new Set(table.map(({ pid }) => pid)))
  }

  const save = () => {
    try {
      writeJsonAtomicSync(file, sleeper.asleepIds(), { backup: false })
    } catch {
      // a pane that is not known to sleep just starts again
    }
  }

  const sleep = async (paneId: string, undisturbed: () => boolean) => {
    const stillRests = () => {
      if (!undisturbed()) throw new Error('в панель снова пишут')
    }
    await files.savePanes([paneId])
    stillRests()
    const isWatched = () => watchers.isWatched(paneId)
    const showsSleep = () => isWatched() && settings.current().paneSleepVisible && watchers.isShown(paneId)
    if (isWatched()) shell.broadcast('pane:sleep', paneId)
    if (isWatched() && !showsSleep()) {
      // The user may also bring the pane into view, where it shows as asleep by now.
      const released = await until(() => !isWatched() || showsSleep(), RELEASE_POLLS)
      if (!released) throw new Error('окно не отпустило панель')
      stillRests()
    }
    const inPlace = showsSleep()
    terminals.suspend(paneId, inPlace)
    save()
    void appendTermDebug({ ev: 'pane-sleep', paneId, inPlace })
  }

  const sleeper = new PaneSleeper({
    now: () => performance.now(),
    idleMs() {
      const { agentStatusHooks, paneSleepMin } = settings.current()
      return agentStatusHooks ? paneSleepMin * MINUTE : 0
    },
    sleepsShown: () => settings.current().paneSleepVisible,
    panes() {
      const behind = new Set(network.panesBehind())
      return output.launches().map(([paneId, { agent }]) => ({
        paneId,
        agent,
        sessionId: harness.sessionOf(paneId),
        status: harness.statusOf(paneId),
        shown: watchers.isShown(paneId),
        busy: harness.willContinue(paneId) || limitFallback.isWaiting(paneId) || continuation.isRunning(paneId),
        hooked: hooked.has(paneId),
        before: before.get(paneId),
        behind: behind.has(paneId),
      }))
    },
    processTable: () => platform.processTable(),
    holdsUnsaved(paneId) {
      const transcript = transcripts.get(paneId)
      return harness.prompts.hasDraft(paneId) || (transcript !== undefined && !existsSync(transcript))
    },
    sleep,
    log: (msg) => void appendTermDebug({ ev: 'pane-sleep-error', msg }),
  })
  const saved = readJsonSync<unknown>(file)
  if (Array.isArray(saved)) sleeper.restore(saved.map(String))

  const wake = (paneId: string) => {
    const slept = sleeper.isAsleep(paneId)
    sleeper.wake(paneId)
    if (slept) save()
  }
  const programEnded = (paneId: string) => {
    hooked.delete(paneId)
    transcripts.delete(paneId)
    before.delete(paneId)
  }

  harness.on('claudeHook', ({ paneId, event, source, transcriptPath }) => {
    hooked.add(paneId)
    if (event === 'UserPromptSubmit') void noteFirstPrompt(paneId)
    // Before its first answer a conversation has no file, and nothing to lose.
    if (event === 'Stop' && transcriptPath) transcripts.set(paneId, transcriptPath)
    else if (event === 'SessionStart' && source !== 'compact') transcripts.delete(paneId)
  })
  terminals.on('launching', wake)
  terminals.on('spawned', ({ options }) => before.set(options.paneId, undefined))
  terminals.on('removed', wake)
  terminals.on('input', (paneId, _data, typesText) => typesText && sleeper.touch(paneId))
  // What is submitted while it is only falling asleep keeps it awake.
  paneHands.on('wanted', (paneId) => sleeper.touch(paneId))
  terminals.on('suspended', (paneId) => {
    programEnded(paneId)
    // A view that was opened while the program was still ending takes it for alive.
    shell.broadcast('pane:sleep', paneId)
  })
  terminals.on('exited', ({ paneId }) => {
    programEnded(paneId)
    wake(paneId)
  })

  /** One pass over the idle panes; answers those that fell asleep. */
  const tick = () => sleeper.tick()

  const renew = () => {
    if (network.panesBehind().length > 0) void tick()
  }
  network.on('choicesChanged', renew)
  harness.on('status', ({ status }) => status === 'idle' && renew())

  const subsystem = {
    requests: { 'pane:isAsleep': (paneId) => sleeper.isAsleep(paneId) && !has(paneId) },
    start: [{ name: 'sleep', after: ['window'], run: () => setInterval(tick, PASS_MS).unref() }],
  } satisfies Subsystem

  return { ...subsystem, tick }
}

export type Sleep = ReturnType<typeof createSleep>
