import type { Subsystem } from '#main/base/subsystem'
import type { Continuation } from '#main/programs/continuation'
import { afterKeys, type Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import type { PaneHands } from '#main/programs/pane-hands'
import type { Terminals } from '#main/programs/terminals'
import { programFailure, RESUME_TEXT } from '#shared/programs/harness'
import { behindQueued, type TypedState } from '#shared/programs/terminals'

const CUT_OFF = 'Защита сети: агент ходил в сеть в обход неё, поэтому перезапускается.'
const GOES_ON = ' Беседа сохранится.'
const SHELL_OUTSIDE =
  'Защита сети: этот терминал запущен раньше неё и ходит в сеть напрямую. Перезапустите его, прежде чем запускать в нём агентов.'
/** The program may ask something before it takes the text. */
const RESUME_WAIT_MS = 10 * 60_000

const signedOut = (account: string) =>
  `Вход в аккаунт «${account}» больше не действует. Команда /login здесь сменила бы вход основного аккаунта: ` +
  'войдите заново в «Настройки → Прокси и аккаунты».'

export interface RenewalDeps {
  network: Pick<Network, 'on' | 'panesBehind' | 'panesCutOff' | 'accountOfPane' | 'getAccount'>
  terminals: Pick<Terminals, 'isEnding' | 'kill' | 'notePane' | 'on'>
  harness: Pick<Harness, 'on' | 'statusOf' | 'isGuessed' | 'awaitsAnswer' | 'queuedIn'> & {
    prompts: Pick<Harness['prompts'], 'asksHuman' | 'begunText'>
  }
  paneHands: Pick<PaneHands, 'on' | 'ensure' | 'expect' | 'submit' | 'change' | 'ending'>
  continuation: Pick<Continuation, 'restart'>
}

/** Starts the agents of panes anew whose route or login the user has changed. Those at rest are put to sleep by `sleep`. */
export function createRenewal({ network, terminals, harness, paneHands, continuation }: RenewalDeps) {
  /** Panes whose turn is cut off, until they have been told to go on with it. */
  const goingOn = new Set<string>()

  /** The pane's new program goes on with the turn, unless the user goes on himself before. */
  async function resume(paneId: string): Promise<void> {
    const stop = new AbortController()
    const userGoesOn = (used: string) => used === paneId && !harness.prompts.asksHuman(paneId) && stop.abort()
    const endings = [
      terminals.on('input', (typedInto, _data, typesText) => typesText && userGoesOn(typedInto)),
      paneHands.on('prompted', userGoesOn),
    ]
    const { signal } = stop
    const options = { wake: false, wait: RESUME_WAIT_MS, forAgent: true, signal }
    const given = await paneHands.submit(paneId, RESUME_TEXT, options).finally(() => {
      for (const end of endings) end()
    })
    if (!given.ok && !signal.aborted) terminals.notePane(paneId, `Прерванная задача не продолжена: ${given.reason}`)
  }

  async function restart(paneId: string): Promise<void> {
    // It may be `ssh`.
    const isGuessed = harness.isGuessed(paneId)
    // With its program an open question is gone: only by going on the agent asks it again.
    const inTurn = !isGuessed && (harness.statusOf(paneId) === 'working' || harness.awaitsAnswer(paneId))
    let line: TypedState = { draft: harness.prompts.begunText(paneId), submitted: [] }
    // What he types before the program has ended would go with it.
    const forget = terminals.on('input', (typedInto, data) => {
      if (typedInto === paneId) line = afterKeys(line, data)
    })
    const waiting = harness.queuedIn(paneId)
    terminals.notePane(paneId, isGuessed ? CUT_OFF : CUT_OFF + GOES_ON)
    if (inTurn) goingOn.add(paneId)
    // The end does not wait for this look. One that comes after it would take the agent's tool servers for jobs.
    const ending = paneHands.ending(paneId).then((tellEnded) => (terminals.isEnding(paneId) ? tellEnded : () => {}))
    terminals.kill(paneId)
    // His line comes behind it, which would else keep it out.
    const isOver = inTurn ? paneHands.expect(paneId) : () => {}
    try {
      const queued = await waiting
      const started = await paneHands.ensure(paneId, { draft: () => behindQueued(queued, line.draft) }).finally(forget)
      void ending.then((tellEnded) => tellEnded())
      // The guard may refuse it, and has told so in the pane.
      if (started.ok && inTurn) await resume(paneId)
    } finally {
      isOver()
    }
  }

  network.on('choicesChanged', () => {
    for (const { paneId, agent } of network.panesCutOff()) {
      if (agent === 'shell') terminals.notePane(paneId, SHELL_OUTSIDE)
      else {
        restart(paneId)
          .catch((error) => console.error('[renewal]', paneId, error))
          .finally(() => goingOn.delete(paneId))
      }
    }
  })

  harness.on('claudeHook', ({ paneId, event, lastAssistantMessage: said }) => {
    if (event !== 'StopFailure' || programFailure(said, Date.now())?.kind !== 'login') return
    const account = network.getAccount(network.accountOfPane(paneId) ?? '')
    if (account && !account.builtin) terminals.notePane(paneId, signedOut(account.name))
  })

  const subsystem = {
    requests: {
      /** Answers how many of them have started anew. */
      async 'panes:renew'() {
        const renew = (paneId: string) =>
          harness.isGuessed(paneId) ? paneHands.change('respawnPane', { paneId }) : continuation.restart(paneId)
        const outcomes = await Promise.allSettled(network.panesBehind().map(renew))
        return outcomes.filter((outcome) => outcome.status === 'fulfilled' && outcome.value).length
      },
    },
  } satisfies Subsystem

  return {
    ...subsystem,
    /** The pane's program is started anew in the middle of its turn, which goes on. */
    goesOn: (paneId: string) => goingOn.has(paneId),
  }
}

export type Renewal = ReturnType<typeof createRenewal>
