import { readdirSync } from 'node:fs'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { expect, onTestFinished, test } from 'vitest'
import { createAgentUser, isRunning } from './support/agents.ts'
import { until } from './support/application.ts'

const user = createAgentUser()
const FOLDER = '.config/YeltoCode'

/** The files that a run gets, which go with it. */
const runFiles = () => readdirSync(user.path(FOLDER)).filter((name) => /^yelt-(?:mcp|brief)-/.test(name))

/** What the agent program of a run can do: the official client uses its configuration in its place. */
async function connect() {
  const file = runFiles().find((name) => name.startsWith('yelt-mcp-'))
  const server = user.read(`${FOLDER}/${file}`).mcpServers['yelto-app']
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StdioClientTransport(server))
  onTestFinished(() => client.close())
  async function call(name: string, args: object = {}) {
    const { content } = await client.callTool({ name, arguments: { ...args } })
    const [{ text }] = content as [{ text: string }]
    return text.startsWith('{') ? JSON.parse(text) : text
  }
  return { client, server, call }
}

test('an agent run hands a task to a pane once, until the user stops it', async () => {
  const page = await user.start()
  await page.evaluate(() => yelto.yeltSubmit({ text: 'сравни два подхода; думай 600' }))
  const run = await until('the agent', () => user.sessions('claude')[0])
  const { client, server, call } = await connect()
  expect((await client.listTools()).tools).toHaveLength(40)

  const pane = await call('pane_create', { workspaceId: 'w1', agent: 'claude', title: 'Сборка' })
  const paneId = pane.replace('Панель создана: ', '')
  await until('its program', async () => (await call('app_snapshot')).workspaces[0].panes[0].alive)
  const task = { workspaceId: 'w1', paneId, taskId: 't1', text: 'ответь 42' }
  const [first, second] = await Promise.all([call('task_assign', task), call('task_assign', task)])
  expect(first).toMatchObject({ delivered: true, paneId })
  expect(second).toEqual(first)
  expect(await call('pane_wait', { paneId })).toBe('Агент закончил (idle)')
  expect(await call('pane_output', { paneId })).toContain('42')
  const worker = user.sessions('claude').find(({ env }) => env.YELTO_PANE_ID === paneId)
  const typed = worker?.input().map(({ data }) => data)
  expect(typed?.join('')).toBe('\x1b[200~ответь 42\x1b[201~\r')

  const { sessions } = await call('workspace_context', { workspaceId: 'w1', query: '42' })
  const session = { workspaceId: 'w1', sessionId: sessions[0].id }
  expect(sessions[0].paneId).toBe(paneId)
  expect((await call('session_context', session)).history).toMatch(/^user: ответь 42\nassistant: .*42/)
  expect(await call('session_resume', session)).toEqual({ paneId })

  await page.evaluate(() => yelto.yeltCancel())
  await until('the end of the agent', () => !isRunning(run))
  await until('the end of its files', () => runFiles().length === 0)
  expect((await fetch(server.env.YELTO_MCP_URL, { method: 'POST', body: '{}' })).status).toBe(401)
  expect((await page.evaluate(() => yelto.yeltStatus()))?.recent).toEqual([])
})
