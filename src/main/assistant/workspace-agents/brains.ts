import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { BrainSettings } from '#main/assistant/own-agent'
import type { Clock } from '#main/base/timing'
import type { Network } from '#main/programs/network'
import {
  type BrainAnswer,
  type BrainSpec,
  ClaudeBrain,
  claudeAccessDisabled,
  codexTurn,
  type findEngine,
  STOPPED,
  specKey,
} from '#main/programs/one-shot'
import { PRIVATE_FOLDER } from '#shared/platform'
import { afterUnanswered, briefing, codexPrompt, withHistory } from './briefing.ts'
import type { AgentRecords } from './records.ts'

const AGENT_IDLE_MS = 15 * 60_000
const WARM_IDLE_MS = 10 * 60_000
const ASKED = 1500
const ANSWERED = 600
/** Characters. Every message sends the whole session along, and compacting a long one may take minutes. */
const SESSION_MAX = 200_000
const NO_ROUTE = 'не запустить: защита требует прокси, а туннель не поднят'

type Brain = Pick<ClaudeBrain, 'key' | 'alive' | 'busy' | 'start' | 'ask' | 'close' | 'kill'>

export interface BrainsDeps extends Pick<Network, 'envForProvider'> {
  dir: string
  records: AgentRecords
  clock: Clock
  settings(): BrainSettings & { enabled: boolean }
  findEngine: typeof findEngine
  makeBrain?(spec: BrainSpec): Brain
}

interface Running {
  brain?: Brain
  idle?: { cancel(): void }
}

export const SWITCHED_OFF = 'YeltoAgent выключен в настройках'

/** The agent programs with which workspaces think. */
export class WorkspaceBrains {
  private readonly running = new Map<string, Running>()
  private briefing?: Promise<string>

  constructor(private readonly deps: BrainsDeps) {}

  async ask(workspaceId: string, message: string, stateless: boolean, signal: AbortSignal): Promise<BrainAnswer> {
    const { engine, enabled } = this.deps.settings()
    if (!enabled) return { ok: false, error: SWITCHED_OFF }
    const answer =
      engine === 'codex'
        ? await this.askCodex(workspaceId, message, stateless, signal)
        : await this.askClaude(workspaceId, message, stateless, signal)
    if (claudeAccessDisabled(answer.ok ? answer.text : answer.error))
      return {
        ok: false,
        error: 'Claude недоступен для этого аккаунта — выберите движок Codex в настройках YeltoAgent.',
      }
    if (answer.ok && !stateless) {
      const { records } = this.deps
      records.remember(workspaceId, message.slice(0, ASKED), `ТЫ ОТВЕТИЛ: ${answer.text.slice(0, ANSWERED)}`)
      // The session of Claude Code lacks this turn.
      if (engine === 'codex') records.renewSession(workspaceId)
    }
    return answer
  }

  /** Starts the program, so that the first message does not wait for it. */
  async warm(workspaceId: string, mayUse: () => boolean): Promise<void> {
    const { enabled, engine } = this.deps.settings()
    if (!enabled || engine !== 'claude' || !mayUse()) return
    const stateless = this.deps.records.of(workspaceId).mode === 'terminals'
    const spec = await this.spec(workspaceId, stateless).catch(() => '')
    if (typeof spec === 'string' || !mayUse()) return
    this.brainFor(workspaceId, spec).start()
    this.rest(workspaceId, stateless ? WARM_IDLE_MS : AGENT_IDLE_MS)
  }

  /** Lets the program write its session first. */
  close(workspaceId: string): void {
    const { idle, brain } = this.of(workspaceId)
    this.running.delete(workspaceId)
    idle?.cancel()
    if (brain?.busy) brain.kill()
    else brain?.close()
  }

  closeAll(): void {
    for (const workspaceId of this.running.keys()) this.close(workspaceId)
  }

  private of(workspaceId: string): Running {
    const known = this.running.get(workspaceId) ?? {}
    this.running.set(workspaceId, known)
    return known
  }

  private writeBriefing(): Promise<string> {
    const { dir } = this.deps
    const path = join(dir, 'briefing.txt')
    this.briefing ??= mkdir(dir, { recursive: true, mode: PRIVATE_FOLDER })
      .then(() => writeFile(path, briefing('claude')))
      .then(() => path)
      .catch((error) => {
        this.briefing = undefined
        throw error
      })
    return this.briefing
  }

