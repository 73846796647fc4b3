import { existsSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Continuation } from '#main/programs/continuation'
import { computingInPane, type Harness, isShellPane, isViewer, marksOf, startedElsewhere } from '#main/programs/harness'
import type { LimitFallback } from '#main/programs/limit-fallback'
import type { Network } from '#main/programs/network'
import type { PaneHands } from '#main/programs/pane-hands'
import { savedClaudeJobs } from '#main/programs/sessions'
import { appendTermDebug, type Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { withDeadline } from '#shared/base'
import { isShell, platform, type RunningProcess, readJsonSync, writeJsonAtomicSync } from '#shared/platform'
import { harnessOf } from '#shared/programs/harness'
import { isMultiplexer } from '#shared/programs/terminals'
import { PaneSleeper, RENEWAL_REST_MS, type WasThere } from './pane-sleeper.ts'
import { hearsPhone } from './remote-control.ts'

const MINUTE = 60_000
/** How often idle panes are looked at. */
const PASS_MS = 30_000
const POLL_MS = 100
const RELEASE_POLLS = 30
/** A look at the processes takes milliseconds, on a busy machine seconds. */
const LOOK_MS = 5000

const STAYS_BEHIND = {
  title: 'Нужен перезапуск панели',
  text: 'Сеть, аккаунт или модель изменены либо открыты ключи MCP-серверов, а программа в этой панели ещё работает по-старому. Перезапустите панель, когда будет удобно.',
}

export interface SleepDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast'>
  terminals: Terminals
  network: Pick<Network, 'on' | 'panesBehind'>
  harness: Pick<
    Harness,
    | 'on'
    | 'statusOf'
    | 'showsWork'
    | 'awaitsAnswer'
    | 'sessionOf'
    | 'willContinue'
    | 'userProgram'
    | 'agentLeft'
    | 'lastExchange'
  > & {
    attention: Pick<Harness['attention'], 'attentionPush'>
    prompts: Pick<Harness['prompts'], 'hasDraft' | 'draftOf' | 'promptAside' | 'asksHuman' | 'promptReady'>
  }
  paneHands: Pick<PaneHands, 'on' | 'renewBy' | 'relaunch'>
  limitFallback: Pick<LimitFallback, 'isWaiting'>
  continuation: Pick<Continuation, 'isRunning' | 'restart'>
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
  const before = new Map<string, WasThere | undefined>()

  /** Panes with it; by their kind they run just some command. */
  const openCode = new Set<string>()
  /** panes whose Claude Code will begin a turn by itself, which it can't once it has ended */
  const goingOn = new Set<string>()
  /** panes whose restart was offered since the last choice, and since their last turn */
  const offered = new Set<string>()
  /** by pane: when its status last changed */
  const changedAt = new Map<string, number>()
  const stillMs = (paneId: string) => performance.now() - (changedAt.get(paneId) ?? Number.NEGATIVE_INFINITY)

  /** After a failed turn the pane waits for the human, but there is nothing in it that a new program would lose. */
  function statusOf(paneId: string, behind: boolean) {
    const status = harness.statusOf(paneId)
    return behind && status === 'waiting' && !harness.awaitsAnswer(paneId) ? 'idle' : status
  }

  async function noteFirstPrompt(paneId: string) {
    if (!before.has(paneId) || before.get(paneId)) return
    const table = await platform.processTable()
    if (!table || !before.has(paneId)) return
    const parents = new Map(table.map(({ pid, ppid }) => [pid, ppid]))
    before.set(paneId, (pid, ppid = parents.get(pid)) => parents.has(pid) && parents.get(pid) === ppid)
  }

  /** The processes that are no jobs of the agent's. Before anybody has used it there are only the user's tool servers. */
  function toolServers(paneId: string): WasThere | undefined {
    const isUnused = hooked.has(paneId) && before.has(paneId) && !sleeper.isUsed(paneId)
    return before.get(paneId) ?? (isUnused ? () => true : undefined)
  }

  /**
   * The names of what would end with the pane, though the agent or the user has sent it into the background. `inTurn`: without what
   * may belong to the agent's turn.
   */
  async function jobsOf(paneId: string, inTurn = false): Promise<string[]> {
    const jobs = (await platform.backgroundJobs?.(marksOf(paneId))) ?? []
    // In a terminal the user may have begun one before he started an agent there. It has that terminal, unlike tool servers.
    const isUsers = ({ terminal }: RunningProcess) => terminal !== '' && isShellPane(paneId)
    const wasThere = toolServers(paneId)
    return jobs.filter((job) => (wasThere?.(job.pid) ? isUsers(job) : !inTurn)).map(({ name }) => name)
  }

  async function jobIn(paneId: string, inTurn?: boolean): Promise<string> {
    const names = await jobsOf(paneId, inTurn)
    // A shell only waits for what it runs.
    return names.find((name) => !isShell(name)) ?? names[0] ?? ''
  }

  /**
   * What would end with the pane besides its agent: the user's own program, or a job. The session of tmux goes on, and a page
   * of the manual is no work. Nor do the commands of an agent's turn count, which are part of it: only what the user or an
   * earlier turn has left, or what computes, such as a training. '' when nothing would end, undefined when that can't be told.
   */
  async function programIn(paneId: string): Promise<string | undefined> {
    // The pane may end during the look.
    const goesOn = goingOn.has(paneId)
    if (harness.statusOf(paneId) === 'working') {
      const computing = await computingInPane(paneId)
      if (computing || !goesOn) return computing || jobIn(paneId, true)
    }
    const program = await harness.userProgram(paneId)
    if (program && !isMultiplexer(program) && !isViewer(program)) return program
    const job = await jobIn(paneId)
    if (job) return job
    // Only Claude Code tells of its timers, and of jobs where the system lists none. They end when it leaves.
    if (goesOn && !(await harness.agentLeft(paneId))) return 'работа в фоне'
    return program === undefined ? undefined : ''
  }
  const runsIn = (paneId: string): Promise<string | undefined> =>
    withDeadline(programIn(paneId), LOOK_MS, () => undefined).catch(() => undefined)

  const save = () => {
    try {
      writeJsonAtomicSync(file, sleeper.asleepIds(), { backup: false, flush: false })
    } catch {
      // a pane that is not known to sleep just starts again
    }
  }

  const sleep = async (paneId: string, undisturbed: () => boolean) => {
    const stillRests = () => {
      if (!undisturbed()) throw new Error('в панель снова пишут')
    }
    // The agent may have ended, and its shell serves the user since.
    if ((await harness.userProgram(paneId)) !== '') throw new Error('в панели может работать другая программа')
    await files.savePanes([paneId])
    const { answer } = await harness.lastExchange(paneId)
    stillRests()
    // Whoever has begun a line sees it in the next program, and sends it by the new way. Meanwhile the window that shows the
    // pane keeps his keys.
    if (harness.prompts.draftOf(paneId, true)) {
      // One that does not end is not asleep either.
      void paneHands.relaunch(paneId).then((restarts) => restarts || wake(paneId))
      return
    }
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
    terminals.suspend(paneId, inPlace, answer)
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
      return output.launches().map(([paneId, launch]) => {
        const agent = openCode.has(paneId) ? 'opencode' : launch.agent
        const sessionId = harness.sessionOf(paneId)
        const isBehind = behind.has(paneId)
        const isNew = before.has(paneId) && !before.get(paneId)
        // Only Claude Code reports before its first turn.
        const isReady = isBehind && isNew && agent !== 'claude' && harness.prompts.promptReady(paneId) === true
        // The wait for a limit's reset goes on without the program.
        const waits = !isBehind && limitFallback.isWaiting(paneId)
        return {
          paneId,
          agent,
          sessionId,
          status: statusOf(paneId, isBehind),
          shown: watchers.isShown(paneId),
          busy: waits || continuation.isRunning(paneId) || goingOn.has(paneId),
          brokenOff: harness.willContinue(paneId),
          hooked: hooked.has(paneId) || isReady,
          before: toolServers(paneId),
          behind: isBehind,
          stillMs: stillMs(paneId),
          resumable: sessionId !== undefined || isNew,
        }
      })
    },
    processTable: () => platform.processTable(),
    startedElsewhere,
    async holdsUnsaved(paneId, draftGoesAlong = false) {
      // First: it takes a moment, in which he may begin to type.
      if ((await jobsOf(paneId)).length > 0) return true
      const transcript = transcripts.get(paneId)
      const { prompts } = harness
      const staysBehind = prompts.hasDraft(paneId) && !(draftGoesAlong && prompts.draftOf(paneId, true))
      // Only hooks tell of a turn, and they may be missing: other programs write Claude Code's settings too.
      if (staysBehind || prompts.promptAside(paneId) || prompts.asksHuman(paneId) || harness.showsWork(paneId))
        return true
      return transcript !== undefined && !existsSync(transcript)
    },
    async hearsPhone(paneId) {
      const isClaude = output.launches().some(([id, { agent }]) => id === paneId && agent === 'claude')
      return isClaude && hearsPhone(terminals.mirror.rows(paneId) ?? [])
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
    goingOn.delete(paneId)
    transcripts.delete(paneId)
    before.delete(paneId)
    changedAt.delete(paneId)
    openCode.delete(paneId)
    offered.delete(paneId)
  }

  harness.on('claudeHook', async (post) => {
    const { paneId, event, source, transcriptPath, goesOnLater } = post
    hooked.add(paneId)
    if (event === 'Stop' && goesOnLater) goingOn.add(paneId)
    else if (event === 'Stop') goingOn.delete(paneId)
    // Before its first answer a conversation has no file, and nothing to lose.
    if (event === 'Stop' && transcriptPath) transcripts.set(paneId, transcriptPath)
    else if (event === 'SessionStart' && source !== 'compact') transcripts.delete(paneId)
    // A session that was resumed has its saved jobs again. The program may end during the look.
    const mayHaveJobs = event === 'Stop' || event === 'SessionStart'
    if (mayHaveJobs && (await savedClaudeJobs(post)) > 0 && hooked.has(paneId)) goingOn.add(paneId)
  })
  terminals.on('launching', wake)
  terminals.on('spawned', ({ options }) => {
    before.set(options.paneId, undefined)
    if (harnessOf(options) === 'opencode') openCode.add(options.paneId)
    else openCode.delete(options.paneId)
  })
  terminals.on('removed', wake)
  terminals.on('input', (paneId, _data, typesText) => typesText && sleeper.touch(paneId))
  terminals.on('scrolled', (paneId) => sleeper.noteReader(paneId))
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

  /** Programs at rest that can't be renewed unasked: they run something besides, or their conversation is not known. */
  function offerRestarts() {
    for (const paneId of network.panesBehind()) {
      const inTurn = harness.statusOf(paneId) === 'working' || harness.awaitsAnswer(paneId)
      const isUsed = inTurn || stillMs(paneId) < RENEWAL_REST_MS || harness.prompts.hasDraft(paneId)
      if (isUsed || sleeper.isAsleep(paneId) || offered.has(paneId)) continue
      offered.add(paneId)
      harness.attention.attentionPush({ kind: 'pane', refId: paneId, reason: 'waiting', ...STAYS_BEHIND })
    }
  }

  /** Now, and once more when those that have just come to rest have done so for long enough. */
  const renew = () => {
    if (network.panesBehind().length === 0) return
    void tick()
    setTimeout(() => tick().then(offerRestarts), RENEWAL_REST_MS + POLL_MS).unref()
  }
  network.on('choicesChanged', () => {
    offered.clear()
    renew()
  })
  harness.on('status', ({ paneId, status }) => {
    changedAt.set(paneId, performance.now())
    if (status === 'working') void noteFirstPrompt(paneId)
    // The turn has taken the offer out of the list of what waits. Of a failed one the reason stands there now.
    if (status === 'idle') offered.delete(paneId)
    if (status !== 'working') renew()
  })
  paneHands.renewBy(async (paneId) => {
    if (!network.panesBehind().includes(paneId) || !(await sleeper.mayRenew(paneId))) return false
    // Whoever waits for the pane's next answer must not take the pane for ended.
    if (settings.current().paneSleepVisible || !watchers.isWatched(paneId)) return sleeper.putToSleep(paneId)
    terminals.kill(paneId)
    return true
  })

  const subsystem = {
    requests: {
      'pane:isAsleep': (paneId) => sleeper.isAsleep(paneId) && !has(paneId),
      'pty:job': (paneId) => (paneId ? programIn(paneId) : ''),
    },
    start: [{ name: 'sleep', after: ['window'], run: () => setInterval(tick, PASS_MS).unref() }],
  } satisfies Subsystem

  return {
    ...subsystem,
    tick,
    runsIn,
    /** The pane's turn has lost the connection: a program that is behind gives way to a new one, which goes on with it. */
    goOnAnew: async (paneId: string): Promise<boolean> =>
      (await sleeper.mayRenew(paneId, true)) && continuation.restart(paneId),
    /** The pane's agent will begin a turn by itself, for a command or a timer that works on. */
    leavesWork: (paneId: string): boolean => goingOn.has(paneId),
    /** The panes in which something runs that would end with them, and its name; none where that can't be told. */
    async running(concerns: (paneId: string) => boolean): Promise<[paneId: string, program: string | undefined][]> {
      const panes = terminals.mirror.all().filter((paneId) => has(paneId) && concerns(paneId))
      const programs = await Promise.all(panes.map(runsIn))
      return panes.flatMap((paneId, at) => (programs[at] === '' ? [] : [[paneId, programs[at]]]))
    },
  }
}

export type Sleep = ReturnType<typeof createSleep>
