// The requests about conversations, sent as a page sends them; the panes are started as a page would restart them.
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { claudeTool, claudeTranscript, claudeTurn, spokenTexts } from '#main/programs/conversations/testing'
import { HANDOFF_MARKER } from '#shared/programs/canon'
import type { PageHandoffRequest } from '#shared/programs/conversations'
import type { SpawnOptions } from '#shared/programs/terminals'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { screenShows } from './support/terminal.ts'

const SESSION = 'a1b2c3d4-0000-4000-8000-000000000001'
const CONVERSATION = 'c_d7dbb1c73ba4ced3da02f1879f843321'

const user = createAgentUser()

/** Sessions of a folder below the temporary one count as runs without a human. */
const start = () => user.start({ TMPDIR: user.path('agent-log') })

const storedLink = (id = CONVERSATION) => user.read('.yeltocode/sessions/links.json').conversations[id]

function writeTranscript(question = 'Почини вход') {
  const transcript = claudeTranscript(user.path('.claude'), user.agents.project, SESSION)
  transcript.add(...claudeTurn(question, 'Починил').toSpliced(1, 0, ...claudeTool('ls', 'login.ts')))
  return transcript
}

async function restart(page: Page, paneId: string, program: Partial<SpawnOptions>) {
  const options = { agent: 'shell', ...program, paneId, workspaceId: 'w1', cwd: user.agents.project }
  await page.evaluate((id) => yelto.ptyKill(id), paneId)
  await until('the end of the program', () => page.evaluate(async (id) => !(await yelto.ptyHas(id)), paneId))
  await page.evaluate((options) => yelto.ptySpawnBackground(options), options)
}

const claimedBy = (page: Page, paneId: string, id = CONVERSATION) =>
  until('the claim', async () => (await page.evaluate((id) => yelto.sessionLinks(id), id))?.paneId === paneId)

const handOff = async (page: Page, request: PageHandoffRequest) =>
  (await page.evaluate((request) => yelto.sessionHandoff(request), request))!

test('a conversation goes from Claude Code to Codex, is one row, is copied, and is never written over', async () => {
  const transcript = writeTranscript()
  claudeTranscript(user.path('.claude'), user.agents.project).add(
    ...claudeTurn('Сводка за день', 'Вот').map((record) => ({ ...record, entrypoint: 'sdk-cli' })),
  )
  const page = await start()
  await restart(page, 'p1', { agent: 'claude', agentSessionId: SESSION })
  await claimedBy(page, 'p1')
  await until('Claude Code', () => user.sessions('claude')[0])

  expect(await handOff(page, { conversationId: CONVERSATION, to: 'codex', paneId: 'p2' })).toMatchObject({
    code: 'busy',
  })
  const plan = await page.evaluate(() => yelto.sessionPlan({ to: 'codex', paneId: 'p1' }))
  expect(plan).toMatchObject({ ok: true, messages: 4, losses: ['вызовы инструментов станут текстом — 1 пара'] })
  const moved = await handOff(page, { to: 'codex', paneId: 'p1' })
  expect(storedLink()).toMatchObject({ head: { provider: 'codex' }, handoffs: [{ mode: 'native' }] })
  expect(moved.path).toContain(user.path('.codex/sessions'))
  const [note, ...carried] = spokenTexts(moved.path!)
  expect([note?.startsWith(HANDOFF_MARKER), carried[0], carried.at(-1)]).toEqual([true, 'Почини вход', 'Починил'])
  await restart(page, 'p1', { ...moved.patch, conversationId: CONVERSATION })
  expect((await until('Codex', () => user.sessions('codex')[0])).args.join(' ')).toContain(`resume ${moved.sessionId}`)
  await screenShows(page, 'p1', '›')
  await claimedBy(page, 'p1')

  const files = () => [transcript.path, moved.path!].map((path) => readFileSync(path, 'utf8'))
  const untouched = files()
  expect(await page.evaluate((id) => yelto.sessionLabel(id, { title: ' Вход ' }), CONVERSATION)).toBe(true)
  expect(await page.evaluate((root) => yelto.sessionList(root), user.agents.project)).toMatchObject({
    sessions: [{ conversationId: CONVERSATION, provider: 'codex', title: 'Вход', links: [{}, {}] }],
    hidden: { background: 1 },
  })
  expect(user.read('.yeltocode/sessions/labels.json').labels).toEqual({ [CONVERSATION]: { title: 'Вход' } })

  await restart(page, 'p2', {})
  const copy = await page.evaluate(() => yelto.sessionTransfer({ to: 'codex', fromPaneId: 'p1', paneId: 'p2' }))
  expect(storedLink(copy?.conversationId)).toMatchObject({ title: 'Почини вход (копия)', paneId: 'p2' })
  expect(storedLink()).toMatchObject({ paneId: 'p1', head: { sessionId: moved.sessionId }, links: [{}, {}] })
  expect(files()).toEqual(untouched)

  transcript.add(...claudeTurn('А выход?', 'И выход'))
  const [withOwnTurn] = files()
  const back = await handOff(page, { to: 'claude', paneId: 'p1' })
  expect(back).toMatchObject({ code: 'failed', error: expect.stringMatching(/^В сессии claude появился свой ход/) })
  expect(storedLink(back.forkedTo)).toMatchObject({ title: 'Почини вход (ветка)', head: { sessionId: SESSION } })
  expect(files()[0]).toBe(withOwnTurn)
})

test('any other program gets a file, and one paste that points to it', async () => {
  writeTranscript(`Что значит ${HANDOFF_MARKER}? ${'Подробности. '.repeat(1000)}`)
  const typed = user.path('typed')
  const program = user.path('aider')
  writeFileSync(typed, '')
  writeFileSync(program, `#!/bin/sh\nstty raw -echo\nprintf '❯ '\nexec cat >> '${typed}'\n`, { mode: 0o755 })
  appendFileSync(user.path('.bash_profile'), `PATH="$HOME:$PATH"\n`)
  const page = await start()
  const aider = { agent: 'custom', customCommand: 'aider' }
  await restart(page, 'p1', aider)
  await screenShows(page, 'p1', '❯')

  const moved = await handOff(page, { conversationId: CONVERSATION, to: 'generic', paneId: 'p1' })
  const file = join(user.agents.project, '.yelto/handoff', `${CONVERSATION}.md`)
  expect(moved).toMatchObject({ ok: true, path: file, patch: aider })
  expect(readFileSync(file, 'utf8')).toContain('Починил')
  expect(readFileSync(join(file, '../.gitignore'), 'utf8')).toMatch(/^#.*\n\*\n$/)

  await restart(page, 'p1', { ...aider, conversationId: CONVERSATION })
  await until('the Enter after the digest', () => readFileSync(typed, 'utf8').endsWith('\x1b[201~\r'))
  const [, digest = '', ...more] = readFileSync(typed, 'utf8').split('\x1b[200~')
  expect(more).toEqual([])
  expect(digest.indexOf('\x1b[201~')).toBeLessThanOrEqual(6000)
  expect(digest.lastIndexOf(HANDOFF_MARKER)).toBe(0)
  expect(digest).toContain('Что значит [yelto:handoff/1]?')
  expect(digest).toContain(file)
})
