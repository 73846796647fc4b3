// Conversations as the user moves them: from a pane's header, by a drag, and from the lists of sessions.
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { addCodexTurn, claudeTranscript, claudeTurn, spokenTexts } from '#main/programs/conversations/testing'
import type { ConversationLink } from '#shared/programs/conversations'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { savedState, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const SESSION = 'a1b2c3d4-0000-4000-8000-000000000001'
const CONVERSATION = 'c_d7dbb1c73ba4ced3da02f1879f843321'
const CLAUDE = { id: 'p1', agent: 'claude', title: 'Вход', titleLocked: true, agentSessionId: SESSION }

const user = createAgentUser()

const transcript = (sessionId?: string) => claudeTranscript(user.path('.claude'), user.agents.project, sessionId)
const frame = (page: Page, paneId: string) => page.locator(`[data-pane-id="${paneId}"]`)
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })

function start(...panes: object[]) {
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', user.agents.project, panes)))
  // Sessions of a folder below the temporary one count as runs without a human.
  return user.start({ TMPDIR: user.path('agent-log') })
}

const savedPane = (paneId: string, fits: (pane: Record<string, string>) => unknown) =>
  until(`the saved pane ${paneId}`, () => {
    const panes: Record<string, string>[] = user.read('.config/YeltoCode/state.json').workspaces[0].panes
    return panes.find((pane) => pane.id === paneId && fits(pane))
  })

const linkOf = (page: Page, id: string, fits: (link: ConversationLink) => unknown) =>
  until(`the link of ${id}`, async () => {
    const link = await page.evaluate((id) => yelto.sessionLinks(id), id)
    return link && fits(link) ? link : undefined
  })

/** The application starts the programs also for itself, to ask them things. */
const resumed = (program: 'claude' | 'codex', sessionId: string, times = 1) =>
  until(`${program} in session ${sessionId}`, () => {
    const starts = user.sessions(program).filter(({ args }) => args.join(' ').includes(`resume ${sessionId}`))
    return starts.length === times
  })

async function chooseForPane(page: Page, paneId: string, entry: RegExp) {
  await frame(page, paneId).getByRole('button', { name: 'Действия панели' }).click()
  await page.getByRole('menuitem', { name: entry }).click()
}

test('a pane goes to Codex with its conversation, which stays one row, and comes back', async () => {
  const source = transcript(SESSION)
  source.add(...claudeTurn('Почини вход', 'Починил'))
  transcript().add(...claudeTurn('Сводка за день', 'Вот').map((record) => ({ ...record, entrypoint: 'sdk-cli' })))
  const page = await start(CLAUDE)
  await savedPane('p1', (pane) => pane.conversationId === CONVERSATION)
  await screenShows(page, 'p1', '❯')

  await chooseForPane(page, 'p1', /^Модель и усилия/)
  await button(page, 'Codex').click()
  await page.getByText(/^2 сообщения · .* → Codex$/).waitFor()
  await button(page, 'Перенести и перезапустить').click()
  await screenShows(page, 'p1', '›')
  const { head, links } = await linkOf(page, CONVERSATION, ({ lastLaunch }) => lastLaunch?.provider === 'codex')
  await resumed('codex', head.sessionId)

  const rollout = links.find(({ provider }) => provider === 'codex')!.path!
  const files = () => [source.path, rollout].map((path) => readFileSync(path, 'utf8'))
  const untouched = files()
  await button(page, 'Сессии').click()
  await button(page, 'Фоновые 1').waitFor()
  const rows = page.locator('.session-main')
  await expect.poll(() => rows.allTextContents()).toEqual([expect.stringMatching(/^Почини входоткрыта.*⇄ 2$/)])
  await rows.click({ button: 'right' })
  await page.getByRole('menuitem', { name: /^Переименовать/ }).click()
  await page.getByLabel('Имя беседы').fill('Форма входа')
  await page.keyboard.press('Enter')
  await rows.getByText('Форма входа').waitFor()
  await expect
    .poll(() => user.read('.yeltocode/sessions/labels.json').labels)
    .toEqual({ [CONVERSATION]: { title: 'Форма входа' } })
  expect(files()).toEqual(untouched)
  await page.getByRole('complementary', { name: 'Боковой ящик' }).getByRole('button', { name: 'Закрыть' }).click()

  addCodexTurn(rollout, 'А выход?', 'И выход')
  await chooseForPane(page, 'p1', /⇄ 2$/)
  await page.getByText('Перенести беседу в Claude?').waitFor()
  await button(page, 'Перенести и перезапустить').click()
  await resumed('claude', SESSION, 2)
  expect(spokenTexts(source.path).filter((text) => /^(Почини|А в|И в)/.test(text))).toEqual([
    'Почини вход',
    'Починил',
    'А выход?',
    'И выход',
  ])
})

