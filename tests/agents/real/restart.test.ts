import { appendFileSync, cpSync, existsSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { statusOf } from '../../journeys/support/agents.ts'
import { until } from '../../journeys/support/application.ts'
import { savedState, screenShows, workspace } from '../../journeys/support/terminal.ts'
import { createRealUser, givePrompt } from './application.ts'
import { programOf } from './programs.ts'
import { OPENCODE, stepsIn } from './turns.ts'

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
  /** In its list; on a busy machine that opens late. */
  const pickInOpencode = async (paneId: string, model: string) => {
    await press(paneId, '/models', '\r')
    await screenShows(page, paneId, 'Select model')
    await press(paneId, model, '\r')
    if (opencodeMajor === 2) {
      await screenShows(page, paneId, 'Select variant')
      await press(paneId, '\r')
    }
    await screenShows(page, paneId, `· ${model} local`)
  }
  const submit = (paneId: string, text: string) => givePrompt(user, paneId, text)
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
    pickInOpencode,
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
    /** The pane's program alone. */
    killProgram: (paneId: string) => process.kill(programOf(paneId, user.path('')), 'SIGKILL'),
    /** In the pane's popover, which then restarts the program. */
    async choose(paneId: string, ...options: RegExp[]) {
      await page.locator(`[data-pane-id="${paneId}"]`).getByRole('button', { name: 'Действия панели' }).click()
      await page.getByRole('menuitem', { name: /^(?:Модель и усилия|Агент и права)/ }).click()
      for (const name of [...options, /^↻ Перезапустить/]) await page.getByRole('button', { name }).first().click()
      // A command that the agent had begun may have outlived it, and the user is asked about that.
      const confirm = page.getByRole('button', { name: 'Перезапустить', exact: true })
      await until('the restart', async () => {
        if (await confirm.isVisible()) await confirm.click()
        return (await page.locator('.agent-popover').count()) === 0
      })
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
  await app.pickInOpencode('opencode1', 'second')
  expect((await app.answers('opencode1', 'два')).used).toBe('second')
  const { used } = await app.answers('codex', 'два')
  expect(used).not.toBe('gpt-6-sol')
  const chosen = () =>
    ['claude', 'codex'].map((id) => [app.savedPane(id).model, app.savedPane(id).permissionMode].join())
  await until('the choices saved', () => chosen().join(' ') === `haiku,acceptEdits ${used},default`).catch((error) => {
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

test('programs go on in folders that only the start files of the shell name, also when it is too slow to tell them', async () => {
  const app = await open(1)
  const ids = ['claude', 'codex', 'opencode1']
  const others = { CLAUDE_CONFIG_DIR: 'dots/claude', CODEX_HOME: 'dots/codex', XDG_DATA_HOME: 'dots/data' }
  for (const [name, folder] of Object.entries(others))
    appendFileSync(user.path('.bash_profile'), `export ${name}=~/${folder}\n`)
  cpSync(user.path('.claude.json'), user.path('dots/claude/.claude.json'))
  cpSync(user.path('.codex/config.toml'), user.path('dots/codex/config.toml'))
  await app.begin()
  for (const id of ids) expect((await app.answers(id, 'раз')).said).toEqual([`${id}-раз`])
  await user.quit()

  // This time the shell is too slow to tell.
  appendFileSync(user.path('.bash_profile'), '[ "$TERM" = dumb ] && exec sleep 60\n')
  await app.begin()
  for (const id of ids) expect((await app.answers(id, 'два')).said).toEqual([`${id}-раз`, `${id}-два`])
  expect(existsSync(user.path('.codex/sessions'))).toBe(false)
})

test('a task in the background goes on with its conversation each time that the start files name another folder', async () => {
  const { model, main, start } = await prepare()
  let page = await start()
  const id = crypto.randomUUID()
  const paused = () =>
    until(
      'the failed check',
      () =>
        page.evaluate(
          async (id) => (await yelto.tasksList()).find((task) => task.id === id && task.status === 'paused'),
          id,
        ),
      90_000,
    )
  await page.evaluate(
    async ([id, root]) => {
      const quality = { commands: ['false'], timeoutMs: 60_000, maxFixAttempts: 0 }
      const how = { engine: 'claude', quality, confirmedQuality: true, execution: 'background' } as const
      await yelto.taskCreate({ id, root, title: 'Задача', instruction: 'prompt-1: ; ответь answer-1', ...how })
      await yelto.taskStart(id)
    },
    [id, main.root] as const,
  )
  const steps = ['prompt-1', 'answer-1']
  for (const number of [2, 3]) {
    const { chatId = '' } = await paused()
    await user.quit()
    cpSync(user.path('.claude.json'), user.path(`dots${number}/.claude.json`))
    appendFileSync(user.path('.bash_profile'), `export CLAUDE_CONFIG_DIR=~/dots${number}\n`)
    page = await start()
    const text = `prompt-${number}: ; ответь answer-${number}`
    await page.evaluate(([chatId, text]) => yelto.chatSend({ chatId, text }), [chatId, text] as const)
    const asked = await until(text, () => model.bodies.find((body) => body.includes(text)), 90_000)
    steps.push(`prompt-${number}`)
    expect(stepsIn(asked)).toEqual(steps)
    steps.push(`answer-${number}`)
  }
})

interface Occasion {
  prompt: string
  asks?: true
  /** The program may run its tool, and does so by then. */
  allowed?: true
  notCodex?: true
  /** by Ctrl+C, which also ends OpenCode */
  stopped?: true
  /** The model has refused the prompt. */
  refused?: true
}

/** What the programs are at when they end. */
const OCCASIONS: readonly Occasion[] = [
  { prompt: 'спроси sleep 60', allowed: true },
  { prompt: 'пиши ответ' },
  { prompt: 'спроси node -e 1', asks: true },
  { prompt: 'уточни Да?', asks: true, notCodex: true },
  { prompt: '/compact' },
  { prompt: 'упади 1' },
  { prompt: 'откажи 1', refused: true },
  { prompt: 'пиши ответ', stopped: true },
]
const ENDS = ['quit', 'killed', 'killed alone'] as const

test.each([1, 2] as const)(
  'whatever they do, and however they end, all go on in their conversations with what was chosen (OpenCode %s)',
  async (major) => {
    const app = await open(major)
    // They try again themselves when the connection fails.
    const begin = () => app.begin({ ...ENV, CLAUDE_CODE_MAX_RETRIES: '8', npm_config_offline: 'true' })
    await begin()
    const opencodeId = `opencode${major}`
    const all = ['claude', 'codex', opencodeId]
    const each = <T>(ids: string[], act: (id: string) => Promise<T>) => Promise.all(ids.map(act))
    await each(all, (id) => app.answers(id, 'раз'))
    await each(all, async (id) => {
      if (id === 'claude') return app.press(id, '/model haiku', '\r', '\r', '\x1b[Z')
      if (id === opencodeId) {
        // Each of its agents has a model of its own.
        await app.press(id, major === 1 ? '\t' : '\x1b[Z')
        return app.pickInOpencode(id, 'second')
      }
      await app.press(id, '/model', '\r', '\x1b[B', '\r', '\r')
      await app.press(id, '/permissions', '\r', '\x1b[B', '\x1b[B', '\x1b[B', '\r')
    })
    const models = (await each(all, (id) => app.answers(id, 'два'))).map(({ used }) => used)
    expect(models).toEqual([expect.stringContaining('haiku'), expect.not.stringContaining('sol'), 'second'])

    for (const [at, occasion] of OCCASIONS.entries()) {
      const { prompt, asks, allowed, notCodex, stopped, refused } = occasion
      // Each occasion meets two of the three ends. After an unfinished "/compact", OpenCode 1 gives the next prompt no
      // answer: there it is "Продолжай".
      const end = ENDS[(at + 2 * major) % ENDS.length]!
      const ids = all.filter((id) => !notCodex || id !== 'codex')
      const isCommand = prompt.startsWith('/')
      const becomes = (id: string, status: string) =>
        until(`${id} is ${status} at "${prompt}"`, async () => (await app.statusOf(id)) === status, 60_000)
      app.model.delays.answer = isCommand ? 120_000 : 0
      await each(ids, async (id) => {
        await (isCommand ? app.press(id, prompt, '\r') : app.submit(id, prompt))
        // Claude Code runs a harmless command unasked.
        if (allowed && id !== 'claude') {
          await becomes(id, 'waiting')
          // It may say so before it shows its question.
          await app.shows(id, /Yes, proceed|Allow once/)
          // OpenCode takes no answer in the first moment.
          await until(`${id} takes the answer`, async () => {
            await app.press(id, '\r')
            return (await app.statusOf(id)) !== 'waiting'
          })
        }
        await becomes(id, asks || refused ? 'waiting' : 'working')
        if (stopped) {
          await pause(2000)
          await app.press(id, '\x03')
          await becomes(id, 'idle')
        }
      })
      await pause(2000)
      const before = app.model.requests.length
      app.model.delays.answer = 0
      if (end === 'killed alone') {
        for (const id of ids.filter((id) => !(stopped && id === opencodeId))) app.killProgram(id)
        await each(ids, (id) => becomes(id, 'idle'))
        for (const id of ids) await app.choose(id)
      } else {
        await (end === 'quit' ? user.quit() : user.crash())
        await begin()
      }

      const offered = end === 'killed alone' || stopped || refused ? [] : ids
      expect([prompt, end, await app.offers()]).toEqual([prompt, end, [...offered].sort()])
      if (offered.length > 0) expect(await app.resume(offered)).toBe(offered.length)
      await each(offered, (id) =>
        until(
          `${id} goes on after "${prompt}"`,
          () =>
            app.model.requests
              .slice(before)
              .some(({ prompts }) => prompts.at(-1)?.includes('Продолжай') && prompts.join().includes(`${id}-раз`)),
          120_000,
        ),
      )
      const answers = await each(all, (id) => app.answers(id, `после${at}`))
      expect(answers.map(({ used }) => used)).toEqual(models)
      // What was said first may have been made shorter since.
      for (const id of all) {
        expect(app.model.bodies.findLast((body) => body.includes(`${id}-после${at}`))).toContain(`${id}-раз`)
      }
      await app.shows('claude', /accept edits on/)
      expect(await app.launchOf('codex')).toMatchObject({ permissionMode: 'default' })
      await app.shows(opencodeId, /Plan +· second/)
    }
  },
  1_800_000,
)
