import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { statusOf } from '../../journeys/support/agents.ts'
import { until } from '../../journeys/support/application.ts'
import { savedState, screenOf, screenShows, workspace } from '../../journeys/support/terminal.ts'
import { createRealUser } from './application.ts'
import { OPENCODE } from './turns.ts'

vi.setConfig({ testTimeout: 600_000 })

const opencode = { agent: 'custom', engineId: 'opencode', title: 'OpenCode' }
const PANES = [
  { id: 'claude', agent: 'claude', title: 'Claude', agentSessionId: 'a1b2c3d4-0000-4000-8000-000000000001' },
  { id: 'codex', agent: 'codex', title: 'Codex' },
  { ...opencode, id: 'opencode1', customCommand: OPENCODE[1], agentSessionId: 'ses_d4edd229effeUpCpmlBlFeP6hS' },
  { ...opencode, id: 'opencode2', customCommand: OPENCODE[2], agentSessionId: 'ses_d4edd229effeUpCpmlBlFeP6hT' },
]
const ENV = { OPENCODE_DISABLE_MODELS_FETCH: '1', CLAUDE_CODE_MAX_RETRIES: '0' }

const { user, prepare } = createRealUser()

/** The two versions of OpenCode would take each other's store for a broken one. */
async function open(opencodeMajor: 1 | 2) {
  const panes = PANES.filter(({ id }) => !id.startsWith('opencode') || id.endsWith(String(opencodeMajor)))
  const { model, main, start } = await prepare()
  const local = { npm: '@ai-sdk/openai-compatible', options: { baseURL: model.url, apiKey: 'none' } }
  const provider = { local: { ...local, models: { first: {}, second: {} } } }
  const config = { autoupdate: false, model: 'local/first', permission: { bash: 'ask' }, provider }
  user.write('.config/opencode/opencode.json', config)
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', main.root, panes)))

  let page: Page
  const begin = async (env: Record<string, string> = ENV) => {
    page = await start(env)
  }
  const press = async (paneId: string, ...keys: string[]) => {
    for (const data of keys) {
      await page.evaluate(([id = '', typed = '']) => yelto.ptyInput(id, typed), [paneId, data])
      await pause(1200)
    }
  }
  /** On a busy machine the programs need long to start. */
  const submit = async (paneId: string, text: string) => {
    let reason: unknown
    const taken = async () => {
      const { value } = await user.call('POST', '/panes/submit', { paneId, text, waitReady: true })
      reason = value.reason ?? value.error
      return value.ok === true
    }
    await until(`${paneId} takes "${text}"`, taken, 120_000).catch(async (cause) => {
      throw new Error(`${reason}\n${await screenOf(page, paneId)}`, { cause })
    })
  }
  /** The request that this prompt led to. */
  const asked = (prompt: string) =>
    until(
      `the model hears "${prompt}"`,
      () => model.requests.findLast(({ prompts }) => prompts.at(-1)?.includes(prompt)),
      60_000,
    )
  return {
    model,
    begin,
    press,
    statusOf: (paneId: string) => statusOf(page, paneId),
    /** The panes that the user is asked about after a restart. */
    offers: () => page.evaluate(async () => (await yelto.turnOffers()).map(({ paneId }) => paneId).sort()),
    resume: (paneIds: string[]) => page.evaluate((ids) => yelto.turnResume(ids), paneIds),
    submit,
    shows: (paneId: string, text: RegExp) => screenShows(page, paneId, text, 60_000),
    async answers(paneId: string, word: string) {
      await submit(paneId, `ответь ${paneId}-${word}`)
      const { model: used, prompts } = await asked(`ответь ${paneId}-${word}`)
      await screenShows(page, paneId, new RegExp(`${paneId}-${word}[^]*${paneId}-${word}`), 60_000)
      const said = prompts.flatMap((prompt) => /ответь (\S+-\S+)/.exec(prompt)?.[1] ?? [])
      return { used, said }
    },
    asked,
    launchOf: (paneId: string) => page.evaluate(async (id) => (await yelto.ptySnapshot(id))?.launch, paneId),
    savedPane: (paneId: string) =>
      user.read('.config/YeltoCode/state.json').workspaces[0].panes.find(({ id }: { id: string }) => id === paneId),
    /** In the pane's popover, which then restarts the program. */
    async choose(paneId: string, ...options: RegExp[]) {
      await page.locator(`[data-pane-id="${paneId}"]`).getByRole('button', { name: 'Действия панели' }).click()
      await page.getByRole('menuitem', { name: /^(?:Модель и усилия|Агент и права)/ }).click()
      for (const name of [...options, /^↻ Перезапустить/]) await page.getByRole('button', { name }).first().click()
      await page.locator('.agent-popover').waitFor({ state: 'detached' })
    },
  }
}

