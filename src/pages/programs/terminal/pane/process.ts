import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { isMissing } from '#pages/model/programs'
import { harnessOf, resumesConversation } from '#shared/programs/harness'
import { type ProgramEnd, type PtyExitEvent, RESTORED_SEPARATOR, untagSnapshot } from '#shared/programs/terminals'
import type { Pane } from '#shared/window/state'
import { BIG_CHAT_BYTES, START_OVERLAY_MAX_MS } from './constants.ts'
import type { PaneCore, Size } from './core.ts'

/** The exit of a killed process may be missed, so the process is looked for this often until it is gone. */
const RESPAWN_CHECK_MS = 1000

export const dimLine = (text: string): string => `\r\n\x1b[2m─── ${text} ───\x1b[0m\r\n`
const greyLine = (text: string): string => `\r\n\x1b[90m— ${text} —\x1b[0m\r\n`
const refusalLine = (reason: string): string => `\r\n\x1b[33m${reason}\x1b[0m\r\n`
const exitLine = ({ exitCode, signal }: ProgramEnd): string =>
  greyLine(signal ? `процесс завершён сигналом ${signal}` : `процесс завершён (код ${exitCode})`)
const interruptedLine = (pane: Pane): string =>
  greyLine(resumesConversation(pane) ? 'сессия прервана, «Перезапустить» продолжит беседу' : 'сессия прервана')
const RESPAWN_LINE = dimLine('перезапуск агента')
/**
 * Takes back what a program that was killed has left switched on: colours, a hidden cursor, keys and mouse reports,
 * which the next program would get as typed text. What the screen shows stays.
 */
export const PROGRAM_GONE = '\x1b[!p\x1b[?1003l\x1b[?1006l'

/** The life of the pane's process, which outlives the view. */
export interface Process {
  /** Shows whatever the pane has at this moment: a live process, an ended or a sleeping one; or starts one. */
  attach(): Promise<void>
  /** Starts the process, at the widget's fitted size when none is given. */
  doSpawn(size?: Size): void
  /** Ends the process and starts it again. */
  respawn(byUser?: boolean): void
  /** The old program is on its way out, and a new one follows. */
  readonly respawning: boolean
  /** What the button of the exit bar does. */
  restart(): void
  handleExit(event: PtyExitEvent): void
  replayEnded(): void
}

/** A request whose failure means the same as no answer. */
export async function ask<T>(request: Promise<T> | undefined): Promise<T | undefined> {
  try {
    return await request
  } catch {
    return undefined
  }
}

