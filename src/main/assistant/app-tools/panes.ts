import type { InPage } from '#bridge'
import type { Harness } from '#main/programs/harness'
import { redactLoginTokens } from '#main/programs/network'
import { claudeAccessDisabled } from '#main/programs/one-shot'
import type { PaneHands } from '#main/programs/pane-hands'
import type { Sleep } from '#main/programs/sleep'
import type { Terminals } from '#main/programs/terminals'
import { withDeadline } from '#shared/base'
import type { AgentOpts } from '#shared/window/state'
import type { Caller } from './caller.ts'

/** A launch may have to wait for the network guard and for the program's version. */
const START_MS = 15_000
/** How long a program that was only just started may wait for the user's answer, about the trust in its folder say. */
const ANSWER_MS = 120_000
const NOTICE_TAIL = 4000
/** So many a login token takes in a narrow pane. */
const TOKEN_LINES = 20

export interface PanesDeps {
  terminals: Pick<Terminals, 'has' | 'isLaunching' | 'getBuffer' | 'mirror' | 'on'>
  harness: Pick<Harness, 'prompts' | 'statusEventOf' | 'awaitsAnswer' | 'programInTerminal'>
  paneHands: Pick<PaneHands, 'ensure' | 'submit' | 'press' | 'change' | 'runsIn'>
  sleep: Pick<Sleep, 'leavesWork'>
  inPage: InPage
}

/** What tools do with the programs in panes, whether a window shows them or not. */
export function createPanes({ terminals, harness, paneHands, sleep, inPage }: PanesDeps) {
  const { prompts } = harness
  const isAlive = terminals.has

  return {
    isAlive,
    isStarting: terminals.isLaunching,
    statusOf: harness.statusEventOf,
    /** After a failed turn the pane waits for the human too, but asks nothing and takes texts. */
    awaitsAnswer: harness.awaitsAnswer,
    leavesWork: sleep.leavesWork,
    buffer: terminals.getBuffer,
    /** The last lines that the pane shows, once it has drawn all that its program has printed. */
    async lastLines(paneId: string, count: number): Promise<string[]> {
      await new Promise<void>((resolve) => terminals.mirror.afterParsed(paneId, resolve))
      // Where the user signs in, his login token stands on the screen. It is known by its beginning, some lines above its end.
      const lines = terminals.mirror.lastLines(paneId, count + TOKEN_LINES)
      return redactLoginTokens(lines.join('\n')).split('\n').slice(-count)
    },
    /** Raw bytes, as the keyboard sends them, or a text that is typed without Enter. */
    async press(paneId: string, keys: string | { text: string }): Promise<void> {
      const pressed = await paneHands.press(paneId, typeof keys === 'string' ? keys : { ...keys, enter: false })
      if (!pressed.ok) throw new Error(`${pressed.reason}. Ничего не нажимал`)
    },
    /** Gives the pane's program a task, unless the caller's access ends before it is typed. */
    submit: (paneId: string, text: string, { signal }: Caller) =>
      paneHands.submit(paneId, text, { signal, wait: ANSWER_MS }),

    /** What a new start of the pane's program would end besides its agent, or might: a sentence, '' when nothing. */
    async lostByRestart(paneId: string): Promise<string> {
      const program = await paneHands.runsIn(paneId)
      if (program === '') return ''
      return program
        ? `В панели ещё выполняется ${program}, и перезапуск это оборвёт.`
        : 'Не удалось узнать, выполняется ли что-нибудь в панели, а перезапуск это оборвёт.'
    },
    /** Changes the pane in the main window and starts its program anew; answers whether it did. */
    change: paneHands.change,
    /** Changes the pane's options. A running program starts anew with them, and is up again when this returns. */
    async setOptions(paneId: string, options: AgentOpts): Promise<void> {
      // A program that is still being started has the old ones. Its copy of a large project may take minutes.
      if (terminals.isLaunching(paneId)) await paneHands.ensure(paneId, { wait: ANSWER_MS })
      if (!isAlive(paneId)) {
        await inPage('setPaneOpts', { ...options, paneId, restart: false })
        return
      }
      let forget = () => {}
      const started = new Promise<true>((resolve) => {
        forget = terminals.on('spawned', (launch) => launch.options.paneId === paneId && resolve(true))
      })
      try {
        const restarted = await paneHands.change('setPaneOpts', { ...options, paneId, restart: true })
        const isUp = restarted && (await withDeadline(started, START_MS, () => false))
        if (!isUp) throw new Error('Панель не перезапустилась с новыми настройками')
      } finally {
        forget()
      }
    },

    /** The pane's program shows a free input line, if only after it has come up. */
    showsPrompt: async (paneId: string) => (await prompts.waitForReady(paneId)) && prompts.promptReady(paneId) === true,
    /** The user's organisation lets nobody into Claude Code by subscription, as the pane's screen says. */
    accessDisabled: (paneId: string) => claudeAccessDisabled(terminals.getBuffer(paneId).slice(-NOTICE_TAIL)),
    programIn: harness.programInTerminal,
    /** A shell runs where the pane's agent program was. */
    agentEnded: (paneId: string) => prompts.agentEnded(paneId),
  }
}

export type Panes = ReturnType<typeof createPanes>