test('after a crash each program goes on in its conversation with what was chosen in it', async () => {
  const app = await open(1)
  await app.begin()
  const ids = ['claude', 'codex', 'opencode1']
  for (const id of ids) expect((await app.answers(id, 'раз')).said).toEqual([`${id}-раз`])

  await app.press('claude', '/model haiku', '\r', '\r', '\x1b[Z')
  await app.shows('claude', /accept edits on/)
  await app.press('codex', '/model', '\r', '\x1b[B', '\r', '\r')
  await app.press('codex', '/permissions', '\r', '\x1b[B', '\x1b[B', '\x1b[B', '\r')
  await app.press('opencode1', '/models', '\r', 'second', '\r')
  expect((await app.answers('opencode1', 'два')).used).toBe('second')
  const { used } = await app.answers('codex', 'два')
  expect(used).not.toBe('gpt-6-sol')
  const chosen = () =>
    ['claude', 'codex'].map((id) => [app.savedPane(id).model, app.savedPane(id).permissionMode].join())
  await until('the choices saved', () => chosen().join(' ') === `haiku,acceptEdits ${used},plan`).catch((error) => {
    throw new Error(`Saved are ${chosen()}`, { cause: error })
  })

  await user.crash()
  await app.begin()
  expect(await app.answers('claude', 'три')).toEqual({
    used: expect.stringContaining('haiku'),
    said: ['claude-раз', 'claude-три'],
  })
  await app.shows('claude', /accept edits on/)
  expect(await app.answers('codex', 'три')).toEqual({ used, said: ['codex-раз', 'codex-два', 'codex-три'] })
  expect(await app.answers('opencode1', 'три')).toEqual({
    used: 'second',
    said: ['opencode1-раз', 'opencode1-два', 'opencode1-три'],
  })
})

test('what is chosen in the popover holds from the restart on, also after a quit at work or at a question', async () => {
  const app = await open(2)
  await app.begin()
  const ids = ['claude', 'codex', 'opencode2']
  for (const id of ids) expect((await app.answers(id, 'раз')).said).toEqual([`${id}-раз`])

  await app.choose('claude', /^Opus/, /^план$/)
  await app.choose('codex', /^авто-правки$/)
  await app.choose('opencode2')
  expect(await app.answers('claude', 'два')).toEqual({
    used: expect.stringContaining('opus'),
    said: ['claude-раз', 'claude-два'],
  })
  await app.shows('claude', /plan mode on/)
  expect((await app.answers('codex', 'два')).said).toEqual(['codex-раз', 'codex-два'])
  expect((await app.answers('opencode2', 'два')).said).toEqual(['opencode2-раз', 'opencode2-два'])
  expect(await app.launchOf('codex')).toMatchObject({ permissionMode: 'acceptEdits' })

  await app.submit('claude', 'думай 100')
  await app.asked('думай 100')
  await app.submit('opencode2', 'спроси touch made')
  await app.shows('opencode2', /Allow once/)
  await user.quit()
  await app.begin()
  expect(await app.answers('claude', 'три')).toEqual({
    used: expect.stringContaining('opus'),
    said: ['claude-раз', 'claude-два', 'claude-три'],
  })
  await app.shows('claude', /plan mode on/)
  expect((await app.answers('codex', 'три')).said).toEqual(['codex-раз', 'codex-два', 'codex-три'])
  expect(await app.launchOf('codex')).toMatchObject({ permissionMode: 'acceptEdits' })
  expect((await app.answers('opencode2', 'три')).said).toEqual(['opencode2-раз', 'opencode2-два', 'opencode2-три'])
})

/** What the programs do when the application is killed; `allowed`: the tool runs by then. */
const STATES: { prompt: string; asks?: true; allowed?: true; only?: string }[] = [
  { prompt: 'спроси sleep 25', allowed: true },
  { prompt: 'пиши ответ' },
  { prompt: 'спроси node -e 1', asks: true },
  { prompt: 'уточни Да?', asks: true, only: 'claude' },
  { prompt: '/compact' },
  { prompt: 'упади 1' },
]

test.each([1, 2] as const)(
  'killed at whatever they do, all are offered to go on in their conversations (OpenCode %s)',
  async (major) => {
    const app = await open(major)
    // They try again themselves when the connection fails.
    const begin = () => app.begin({ ...ENV, CLAUDE_CODE_MAX_RETRIES: '8', npm_config_offline: 'true' })
    await begin()
    const all = ['claude', 'codex', `opencode${major}`]
    for (const id of all) await app.answers(id, 'раз')
    for (const [at, { prompt, asks, allowed, only }] of STATES.entries()) {
      const ids = all.filter((id) => !only || id === only)
      const isCommand = prompt.startsWith('/')
      app.model.delays.answer = isCommand ? 120_000 : 0
      for (const id of ids) await (isCommand ? app.press(id, prompt, '\r') : app.submit(id, prompt))
      const becomes = (id: string, status: string) =>
        until(`${id} is ${status} at "${prompt}"`, async () => (await app.statusOf(id)) === status, 30_000)
      // Claude Code runs a harmless command unasked.
      for (const id of allowed ? ids.filter((id) => id !== 'claude') : []) {
        await becomes(id, 'waiting')
        await app.press(id, '\r')
      }
      for (const id of ids) await becomes(id, asks ? 'waiting' : 'working')
      await pause(2000)
      const before = app.model.requests.length
      app.model.delays.answer = 0
      await user.crash()
      await begin()
      expect(await app.offers()).toEqual([...ids].sort())
      expect(await app.resume(ids)).toBe(ids.length)
      for (const id of ids) {
        await until(
          `${id} goes on after "${prompt}"`,
          () =>
            app.model.requests
              .slice(before)
              .some(({ prompts }) => prompts.at(-1)?.includes('Продолжай') && prompts.join().includes(`${id}-раз`)),
          120_000,
        )
      }
      for (const id of all) expect((await app.answers(id, `после${at}`)).said[0]).toBe(`${id}-раз`)
    }
  },
  1_800_000,
)
