import type { Subsystem } from '#main/base/subsystem'
import type { Continuation } from '#main/programs/continuation'
import { afterKeys, type Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import type { PaneHands } from '#main/programs/pane-hands'
import type { Terminals } from '#main/programs/terminals'
import { programFailure } from '#shared/programs/harness'
import { behindQueued, type TypedState } from '#shared/programs/terminals'

const CUT_OFF = 'Защита сети: агент ходил в сеть в обход неё, поэтому перезапускается.'
const GOES_ON = ' Беседа сохранится.'
const SHELL_OUTSIDE =
  'Защита сети: этот терминал запущен раньше неё и ходит в сеть напрямую. Перезапустите его, прежде чем запускать в нём агентов.'

const signedOut = (account: string) =>
  `Вход в аккаунт «${account}» больше не действует. Команда /login здесь сменила бы вход основного аккаунта: ` +
  'войдите заново в «Настройки → Прокси и аккаунты».'

export interface RenewalDeps {
  network: Pick<Network, 'on' | 'choices' | 'panesBehind' | 'panesCutOff' | 'accountOfPane' | 'getAccount'>
  terminals: Pick<Terminals, 'isEnding' | 'kill' | 'notePane' | 'on'>
  harness: Pick<Harness, 'on' | 'isGuessed' | 'queuedIn'> & { prompts: Pick<Harness['prompts'], 'begunText'> }
  paneHands: Pick<PaneHands, 'ensure' | 'change' | 'ending'>
  continuation: Pick<Continuation, 'restart' | 'keepTurn'>
}

/** Starts the agents of panes anew whose route or login the user has changed. Those at rest are put to sleep by `sleep`. */
export function createRenewal(deps: RenewalDeps) {
  const { network, terminals, harness, paneHands, continuation } = deps
  /** Panes whose new programs were refused: the user's next choice may give them a way. */
  const refused = new Set<string>()
  // He may have started it himself, as after connecting his VPN.
  terminals.on('spawned', ({ options }) => void refused.delete(options.paneId))

  async function start(paneId: string, options?: { draft(): string }): Promise<void> {
    refused.delete(paneId)
    const chosen = network.choices()
    const started = await paneHands.ensure(paneId, options)
    if (started.ok || started.closed) return
    // He may have chosen another way while this one was tried.
    if (network.choices() !== chosen) return start(paneId)
    refused.add(paneId)
  }

  async function restart(paneId: string): Promise<void> {
    let line: TypedState = { draft: harness.prompts.begunText(paneId), submitted: [] }
    // What he types before the program has ended would go with it.
    const forget = terminals.on('input', (typedInto, data) => {
      if (typedInto === paneId) line = afterKeys(line, data)
    })
    const waiting = harness.queuedIn(paneId)
    // What we do not know may be `ssh`.
    terminals.notePane(paneId, harness.isGuessed(paneId) ? CUT_OFF : CUT_OFF + GOES_ON)
    continuation.keepTurn(paneId)
    // The end does not wait for this look. One that comes after it would take the agent's tool servers for jobs.
    const ending = paneHands.ending(paneId).then((tellEnded) => (terminals.isEnding(paneId) ? tellEnded : () => {}))
    terminals.kill(paneId)
    const queued = await waiting
    await start(paneId, { draft: () => behindQueued(queued, line.draft) }).finally(forget)
    void ending.then((tellEnded) => tellEnded())
  }

  network.on('choicesChanged', () => {
    for (const paneId of refused) void start(paneId)
    for (const { paneId, agent } of network.panesCutOff()) {
      if (agent === 'shell') terminals.notePane(paneId, SHELL_OUTSIDE)
      // What is ending already is ended once, and the next program goes by the newest choices.
      else if (!terminals.isEnding(paneId)) {
        restart(paneId).catch((error) => console.error('[renewal]', paneId, error))
      }
    }
  })

  network.on('vpnBack', (paneId) => void start(paneId))

  harness.on('claudeHook', ({ paneId, event, lastAssistantMessage: said }) => {
    if (event !== 'StopFailure' || programFailure(said, Date.now())?.kind !== 'login') return
    const account = network.getAccount(network.accountOfPane(paneId) ?? '')
    if (account && !account.builtin) terminals.notePane(paneId, signedOut(account.name))
  })

  return {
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
}
