import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { changeClaudeSettings } from '#main/base/platform'
import { testSettings } from '#main/programs/terminals/testing'
import {
  applyYeltoHooks,
  HOOK_EVENTS,
  hookCommand,
  hookScriptPath,
  ownsClaudeHooks,
  syncClaudeHooks,
  yeltoHookEntry,
} from './claude-hooks.ts'
import { createTestHarness } from './testing.ts'

let home: string
let file: string

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "user's hooks-"))
  vi.stubEnv('HOME', home)
  vi.stubEnv('YELTO_PROFILE', 'default')
  vi.stubEnv('YELTO_DATA_DIR', undefined)
  vi.stubEnv('CLAUDE_CONFIG_DIR', undefined)
  mkdirSync(join(home, '.claude'))
  file = join(home, '.claude/settings.json')
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

const mine = { hooks: [{ type: 'command', command: 'echo mine' }] }
const ours = (event: (typeof HOOK_EVENTS)[number]) => yeltoHookEntry(event).hooks[0]!
const settings = () => JSON.parse(readFileSync(file, 'utf8'))

it('stands beside the user’s own hooks and leaves nothing behind', async () => {
  const original = '\uFEFF{"model":"x","hooks":{"Stop":[{"hooks":[{"type":"command","command":"echo mine"}]}]}}'
  writeFileSync(file, original)
  chmodSync(file, 0o600)

  await syncClaudeHooks(true)
  expect(Object.keys(settings().hooks).sort()).toEqual([...HOOK_EVENTS].sort())
  expect(settings().hooks.Stop).toEqual([mine, { hooks: [{ type: 'command', command: expect.any(String) }] }])
  expect(settings().hooks.PreToolUse[0].hooks[0]).toMatchObject({ type: 'command', async: true })
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(readFileSync(`${file}.yelto-bak`, 'utf8')).toBe(original)

  const written = statSync(file)
  await syncClaudeHooks(true)
  expect(statSync(file)).toMatchObject({ ino: written.ino, mtimeMs: written.mtimeMs })

  await Promise.all([syncClaudeHooks(true), syncClaudeHooks(false)])
  expect(settings()).toEqual({ model: 'x', hooks: { Stop: [mine] } })
  expect(existsSync(hookScriptPath())).toBe(true)
})

it('needs no Node.js of the user, outlives the one of the application, and does nothing outside its panes', async () => {
  const run = (command: string, env: NodeJS.ProcessEnv) => {
    const { status, stdout, stderr } = spawnSync('/bin/sh', ['-c', command], { env, encoding: 'utf8' })
    return [status, stdout + stderr]
  }
  await syncClaudeHooks(true)
  const onWindows = hookCommand([process.execPath, hookScriptPath(), 'Stop'], true)
  writeFileSync(hookScriptPath(), 'console.log(process.argv[2])')
  for (const command of [ours('Stop').command, onWindows]) {
    expect(run(command, { PATH: '/none' })).toEqual([0, ''])
    expect(run(command, { PATH: '/none', YELTO_PANE_ID: 'p' })).toEqual([0, 'Stop\n'])
  }

  const { execPath } = process
  process.execPath = join(home, 'gone')
  await syncClaudeHooks(true)
  process.execPath = execPath
  writeFileSync(hookScriptPath(), 'console.log(process.argv[2])')
  expect(run(ours('Stop').command, { PATH: dirname(execPath), YELTO_PANE_ID: 'p' })).toEqual([0, 'Stop\n'])
})

it('takes its turn among the writers of the file at the moment of the call', async () => {
  writeFileSync(file, '{}')
  const next = vi.fn(() => undefined)
  await Promise.all([syncClaudeHooks(true), changeClaudeSettings(next)])
  expect(next).toHaveBeenCalledWith({ hooks: expect.any(Object) })
})

