// The real programs think for the agents that only hand tasks out.
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { createGlobalAgent } from '#main/assistant/global-agent'
import { createWorkspaceAgents } from '#main/assistant/workspace-agents'
import { noWorkspaces } from '#main/base/platform/testing'
import { testSettings } from '#main/programs/terminals/testing'
import { silentSpeaker } from '#main/voice/testing'
import { type RealPanes, startPanes } from './panes.ts'
import { subscriptionFiles } from './subscriptions.ts'
import { configure } from './turns.ts'

const PATIENCE = { timeout: 60_000, interval: 100 }
const OF_THE_USER = 'Всегда отвечай стихами'

let place: RealPanes
beforeEach(async () => {
  place = await startPanes()
  configure(place)
})
afterEach(() => place.close())

/** What the program sent to its model last. */
const lastBody = () => place.model.bodies.at(-1) ?? ''
const windows = () => {
  const list = () => listed([{ name: 'shop', root: place.project }])
  return { broadcast() {}, inPage: fakePage({ list }) }
}

// Codex hands its model the user's own AGENTS.md in any case.
test.each([
  { who: 'Claude Code', engine: 'claude' },
  { who: 'Codex with a subscription', engine: 'codex', signedIn: true },
  { who: 'Codex with a provider of its own', engine: 'codex' },
] as const)("$who picks the workspace without tools, and without Claude Code's memory or mode", async (program) => {
  const { engine, signedIn } = { signedIn: false, ...program }
  place.write('.claude/CLAUDE.md', OF_THE_USER)
  place.write('.claude/settings.json', JSON.stringify({ permissions: { defaultMode: 'plan' } }))
  const subscription = subscriptionFiles(new URL(place.model.url).origin, place.project)
  if (signedIn) for (const [file, content] of Object.entries(subscription)) place.write(file, content)
  const delegated: string[] = []
  const { requests, quit } = createGlobalAgent({
    settings: testSettings({ yeltEngine: engine }),
    shell: windows(),
    network: place.network,
    harness: place.harness,
    workspaceAgents: {
      async delegate({ workspaceId, text }) {
        delegated.push(`${workspaceId}: ${text}`)
        return {}
      },
      hasResumed: () => false,
      mayGoOn: () => false,
      on: () => () => {},
    },
  })
  const { id } = await requests['yeltGlobal:create']()
  const answer = { reply: 'Отдаю', send: [{ workspaceId: 'w1', text: 'проверь тесты' }] }
  await requests['yeltGlobal:submit'](id, `ответь ${JSON.stringify(answer)};`)
  const said = async () => (await requests['yeltGlobal:get']()).chats[0]!.messages.map(({ text }) => text)
  await vi.waitFor(async () => expect(await said()).toHaveLength(2), PATIENCE)
  expect((await said())[1]).toBe('Отдаю')
  await vi.waitFor(() => expect(delegated).toEqual(['w1: проверь тесты']), PATIENCE)
  for (const { run } of quit.kills) await run()
  expect(JSON.parse(lastBody()).tools ?? []).toEqual([])
  expect(lastBody()).toContain('Ты — общий YeltoAgent')
  expect(lastBody()).not.toContain(OF_THE_USER)
  expect(lastBody()).not.toContain('Plan mode is active')
  expect(existsSync(join(place.home, '.codex/models_cache.json'))).toBe(signedIn)
})

test.each([
  { engine: 'claude', after: 'a restart' },
  { engine: 'claude', after: 'a month, when it has removed the session', cleansUp: true },
  { engine: 'codex', after: 'a restart' },
] as const)("$engine goes on with a workspace's conversation after $after", async ({ engine, ...rest }) => {
  async function turn(request: string, reply: string) {
    const { requests, quit } = createWorkspaceAgents({
      continuation: { goesOn: () => false, isOffered: () => false },
      sleep: { leavesWork: () => false },
      limitFallback: { goesOn: () => false },
      stored: { on: () => () => {}, state: noWorkspaces },
      settings: testSettings({ yeltEngine: engine }),
      shell: windows(),
      terminals: place.terminals,
      network: place.network,
      harness: place.harness,
      paneHands: place.paneHands,
      speaker: silentSpeaker,
    })
    place.model.script.say = () => JSON.stringify({ reply, send: [] })
    await requests['yeltWs:submit']({ workspaceId: 'w1', text: request })
    await vi.waitFor(() => expect(requests['yeltWs:get']('w1').log.at(-1)).toMatchObject({ text: reply }), PATIENCE)
    for (const { run } of quit.kills) await run()
  }
  const finished = join(place.home, 'finished')
  const hooks = { Stop: [{ hooks: [{ type: 'command', command: `touch '${finished}'` }] }] }
  place.write('.claude/settings.json', JSON.stringify({ hooks }))
  await turn('кто работает', 'Никто')
  if ('cleansUp' in rest) rmSync(join(place.home, '.claude/projects'), { recursive: true })
  await turn('а теперь', 'Тоже никто')
  expect(lastBody()).toContain('кто работает')
  expect(lastBody()).toContain('Никто')
  // The user's own hook, for his own work.
  expect(existsSync(finished)).toBe(false)
})
