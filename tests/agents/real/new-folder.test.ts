// The own agent's commands in a folder that the real programs have never seen.
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { createOwnAgent } from '#main/assistant/own-agent'
import { createWorkspaceAgents } from '#main/assistant/workspace-agents'
import { noWorkspaces } from '#main/base/platform/testing'
import { createPaneHands } from '#main/programs/pane-hands'
import { testSettings } from '#main/programs/terminals/testing'
import { silentSpeaker } from '#main/voice/testing'
import type { AgentRunEvent } from '#shared/assistant'
import { PANE, type RealPanes, startPanes } from './panes.ts'
import { configure } from './turns.ts'

let place: RealPanes
beforeEach(async () => {
  place = await startPanes()
  configure(place)
})
afterEach(() => place.close())

function startOwnAgent(folder: string, events: AgentRunEvent[]) {
  return createOwnAgent({
    userData: place.home,
    settings: testSettings({}),
    shell: {
      broadcast: (_channel, event) => void events.push(event as AgentRunEvent),
      ui: () => expect.fail('There are no windows here'),
      inPage: fakePage({
        list: () => listed([{ name: 'shop', root: folder }], 'w1'),
        createPaneBackground({ agent }) {
          place.spawn({ agent, cwd: folder })
          return { paneId: PANE }
        },
      }),
    },
    network: place.network,
    harness: place.harness,
    paneHands: place.paneHands,
    appTools: { runSession: () => expect.fail('The grammar knows this command'), on: () => () => {} },
    speaker: silentSpeaker,
    subAgents: place.subAgents,
    terminals: place.terminals,
    threads: { list: async () => [] },
    tasks: { atWork: () => [] },
  })
}

/** A folder in which Codex asks as well: it does where a project brings settings of its own. */
function newFolder(): string {
  place.write('YeltoCode/бот/.git/HEAD', 'ref: refs/heads/main\n')
  place.write('YeltoCode/бот/.codex/config.toml', 'model = "gpt-6-luna"\n')
  return join(place.home, 'YeltoCode/бот')
}

/** A program may draw its question before it listens. */
const answer = (keys: string) =>
  vi.waitUntil(() => !place.prompts.asksHuman(PANE) || void place.press(keys), { timeout: 30_000, interval: 2000 })

test.each([
  { name: 'клод', trust: '\x1b[B\r' },
  { name: 'кодекс', trust: '\r' },
])('$name gets its task after the user has answered its question of trust', async ({ name, trust }) => {
  const events: AgentRunEvent[] = []
  await startOwnAgent(newFolder(), events).submit({ text: `новый ${name}: сделай всё; ответь 42` })
  await place.until(() => place.prompts.asksHuman(PANE))
  expect(place.model.requests).toEqual([])
  await answer(trust)
  // Codex may have taken the task before it asked, and then begins with it after the answer.
  await place.until(() => place.model.requests.length > 0 && events.at(-1)?.phase !== 'step')
  expect(events.at(-1)?.phase).toBe('done')
  expect(place.model.requests.map(({ prompts }) => prompts)).toEqual([['сделай всё; ответь 42']])
})

test.each([
  { agent: 'claude', trust: '\x1b[B\r' },
  { agent: 'codex', trust: '\r' },
] as const)(
  "a workspace's task for $agent outlives a question of trust that is long open",
  async ({ agent, trust }) => {
    const cwd = newFolder()
    let isOver = false
    const panes = [{ id: PANE, title: 'Бот', agent }]
    const inPage = fakePage({
      list: () => listed([{ id: 'w1', panes }]),
      ensurePane() {
        // A task that still waits, or a further one, would start this program in the place of the next test.
        if (isOver) return { ok: true, alive: true }
        place.spawn({ agent, cwd })
        return { ok: true, spawned: true }
      },
    })
    const shell = { broadcast() {}, inPage }
    const { requests, quit } = createWorkspaceAgents({
      continuation: { goesOn: () => false, isOffered: () => false },
      sleep: { leavesWork: () => false },
      limitFallback: { goesOn: () => false },
      stored: { on: () => () => {}, state: noWorkspaces },
      settings: testSettings({}),
      shell,
      terminals: place.terminals,
      network: place.network,
      harness: place.harness,
      paneHands: createPaneHands({ shell, terminals: place.terminals, harness: place.harness, runsIn: async () => '' }),
      speaker: silentSpeaker,
    })
    try {
      requests['yeltWs:setMode']('w1', 'terminals')
      const decision = { reply: 'Отдаю', send: [{ pane: PANE, text: 'ответь 42' }] }
      await requests['yeltWs:submit']({ workspaceId: 'w1', text: `сделай всё; ответь ${JSON.stringify(decision)};` })
      const log = () => requests['yeltWs:get']('w1').log
      await place.until(() => place.prompts.asksHuman(PANE))
      // Longer than a prompt waits for a program that starts.
      await pause(25_000)
      expect(log().at(-1)).toMatchObject({ kind: 'note', text: expect.stringContaining('спрашивает вас') })
      await answer(trust)
      await place.until(() => log().some((entry) => entry.kind === 'route' && entry.state === 'delivered'))
      await place.until(() => place.model.requests.some(({ prompts }) => prompts.join() === 'ответь 42'))
    } finally {
      isOver = true
      for (const { run } of quit.kills) await run()
    }
  },
)
