import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { ClaudeBrain } from './claude-brain.ts'
import { codexTurn } from './codex-turn.ts'

let cwd: string
let brain: ClaudeBrain | undefined
beforeEach(() => {
  cwd = mkdtempSync(join(tmpdir(), 'brains-'))
})
afterEach(() => {
  brain?.kill()
  removeFolder(cwd)
})

const goesOn = new AbortController().signal
const print = (...records: object[]) =>
  `cat <<'END'\n${records.map((record) => JSON.stringify(record)).join('\n')}\nEND`
const place = (script: string) => {
  const bin = join(cwd, 'program')
  writeFileSync(bin, `#!/bin/bash\n${script}`, { mode: 0o755 })
  return { bin, cwd, model: '', effort: '', env: {} }
}
/** A Claude Code that does this for each message, which is in `$line`. */
function claude(script: string) {
  brain = new ClaudeBrain({ ...place(`while read -r line; do\n${script}\ndone`), briefingPath: '/b' })
  return brain
}

const says = (text: string) => ({ type: 'assistant', message: { content: [{ type: 'text', text }] } })
test.each([
  ['its result', print(says('думаю'), { type: 'result', result: 'Да' }), { ok: true, text: 'Да' }],
  ['its sentences', print(says('а'), says(' '), says('б'), { type: 'result', result: '' }), { ok: true, text: 'а\nб' }],
  ['a failure', print({ type: 'result', subtype: 'error_x' }), { ok: false, error: 'ответ с ошибкой: error_x' }],
  ['last words', 'echo "No conversation found" >&2; exit 1', { failure: 'session' }],
  [
    'a session that it has cleaned up',
    print({
      type: 'result',
      subtype: 'error_during_execution',
      is_error: true,
      errors: ['No conversation found with session ID: 0b6e'],
    }),
    { failure: 'session' },
  ],
  [
    'a session that is open elsewhere',
    print({ type: 'result', subtype: 'error_x', is_error: true, errors: ['Session ID 0b6e is already in use.'] }),
    { sessionInUse: true },
  ],
  [
    'nobody signed in',
    print(says('Not logged in · Please run /login'), {
      type: 'result',
      is_error: true,
      result: 'Not logged in · Please run /login',
    }),
    { error: 'Claude Code не подключён: нужно войти в аккаунт.', failure: 'login' },
  ],
  ['an older version', 'echo "unknown option --tools" >&2; exit 1', { rejectedFlag: true }],
])('Claude Code answers with %s', async (_name, script, answer) => {
  expect(await claude(script).ask('вопрос', goesOn)).toMatchObject(answer)
})

test('one Claude Code takes message after message, and ends with a stop', async () => {
  const asked = claude(
    `echo $$ > pid; case "$line" in *третий*) sleep 600;; esac\n${print({ type: 'result', result: 'Да' })}`,
  )
  const pid = () => Number(readFileSync(join(cwd, 'pid'), 'utf8'))
  await asked.ask('первый', goesOn)
  const first = pid()
  rmSync(join(cwd, 'pid'))
  await asked.ask('второй', goesOn)
  expect(pid()).toBe(first)
  rmSync(join(cwd, 'pid'))

  const stop = new AbortController()
  const answer = asked.ask('третий', stop.signal)
  await vi.waitFor(() => expect(pid()).toBe(first), 10_000)
  stop.abort()
  expect(await answer).toEqual({ ok: false, error: 'остановлено' })
  await vi.waitFor(() => expect(existsSync(`/proc/${first}`)).toBe(false), 10_000)
  expect(await asked.ask('ещё', goesOn)).toEqual({ ok: true, text: 'Да' })
})

const message = (text: string) => ({ item: { type: 'agent_message', text } })
test.each([
  ['its last message', `${print(message('думаю'), message('Да'))}\nexit 1`, { ok: true, text: 'Да' }],
  ['its last words', 'echo "нет сети" >&2', { ok: false, error: 'нет сети' }],
  [
    'no way to read files',
    `[[ "$*" = *shell_tool=false* ]] || exit 3\n${print(message('Да'))}`,
    { ok: true, text: 'Да' },
  ],
  [
    'a failure in place of an answer',
    print(message('думаю'), {
      type: 'turn.failed',
      error: { message: 'exceeded retry limit, last status: 429 Too Many Requests' },
    }),
    { ok: false, error: 'Codex не получил ответа: превышен лимит запросов или квота.', failure: 'rate' },
  ],
  ['nothing', 'exit 3', { ok: false, error: 'Codex завершился с кодом 3' }],
])('Codex answers with %s', async (_name, script, answer) => {
  expect(await codexTurn({ ...place(script), prompt: 'вопрос', signal: goesOn })).toEqual(answer)
})

test("Codex starts none of the user's own programs, and of his servers with tools none either", async () => {
  const servers = '[mcp_servers.docs]\ncommand = "npx"\n[mcp_servers."a.b"]\nurl = "http://127.0.0.1"\n'
  writeFileSync(join(cwd, 'config.toml'), `notify = ["say"]\n${servers}`)
  const program = place(`printf '%s\\n' "$@" > args\n${print(message('Да'))}`)
  await codexTurn({ ...program, env: { CODEX_HOME: cwd }, prompt: 'вопрос', signal: goesOn })
  const args = readFileSync(join(cwd, 'args'), 'utf8').split('\n')
  expect(args.filter((arg) => arg.startsWith('mcp_servers'))).toEqual([
    'mcp_servers={"a.b"={enabled=false}}',
    'mcp_servers.docs.enabled=false',
  ])
  expect(args).toEqual(expect.arrayContaining(['notify=[]', 'features.apps=false', 'features.plugins=false']))
})

test.each([
  ['Claude Code', () => claude('sleep 600').ask('вопрос', goesOn)],
  ['Codex', () => codexTurn({ ...place('exec sleep 600'), prompt: 'вопрос', signal: goesOn })],
])('%s that takes too long is told as slow, and not as stopped', async (_name, ask) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const answer = ask()
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0))
  await vi.advanceTimersByTimeAsync(120_000)
  expect(await answer).toEqual({ ok: false, error: 'YeltoAgent не ответил за 120 с' })
})
