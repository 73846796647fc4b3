import { setTimeout as pause } from 'node:timers/promises'
import type { Harness } from '#main/programs/harness'
import type { LimitFallback } from '#main/programs/limit-fallback'
import { claudeAccessDisabled } from '#main/programs/one-shot'
import type { Terminals } from '#main/programs/terminals'
import { withDeadline } from '#shared/base'
import type { AgentStatusEvent } from '#shared/programs/harness'
import type { Caller } from './caller.ts'

/** A launch may have to wait for the network guard and for the program's version. */
const START_MS = 15_000
const START_POLL_MS = 100
const NOTICE_TAIL = 4000

type Submitted = { ok: true } | { ok: false; reason: string }

export interface PanesDeps {
  terminals: Pick<Terminals, 'has' | 'getBuffer' | 'mirror' | 'sendText' | 'write' | 'on'>
  harness: Pick<Harness, 'prompts' | 'requests'>
  changePane: LimitFallback['changePane']
  page(command: string, payload?: object): Promise<Record<string, unknown>>
}

/** What tools do with the programs in panes, whether a window shows them or not. */
export function createPanes({ terminals, harness, changePane, page }: PanesDeps) {
  const { prompts } = harness
  const isAlive = terminals.has
  const statusOf = (paneId: string): AgentStatusEvent | undefined =>
    harness.requests['agent:statuses']().find((status) => status.paneId === paneId)

  /** Starts the pane's program when it has none, or wakes it. */
  async function ensure(paneId: string): Promise<void> {
    if (isAlive(paneId)) return
    // Panes without a terminal have nothing to start.
    const { spawned } = await page('ensurePane', { paneId })
    for (let waited = 0; spawned && !isAlive(paneId) && waited < START_MS; waited += START_POLL_MS) {
      await pause(START_POLL_MS)
    }
  }

  async function checkKeys(paneId: string): Promise<void> {
    const refusal = await prompts.keysRefusal(paneId)
    if (refusal) throw new Error(`${refusal}. Ничего не нажимал`)
  }

  return {
    isAlive,
    statusOf,
    ensure,
    buffer: terminals.getBuffer,
    /** The last lines that the pane shows, once it has drawn all that its program has printed. */
    async lastLines(paneId: string, count: number): Promise<string[]> {
      await new Promise<void>((resolve) => terminals.mirror.afterParsed(paneId, resolve))
      return terminals.mirror.lastLines(paneId, count)
    },
    /** Raw bytes, as the keyboard sends them. */
    async write(paneId: string, keys: string): Promise<void> {
      await checkKeys(paneId)
      terminals.write(paneId, keys)
    },
    /** Without Enter; false when the pane has no process. */
    async type(paneId: string, text: string): Promise<boolean> {
      await checkKeys(paneId)
      return terminals.sendText(paneId, text, false)
    },

    /**
     * Gives the pane's program a task, unless the caller's access ends before it is typed. Answers why that failed, the
     * empty text for an unknown reason.
     */
    async submit(paneId: string, text: string, { isOver }: Caller): Promise<Submitted> {
      const sendText: Terminals['sendText'] = (...typed) => !isOver() && terminals.sendText(...typed)
      if (await prompts.submitPrompt(paneId, text, sendText)) return { ok: true }
      return { ok: false, reason: prompts.takeSubmitRefusal(paneId) ?? '' }
    },

    /** Changes the pane in the main window and starts its program anew; answers whether it did. */
    change: changePane,
    /** Changes the pane's options. A running program starts anew with them, and is up again when this returns. */
    async setOptions(paneId: string, options: object): Promise<void> {
      if (!isAlive(paneId)) {
        await page('setPaneOpts', { ...options, paneId, restart: false })
        return
      }
      let forget = () => {}
      const started = new Promise<true>((resolve) => {
        forget = terminals.on('spawned', (launch) => launch.options.paneId === paneId && resolve(true))
      })
      try {
        const restarted = await changePane('setPaneOpts', { ...options, paneId, restart: true })
        const isUp = restarted && (await withDeadline(started, START_MS, () => false))
        if (!isUp) throw new Error('Панель не перезапустилась с новыми настройками')
        // What was known of the old program's readiness does not hold for the new one.
        prompts.forgetPane(paneId)
      } finally {
        forget()
      }
    },

    /** The pane's program shows a free input line, if only after it has come up. */
    showsPrompt: async (paneId: string) => (await prompts.waitForReady(paneId)) && prompts.promptReady(paneId) === true,
    /** The user's organisation lets nobody into Claude Code by subscription, as the pane's screen says. */
    accessDisabled: (paneId: string) => claudeAccessDisabled(terminals.getBuffer(paneId).slice(-NOTICE_TAIL)),
    /** A shell runs where the pane's agent program was. */
    agentEnded: (paneId: string) => prompts.agentEnded(paneId),
  }
}

export type Panes = ReturnType<typeof createPanes>
