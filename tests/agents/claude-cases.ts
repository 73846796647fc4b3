// What the application must do with Claude Code. The same cases run with the stand-in and with the real program.
import { existsSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { createAgentUser, followStatuses, statusOf } from '../journeys/support/agents.ts'
import { until } from '../journeys/support/application.ts'
import { screenOf, screenShows } from '../journeys/support/terminal.ts'
import { startModelService } from './real/model-service.ts'

const SETTINGS = '.config/YeltoCode/settings.json'
const ANSWER_MS = 10_000
const KEY = 'local'
const NO_NETWORK = 'http://127.0.0.1:9'

interface Listed {
  workspaces: { panes: { id: string }[] }[]
}

/** `programs`: the folder in which `claude` is found. */
export function claudeCases(programs: string): void {
  const user = createAgentUser({ shared: true })
  let model: Awaited<ReturnType<typeof startModelService>>
  let page: Page
  let paneId: string

  beforeAll(async () => {
    model = await startModelService()
    writeFileSync(user.path('.bash_profile'), `export PATH='${programs}':"$PATH"\nPS1='$ '\n`)
    // By itself the program starts in a mode that asks nothing.
    user.write(SETTINGS, { ...user.read(SETTINGS), claudeCmd: 'claude --permission-mode default' })
    trustProject(true)
    await startApplication()
  })
  afterAll(() => model.close())
  beforeEach(() => trustProject(true))
  // Each test begins with the launch screen.
  afterEach(async () => {
    const { workspaces } = (await user.call('GET', '/workspaces')).value as unknown as Listed
    for (const { id } of workspaces[0]!.panes) await user.call('POST', '/panes/close', { paneId: id })
    await page.locator('.launch').waitFor()
  })

  const trustProject = (hasTrustDialogAccepted: boolean) =>
    user.write('.claude.json', {
      hasCompletedOnboarding: true,
      customApiKeyResponses: { approved: [KEY], rejected: [] },
      projects: { [realpathSync(user.agents.project)]: { hasTrustDialogAccepted } },
    })

  async function startApplication() {
    page = await user.start({
      PATH: `${programs}:${process.env.PATH}`,
      HTTP_PROXY: NO_NETWORK,
      HTTPS_PROXY: NO_NETWORK,
      NO_PROXY: '127.0.0.1,localhost',
      YELTO_CLAUDE_SERVICE: model.url,
      ANTHROPIC_BASE_URL: new URL(model.url).origin,
      ANTHROPIC_API_KEY: KEY,
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      CLAUDE_CODE_MAX_RETRIES: '0',
      CLAUDE_CODE_ENABLE_PROMPT_SUGGESTION: '1',
    })
  }

  async function openPane() {
    paneId = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })).value.paneId
    await shows(/manual mode on/)
  }

  async function launchWith(task: string) {
    await page.getByRole('button', { name: /^Claude.*запустить с запросом/ }).click()
    await page.locator('.launch textarea').fill(task)
    await page.keyboard.press('Enter')
    paneId = await until('the pane', () => page.locator('[data-pane-id]').first().getAttribute('data-pane-id'))
  }

  /** Snapshots write runs of blanks as cursor moves, so any blank of the text may be missing. */
  const shows = (text: RegExp) => screenShows(page, paneId, new RegExp(text.source.replaceAll(' ', '\\s*'), 'm'))
  const becomes = (status: string) => until(status, async () => (await statusOf(page, paneId)) === status)
  const submit = async (text: string, waitReady = true) =>
    (await user.call('POST', '/panes/submit', { paneId, text, waitReady })).value.ok
  const answers = (text: string) =>
    until(`the answer ${text}`, async () => (await page.evaluate((id) => yelto.lastResponse(id), paneId)) === text)
  const boxIsEmpty = (empty: boolean) =>
    until('the input box', async () => (await page.evaluate((id) => yelto.ptyInputEmpty(id), paneId)) === empty)
  const attention = async () => (await page.evaluate(() => yelto.attentionList())) ?? []

  async function press(...keys: string[]) {
    await page.locator(`[data-pane-id="${paneId}"] .xterm-helper-textarea`).focus()
    for (const key of keys) await (/^[A-Z]/.test(key) ? page.keyboard.press(key) : page.keyboard.insertText(key))
  }

  /** All that the program recorded of its sessions. */
  function transcripts(): string {
    const folder = user.path('.claude/projects')
    const files = existsSync(folder) ? readdirSync(folder, { recursive: true, encoding: 'utf8' }) : []
    return files.map((file) => (file.endsWith('.jsonl') ? readFileSync(join(folder, file), 'utf8') : '')).join('')
  }

  async function refusesPrompt() {
    expect(await submit('INTRUDER', false)).toBe(false)
    expect((await screenOf(page, paneId)) + transcripts()).not.toContain('INTRUDER')
  }

  test('a first task arrives beside a suggestion and names its session; a lost connection is made up for', async () => {
    await launchWith('раз\nдва\nтри\nчетыре\nответь 42')
    await until('the task', () => transcripts().includes('<pasted_content'))
    await becomes('idle')
    const listed = await page.evaluate((root) => yelto.claudeSessions(root), user.agents.project)
    expect(listed?.sessions.map(({ title }) => title)).toEqual(['раз два три четыре ответь 42'])

    const statusesOf = await followStatuses(page)
    expect(await submit('упади 1')).toBe(true)
    await until('the continue', () => transcripts().includes('"Продолжай"'))
    await becomes('idle')
    // The end of the turn before may still be told; the failure is no end.
    expect((await statusesOf(paneId)).join()).toMatch(/^(?:idle,)?working(?:,idle)+$/)
  })

  test('the trust question calls the human and gets no prompt; the first task follows his answer', async () => {
    trustProject(false)
    await launchWith('ответь 42')
    await becomes('waiting')
    expect(await attention()).toMatchObject([{ title: 'Claude Code', text: expect.stringContaining('Trust this') }])
    await refusesPrompt()
    await press('ArrowDown', 'Enter')
    await answers('42')
  })

  test('a first task is given back when the human does not trust the folder', async () => {
    trustProject(false)
    await launchWith('Собери отчёт')
    await becomes('waiting')
    await press('Enter')
    const given = page.getByRole('dialog', { name: 'Задача не отправлена' })
    expect(await given.getByRole('textbox').inputValue({ timeout: 60_000 })).toBe('Собери отчёт')
    await page.mouse.click(5, 400) // a click meant for a pane must not throw the task away
    expect(await given.isVisible()).toBe(true)
    await given.getByRole('button', { name: 'Закрыть' }).last().click()
  })

  test('no question is answered by a prompt; declining one, Ctrl+C during a tool and Esc before the first word end the work', async () => {
    await openPane()
    const file = join(user.agents.project, 'notes')
    writeFileSync(file, 'старое')
    for (const [prompt, question, keys] of [
      ['уточни Удалить базу?', /enter to select/, ['Escape']],
      [`запиши ${file}`, /Do you want to overwrite notes/, ['3']],
      ['спроси touch made', /Do you want to proceed/, ['ArrowUp', 'Enter']],
    ] as const) {
      expect(await submit(prompt)).toBe(true)
      await shows(question)
      await becomes('waiting')
      expect(await attention()).toMatchObject([{ title: 'Claude Code', text: expect.stringMatching(/\S/) }])
      await refusesPrompt()
      expect(await statusOf(page, paneId)).toBe('waiting')
      await press(...keys)
      await becomes('idle')
    }
    expect(readFileSync(file, 'utf8')).toBe('старое')

    expect(await submit('/model')).toBe(true)
    await shows(/Select model/)
    await refusesPrompt()
    await shows(/Select model/)

    await openPane()
    await submit('спроси touch made && sleep 60')
    await shows(/Do you want to proceed/)
    await becomes('waiting')
    // The program ignores a key that comes in the first moment of its question.
    await until('the answer taken', async () => {
      await press('1')
      return until('working', async () => (await statusOf(page, paneId)) === 'working', ANSWER_MS).catch(() => false)
    })
    await press('Control+C')
    await becomes('idle')

    await submit('думай 60')
    await becomes('working')
    await shows(/esc to interrupt/)
    await press('Escape')
    await becomes('idle')
    await refusesPrompt() // the stopped prompt is back in the box
  })

  test('no prompt joins a draft: after Shift+Enter, recalled, or older than the application', async () => {
    await openPane()
    expect(await submit('/rename my-task')).toBe(true)
    await shows(/my-task ─$/)
    expect(await submit('ответь 42')).toBe(true)
    await answers('42')

    // As long as the pane counts as starting, letters wait and arrows are lost: the first letter shows that it has started.
    await press('я')
    await boxIsEmpty(false)
    await press('Control+U')
    await boxIsEmpty(true)
    await press('ArrowUp')
    await boxIsEmpty(false)
    await refusesPrompt()
    await press('Control+U')
    await boxIsEmpty(true)

    await press('первая строка', 'Shift+Enter')
    await boxIsEmpty(false)
    await refusesPrompt()
    await press('Control+C')
    await boxIsEmpty(true)

    expect(await submit('думай 100')).toBe(true)
    await becomes('working')
    await press('черновик')
    await shows(/черновик/)
    await until('the saved pane', () => user.savedPane())
    await user.crashMain()
    await startApplication()
    await becomes('working')
    await refusesPrompt()
  })
}