  /** Or why Claude Code cannot start. */
  private async spec(workspaceId: string, stateless: boolean, legacy = false): Promise<BrainSpec | string> {
    const { dir, settings, findEngine, envForProvider, records } = this.deps
    const { model, effort } = settings()
    const bin = await findEngine('claude')
    if (!bin) return 'Claude Code не найден — установите его или выберите Codex в настройках YeltoAgent'
    const network = await envForProvider('claude')
    if (!network) return `Claude Code ${NO_ROUTE}`
    const briefingPath = await this.writeBriefing()
    const { sessionId, sessionStarted } = records.of(workspaceId)
    const session = stateless ? undefined : { id: sessionId, resume: sessionStarted }
    const env = { CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1', ...network }
    return { bin, cwd: dir, model, effort, briefingPath, session, env, legacy }
  }

  private brainFor(workspaceId: string, spec: BrainSpec): Brain {
    const place = this.of(workspaceId)
    if (place.brain?.alive && place.brain.key === specKey(spec)) return place.brain
    place.brain?.close()
    place.brain = this.deps.makeBrain?.(spec) ?? new ClaudeBrain(spec)
    return place.brain
  }

  private rest(workspaceId: string, ms: number) {
    const place = this.of(workspaceId)
    place.idle?.cancel()
    place.idle = this.deps.clock.after(ms, () => place.brain?.busy || this.close(workspaceId))
  }

  private async askClaude(workspaceId: string, message: string, stateless: boolean, signal: AbortSignal) {
    const { records } = this.deps
    const isAfterUnanswered = !stateless && records.of(workspaceId).isUnanswered
    const heard = () => {
      const isKnown = stateless || records.of(workspaceId).sessionStarted
      const told = isKnown ? message : withHistory(records.history(workspaceId), message)
      // What the history tells has not become void.
      return isAfterUnanswered ? afterUnanswered(told) : told
    }
    const askNew = async (before: BrainAnswer | undefined, legacy?: boolean): Promise<BrainAnswer> => {
      const spec = await this.spec(workspaceId, stateless, legacy)
      if (signal.aborted) return STOPPED
      if (typeof spec === 'string') return before ?? { ok: false, error: spec }
      if (before) this.of(workspaceId).brain?.kill()
      if (!stateless) records.change(workspaceId, { isUnanswered: true })
      return this.brainFor(workspaceId, spec).ask(heard(), signal)
    }

    let answer = await askNew(undefined)
    // It is gone, or too long for the model.
    const isSessionLost = !answer.ok && (answer.failure === 'session' || answer.failure === 'context')
    if (isSessionLost && !stateless && !signal.aborted) {
      records.renewSession(workspaceId)
      answer = await askNew(answer)
    }
    if (!answer.ok && answer.sessionInUse && !stateless && !signal.aborted) {
      records.change(workspaceId, { sessionStarted: true })
      answer = await askNew(answer)
    }
    if (!answer.ok && answer.rejectedFlag && !signal.aborted) {
      console.warn('[YeltoAgent/ws] CLI не понял флаги — повтор без --tools/--effort')
      answer = await askNew(answer, true)
    }
    if (stateless) {
      this.close(workspaceId)
      if (!signal.aborted) void this.warm(workspaceId, () => !signal.aborted)
    } else {
      const said = message.length + (answer.ok ? answer.text.length : 0)
      const sessionLength = records.of(workspaceId).sessionLength + said
      if (sessionLength > SESSION_MAX) records.renewSession(workspaceId)
      else if (answer.ok) records.change(workspaceId, { sessionStarted: true, sessionLength, isUnanswered: false })
      this.rest(workspaceId, AGENT_IDLE_MS)
    }
    return answer
  }

  private async askCodex(
    workspaceId: string,
    message: string,
    stateless: boolean,
    signal: AbortSignal,
  ): Promise<BrainAnswer> {
    const { dir, settings, findEngine, envForProvider, records } = this.deps
    const { model, effort } = settings()
    const bin = await findEngine('codex')
    if (!bin) return { ok: false, error: 'Codex не найден — выберите другой движок YeltoAgent в настройках' }
    const network = await envForProvider('codex')
    if (!network) return { ok: false, error: `Codex ${NO_ROUTE}` }
    await this.writeBriefing()
    const usual = (await findEngine('claude')) ? 'claude' : 'codex'
    return codexTurn({
      bin,
      cwd: dir,
      model,
      effort,
      env: network,
      prompt: codexPrompt(usual, stateless ? [] : records.history(workspaceId), message),
      signal,
    })
  }
}
