// Two agents in the real application, each with the tools that its program was given, and a site of their own.

import { createServer } from 'node:http'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { createAgentUser } from './support/agents.ts'
import { savedState, workspace } from './support/terminal.ts'
import { createToolAgents } from './support/tool-agents.ts'

const SETTINGS = '.config/YeltoCode/settings.json'

const user = createAgentUser({ shared: true })
const startAgent = createToolAgents(user)
let site = ''
let page: Page
const server = createServer(({ url }, response) => {
  response.setHeader('content-type', 'text/html; charset=utf-8')
  response.end(
    `<!doctype html><title>Страница ${url}</title><button onclick="this.textContent='Нажато'">Нажми</button>`,
  )
})

beforeAll(async () => {
  site = `http://localhost:${await listenOn(server)}`
  user.write(SETTINGS, { ...user.read(SETTINGS), browserMcp: true, browserHomepage: `${site}/home` })
  const workspaces = ['w1', 'w2'].map((id) => workspace(id, user.agents.project, []))
  user.write('.config/YeltoCode/state.json', savedState(...workspaces))
  page = await user.start()
})
afterAll(async () => {
  await closeServer(server)
})

test('each agent works in a tab of its own and reaches neither the other one nor a file', async () => {
  const [first, second] = [await startAgent(), await startAgent()]
  const say = async (agent: typeof first, tool: string, input?: object) =>
    (await agent(`browser_${tool}`, input))[0]!.text

  const shown = await say(first, 'navigate', { url: `${site}/a` })
  expect(shown).toMatch(/^Страница: Страница \/a — /)
  const ref = /Нажми.* (e\d+)/.exec(shown)?.[1]
  expect(await say(first, 'click', { ref })).toMatch(/^Готово/)
  expect(await say(first, 'snapshot')).toContain('Нажато')

  // A ref of another tab presses nothing in this one, though the same button stands there.
  const other = /tabId=(\S+)\.$/.exec(await say(first, 'tabs', { action: 'open', url: `${site}/other` }))?.[1]
  await expect.poll(() => say(first, 'snapshot', { tabId: other })).toContain('Нажми')
  const otherRef = /Нажми\S* (\S+)/.exec(await say(first, 'snapshot', { tabId: other }))?.[1]
  expect(await say(first, 'click', { ref: otherRef })).toMatch(/^Ошибка bad_ref/)
  expect(await say(first, 'click', { ref, tabId: other })).toMatch(/^Ошибка bad_ref/)
  expect(await say(first, 'click', { ref: otherRef, tabId: other })).toMatch(/^Готово/)
  expect(await say(first, 'tabs', { action: 'close', tabId: other })).toContain('закрыта')

  // The human sees where the first agent works.
  await page.locator('iframe[title="Веб-страница"]:visible').waitFor()

  expect(await say(second, 'navigate', { url: `${site}/b` })).toMatch(/^Страница: Страница \/b — /)
  const foreign = /^(\S+) /.exec(await say(first, 'tabs'))?.[1]
  for (const tool of ['snapshot', 'eval', 'screenshot']) {
    expect(await say(second, tool, { tabId: foreign, expression: '1' })).toMatch(/^Ошибка no_tab/)
  }
  expect(await say(second, 'tabs')).not.toContain('/a')

  expect(await say(second, 'navigate', { url: 'file:///etc/passwd' })).toMatch(/^Ошибка bad_url/)
  expect(await say(second, 'eval', { expression: "fetch('file:///etc/passwd').then((r) => r.text())" })).toMatch(
    /^Ошибка/,
  )
  await say(second, 'eval', { expression: "void (location.href = 'file:///etc/passwd')" })
  await say(second, 'eval', { expression: "void open('file:///etc/passwd')" })
  expect(await say(second, 'snapshot')).toMatch(/^Страница: Страница \/b — /)

  const [picture] = await second('browser_screenshot')
  expect(Buffer.from(picture!.data, 'base64').readUInt32BE(16)).toBe(1280)
})

test('programs outside the panes drive the browser through the control service', async () => {
  const place = (await user.call('POST', '/browser/ensure', { workspaceId: 'w2' })).value
  expect(place).toMatchObject({ created: true })
  const ask = (command: string, body: object = {}) =>
    user.call('POST', `/browser/${command}`, { paneId: place.paneId, ...body })
  expect(await ask('navigate', { url: `${site}/c` })).toMatchObject({ status: 200, value: { url: `${site}/c` } })
  expect((await ask('snapshot')).value.text).toContain('Нажми')
  expect(await ask('takeover')).toMatchObject({ status: 200 })
  expect(await ask('snapshot')).toMatchObject({ status: 409, value: { code: 'human_took_over' } })
})
