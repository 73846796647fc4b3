import { mkdirSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { AgentRunEvent } from '#shared/assistant'
import type { AgentRun } from '../agents/home.ts'
import { createAgentUser, isRunning } from './support/agents.ts'
import { until } from './support/application.ts'
import { screenShows } from './support/terminal.ts'

const user = createAgentUser()

async function follow(page: Page) {
  const seen = await page.evaluateHandle(() => {
    const events: AgentRunEvent[] = []
    yelto.onYeltEvent((event) => void events.push(event as AgentRunEvent))
    return events
  })
  const told = () => seen.evaluate((events) => events.map(({ phase, text }) => `${phase}: ${text}`))
  return { told, ended: () => until('the end', async () => (await told()).find((line) => /^(done|error)/.test(line))) }
}

const submit = (page: Page, text: string) => page.evaluate((command) => yelto.yeltSubmit({ text: command }), text)
/** A busy program may read several pieces at once. */
const typed = (run: AgentRun | undefined) => (run?.input() ?? []).map(({ data }) => data).join('')

test('a command brings a program up in the background and gives it the task once', async () => {
  const page = await user.start()
  const { told, ended } = await follow(page)
  await submit(page, 'открой новый терминал клод и проверь тесты')
  expect(await ended()).toBe('done: Новый claude-терминал в «w1»: проверь тесты')
  const [run] = user.agents.runs('claude')
  await until('the answer', () => run?.events().some(({ event }) => event === 'finished'))
  expect(typed(run)).toBe('\x1b[200~проверь тесты\x1b[201~\r')

  await submit(page, 'Скажи клоду, чтобы он ничего не удалил из базы')
  await until('the whole text', () => typed(run).endsWith('чтобы он ничего не удалил из базы\x1b[201~\r'))

  const { value, status } = await user.call('POST', '/yelt', { text: 'кто работает?' })
  expect([status, value]).toMatchObject([200, { plan: { summary: 'Показать статусы агентов' } }])
  await until('the agent', async () =>
    (await told()).some((line) => /^done: «w1»: .* — (работает|свободен)$/.test(line)),
  )
})

test('the workspace of an unknown folder asks for trust first, and both agents get the same task after the answer', async () => {
  const folder = user.path('клон')
  mkdirSync(folder)
  const task = 'Сделай бота:\n```js\nlet a = 1\n```\nи проверь его'
  user.write('plan.json', {
    summary: 'Сравню двоих',
    actions: [
      { kind: 'createWorkspace', name: 'Клон', root: folder, panes: [{ agent: 'claude' }, { agent: 'codex' }] },
      { kind: 'sendPrompt', pane: '$1', text: task },
      { kind: 'sendPrompt', pane: '$2', text: task },
    ],
  })
  user.write('.claude.json', { projects: { [folder]: { hasTrustDialogAccepted: false } } })
  const settings = user.read('.config/YeltoCode/settings.json')
  user.write('.config/YeltoCode/settings.json', { ...settings, yeltMode: 'plan' })
  const page = await user.start({ AGENT_QUESTION: `файл ${user.path('plan.json')}` })
  const { told, ended } = await follow(page)
  expect(await submit(page, `сравни claude и codex на одной задаче в ${folder}`)).toHaveProperty('plan')

  const question = 'step: терминал спрашивает вас — ответьте ему, и я отправлю задачу'
  await until('the question', async () => (await told()).includes(question))
  const [planner, claude] = await until('the program', () => {
    const runs = user.agents.runs('claude').filter(({ args }) => !args.includes('--version'))
    return runs.length === 2 && runs
  })
  expect(planner?.args.join(' ')).toMatch(/^-p --output-format stream-json --verbose --max-turns 1 /)
  expect(typed(planner)).toMatch(/^СНИМОК СОСТОЯНИЯ:\n[\s\S]*\nВерни только JSON-план\.$/)
  expect([claude?.cwd, typed(claude)]).toEqual([folder, ''])

  const paneId = claude?.env.YELTO_PANE_ID ?? ''
  await screenShows(page, paneId, 'Trust this folder?')
  await page.locator(`[data-pane-id="${paneId}"] .xterm-helper-textarea`).focus()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  expect(await ended()).toBe('done: Сравню двоих')
  const [codex] = user.agents.runs('codex').filter(({ cwd }) => cwd === folder)
  await until('both tasks', () => [claude, codex].every((run) => typed(run).endsWith(`\x1b[200~${task}\x1b[201~\r`)))
  const opened = () => user.read('.config/YeltoCode/state.json').workspaces.map(({ root }: { root: string }) => root)
  await until('the saved workspace', () => opened().includes(folder))
})

test('a stop ends the agent program that works on a command, and so does quitting', async () => {
  const page = await user.start({ AGENT_QUESTION: 'думай 1000' })
  const { told } = await follow(page)
  const startRun = async (count: number) => {
    expect(await submit(page, 'сравни два подхода')).toMatchObject({ plan: { mode: 'agent' } })
    return until('the program', () => {
      const runs = user.agents.runs('claude').filter(({ args }) => args.includes('-p'))
      return runs[count - 1]
    })
  }
  const first = await startRun(1)
  expect(await page.evaluate(() => yelto.yeltCancel())).toEqual({ ok: true })
  await until('the end of the program', () => !isRunning(first))
  await until('the end of the run', async () => !(await page.evaluate(() => yelto.yeltStatus()))?.agentRunning)
  expect(await told()).toEqual(['start: Взялся за задачу…'])
  expect(await page.evaluate(() => yelto.yeltStatus())).toMatchObject({ recent: [] })

  const second = await startRun(2)
  expect(await user.quit()).toBe(0)
  await until('the end of the second program', () => !isRunning(second))
})
