import { existsSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { marksOf } from '#main/programs/harness'
import { platform } from '#shared/platform'
import { TITLE } from './model-service.ts'
import { PANE, type RealPanes, startPanes } from './panes.ts'

/** OpenCode 2 has the same name as the first version, and so a folder of its own. */
const PROGRAM = resolve('node_modules/.cache/agents-opencode2/node_modules/.bin/opencode')
const SESSION = 'ses_d4edd229effeUpCpmlBlFeP6hS'

let panes: RealPanes

function configure(folder: string, model: string, bash = 'ask') {
  const local = {
    npm: '@ai-sdk/openai-compatible',
    options: { baseURL: panes.model.url, apiKey: 'none' },
    models: { first: {}, second: {} },
  }
  const config = { autoupdate: false, model, permission: { bash }, provider: { local } }
  panes.write(`${folder}/opencode.json`, JSON.stringify(config))
}

beforeEach(async () => {
  panes = await startPanes()
  vi.stubEnv('OPENCODE_DISABLE_MODELS_FETCH', '1')
  configure('.config/opencode', 'local/first')
})
afterEach(() => panes.close())

const events = () => panes.posts.map(({ event }) => event)
const models = () => panes.model.requests.map(({ model }) => model)

async function start(options: Parameters<RealPanes['spawn']>[0] = {}) {
  panes.spawn({ agent: 'custom', engineId: 'opencode', customCommand: PROGRAM, agentSessionId: SESSION, ...options })
  await panes.until(() => events().includes('ready'))
  expect(await panes.ready()).toBe(true)
}

async function answer(text: string) {
  await panes.submit(`ответь ${text}`)
  await panes.until(() => panes.completions().includes(text))
}

test('no prompt joins a recalled draft, runs as a command or picks from a list', async () => {
  await start()
  await answer('42')
  for (const [key, shown, undo] of [
    ['\x1b[A', /┃ {2}ответь 42 *\n *┃\n *┃ {2}Build/, '\x03'],
    ['!', /┃ {2}Shell/, '\x1b'],
    ['\x10', /Search/, '\x1b'],
  ] as const) {
    panes.press(key)
    await panes.until(() => shown.test(panes.rows().join('\n')))
    expect(await panes.submit('INTRUDER')).toMatchObject({ ok: false })
    panes.press(undo)
    await panes.until(() => !shown.test(panes.rows().join('\n')))
  }
  await answer('43')
})

test("keeps the user's model, permission rules and plugins, and our plugin tells the turn, the question and the stop", async () => {
  const made = join(panes.project, 'made')
  const loaded = join(panes.home, 'loaded')
  const setup = `setup() { writeFileSync(${JSON.stringify(loaded)}, '') }`
  panes.write(
    '.config/opencode/plugins/own.js',
    `import { writeFileSync } from 'node:fs'\nexport default { id: 'own', ${setup} }`,
  )
  await start()
  await answer('42')
  expect(models()).toEqual(['first'])
  expect(existsSync(loaded)).toBe(true)
  await panes.until(() => panes.asked('renamePane').at(-1)?.title === TITLE)

  await panes.submit('спроси env > made')
  await panes.until(() => events().includes('permission.asked') && panes.rows().join().includes('Allow once'))
  expect([panes.status(), existsSync(made)]).toEqual(['waiting', false])
  expect(panes.posts.at(-1)?.message).toBe('shell env > made')
  await panes.until(() => {
    // A question that has only just appeared takes no key.
    if (panes.rows().join().includes('Allow once')) panes.press('\r')
    return panes.completions().length === 2
  })
  // With it, an OpenCode that the agent starts would report for the pane.
  expect(readFileSync(made, 'utf8')).not.toContain('YELTO_OC_OWNER')

  await panes.submit('думай 60')
  await panes.until(() => panes.model.requests.at(-1)?.prompts.at(-1) === 'думай 60')
  expect(panes.status()).toBe('working')
  panes.press('\x1b')
  await panes.until(() => panes.rows().join().includes('again to interrupt'))
  panes.press('\x1b')
  await panes.until(() => panes.status() === 'idle')
  // A declined question ends the turn too.
  await panes.submit('спроси touch made')
  await panes.until(() => {
    if (panes.rows().join().includes('Allow once')) panes.press('\x1b')
    return panes.unanswered.length === 2
  })
  expect([panes.unanswered, panes.status()]).toEqual([['stopped', 'stopped'], 'idle'])
  expect(new Set(panes.posts.map(({ sessionID }) => sessionID))).toEqual(new Set([SESSION]))
})

test('with full rights it calls nobody for what it allows by itself', async () => {
  await start({ permissionMode: 'bypassPermissions' })
  await panes.submit('спроси touch made; ответь 42')
  await panes.until(() => panes.completions().length === 1)
  expect([events().includes('permission.asked'), panes.course()]).toEqual([true, ['working', 'idle']])
})

test('told to ask for files outside its folder, it asks for no screenshot that its user has sent', async () => {
  panes.write('.config/opencode/opencode.jsonc', '{ "permission": { "external_directory": "ask" } }')
  panes.write('.yeltocode/shots/a.txt', '')
  await start()
  await panes.submit(`прочитай ${join(panes.home, '.yeltocode/shots/a.txt')}`)
  await panes.until(() => panes.completions().length === 1)
  await panes.submit(`прочитай ${join(panes.home, '.bash_profile')}`)
  await panes.until(() => panes.status() === 'waiting')
  expect(panes.course()).toEqual(['working', 'idle', 'working', 'waiting'])
})

test('what its agent leaves running in the background is told as a job, and nothing else of it is', async () => {
  const jobs = async () => (await platform.backgroundJobs?.(marksOf(PANE)))?.map(({ name }) => name)
  configure('.config/opencode', 'local/first', 'allow')
  await start()
  await answer('42')
  expect([await panes.harness.userProgram(PANE), await jobs()]).toEqual(['', []])
  await panes.submit('открой sleep 600; ответь 43')
  await panes.until(() => panes.completions().includes('43'))
  expect(await jobs()).toEqual(['sleep'])
  // A copy in which it works stays as it is.
  expect((await platform.programsIn?.(panes.project))?.map(({ name }) => name)).toContain('sleep')
})

test("takes the pane's model, and goes on with the conversation after a restart", async () => {
  await start({ model: 'local/second' })
  await answer('раз')
  await panes.end()
  panes.posts.length = 0
  await start({ model: 'local/second' })
  await answer('два')
  expect(models()).toEqual(['second', 'second'])
  expect(panes.model.requests.at(-1)?.prompts).toEqual(['ответь раз', 'ответь два'])
})

test("a pane's model that is gone does not lead to the vendor's hosted one", async () => {
  await start({ model: 'gone/away' })
  await answer('42')
  expect(models()).toHaveLength(1)
})

test('reports also when the environment holds a configuration with comments', async () => {
  vi.stubEnv('OPENCODE_CONFIG_CONTENT', '{ "model": "local/second", /* at work */ }')
  await start()
  await answer('42')
  expect(models()).toEqual(['second'])
})

test('reports also when the user names a configuration folder of his own', async () => {
  configure('elsewhere', 'local/second')
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(panes.home, 'elsewhere'))
  await start()
  await answer('42')
  expect(models()).toEqual(['second'])
})
