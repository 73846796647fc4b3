import { profileEnv, type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { systemClock } from '#main/base/timing'
import type { Conversations, PaneLink } from '#main/programs/conversations'
import type { Handoffs } from '#main/programs/handoffs'
import {
  awaitsReset,
  blockingDialog,
  computingInPane,
  type Harness,
  limitNoticeOf,
  sendsLine,
} from '#main/programs/harness'
import type { Limits, ServedUse } from '#main/programs/limits'
import type { Network } from '#main/programs/network'
import type { PaneHands } from '#main/programs/pane-hands'
import { servedClaudeModel, sessionRegistry } from '#main/programs/sessions'
import type { Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { HARNESS_CAPS, programCan } from '#shared/programs/harness'
import type { LimitCandidateSpec, LimitFallbackOffer, LimitNotice } from '#shared/programs/limits'
import { builtinAccountId } from '#shared/programs/network'
import { createLimitHandoff } from './handoff/limit-handoff.ts'
import { LimitFallbackService } from './offers/limit-fallback.ts'
import { failureOf, newsOf } from './offers/outlook.ts'
import {
  type ClaudeFailure,
  claudeLimitIsOver,
  claudeLimitOf,
  claudeStandsStill,
} from './session-files/claude-limit.ts'
import { codexLimitIsOver, codexStandsStill } from './session-files/codex-limit.ts'
import { createCodexLimits } from './session-files/codex-reports.ts'
import { ESCAPE, fireLimitWait } from './waits/fire-wait.ts'
import { type LimitWait, LimitWaits, waitFile } from './waits/limit-waits.ts'

const MINUTE_MS = 60_000
const GAVE_UP = 'Не удалось продолжить после сброса лимита: панель не была готова. Напишите «Продолжай» сами.'
const LATE = 'Лимит сброшен больше суток назад, поэтому сам агент уже не продолжит. Напишите «Продолжай» сами.'
const HELD_UP = {
  network:
    'Лимит сброшен, но защита сети не выпускает агента: нет VPN или прокси. Он продолжит сам, когда они появятся.',
  price:
    'Лимит подписки сброшен, но сейчас агент работал бы за деньги: через Yelto Router или за кредиты. Он продолжит сам, когда снова пойдёт по подписке.',
}
const GOES_ON_ITSELF =
  'Claude Code всё же продолжит сам: отменить мешает ваш текст в его строке. Сотрите текст и нажмите там Esc.'
const STRANDED = 'История перенесена. Перезапустите эту панель, чтобы продолжить.'

export interface LimitFallbackDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'inPage' | 'ui'>
  terminals: Terminals
  network: Pick<Network, 'accountOfPane' | 'codexLoginOfPane' | 'getPolicy' | 'reachOf'>
  limits: Pick<Limits, 'candidates' | 'check' | 'noteRefusal' | 'noteServed' | 'isOfOthers'>
  conversations: Conversations
  harness: Pick<Harness, 'on' | 'prompts' | 'attention' | 'statusOf'>
  paneHands: Pick<PaneHands, 'raise' | 'submit' | 'press' | 'change'>
  handoffs: Pick<Handoffs, 'seeds' | 'accountStoreEnv' | 'livePanesLinked'>
}

/** What happens when a pane's agent hits a usage limit: it waits for the reset, or goes on elsewhere. */
export function createLimitFallback(deps: LimitFallbackDeps) {
  const { settings, shell, terminals, network, limits, conversations, harness, paneHands, handoffs } = deps
  const { mirror } = terminals
  const { seeds } = handoffs
  const pane = conversations.panes.paneSession
  const rows = (paneId: string) => mirror.rows(paneId) ?? []
  const ask = (paneId: string, title: string, text: string) =>
    harness.attention.attentionPush({ kind: 'pane', refId: paneId, title, text, reason: 'waiting' })

  /** The user knows of the limit, for which the pane still waits. This is no reminder of it. */
  function call(paneId: string, text: string) {
    harness.attention.attentionDropWaiting('pane', paneId)
    ask(paneId, 'Продолжение после лимита', text)
  }

  function tell(paneId: string, text: string) {
    terminals.notePane(paneId, text)
    call(paneId, text)
  }

  /** The account on which the pane's program runs, and its model. */
  function serving(paneId: string): ServedUse | undefined {
    const { provider, accountId } = pane(paneId) ?? {}
    if (!programCan(provider, 'limits')) return undefined
    const { model } = terminals.output.launchOf(paneId) ?? {}
    const signedInAs = network.codexLoginOfPane(paneId)
    return { provider, accountId: network.accountOfPane(paneId) ?? accountId, model, signedInAs }
  }
  /** The model that a limit has stopped. A program that chose it by itself names it only when that alone is limited. */
  const modelAt = ({ kind, model }: LimitNotice, paneId: string) =>
    kind === 'model' && model ? model : serving(paneId)?.model

  /** The file of the pane's conversation. */
  function sessionFile({ provider, sessionId, cwd, storeEnv }: PaneLink) {
    const env = { ...profileEnv(), ...storeEnv }
    return sessionRegistry.locateForPane(provider, sessionId, { cwd, env })
  }
  /** For a pane that leaves the choice to Claude Code: limits of single models stop it all the same. */
  async function usualModel(paneId: string): Promise<string | undefined> {
    const link = pane(paneId)
    const path = link?.provider === 'claude' && (await sessionFile(link))
    return path ? servedClaudeModel(path) : undefined
  }

  /** A pane that follows the user's default goes on doing so when the conversation moves there. */
  function namedAccount({ provider, accountId = builtinAccountId(provider) }: LimitCandidateSpec): string | undefined {
    const usual = (provider === 'claude' && network.getPolicy().claudeAccountId) || builtinAccountId(provider)
    return accountId === usual ? undefined : accountId
  }

  /** The program itself says so, not only a text on its screen. */
  function refused(paneId: string, notice: LimitNotice) {
    const use = serving(paneId)
    if (!use || limits.noteRefusal(use, notice)) fallback.report(paneId, notice)
  }

  /** Claude Code waits for the reset too, and Escape ends that. */
  const waitsItself = (paneId: string) =>
    terminals.has(paneId) && awaitsReset(rows(paneId)) && harness.statusOf(paneId) !== 'working'

  /** Claude Code would go on, whatever becomes of our own wait. */
  function stopOwnWait(paneId: string): string | undefined {
    if (!waitsItself(paneId)) return undefined
    // There Escape would mean the text in its line.
    if (harness.prompts.hasDraft(paneId)) return GOES_ON_ITSELF
    void paneHands.press(paneId, ESCAPE)
    return undefined
  }

  /** Offers of which the user knows only the limit. */
  const unplanned = new Set<string>()
  const announce = (offer: LimitFallbackOffer) =>
    ask(offer.paneId, `Лимит ${HARNESS_CAPS[offer.from].short}`, newsOf(offer))

  /** What panes were promised whose program was ended since: it holds when they go on as before. */
  const stopped = new Map<string, LimitWait>()
  const file = waitFile(yeltoPath('limit-wait.json'))
  const waits: LimitWaits = new LimitWaits({
    file,
    clock: systemClock,
    fire: (wait, signal) =>
      fireLimitWait(
        {
          pane,
          isRunning: terminals.has,
          async standsStill(link) {
            const path = await sessionFile(link)
            return !path || (link.provider === 'codex' ? codexStandsStill(path) : claudeStandsStill(path))
          },
          reachOf: network.reachOf,
          async check({ paneId, provider, accountId, model }, cwd) {
            // The account of the wait may have been removed, or the pane follows the user's default.
            const use = { provider, accountId: serving(paneId)?.accountId ?? accountId }
            return limits.check({ ...use, model: model || (await usualModel(paneId)) }, cwd)
          },
          statusOf: harness.statusOf,
          rows,
          continuation: (paneId) => harness.prompts.continuation(paneId, 'limit'),
          raise: paneHands.raise,
          submit: paneHands.submit,
          press: paneHands.press,
          resumed: (paneId) => fallback.resumed(paneId),
        },
        wait,
        signal,
      ),
    postponed: ({ paneId, fireAt }) => fallback.waitPostponed(paneId, fireAt),
    heldUp: ({ paneId }, by) => tell(paneId, HELD_UP[by]),
    lost({ paneId }, why) {
      fallback.waitLost(paneId)
      if (why === 'gaveUp') tell(paneId, GAVE_UP)
      // The pane may have no program yet, nor its old output.
      if (why === 'late') call(paneId, LATE)
    },
  })

  const handoff = createLimitHandoff({
    pane,
    conversations,
    handoffs,
    changePane: paneHands.change,
    isAtWork: (paneId) => harness.statusOf(paneId) === 'working',
    setOptions: (change) => shell.inPage('setPaneOpts', { ...change, restart: false }),
  })
  const fallback: LimitFallbackService = new LimitFallbackService({
    clock: systemClock,
    policy() {
      const { limitFallbackMode: mode, limitWaitThresholdMin, limitAutoResume } = settings.current()
      return { mode, waitThresholdMs: limitWaitThresholdMin * MINUTE_MS, autoResumeAfterReset: limitAutoResume }
    },
    pane,
    async isOver(link, { resetsAt = 0, model: limitedModel }) {
      const path = await sessionFile(link).catch(() => undefined)
      if (!path) return false
      const isCodex = link.provider === 'codex'
      if (await (isCodex ? codexLimitIsOver : claudeLimitIsOver)(path)) return true
      // The user may have gone on in another account or with another model: there the conversation shows its notice anew.
      const use = serving(link.paneId)
      const model = use?.model || (isCodex ? limitedModel : await servedClaudeModel(path))
      return !!use && limits.isOfOthers({ ...use, model }, resetsAt)
    },
    candidates: limits.candidates,
    async check(candidate, paneId, limit) {
      const { provider, cwd } = pane(paneId) ?? {}
      // In the same program the conversation keeps its model; another begins with its own.
      const kept = candidate.provider === provider && (modelAt(limit, paneId) || (await usualModel(paneId)))
      return limits.check({ ...candidate, model: candidate.model ?? (kept || undefined) }, cwd)
    },
    handoff: (paneId, candidate, limit) => handoff(paneId, { ...candidate, accountId: namedAccount(candidate) }, limit),
    hasDraft: (paneId) => harness.prompts.hasDraft(paneId),
    computing: computingInPane,
    arm({ paneId, conversationId, provider, sessionId }, limit, byUser) {
      if (!programCan(provider, 'limits')) return
      const [accountId, model] = [serving(paneId)?.accountId, modelAt(limit, paneId)]
      const who = { ...(accountId && { accountId }), ...(model && { model }), ...(byUser && { byUser }) }
      return waits.arm({ paneId, conversationId, provider, sessionId, ...who, resetsAt: limit.resetsAt })
    },
    disarm: (paneId) => void waits.cancel(paneId),
    stopOwnWait,
    armed: (paneId) => waits.get(paneId),
    callOff: (limit) => waits.callOff(limit),
    calledOff: (paneId) => waits.calledOff(paneId),
    changed(offers: LimitFallbackOffer[]) {
      shell.broadcast('limits:fallbackChanged', offers)
      for (const offer of offers) {
        if (offer.status !== 'checking' && unplanned.delete(offer.id)) announce(offer)
      }
    },
    notify(offer) {
      unplanned.add(offer.id)
      announce(offer)
    },
    stranded: (paneId) => tell(paneId, STRANDED),
    failed: (offer) => tell(offer.paneId, failureOf(offer)),
  })

  /** Ends the waits that the settings no longer allow. */
  function heedSettings() {
    const { limitFallbackMode, limitAutoResume } = settings.current()
    const ended = waits.heed({ off: limitFallbackMode === 'off', autoResume: limitAutoResume })
    for (const paneId of ended) fallback.waitLost(paneId)
  }
  settings.on('saved', ({ limitFallbackMode, limitAutoResume }, before) => {
    const isOtherMode = limitFallbackMode !== before.limitFallbackMode
    if (!isOtherMode && limitAutoResume === before.limitAutoResume) return
    heedSettings()
    fallback.policyChanged(isOtherMode)
  })

  /** The user, or the agent at his bidding, goes on in the pane. */
  function takenOver(paneId: string) {
    fallback.resumed(paneId)
    waits.cancel(paneId)
    seeds.dropSeed(paneId)
  }

  const codexLimits = createCodexLimits({
    clock: systemClock,
    pane,
    report: refused,
  })
  /** Codex is said to work. That may be told late, of a turn which a limit has ended meanwhile. */
  async function codexWorks(paneId: string) {
    if (await codexLimits.standsStill(paneId)) return
    fallback.resumed(paneId)
    waits.cancel(paneId)
  }
  async function claudeFailed(paneId: string, failure: ClaudeFailure) {
    const notice = await claudeLimitOf(failure)
    if (notice) refused(paneId, notice)
  }

  harness.on('answered', (paneId) => {
    const use = serving(paneId)
    if (use) limits.noteServed(use)
  })
  mirror.on('screen', (paneId, shown, live) => {
    // The notice of the program that ended still stands there.
    if (!live || seeds.willContinue(paneId)) return
    const screen = shown.join('\n')
    fallback.observe(paneId, screen)
    if (pane(paneId)?.provider === 'codex' && limitNoticeOf('codex', screen, Date.now())) codexLimits.look(paneId)
  })
  harness.on('claudeHook', ({ paneId, event, error, lastAssistantMessage: text, transcriptPath }) => {
    if (event === 'UserPromptSubmit' || event === 'PreToolUse') takenOver(paneId)
    else if (event === 'Stop') waits.cancel(paneId)
    else if (event === 'StopFailure') void claudeFailed(paneId, { error, text, transcriptPath })
  })
  harness.on('status', ({ paneId, status }, agent) => {
    // It tries again by itself after the reset.
    if (agent === 'opencode' && status === 'working') fallback.resumed(paneId)
    if (agent !== 'codex') return
    if (status === 'working') void codexWorks(paneId)
    else codexLimits.look(paneId)
  })
  // The status may also come before the session file tells of the turn.
  harness.on('turnBegan', (paneId) => void codexWorks(paneId))
  // A new session becomes known only after its first turn has begun, or even failed.
  conversations.on('changed', (link) => link?.paneId && codexLimits.look(link.paneId))
  harness.on('opencodeLimit', (paneId, text) =>
    fallback.report(paneId, { kind: 'unknown', source: 'hook', ...(text && { text: text.slice(0, 300) }) }),
  )
  terminals.on('input', (paneId, data) => {
    // The user ends the program's own wait, and ours must not have it go on all the same.
    if (data === ESCAPE && waitsItself(paneId) && !harness.prompts.hasDraft(paneId)) fallback.declineWait(paneId)
    // An answer to the shell says nothing about the program that starts after it.
    if (!sendsLine(data) || harness.prompts.asksBeforeLaunch(paneId)) return
    // The user answers a question on the way to the continuation.
    if (seeds.willContinue(paneId) && blockingDialog(rows(paneId).join('\n'))) fallback.resumed(paneId)
    // Nor does an answer to the program: it may be what to do about the limit. If it goes on, its hooks or its status tell.
    // Whoever only looks at his limits still relies on the promised wait.
    else if (!harness.prompts.asksHuman(paneId) && harness.prompts.hasSentWork(paneId)) takenOver(paneId)
  })
  terminals.on('submitted', (paneId) => harness.prompts.entersWork(paneId) && takenOver(paneId))
  terminals.on('ending', (paneId) => {
    // No new program would wait for the reset by itself. The pane may also be moving to where it can go on, or show the last
    // screen of a program that was killed.
    if (!waitsItself(paneId) || harness.statusOf(paneId) === 'idle' || seeds.willContinue(paneId)) return
    const { provider = '' } = pane(paneId) ?? {}
    fallback.keepWait(paneId, limitNoticeOf(provider, rows(paneId).join('\n'), Date.now()))
  })
  terminals.on('exited', ({ paneId, interrupted, asked }) => {
    if (interrupted) return fallback.interrupted(paneId)
    const wait = waits.get(paneId)
    // Codex's session file tells of the limit anew: an offer that acts by itself may find a place before the reset.
    const acts = fallback.list().some((offer) => offer.paneId === paneId && offer.mode === 'auto')
    if (asked && wait && !(wait.provider === 'codex' && acts)) stopped.set(paneId, wait)
    fallback.forget(paneId)
  })
  terminals.on('spawned', ({ options: { paneId, agentSessionId } }) => {
    const wait = stopped.get(paneId)
    stopped.delete(paneId)
    const goesOn = wait?.sessionId && wait.sessionId === agentSessionId
    // Who comes back to the pane after the reset, as from the archive, goes on himself.
    if (!goesOn || wait.fireAt <= Date.now() || wait.accountId !== serving(paneId)?.accountId) return
    waits.arm(wait)
    heedSettings()
  })
  terminals.on('gone', (paneId) => {
    stopped.delete(paneId)
    waits.forget(paneId)
  })

  const subsystem = {
    requests: {
      'limits:fallbackList': () => fallback.list(),
      'limits:fallbackRefresh': (paneId, id) => fallback.refresh(paneId, id),
      'limits:fallbackDismiss': (paneId, id) => fallback.dismiss(paneId, id),
      'limits:fallbackContinue': (paneId, id, candidateId) => fallback.continue(paneId, id, candidateId),
      'limits:fallbackWait': (paneId, id) => fallback.wait(paneId, id),
      'limits:fallbackCancelWait': (paneId, id) => fallback.cancelWait(paneId, id),
      'limits:fallbackCancelAuto': (paneId, id) => fallback.cancelAuto(paneId, id),
    },
    start: [
      {
        name: 'limit-waits',
        after: ['window'],
        async run() {
          shell.ui().desktop.power.on('resume', () => waits.poke())
          // A wait that is overdue fires at once.
          await handoffs.livePanesLinked()
          await waits.load()
        },
      },
    ],
    quit: { saves: [{ name: 'limit-waits', run: () => file.flush() }] },
  } satisfies Subsystem

  const isWaiting = (paneId: string) => waits.get(paneId) !== undefined
  const isUnderWay = ({ status, autoAt }: LimitFallbackOffer) =>
    status === 'checking' || status === 'switching' || autoAt !== undefined

  return {
    ...subsystem,
    /** The pane will go on by itself after its limit was reset. */
    isWaiting,
    /**
     * The same, or its program waits for the reset by itself, or it is about to be decided, or the conversation moves by itself
     * to where it can go on.
     */
    goesOn: (paneId: string): boolean =>
      isWaiting(paneId) ||
      // A program that was killed leaves its last screen.
      (waitsItself(paneId) && harness.statusOf(paneId) === 'waiting') ||
      fallback.list().some((offer) => offer.paneId === paneId && isUnderWay(offer)),
  }
}

export type LimitFallback = ReturnType<typeof createLimitFallback>
