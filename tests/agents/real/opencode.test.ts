import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { opencodeScreenStatus } from '#main/programs/harness'
import { opencodeCliMajor } from '#main/programs/sessions'
import { run } from '../../../src/main/programs/sessions/opencode/run.ts'
import { TITLE } from './model-service.ts'
import { PATIENCE_MS, type RealPanes, startPanes } from './panes.ts'

const FIVE_LINES = 'раз\nдва\nтри\nчетыре\nдумай 4; ответь 42'

let panes: RealPanes

beforeEach(async () => {
  panes = await startPanes()
  const provider = {
    npm: '@ai-sdk/openai-compatible',
    name: 'Local',
    options: { baseURL: panes.model.url, apiKey: 'none' },
    models: { first: {}, second: {} },
  }
  const config = { autoupdate: false, model: 'local/first', permission: { bash: 'ask' }, provider: { local: provider } }
  panes.write('.config/opencode/opencode.json', JSON.stringify(config))
})
afterEach(() => panes.close())

const start = async (options: Parameters<RealPanes['spawn']>[0] = {}) => {
  // A pane waits for the answer too, but on a busy machine not long enough for the program's first start.
  expect(await opencodeCliMajor('opencode')).toBe(1)
  panes.spawn({ agent: 'custom', engineId: 'opencode', customCommand: 'opencode', ...options })
  await panes.until(() => opencodeScreenStatus(panes.rows()) === 'idle')
  expect(await panes.ready()).toBe(true)
}

test('starts as its version asks, and our plugin tells the turn, the question and the stop', async () => {
  // a session and an approval that only later versions know
  await start({ model: 'local/second', agentSessionId: 'ses_d4edd229effeUpCpmlBlFeP6hS', permissionMode: 'default' })
  await panes.submit(FIVE_LINES)
  await panes.until(() => panes.completions().length === 1)
  expect(panes.model.requests.map(({ model }) => model)).toEqual(['second'])
  expect(panes.model.requests[0]?.prompts.map((prompt) => prompt.trim())).toEqual([FIVE_LINES])
  expect(panes.completions()).toEqual(['42'])
  await panes.until(() => panes.asked('renamePane').at(-1)?.title === TITLE)

  await panes.submit('спроси touch made; думай 3')
  await panes.until(() => panes.status() === 'waiting')
  panes.press('\r')
  await panes.until(() => panes.status() === 'idle')

  await panes.submit('думай 60')
  await panes.until(() => panes.status() === 'working')
  panes.press('\x1b')
  await panes.until(() => panes.rows().some((row) => row.includes('esc again to interrupt')))
  expect(opencodeScreenStatus(panes.rows())).toBe('working')
  panes.press('\x1b')
  await panes.until(() => panes.status() === 'idle')
  expect(panes.course()).toEqual(['working', 'idle', 'working', 'waiting', 'working', 'idle', 'working', 'idle'])
})

test('with full rights it calls nobody for what it allows by itself', async () => {
  await start({ permissionMode: 'bypassPermissions' })
  await panes.submit('спроси touch made; думай 3')
  await panes.until(() => panes.completions().length === 1)
  expect([panes.posts.some(({ event }) => event === 'permission.asked'), panes.course()]).toEqual([
    true,
    ['working', 'idle'],
  ])
})

test('asks for a file outside its folder, but for no screenshot that its user has sent', async () => {
  panes.write('.yeltocode/shots/a.txt', '')
  await start()
  await panes.submit(`прочитай ${join(panes.home, '.yeltocode/shots/a.txt')}`)
  await panes.until(() => panes.completions().length === 1)
  await panes.submit(`прочитай ${join(panes.home, '.bash_profile')}`)
  await panes.until(() => panes.status() === 'waiting')
  expect(panes.course()).toEqual(['working', 'idle', 'working', 'waiting'])
})

test("a command of the user's own, whose version is unknown, is not disturbed by the plugin for later versions", async () => {
  await start({ customCommand: 'opencode -m local/second' })
  await panes.submit('думай 3; ответь 42')
  await panes.until(() => panes.completions().length === 1)
  expect(panes.model.requests.map(({ model }) => model)).toEqual(['second'])
  expect(panes.rows().join()).not.toMatch(/plugin/i)
})

// The version of the second command is unknown.
test.each(['opencode', 'opencode .'])(
  "%s: a pane's model that is gone does not lead to the vendor's hosted one",
  async (customCommand) => {
    await start({ customCommand, model: 'gone/away' })
    await panes.submit('ответь 42')
    await panes.until(() => panes.model.requests.length === 1)
  },
)

test('lists, exports, imports and deletes sessions', async () => {
  const opencode = async (...args: string[]) => {
    const { code, stdout, stderr } = await run('opencode', args, {
      cwd: panes.project,
      env: process.env,
      timeout: PATIENCE_MS,
    })
    expect(code, stderr).toBe(0)
    return stdout
  }
  await opencode('run', 'ответь 42')
  const sessions = async () => JSON.parse((await opencode('session', 'list', '-n', '10', '--format', 'json')) || '[]')
  const [session] = await sessions()
  expect(session).toMatchObject({
    id: expect.stringMatching(/^ses_[0-9a-f]{12}[A-Za-z0-9]{14}$/),
    directory: panes.project,
    updated: expect.any(Number),
    created: expect.any(Number),
  })
  expect(await opencode('models')).toContain('local/second\n')

  const document = JSON.parse(await opencode('export', session.id))
  expect(document.messages).toMatchObject([
    { info: { role: 'user' }, parts: [{ type: 'text', text: expect.stringContaining('ответь 42') }] },
    { info: { role: 'assistant', providerID: 'local', modelID: 'first' } },
  ])

  // a second import adds what is new and leaves the rest
  const [question] = document.messages
  const id = question.info.id.replace(/.{4}$/, 'ZZZZ')
  const parts = [{ ...question.parts[0], id: question.parts[0].id.replace(/.{4}$/, 'ZZZZ'), messageID: id }]
  const file = join(panes.home, 'session.json')
  const more = { ...document, messages: [...document.messages, { info: { ...question.info, id }, parts }] }
  writeFileSync(file, JSON.stringify(more))
  expect(readFileSync(file, 'utf8')).toContain(id)
  expect(await opencode('import', file)).toContain(session.id)
  expect(JSON.parse(await opencode('export', session.id)).messages).toHaveLength(3)

  await opencode('session', 'delete', session.id)
  expect(await sessions()).toEqual([])
})
