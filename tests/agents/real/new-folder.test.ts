// The own agent's commands in a folder that the real programs have never seen.
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { createOwnAgent } from '#main/assistant/own-agent'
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
  })
}

test.each([
  { name: 'клод', trust: '\x1b[B\r' },
  { name: 'кодекс', trust: '\r' },
])('$name gets its task after the user has answered its question of trust', async ({ name, trust }) => {
  const folder = join(place.home, 'YeltoCode/бот')
  // Codex asks where a project brings settings of its own.
  place.write('YeltoCode/бот/.git/HEAD', 'ref: refs/heads/main\n')
  place.write('YeltoCode/бот/.codex/config.toml', 'model = "gpt-6-luna"\n')
  const events: AgentRunEvent[] = []
  await startOwnAgent(folder, events).submit({ text: `новый ${name} сделай всё; ответь 42` })
  await place.until(() => place.prompts.asksHuman(PANE))
  expect(place.model.requests).toEqual([])
  // A program may draw its question before it listens.
  const answered = () => !place.prompts.asksHuman(PANE) || void place.press(trust)
  await vi.waitUntil(answered, { timeout: 30_000, interval: 2000 })
  // Codex may have taken the task before it asked, and then begins with it after the answer.
  await place.until(() => place.model.requests.length > 0 && events.at(-1)?.phase !== 'step')
  expect(events.at(-1)?.phase).toBe('done')
  expect(place.model.requests.map(({ prompts }) => prompts)).toEqual([['сделай всё; ответь 42']])
})
