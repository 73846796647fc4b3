// Somebody types without a pause while agents, pages and notices want to be seen: each letter stays where it belongs.

import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { answerBox } from './support/dialogs.ts'
import { savedState, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

/** A blank presses the button that has the focus. */
const TEXT = 'the quick brown fox jumps over the lazy dog, '
const KEY_MS = 20
/** Longer than the rest after which somebody no longer types. */
const THOUGHT_MS = 3500

const user = createAgentUser({ shared: true })
let page: Page
let site = ''
/** What the page's field holds, and what its question was answered. */
let written = ''
let clicked = false
let answers: string[] = []
const server = createServer(({ url = '' }, response) => {
  const [, name, value = ''] = /^\/(clicked|written|answer)\?(.*)/.exec(url) ?? []
  if (name === 'clicked') clicked = true
  if (name === 'written') written = decodeURIComponent(value)
  if (name === 'answer') answers.push(value)
  response.setHeader('content-type', 'text/html; charset=utf-8')
  response.end(`<!doctype html><title>Форма</title><textarea style="position:fixed;inset:0;width:100%;height:100%"></textarea>
    <script>
      const tell = (what) => fetch('/' + what)
      const field = document.querySelector('textarea')
      // One request for each letter would take a busy machine longer than the letters do.
      const tellWritten = async () => {
        for (let told = ''; told !== field.value; await tell('written?' + encodeURIComponent(told))) told = field.value
        field.addEventListener('input', tellWritten, { once: true })
      }
      tellWritten()
      field.onclick = () => tell('clicked?')
      field.addEventListener('click', () => setTimeout(() => tell('answer?' + confirm('Удалить все данные?')), 4000), { once: true })
    </script>`)
})
beforeAll(async () => {
  site = `http://localhost:${await listenOn(server)}`
  const { project } = user.agents
  writeFileSync(`${project}/notes.txt`, '')
  user.write(
    '.config/YeltoCode/state.json',
    savedState(
      workspace('terminal', project, [shellPane('t1'), browserPane('b1')]),
      workspace('page', project, [shellPane('t2'), browserPane('b2')]),
      workspace('editor', project, [{ id: 'f1', agent: 'files', title: 'Файлы' }]),
      workspace('other', project, [shellPane('t3')]),
      workspace('own', project, [shellPane('t4')]),
    ),
  )
  page = await user.start()
})
afterAll(() => closeServer(server))
beforeEach(() => {
  written = ''
  clicked = false
  answers = []
})

const browserPane = (id: string) => ({
  id,
  agent: 'browser',
  title: 'Браузер',
  browser: { scope: 'workspace', tabs: [{ url: site, title: '' }], activeIndex: 0 },
})

/** A new page takes no clicks before it has painted. */
const clickPage = () =>
  until('the click in the page', async () => {
    await page.locator('iframe[title="Веб-страница"]:visible').click({ position: { x: 80, y: 80 } })
    await page.waitForTimeout(300)
    return clicked
  })

/** Each test has a workspace of its own. */
const open = (name: string) => page.locator('.sidebar .ws-row', { hasText: name }).click()

/** Whether the user is led elsewhere. */
async function showOther(): Promise<boolean> {
  const { status, value } = await user.call('POST', '/workspaces/active', { workspaceId: 'other' })
  expect(status).toBe(200)
  return value.shown !== false
}

/** Types until agents have opened and shown all that they can; answers the text. */
async function typeThroughStorm(workspaceId: string): Promise<string> {
  const calls: [path: string, body: object][] = [
    ['/agents/spawn', { workspaceId, agent: 'claude', prompt: 'помоги', submit: true }],
    ['/workspaces/active', { workspaceId: 'other' }],
    ['/panes', { workspaceId: 'other', agent: 'shell', background: false }],
    ['/panes', { workspaceId, agent: 'shell', activate: true }],
    ['/workspaces', { name: 'ещё один', root: user.agents.project, panes: [{ agent: 'shell' }] }],
  ]
  let over = false
  const storm = async () => {
    await page.waitForTimeout(500)
    for (const [path, body] of calls) {
      expect(await user.call('POST', path, body)).toMatchObject({ status: 200 })
      await page.waitForTimeout(1000)
    }
  }
  const ended = storm().finally(() => {
    over = true
  })
  let typed = ''
  for (; !over || typed.length < 400; typed += TEXT) await page.keyboard.type(TEXT, { delay: KEY_MS })
  await ended
  return typed
}

test('in a terminal, beside a page that asks by itself', async () => {
  await open('terminal')
  await screenShows(page, 't1', /[$#]$/)
  await clickPage()
  await typeLine(page, 't1', 'cat > typed')
  const text = await typeThroughStorm('terminal')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Control+D')
  await until('the text', () => readFileSync(`${user.agents.project}/typed`, 'utf8').endsWith('\n'))
  expect(readFileSync(`${user.agents.project}/typed`, 'utf8')).toBe(`${text}\n`)
  expect(answers).toEqual([])
  expect(await answerBox({ pageWith: user.pageWith }, 'Отмена')).toContain('Удалить все данные?')
  await until('the answer', () => answers.length > 0)
  expect(answers).toEqual(['false'])
})

test('who thinks in the middle of a sentence goes on where he began it, in whichever window', async () => {
  await page.evaluate(() => yelto.popoutWorkspace('own'))
  const ownWindow = await user.pageWith('popout')
  await open('terminal')
  const { project } = user.agents
  for (const [window, paneId] of [
    [page, 't1'],
    [ownWindow, 't4'],
  ] as const) {
    await screenShows(window, paneId, /[$#]$/)
    await window.locator(`[data-pane-id="${paneId}"] .xterm-screen`).click()
    await window.keyboard.type('echo fix the bug ', { delay: KEY_MS })
    await window.waitForTimeout(THOUGHT_MS)
    expect(await showOther()).toBe(false)
    await user.call('POST', '/workspaces', { name: 'новый', root: project, panes: [{ agent: 'shell' }] })
    await window.keyboard.type(`and test it > ${paneId}`, { delay: KEY_MS })
    await window.keyboard.press('Enter')
    await until('the whole line', () => existsSync(`${project}/${paneId}`))
    expect(readFileSync(`${project}/${paneId}`, 'utf8')).toBe('fix the bug and test it\n')
    // Once it is sent, he may be led elsewhere.
    await until('the other workspace', showOther)
  }
  await page.evaluate(() => yelto.dockWorkspace('own'))
})

test('in a web page that asks by itself', async () => {
  await open('page')
  await screenShows(page, 't2', /[$#]$/)
  await clickPage()
  const text = await typeThroughStorm('page')
  expect(answers).toEqual([])
  await answerBox({ pageWith: user.pageWith }, 'Отмена')
  await expect.poll(() => written).toBe(text)
  await until('the answer', () => answers.length > 0)
  expect(answers).toEqual(['false'])

  await page.keyboard.type('and', { delay: KEY_MS })
  await page.waitForTimeout(THOUGHT_MS)
  expect(await showOther()).toBe(false)
  await page.keyboard.type(' the cat', { delay: KEY_MS })
  await expect.poll(() => written).toBe(`${text}and the cat`)
})

test('in an editor, a search and a chat', async () => {
  await open('editor')
  await page.getByRole('button', { name: 'notes.txt' }).click()
  await page.locator('.cm-content').click()
  const typed = await typeThroughStorm('editor')
  await page.keyboard.press('Control+s')
  await expect.poll(() => readFileSync(`${user.agents.project}/notes.txt`, 'utf8')).toBe(typed)

  await page.keyboard.press('Control+K')
  const search = page.getByRole('combobox', { name: 'Поиск' })
  await search.waitFor()
  expect(await typeThroughStorm('editor')).toBe(await search.inputValue())
  await page.keyboard.press('Escape')

  await page.getByLabel('Режим окна').getByText('Chat').click()
  await page.getByRole('button', { name: 'Тред без папки' }).click()
  const chat = page.locator('textarea:visible').first()
  await chat.click()
  expect(await typeThroughStorm('editor')).toBe(await chat.inputValue())
})