it('comes back with the next pane when another program has written the file without it', async () => {
  const { harness, terminals } = createTestHarness(testSettings({ agentStatusHooks: true }))
  const hooks = () => Object.keys(settings().hooks ?? {})
  await harness.start[0]?.run()
  writeFileSync(file, '{"model":"x"}')
  terminals.requests['pty:spawn']({
    paneId: 'p',
    workspaceId: 'w',
    cwd: home,
    agent: 'custom',
    customCommand: 'true',
    cols: 80,
    rows: 24,
  })
  await vi.waitFor(() => expect(hooks()).toEqual(HOOK_EVENTS), { timeout: 10_000 })
  await terminals.shutdown()
})

const RULE = '─'.repeat(70)
it.each([
  ['turn', 'Stop', `✽ Sprouting… (3s)\r\n\r\n${RULE}\r\n❯ \r\n${RULE}`],
  [
    'question',
    'UserPromptSubmit',
    `${RULE}\r\n Do you want to proceed?\r\n ❯ 1. Yes\r\n   2. No\r\n\r\n Esc to cancel`,
  ],
])('comes back with the next %s of which none of its hooks has told', async (_what, event, screen) => {
  const { harness, terminals } = createTestHarness(testSettings({ agentStatusHooks: true }))
  await harness.start[0]?.run()
  const options = { paneId: 'p', workspaceId: 'w', cwd: home, agent: 'claude' } as const
  harness.stages.attach.run({ options } as Parameters<typeof harness.stages.attach.run>[0])
  harness.hooks.claude({ paneId: 'p', event })
  writeFileSync(file, '{"model":"x"}')
  terminals.mirror.feed('p', screen)
  await vi.waitFor(() => expect(Object.keys(settings().hooks ?? {})).toEqual(HOOK_EVENTS), { timeout: 10_000 })
  await terminals.shutdown()
})

it('leaves out events that the installed Claude Code doesn’t know, for which it would ignore the whole file', async () => {
  const program = join(home, 'claude')
  const { harness, terminals } = createTestHarness(testSettings({ agentStatusHooks: true, claudeCmd: `"${program}"` }))
  const leftOutFor = async (answer: string) => {
    writeFileSync(program, `#!/bin/sh\necho "${answer}"\n`, { mode: 0o755 })
    await harness.start[0]?.run()
    return HOOK_EVENTS.filter((event) => !(event in settings().hooks))
  }
  expect(await leftOutFor('no number')).toEqual([])
  // Another program that starts it.
  expect(await leftOutFor('1.0.73')).toEqual([])
  const newer = ['PostToolUseFailure', 'PermissionRequest', 'PermissionDenied', 'StopFailure', 'TeammateIdle']
  expect(await leftOutFor('2.0.44 (Claude Code)')).toEqual(newer)
  expect(await leftOutFor('2.1.77 (Claude Code), updated')).toEqual(newer.slice(2))
  expect(await leftOutFor('2.1.358 (Claude Code)')).toEqual([])
  await terminals.shutdown()
})

it('reaches the home that the user has exported, where panes run with it', async () => {
  const exported = join(home, 'elsewhere')
  const events = () => Object.keys(JSON.parse(readFileSync(join(exported, 'settings.json'), 'utf8')).hooks ?? {})
  vi.stubEnv('CLAUDE_CONFIG_DIR', exported)
  vi.stubEnv('YELTO_DATA_DIR', join(home, 'apart'))
  await syncClaudeHooks(true)
  expect(existsSync(exported)).toBe(false)

  vi.stubEnv('YELTO_DATA_DIR', undefined)
  await syncClaudeHooks(true)
  expect(events()).toEqual(HOOK_EVENTS)
  await Promise.all([syncClaudeHooks(true), syncClaudeHooks(false)])
  expect(events()).toEqual([])
})

