import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, hostileRepository, initRepo } from '#main/base/git/testing'
import { isTrusted } from '#main/base/trust'
import { opencodeScreenStatus } from '#main/programs/harness'
import { contextFor, sessionRegistry } from '#main/programs/sessions'
import { conversationOf, said } from '#main/programs/sessions/testing'
import { until } from '../../journeys/support/application.ts'
import { answerBox } from '../../journeys/support/dialogs.ts'
import { savedState, screenOf, screenShows, workspace } from '../../journeys/support/terminal.ts'
import { hostileProject, OWN_SERVER } from '../hostile-project.ts'
import { createRealUser } from './application.ts'
import { PANE, startPanes } from './panes.ts'
import { configure, OPENCODE } from './turns.ts'

vi.setConfig({ testTimeout: 600_000 })

const opencode = { agent: 'custom', engineId: 'opencode', title: 'OpenCode' }
const PANES = [
  { id: 'claude', agent: 'claude', title: 'Claude', agentSessionId: 'a1b2c3d4-0000-4000-8000-000000000001' },
  { id: 'codex', agent: 'codex', title: 'Codex' },
  { ...opencode, id: 'opencode1', customCommand: OPENCODE[1] },
  { ...opencode, id: 'opencode2', customCommand: OPENCODE[2] },
]
/** Programs that the agent programs' own questions to git may start. */
const TRAPS = ['hooks', 'filter', 'lfs', 'signing', 'drivers', 'helpers'] as const

const { user, prepare } = createRealUser()

test.each(['clone', 'archive'])('in panes of a stranger’s %s nothing of it runs before the consent', async (form) => {
  const { main, model, start } = await prepare()
  const { projects: _trusted, ...claude } = user.read('.claude.json')
  user.write('.claude.json', { ...claude, mcpServers: { own: OWN_SERVER } })
  const codex = folderAt(user.path('.codex'))
  codex.write({ 'config.toml': codex.read('config.toml').replace(/^projects\..*$/m, '') })
  const local = { npm: '@ai-sdk/openai-compatible', options: { baseURL: model.url, apiKey: 'none' } }
  const provider = { local: { ...local, models: { first: {} } } }
  const mcp = { own: { type: 'local', command: [OWN_SERVER.command, ...OWN_SERVER.args] } }
  user.write('.config/opencode/opencode.json', { autoupdate: false, model: 'local/first', provider, mcp })
  if (form === 'archive') hostileRepository(main.root, user.path('marks'), TRAPS)
  const { marks } = hostileProject(main.root, user.path('marks'))
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', main.root, PANES)))

  const page = await start({ OPENCODE_DISABLE_MODELS_FETCH: '1' })
  await answerBox(user, 'Работать без них')
  await screenShows(page, 'claude', /Trust\s*this\s*(?:repository|folder)/)
  await screenShows(page, 'codex', /Trust\s*this\s*folder/)
  await page.locator('.terminal-exit-text', { hasText: 'код 1' }).waitFor()
  const isIdle = async () => opencodeScreenStatus((await screenOf(page, 'opencode2')).split('\n')) === 'idle'
  await until('OpenCode 2', isIdle)
  await page.evaluate(() => yelto.paneSubmit('opencode2', 'ответь 42'))
  await until('the prompt', () => model.requests.some(({ prompts }) => prompts.at(-1)?.includes('ответь 42')))
  await page.evaluate((root) => yelto.sessionList(root), main.root)
  expect(marks()).toEqual([])
  await user.quit()

  // What the marks would have told.
  await start({ OPENCODE_DISABLE_MODELS_FETCH: '1' })
  await answerBox(user, 'Доверяю')
  const runs = ['opencode plugin', 'own server']
  await until('the programs of the project', () => runs.every((name) => marks().includes(name)))
})

test('the answer given to the application speaks for Codex too, without a trace in its file', async () => {
  const { main, start } = await prepare()
  user.write('.claude.json', {})
  const codex = folderAt(user.path('.codex'))
  codex.write({ 'config.toml': codex.read('config.toml').replace(/^projects\..*$/m, '') })
  main.write({ '.codex/config.toml': 'model = "gpt-6-luna"\n' })
  main.write({ '.git/hooks/pre-commit': '#!/bin/sh\n' }, 0o755)
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', main.root, [PANES[1]!])))
  const page = await start()
  await answerBox(user, 'Доверяю')
  await screenShows(page, 'codex', 'Ask Codex')
  expect(codex.read('config.toml')).not.toContain('trust_level')
})

test.each(['claude', 'codex', 'shell'])('in a pane of %s only the human answers whether he trusts', async (agent) => {
  const panes = await startPanes()
  onTestFinished(panes.close)
  configure(panes)
  const cwd = join(panes.home, 'stranger')
  initRepo(cwd, { 'AGENTS.md': '' })
  await panes.spawn({ agent, cwd })
  const shows = (text: RegExp) => panes.until(() => text.test(panes.rows().join(' ')))
  if (agent === 'shell') {
    await shows(/\$/)
    panes.press('claude\r')
  }
  await shows(/Trust this folder/)
  expect(await panes.prompts.keysRefusal(PANE)).toContain('ответить может только он сам')
  expect(await panes.submit('1')).toMatchObject({ ok: false })
  expect(await isTrusted(cwd)).toBe(false)
  if (agent !== 'shell') return
  panes.press('\x1b')
  await shows(/folder isn't trusted.*\$/)
  expect(await panes.prompts.keysRefusal(PANE)).toBeUndefined()
})

test.each([1, 2] as const)(
  'OpenCode %i lists, takes and gives conversations without the project’s own',
  async (major) => {
    const panes = await startPanes()
    onTestFinished(panes.close)
    const { marks } = hostileProject(panes.project, join(panes.home, 'marks'))
    const ctx = contextFor('opencode', { cwd: panes.project, cmds: { opencode: OPENCODE[major] } })
    const { opencode } = sessionRegistry.ADAPTERS
    const session = conversationOf([said('user', 'вопрос'), said('assistant', 'ответ')])
    await opencode.write({ session, ctx, mode: 'create', appendFrom: 0 })
    const [ref = expect.fail('not listed')] = await opencode.discover(ctx)
    expect((await opencode.read(ref, ctx)).session.messages).toHaveLength(2)
    expect(marks()).toEqual([])
  },
)
