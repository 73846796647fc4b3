import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import type { AgentRunRequest, AgentRunStep } from '../agent-run.ts'
import { lineParser } from './output.ts'
import { createAgentRuns } from './runs.ts'

const URL = 'http://127.0.0.1:51792/mcp/'
const NOTICE = 'Your organization has disabled Claude subscription access for Claude Code'

let folder: string
let runs: ReturnType<typeof createAgentRuns>
let steps: AgentRunStep[]
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'runs-'))
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
  vi.stubEnv('YELTO_DATA_DIR', folder)
  vi.stubEnv('CODEX_HOME', folder)
  vi.spyOn(console, 'log').mockReturnValue()
  runs = createAgentRuns()
  steps = []
})
afterEach(() => {
  runs.abort()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

const at = (name: string) => join(folder, name)
const read = (name: string) => readFileSync(at(name), 'utf8')
const argsOf = (start: number) => read(`args.${start}`).split('\0').slice(0, -1)

/** A program that notes how it was started (`$N` counts that), then does what `script` says. */
function install(name: string, script: string) {
  const head = [
    '#!/bin/bash',
    `cd ${folder}; N=$(( $(ls args.* 2>/dev/null | wc -l) + 1 ))`,
    'printf "%s\\0" "$@" > args.$N; cat > input.$N; env > env.$N',
    'mkdir -p seen; cp -p yelt-mcp-* seen/ 2>/dev/null',
  ]
  writeFileSync(at(name), [...head, script].join('\n'), { mode: 0o755 })
}
const print = (...records: object[]) =>
  `cat <<'END'\n${records.map((record) => JSON.stringify(record)).join('\n')}\nEND\n`
const start = (request: Partial<AgentRunRequest> = {}) =>
  runs.run({
    engine: 'claude',
    task: 'сравни',
    cwd: folder,
    model: 'opus',
    effort: 'max',
    mcpUrl: `${URL}secret`,
    maxTurns: 1000,
    env: { ROUTE: '1' },
    onEvent: (step) => steps.push(step),
    ...request,
  })

test("Claude Code gets the application's tools and no others, and its steps are told in words", async () => {
  const call = (name: string, input: object) => ({ type: 'tool_use', name: `mcp__yelto-app__${name}`, input })
  const content = [
    { type: 'text', text: ' Смотрю ' },
    call('pane_create', { workspaceId: 'w1', agent: 'codex', model: 'fast' }),
    call('task_assign', { paneId: 'p1', text: 'собери\nпроект' }),
  ]
  install('claude', print({ type: 'assistant', message: { content } }, { type: 'result', result: 'Готово' }))
  expect(await start()).toEqual({ ok: true, summary: 'Готово', toolCalls: 2 })
  expect(steps).toEqual([
    { kind: 'text', text: 'Смотрю' },
    { kind: 'tool', tool: 'pane_create', text: 'поднимаю панель codex · fast', workspaceId: 'w1' },
    { kind: 'tool', tool: 'task_assign', text: 'отдаю задачу панели', paneId: 'p1', prompt: 'собери проект' },
  ])
  const args = argsOf(1)
  expect(args.slice(0, 6)).toEqual(['-p', '--output-format', 'stream-json', '--verbose', '--max-turns', '400'])
  expect(args[8]).toBe('--settings')
  expect(JSON.parse(args[9]!)).toMatchObject({ env: { ROUTE: '1' } })
  expect(args.slice(12, 16)).toEqual(['--tools', '', '--strict-mcp-config', '--allowedTools'])
  expect(args[16]).toMatch(/^mcp__yelto-app__workspace_context,.*,mcp__yelto-app__git_changes$/)
  expect(args.slice(17)).toEqual(['--permission-mode', 'bypassPermissions', '--model', 'opus', '--effort', 'max'])
  expect([read('input.1'), read('env.1')]).toEqual(['сравни', expect.stringContaining('ROUTE=1')])
  const config = readdirSync(at('seen')).find((name) => name.startsWith('yelt-mcp'))!
  expect(statSync(at(`seen/${config}`)).mode & 0o777).toBe(0o600)
  expect(JSON.parse(read(`seen/${config}`)).mcpServers['yelto-app'].env.YELTO_MCP_URL).toBe(`${URL}secret`)
  expect(readdirSync(folder).filter((name) => /^yelt-(?:mcp|brief)-\w{8}/.test(name))).toEqual([])
})

test('Codex gets the token by its environment and only our tools, and each of its calls counts once', async () => {
  const item = { id: 'i1', type: 'mcp_tool_call', tool: 'pane_wait', arguments: { paneId: 'p1' } }
  const message = { item_type: 'assistant_message', text: 'Собрано' }
  const noRecords = 'printf \'текст\\n{\\n[1]\\n\\n{"item":7}\\n\'\n'
  install(
    'codex',
    noRecords + print({ type: 'item.started', item }, { type: 'item.completed', item }, { item: message }),
  )
  writeFileSync(at('config.toml'), '[mcp_servers.docs]\ncommand = "npx"\n')
  const codex = { engine: 'codex', model: 'a b', env: { CODEX_HOME: folder } } as const
  expect(await start(codex)).toEqual({ ok: true, summary: 'Собрано', toolCalls: 1 })
  const args = argsOf(1)
  expect(args.join(' ')).not.toMatch(/secret|-m /)
  expect(args).toContain(`mcp_servers.yelto_app.url="${URL}"`)
  expect(args).toContain('mcp_servers.docs.enabled=false')
  expect(args).toContain('model_reasoning_effort="high"')
  expect(args).toContain('features.shell_tool=false')
  expect(read('env.1')).toContain('YELTO_APP_TOKEN=secret')
  // Codex writes it down there.
  expect(statSync(at('shell_snapshots')).mode & 0o077).toBe(0)
  expect(read('input.1')).toMatch(/^Ты — YeltoAgent[\s\S]*\n\nЗАДАЧА ЧЕЛОВЕКА:\nсравни$/)
})

test('an older Claude Code works without the options that it does not know', async () => {
  install(
    'claude',
    `[ $N = 1 ] && { echo "error: unknown option '--tools'" >&2; exit 1; }\n${print({ type: 'result', result: 'Да' })}`,
  )
  expect(await start()).toMatchObject({ ok: true, summary: 'Да' })
  for (const option of ['--tools', '--strict-mcp-config', '--permission-mode', '--effort']) {
    expect(argsOf(2)).not.toContain(option)
  }
  expect(existsSync(at('args.3'))).toBe(false)
})

const result = (more: object) => print({ type: 'result', subtype: 'success', ...more })
test.each([
  ['a result and a bad exit', `${result({ result: 'Да' })}exit 1`, { ok: true, summary: 'Да' }],
  ['no result and a good exit', '', { ok: true, summary: '' }],
  [
    'a result that is an error',
    result({ is_error: true, result: 'Invalid API key' }),
    { error: expect.stringContaining('нужно войти') },
  ],
  [
    'a limit in the middle of the work',
    result({ is_error: true, result: "You've hit your session limit · resets 5pm" }),
    { error: expect.stringContaining('лимит подписки исчерпан'), failure: 'limit', resetsAt: expect.any(Number) },
  ],
  ['no turns left', result({ subtype: 'error_max_turns' }), { error: expect.stringContaining('использовал все ходы') }],
  ['a killed program', `${result({ result: 'Да' })}kill -9 $$`, { ok: false }],
  ['its last words', 'echo "нет сети" >&2; exit 3', { ok: false, error: 'нет сети' }],
  ['closed access', `${result({ result: NOTICE })}exit 1`, { ok: false, error: NOTICE }],
  [
    'a pane that shows closed access to a working agent',
    print({ type: 'assistant', message: { content: [{ type: 'tool_use', name: 'pane_output' }] } }) +
      print({ type: 'user', message: { content: NOTICE } }) +
      result({ result: 'Отдал Codex' }),
    { ok: true, summary: 'Отдал Codex' },
  ],
])('%s', async (_name, script, expected) => {
  install('claude', script)
  expect(await start()).toMatchObject({ ok: !('error' in expected), ...expected })
})

test('a stop ends the program with all that it started, and the next run ends the one before', async () => {
  install('claude', 'sleep 1000 & echo $! > child; wait')
  const first = start()
  await vi.waitFor(() => expect(read('child')).toMatch(/\d\n/), 10_000)
  const child = Number(read('child'))
  install('claude', result({ result: 'Второй' }))
  const second = start()
  expect(await first).toMatchObject({ ok: false, error: 'остановлено' })
  await vi.waitFor(() => expect(() => process.kill(child, 0)).toThrow(), 10_000)
  expect(await second).toMatchObject({ summary: 'Второй' })

  const stopped = start()
  expect(runs.busy()).toBe(true)
  runs.abort()
  expect(await stopped).toMatchObject({ error: 'остановлено' })
  expect(runs.busy()).toBe(false)
})

test('Codex is stopped where its turns end', async () => {
  const call = (id: string) => ({ type: 'item.started', item: { id, type: 'mcp_tool_call', tool: 'pane_wait' } })
  const words = { type: 'item.completed', item: { id: 'w', type: 'agent_message', text: 'Жду' } }
  install('codex', `${print(call('1'), words, call('2'), call('3'), call('4'), call('5'))}sleep 1000`)
  expect(await start({ engine: 'codex', maxTurns: 4 })).toMatchObject({
    ok: false,
    toolCalls: 3,
    error: expect.stringContaining('использовал все ходы'),
  })
  expect(steps).toHaveLength(4)

  install('codex', print(call('1'), words))
  expect(await start({ engine: 'codex', maxTurns: 1 })).toMatchObject({ ok: true, summary: 'Жду' })
})

test('a program that is not installed is named', async () => {
  expect(await start({ engine: 'codex' })).toMatchObject({
    error: 'Codex не найден — выберите другой движок YeltoAgent в настройках',
  })
})

test('why Claude Code could not answer is told once', () => {
  const content = [{ type: 'text', text: 'API Error: 400' }]
  const lines = [
    { type: 'assistant', error: 'unknown', message: { content } },
    { type: 'result', subtype: 'success', is_error: true, result: 'API Error: 400' },
  ]
  const told = lines.map((line) => JSON.stringify(line)).map(lineParser('claude'))
  expect(told).toEqual([
    { steps: [], failed: false },
    { steps: [], failed: true, result: 'API Error: 400' },
  ])
})