test('a pane that is dropped onto a shell gives it a copy of its conversation', async () => {
  const source = transcript(SESSION)
  source.add(...claudeTurn('Почини вход', 'Починил'))
  const page = await start(CLAUDE, shellPane('p2'))
  const before = await savedPane('p1', (pane) => pane.conversationId === CONVERSATION)
  await screenShows(page, 'p1', '❯')
  // What its start files still run would be asked about before the shell gives way.
  await screenShows(page, 'p2', /[$#]$/)
  const bytes = readFileSync(source.path)

  await frame(page, 'p1')
    .locator('.pane-head')
    .dragTo(frame(page, 'p2'), { sourcePosition: { x: 200, y: 12 } })
  await page.getByText(/ — панель станет панелью Claude\.$/).waitFor()
  await button(page, 'Перенести и перезапустить «Терминал»').click()

  const copy = await savedPane('p2', (pane) => pane.agent === 'claude')
  await resumed('claude', copy.agentSessionId!)
  expect(copy.agentSessionId).not.toBe(SESSION)
  const link = await linkOf(page, copy.conversationId!, ({ paneId }) => paneId === 'p2')
  expect(link.title).toBe('Почини вход (копия)')
  expect(spokenTexts(link.links[0]!.path!).slice(-2)).toEqual(['Почини вход', 'Починил'])
  expect(await savedPane('p1', () => true)).toMatchObject({ ...CLAUDE, conversationId: before.conversationId })
  expect(readFileSync(source.path)).toEqual(bytes)
  await resumed('claude', SESSION, 1)
})

test('the launch screen leads into a conversation, and a Codex pane finds its lost session at the next start', async () => {
  const title = 'Почини форму входа на телефонах'
  transcript(SESSION).add(...claudeTurn(title, 'Починил'))
  const page = await start()
  await page.getByRole('region', { name: 'Последние сессии' }).getByText(title).click()
  await resumed('claude', SESSION)

  await button(page, /^Найти или запустить/).click()
  await page.getByRole('dialog').waitFor()
  await page.keyboard.insertText('перенести беседу в codex')
  await page.getByRole('option', { name: /Перенести беседу в Codex/ }).click()
  await button(page, 'Перенести и перезапустить').click()
  const { head } = await linkOf(page, CONVERSATION, ({ lastLaunch }) => lastLaunch?.provider === 'codex')
  await user.quit()

  await start({ id: 'lost', agent: 'codex', title })
  expect(await savedPane('lost', (pane) => pane.agentSessionId)).toMatchObject({ agentSessionId: head.sessionId })
})

test('a pane of Codex comes back to the conversation that its user has left for a new one and not begun', async () => {
  const page = await start({ id: 'p1', agent: 'codex', title: 'Codex' })
  await screenShows(page, 'p1', '›')
  await typeLine(page, 'p1', 'ответь 42')
  const { agentSessionId = '' } = await savedPane('p1', (pane) => pane.agentSessionId)
  await typeLine(page, 'p1', '/new')
  await screenShows(page, 'p1', 'New conversation')

  await button(page, 'Сессии').click()
  await page.locator('.session-main').click()
  await resumed('codex', agentSessionId)
})
