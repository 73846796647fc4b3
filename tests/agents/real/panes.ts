import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, vi } from 'vitest'
import { createControl } from '#main/app/control'
import { createContinuation } from '#main/programs/continuation'
import type { TurnEnd } from '#main/programs/harness'
import { createTestHarness } from '#main/programs/harness/testing'
import { createPaneHands } from '#main/programs/pane-hands'
import { createSubAgents } from '#main/programs/sub-agents'
import type { SpawnOptions } from '#main/programs/terminals'
import { testSettings } from '#main/programs/terminals/testing'
import type { AgentStatusEvent } from '#shared/programs/harness'
import { startModelService } from './model-service.ts'
import { PROGRAMS } from './programs.ts'

/** Takes what would go to the internet and refuses it. */
const NO_NETWORK = 'http://127.0.0.1:9'
/** Variables of the machine that would lead the programs elsewhere. */
const LEFT_OUT = [
  'CODEX_HOME',
  'CLAUDE_CONFIG_DIR',
  'XDG_DATA_HOME',
  'XDG_CONFIG_HOME',
  'YELTO_DATA_DIR',
  'http_proxy',
  'https_proxy',
  'no_proxy',
  'ALL_PROXY',
  'all_proxy',
]

const noWindows = () => expect.fail('There are no windows here')
const noBrowser = () => expect.fail('There is no browser here')

export const PANE = 'p1'
/** On a busy machine the first start of OpenCode takes more than a minute. */
export const PATIENCE_MS = 170_000

interface PageCommand {
  cmd: string
  payload: Record<string, unknown>
}

/** The application's panes without its windows, with the real agent programs and a model of our own behind them. */
export async function startPanes() {
  const home = mkdtempSync(join(tmpdir(), 'real-agents-'))
  const project = join(home, 'project')
  const write = (file: string, content: string, mode?: number) => {
    mkdirSync(dirname(join(home, file)), { recursive: true })
    writeFileSync(join(home, file), content, { mode })
  }
  mkdirSync(project)
  // A login shell sets its search path anew, then reads this file.
  write('.bash_profile', `export PATH='${PROGRAMS}':"$PATH"\nPS1='$ '\n`)
  // Codex keeps no helper programs below the folder for temporary files, where this home is.
  mkdirSync(join(home, 'tmp'))

  const env = {
    HOME: home,
    PATH: `${PROGRAMS}:${process.env.PATH}`,
    SHELL: '/bin/bash',
    TMPDIR: join(home, 'tmp'),
    YELTO_PROFILE: 'default',
    HTTP_PROXY: NO_NETWORK,
    HTTPS_PROXY: NO_NETWORK,
    NO_PROXY: '127.0.0.1,localhost',
    npm_config_offline: 'true',
  }
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  for (const name of LEFT_OUT) vi.stubEnv(name, undefined)

  const model = await startModelService()
  const settings = testSettings({ shell: '/bin/bash' })
  const statuses: AgentStatusEvent[] = []
  const posts: Record<string, unknown>[] = []
  const commands: PageCommand[] = []

  const { terminals, harness, network, shell } = createTestHarness(settings)
  shell.inPage.mockImplementation(async (cmd, payload) => {
    commands.push({ cmd, payload: { ...payload } })
    return { ok: true, spawned: true }
  })
  const paneHands = createPaneHands({ shell, terminals, harness, runsIn: async () => '' })
  const continuation = createContinuation({
    shell: { ...shell, on: () => () => {} },
    terminals,
    harness,
    paneHands,
    conversations: { fileOf: async () => undefined, panes: { noteFile: async () => {} } },
  })
  const { opencodeVersion, codexStart, attach } = harness.stages
  terminals.stages.push(network.stages.plan, continuation.stages.locate, opencodeVersion, codexStart, attach)
  harness.on('status', (record) => statuses.push(record))
  const unanswered: TurnEnd[] = []
  harness.on('unanswered', (_pane, end) => unanswered.push(end))

  const { prompts, hooks } = harness
  const noted = (take: (body: unknown) => void) => (body: unknown) => {
    posts.push(body as Record<string, unknown>)
    take(body)
  }
  const subAgents = createSubAgents(terminals)
  const control = createControl({
    settings,
    shell: { ...shell, ui: noWindows },
    stored: { state: { flush: async () => {} } },
    terminals,
    harness: {
      prompts,
      hooks: { claude: noted(hooks.claude), codex: noted(hooks.codex), opencode: noted(hooks.opencode) },
    },
    continuation,
    paneHands,
    begunTexts: { keepForUpdate: async () => {} },
    conversations: { flushLinks: async () => {} },
    threads: { freeze: () => 0 },
    ownAgent: { submit: () => expect.fail('There is no agent of our own here') },
    subAgents,
    copies: { parallelHandle: () => expect.fail('There are no copies here') },
    browser: { agents: noBrowser, ensureBrowserPane: noBrowser },
  })
  for (const { run } of control.start) await run()

  const { mirror } = terminals
  const requests = { ...terminals.requests, ...harness.requests }
  const end = async () => {
    requests['pty:kill']({ paneId: PANE })
    await vi.waitUntil(() => !requests['pty:has'](PANE), { timeout: 15_000 })
  }
  return {
    subAgents,
    continuation,
    home,
    project,
    write,
    settings: settings.current(),
    model,
    /** what hooks, notify programs and plugins reported */
    posts,
    prompts,
    network,
    harness,
    terminals,
    paneHands,
    /** what the main window was asked to do by this command */
    asked: (name: string) => commands.filter(({ cmd }) => cmd === name).map(({ payload }) => payload),
    /** the pane's status from its start on, each change once */
    course: () => statuses.map(({ status }) => status).filter((status, at, all) => status !== all[at - 1]),
    /** the answers that were reported as finished */
    completions: () => statuses.flatMap(({ completion }) => completion?.text ?? []),
    /** how the turns without an answer ended */
    unanswered,

    spawn: (options: Partial<SpawnOptions>) =>
      requests['pty:spawn']({
        paneId: PANE,
        workspaceId: 'w1',
        agent: 'shell',
        cwd: project,
        cols: 110,
        rows: 40,
        ...options,
      }),
    ready: () => requests['pane:awaitReady'](PANE),
    submit: (text: string) => paneHands.submit(PANE, text),
    press: (keys: string) => requests['pty:input']({ paneId: PANE, data: keys, binary: false }),
    rows: () => mirror.screen(PANE).split('\n'),
    preview: () => requests['pane:lastResponse'](PANE),
    status: () => harness.statusOf(PANE),
    until: <T>(read: () => T) =>
      vi.waitUntil(read, { timeout: PATIENCE_MS, interval: 50 }).catch((cause) => {
        throw new Error(`It did not come to that:\n${mirror.screen(PANE)}`, { cause })
      }),
    end,

    async close() {
      await end() // the next pane is known by the same name
      for (const { run } of control.quit.finals) run()
      for (const { run } of network.quit.kills) await run() // it writes down that the pane is no more
      model.close()
      vi.unstubAllEnvs()
      vi.unstubAllGlobals()
      rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
    },
  }
}

export type RealPanes = Awaited<ReturnType<typeof startPanes>>

/** A program that resumes its conversation is to hear this, as when the folder has changed. Returns the note's file. */
export function leaveNote({ home, terminals }: RealPanes, text: string): string {
  const note = join(home, "it's new.txt")
  writeFileSync(note, text)
  terminals.stages.push({
    name: 'news',
    run({ extras }) {
      extras.resumeNoteFile = note
      return undefined
    },
  })
  return note
}