export function createProcess(core: PaneCore): Process {
  const { paneId, page, state, starting, fitting, output, widget } = core
  const { term } = widget
  const runtime = () => usePaneRuntimeStore.getState()
  let respawnTimer: ReturnType<typeof setTimeout> | undefined
  /** Came while the screen was still being built. */
  let earlyExit: PtyExitEvent | undefined
  /** The next start is one that the user has asked for. */
  let byUser = false
  core.onEnd(() => clearTimeout(respawnTimer))

  const cancelRespawn = (): void => {
    clearTimeout(respawnTimer)
    respawnTimer = undefined
  }

  const noteBigChat = async (sessionId: string): Promise<void> => {
    const askedAt = performance.now()
    const bytes = Number(await ask(yelto.claudeTranscriptSize(sessionId, page.cwd())))
    if (state.disposed || !starting.active || performance.now() - askedAt >= START_OVERLAY_MAX_MS) return
    if (bytes >= BIG_CHAT_BYTES) page.show({ bigChatMb: Math.round(bytes / 1024 / 1024) })
  }

  const doSpawn = (size?: Size): void => {
    const pane = page.pane()
    // Any start of the process does what a pending respawn wanted.
    cancelRespawn()
    // An exit that still waits is that of the process before.
    earlyExit = undefined
    state.exited = false
    state.liveFrame = false
    core.inputBox.expectLine()
    if (!size) fitting.fitTerminal()
    runtime().clearExit(paneId)
    starting.beginStarting()
    const { cols, rows } = size ?? term
    state.cols = cols
    state.rows = rows
    starting.traceMark('spawn')
    starting.traceNote('cols', cols)
    starting.traceNote('rows', rows)

    const { agent, agentSessionId, model, effort, permissionMode, accountId } = pane
    if (agent === 'claude' && agentSessionId) void noteBigChat(agentSessionId)
    yelto.ptySpawn({
      paneId,
      workspaceId: page.workspaceId(),
      cwd: page.cwd(),
      agent,
      customCommand: pane.customCommand,
      ...(pane.engineId && { engineId: pane.engineId }),
      model,
      effort,
      permissionMode,
      accountId,
      agentSessionId,
      ...(byUser && { byUser }),
      conversationId: pane.conversationId,
      cols,
      rows,
    })
    byUser = false
    core.sleep.followStart('starting')
    runtime().noteLaunch(paneId, { model, effort, permissionMode, accountId })
    // What is not installed doesn't start, and is no achievement.
    if (!isMissing(harnessOf(pane) ?? '')) yelto.statsRecord('agent_launched', { agent, paneId, ts: Date.now() })
  }

  const finishRespawn = (): void => {
    cancelRespawn()
    core.sleep.interruptWake()
    // Input that was waiting for the old process goes to the new one.
    if (core.sleep.holding) {
      core.sleep.startWake(RESPAWN_LINE, byUser)
      return
    }
    core.sleep.leaveSleep()
    page.show({ ended: null })
    output.say(RESPAWN_LINE)
    doSpawn()
  }

  const checkRespawn = async (): Promise<void> => {
    const asked = respawnTimer
    const alive = await ask(yelto.ptyHas(paneId))
    if (state.disposed || asked === undefined || respawnTimer !== asked) return
    if (alive === false) finishRespawn()
    else respawnTimer = setTimeout(checkRespawn, RESPAWN_CHECK_MS)
  }

  const respawn = (asked = false): void => {
    byUser ||= asked
    if (respawnTimer !== undefined) return
    core.sleep.expectStart()
    yelto.ptyKill(paneId)
    // A pane that sleeps or has ended has nothing to wait for.
    respawnTimer = setTimeout(checkRespawn, 0)
  }

  const handleExit = (event: PtyExitEvent): void => {
    if (state.replaying) {
      // The line about the exit belongs below the output that still waits, which may tell the reason.
      earlyExit = event
      return
    }
    if (event.refusal) output.say(refusalLine(event.refusal))
    if (state.sleeping && respawnTimer === undefined) return
    output.say(PROGRAM_GONE)
    core.sleep.interruptWake()
    starting.endStarting('exit')
    if (!event.missing) yelto.statsRecord('agent_exited', { agent: page.pane().agent, paneId, ts: Date.now() })
    if (respawnTimer !== undefined) {
      finishRespawn()
      return
    }
    if (!event.missing) output.say(event.interrupted ? interruptedLine(page.pane()) : exitLine(event))
    state.exited = true
    state.liveFrame = false
    page.show({ ended: event })
    runtime().noteExit(paneId, event)
  }

  /** Resolves once the widget has parsed everything written so far. */
  const parsed = (): Promise<void> => new Promise((resolve) => term.write('', resolve))

  /** Writes saved history at the width it was drawn for; returns its length. */
  const writeHistory = (saved: string): number => {
    if (!saved) return 0
    const { size, body } = untagSnapshot(saved)
    if (size) fitting.resizeOnceParsed(size)
    term.write(body + PROGRAM_GONE)
    return body.length
  }

  const loadHistory = async (): Promise<string> => (await ask(yelto.scrollbackLoad(paneId))) ?? ''

  const settle = async (): Promise<void> => {
    await parsed()
    if (state.disposed) return
    fitting.applyFit()
    output.flushQueue('')
  }

  const attachToLive = async (): Promise<void> => {
    starting.traceDrop()
    const snapshot = await ask(yelto.ptySnapshot(paneId))
    if (state.disposed) return
    if (!snapshot && earlyExit) return attachToNone()
    if (snapshot && snapshot.cols >= 2 && snapshot.rows >= 1) {
      output.restoreSnapshot(snapshot)
    } else {
      const buffer = await ask(yelto.ptyBuffer(paneId))
      if (state.disposed) return
      output.flushQueue(buffer ?? '')
      fitting.doFit()
    }
    // The process may have ended while its screen was on the way.
    if (state.exited) return
    state.liveFrame = true
    // The process may have been started unseen by this window; under an old mark its next sleep would go unnoticed.
    runtime().clearExit(paneId)
    if (!state.sleeping) runtime().clearAsleep(paneId)
    const pane = page.pane()
    const launch = snapshot?.launch
    if (launch && launch.agent !== pane.agent) {
      respawn()
      return
    }
    runtime().noteLaunch(paneId, launch ?? pane)
    const stage = await ask(yelto.paneStartStage(paneId))
    if (state.disposed) return
    if ((stage === 'starting' || stage === 'drawing') && !state.exited) core.sleep.followStart(stage)
  }

  const showEnded = async (ended: ProgramEnd): Promise<void> => {
    const saved = await loadHistory()
    if (state.disposed) return
    writeHistory(saved)
    if (ended.refusal) term.write(refusalLine(ended.refusal))
    if (!ended.missing) term.write(exitLine(ended))
    state.exited = true
    page.show({ ended })
    await settle()
  }

  const showAsleep = async (): Promise<void> => {
    starting.traceDrop()
    const saved = await loadHistory()
    if (state.disposed) return
    writeHistory(saved)
    runtime().noteAsleep(paneId)
    core.sleep.enterSleep()
    await settle()
  }

  const startNew = async (): Promise<void> => {
    const saved = await loadHistory()
    if (state.disposed) return
    starting.traceMark('scrollback')
    if (!saved) {
      await fitting.whenMeasured()
      if (state.disposed) return
      starting.traceMark('sized')
      doSpawn()
      output.flushQueue('')
      return
    }
    starting.traceNote('history', writeHistory(saved))
    term.write(RESTORED_SEPARATOR)
    const history = parsed().then(() => starting.traceMark('historyParsed'))
    const size = await fitting.whenMeasured()
    if (state.disposed) return
    starting.traceMark('sized')
    // Started at its final size, the program draws its first frame once.
    if (!size) await history
    if (state.disposed) return
    doSpawn(size)
    await settle()
  }

  const sleeps = async (): Promise<boolean> =>
    page.settings().paneSleepVisible !== false &&
    (runtime().asleep[paneId] === true || (await ask(yelto.paneIsAsleep(paneId))) === true)

  const attachToNone = async (): Promise<void> => {
    output.dropPrinted()
    // The process ended between the mount and the question.
    if (earlyExit && respawnTimer === undefined) runtime().noteExit(paneId, earlyExit)
    earlyExit = undefined
    // Another window may have shown it then.
    const ended = runtime().exited[paneId] ?? (await ask(yelto.ptyEnd(paneId)))
    if (state.disposed) return
    if (ended) return showEnded(ended)
    const asleep = await sleeps()
    if (state.disposed) return
    return asleep ? showAsleep() : startNew()
  }

  const findProgram = async (): Promise<void> => {
    // The first measurement must use the final cell size.
    await ask(core.renderer.fontReady())
    if (state.disposed) return
    starting.traceMark('fonts')
    const alive = await ask(yelto.ptyHas(paneId))
    if (state.disposed) return
    starting.traceMark('has')
    return alive ? attachToLive() : attachToNone()
  }

  return {
    async attach() {
      // Whether a program takes the first keys, or they wait for one, is known only then.
      const letKeysGo = core.input.order.reserve()
      try {
        await findProgram()
        if (!state.disposed) core.sleep.takeUpLeft()
      } finally {
        letKeysGo(() => {})
      }
    },
    doSpawn,
    respawn,
    get respawning() {
      return respawnTimer !== undefined
    },
    restart() {
      byUser = true
      if (state.exited && core.sleep.holding) {
        core.sleep.startWake(undefined, true)
        return
      }
      page.show({ ended: null })
      doSpawn()
    },
    handleExit,
    replayEnded() {
      const exit = earlyExit
      earlyExit = undefined
      if (exit) handleExit(exit)
    },
  }
}