it('tells a Claude Code that was started anew once, with a prompt, what it has to know', async () => {
  await syncClaudeHooks(true)
  const note = join(home, '.yeltocode/pane-prompts/p.anew.txt')
  mkdirSync(dirname(note))
  writeFileSync(note, 'Работай здесь.')
  const env = { HOME: home, YELTO_PANE_ID: 'p' }
  const hear = (event: string) =>
    spawnSync(process.execPath, [hookScriptPath(), event], { env, encoding: 'utf8' }).stdout
  expect(['Stop', 'UserPromptSubmit', 'UserPromptSubmit'].map(hear)).toEqual(['', 'Работай здесь.', ''])
})

it('tells Claude Code with a prompt what the application has written down when it heard of that prompt', async () => {
  await syncClaudeHooks(true)
  const note = join(home, '.yeltocode/pane-prompts/p.branch.txt')
  mkdirSync(dirname(note))
  const server = createServer(async (request, response) => {
    await request.toArray()
    writeFileSync(note, 'Ветка другая.')
    response.end('{}')
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  writeFileSync(join(home, '.yeltocode/control.json'), JSON.stringify({ port, token: 'secret' }))
  const env = { HOME: home, YELTO_PANE_ID: 'p' }
  const hear = async (event: string) => {
    const running = spawn(process.execPath, [hookScriptPath(), event], { env, stdio: ['ignore', 'pipe', 'inherit'] })
    return Buffer.concat(await running.stdout.toArray()).toString()
  }
  expect([await hear('Stop'), await hear('UserPromptSubmit'), existsSync(note)]).toEqual(['', 'Ветка другая.', false])
})

it('lets Claude Code read the pictures that the user has sent, and nothing else', async () => {
  await syncClaudeHooks(true)
  writeFileSync(join(home, '.yeltocode/control.json'), '{"port":1,"token":"secret"}')
  const shots = join(home, '.yeltocode/shots')
  mkdirSync(shots)
  for (const path of [join(shots, 'a.png'), join(home, 'key')]) writeFileSync(path, '')
  symlinkSync(join(home, 'key'), join(shots, 'link.png'))
  const env = { HOME: home, YELTO_PANE_ID: 'p', YELTO_PICTURES: [join(home, 'gone'), shots].join(delimiter) }
  const answer = (tool_name: string, file_path: string) =>
    spawnSync(process.execPath, [hookScriptPath(), 'PermissionRequest'], {
      env,
      encoding: 'utf8',
      input: JSON.stringify({ tool_name, tool_input: { file_path } }),
    }).stdout
  const allowed = { hookSpecificOutput: { hookEventName: 'PermissionRequest', decision: { behavior: 'allow' } } }
  expect(JSON.parse(answer('Read', join(shots, 'a.png')))).toEqual(allowed)
  const others = [
    ['Write', join(shots, 'a.png')],
    ['Read', join(shots, 'link.png')],
    ['Read', `${shots}/../../key`],
    ['Read', join(shots, 'gone.png')],
  ] as const
  expect(others.map(([tool, path]) => answer(tool, path))).toEqual(['', '', '', ''])
})

const scriptFile = (name: string) => () => join(import.meta.dirname, 'scripts', name)
const TURN_END = JSON.stringify({ type: 'agent-turn-complete', 'last-assistant-message': '42' })

it.each<[what: string, script: () => string, args: string[], post: object]>([
  [
    'a hook of Claude Code',
    hookScriptPath,
    ['Stop'],
    { event: 'Stop', lastAssistantMessage: '42', hasBackgroundWork: false, goesOnLater: true, folder: '/project' },
  ],
  ['a hook of Codex', scriptFile('codex-hook.mjs'), ['Stop'], { event: 'Stop', type: 'hook' }],
  ['the end of a turn of Codex', scriptFile('codex-notify.mjs'), [btoa('[]'), TURN_END], { text: '42' }],
])('%s is posted whole though the machine kept its script waiting beyond its limits', async (_, script, args, post) => {
  const server = createServer().listen(0, '127.0.0.1')
  const posted = new Promise((resolve) => {
    server.on('request', async (request) => resolve(JSON.parse(Buffer.concat(await request.toArray()).toString())))
  })
  await once(server, 'listening')
  await syncClaudeHooks(true)
  const { port } = server.address() as AddressInfo
  writeFileSync(join(home, '.yeltocode/control.json'), JSON.stringify({ port, token: 'secret' }))
  // Each limit has run out by the time at which the script may go on.
  const stall = join(home, 'stall.cjs')
  writeFileSync(
    stall,
    `delete globalThis.performance // as in the Node 14 that a project may ask for
    delete Array.prototype.at
    delete String.prototype.replaceAll
    // With NODE_USE_ENV_PROXY this agent asks a company's proxy, also for this computer.
    require('http').globalAgent.createConnection = () => require('net').connect(1, '127.0.0.1')
    const plan = setTimeout
    globalThis.setTimeout = (action, ms) => {
      const timer = plan(action, ms)
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms + 10)
      return timer
    }`,
  )
  const command = `"$0" -r "$@" <<END\n{"last_assistant_message":"42","session_crons":[{}]}\nEND`
  const env = { HOME: home, YELTO_PANE_ID: 'p', CLAUDE_PROJECT_DIR: '/project' }
  const running = spawn('/bin/sh', ['-c', command, process.execPath, stall, script(), ...args], { env })
  try {
    expect(await once(running, 'exit')).toEqual([0, null])
    expect(await posted).toMatchObject({ paneId: 'p', ...post })
  } finally {
    server.closeAllConnections()
    server.close()
  }
})

it('leaves a file alone that it cannot read, and the real one when it has a data folder of its own', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  writeFileSync(file, '{ half')
  await syncClaudeHooks(true)
  expect(readFileSync(file, 'utf8')).toBe('{ half')
  expect(existsSync(`${file}.yelto-bak`)).toBe(false)
  expect(log.mock.calls[0]?.[0]).toBe('[agent-status] settings.json Claude нечитаем, хуки не ставим:')

  writeFileSync(file, '{}')
  vi.stubEnv('YELTO_DATA_DIR', join(home, 'apart'))
  await syncClaudeHooks(true)
  expect(readFileSync(file, 'utf8')).toBe('{}')
  expect(existsSync(join(home, 'apart/yelto-hook.mjs'))).toBe(true)
  expect(ownsClaudeHooks('/data', '/data/profiles/x/claude')).toBe(true)
  expect(ownsClaudeHooks('/data', '/database')).toBe(false)
})

it('keeps what shares an entry with our command, and renews a command that is no longer right', () => {
  const old = { type: 'command', command: 'node "/old/yelto-hook.mjs" Stop' }
  const shared = { matcher: '*', hooks: [mine.hooks[0], old] }
  const before = { hooks: { Stop: [shared], SubagentStop: [{ hooks: [old] }], Other: 'odd' } }

  const enabled = applyYeltoHooks(before, true).settings.hooks as Record<string, unknown>
  expect(enabled.Stop).toEqual([{ matcher: '*', hooks: mine.hooks }, { hooks: [ours('Stop')] }])
  expect(enabled).not.toHaveProperty('SubagentStop')
  expect(enabled.Other).toBe('odd')

  const disabled = applyYeltoHooks(before, false).settings
  expect(disabled).toEqual({ hooks: { Stop: [{ matcher: '*', hooks: mine.hooks }], Other: 'odd' } })
  expect(applyYeltoHooks({ hooks: { Stop: [{ hooks: [old] }] }, z: 1 }, false).settings).toEqual({ z: 1 })
  expect(applyYeltoHooks({ hooks: {} }, false).changed).toBe(false)
  const twice = { hooks: { ...enabled, Stop: [{ hooks: [ours('Stop'), ours('Stop')] }] } }
  expect((applyYeltoHooks(twice, true).settings.hooks as typeof enabled).Stop).toEqual([{ hooks: [ours('Stop')] }])
})
