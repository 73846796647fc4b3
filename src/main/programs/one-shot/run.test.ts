import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { abortEngine, type EngineQuestion, runEngine } from './run.ts'
import { engineFailureText } from './texts.ts'

let bin: string
let cwd: string
beforeEach(() => {
  bin = mkdtempSync(join(tmpdir(), 'engines-'))
  cwd = mkdtempSync(join(tmpdir(), 'engine-cwd-'))
  vi.stubEnv('PATH', `${bin}:/usr/bin:/bin`)
  vi.stubEnv('HOME', bin)
})
afterEach(() => {
  abortEngine()
  vi.unstubAllEnvs()
  for (const folder of [bin, cwd]) removeFolder(folder)
})

/** A program that notes its arguments and input of each start, then does what `script` says. `$N` counts its starts. */
function install(name: string, script: string) {
  const head = [
    '#!/bin/bash',
    `log=${bin}/log; N=$(( $(ls $log.* 2>/dev/null | wc -l) / 2 + 1 ))`,
    'for arg in "$@"; do printf "%s\\0" "$arg"; done > $log.args.$N',
    'cat > $log.input.$N',
  ]
  writeFileSync(join(bin, name), [...head, script].join('\n'), { mode: 0o755 })
}
const argsOf = (start: number) => readFileSync(`${bin}/log.args.${start}`, 'utf8').split('\0').slice(0, -1)
const inputOf = (start: number) => readFileSync(`${bin}/log.input.${start}`, 'utf8')
const printed = (...lines: object[]) => `cat <<'END'\n${lines.map((line) => JSON.stringify(line)).join('\n')}\nEND`
const question = (given: Partial<EngineQuestion> = {}): EngineQuestion => {
  return { engine: 'claude', system: 'Роль', user: 'Вопрос', cwd, ...given }
}

test('a Claude Code that does not know all options is asked with fewer', async () => {
  const answer = printed({ type: 'result', result: 'ok' })
  install('claude', `[ $N = 1 ] && { echo "error: unknown option '--allowedTools'" >&2; exit 1; }\n${answer}`)
  expect(await runEngine(question({ model: 'a b' }))).toEqual({ ok: true, text: 'ok' })
  expect(argsOf(1).slice(-2)).toEqual(['--allowedTools', ''])
  expect(argsOf(2)).toEqual(argsOf(1).slice(0, -2))
  expect(argsOf(2)).not.toContain('--model')
  expect(inputOf(2)).toBe('Вопрос')
  expect(readdirSync(cwd)).toEqual([])
})

test.each([
  [
    'the last result',
    [
      { type: 'result', result: 'a' },
      { type: 'result', result: 'b' },
    ],
    { ok: true, text: 'b' },
  ],
  [
    'the texts when the result is empty',
    [
      { type: 'assistant', message: { content: [{ type: 'text', text: 'a' }, { type: 'tool_use' }] } },
      { type: 'assistant', message: { content: [{ type: 'text', text: 'b' }] } },
      { type: 'result', result: '' },
    ],
    { ok: true, text: 'a\nb' },
  ],
  [
    'the texts when it wanted to use a tool',
    [
      { type: 'assistant', message: { content: [{ type: 'text', text: 'a' }, { type: 'tool_use' }] } },
      { type: 'result', subtype: 'error_max_turns', is_error: true, errors: ['Reached maximum number of turns (1)'] },
    ],
    { ok: true, text: 'a' },
  ],
  [
    'a failure is no answer',
    [{ type: 'result', subtype: 'success', is_error: true, result: 'Not logged in · Please run /login' }],
    { ok: false, code: 'failed', detail: 'Not logged in · Please run /login' },
  ],
  [
    'the organisation that lets nobody in',
    [
      {
        type: 'result',
        result: 'Your \u001b[1morganization\u001b[0m has disabled\n Claude subscription access for Claude Code.',
      },
    ],
    { ok: false, code: 'failed', detail: expect.stringContaining('organization has disabled') },
  ],
])('Claude Code: %s', async (_, lines, outcome) => {
  install('claude', `echo 'not JSON'\n${printed(...lines)}\nexit 3`)
  expect(await runEngine(question())).toEqual(outcome)
})

test("Claude Code goes by the chosen way and account, whatever the user's own settings say", async () => {
  install('claude', printed({ type: 'result', result: 'ok' }))
  const told = { HTTPS_PROXY: 'http://127.0.0.1:5000', ANTHROPIC_AUTH_TOKEN: '' }
  await runEngine(question({ env: { ...told, CLAUDE_CODE_OAUTH_TOKEN: 'secret' } }))
  expect(JSON.parse(argsOf(1)[argsOf(1).indexOf('--settings') + 1] ?? '')).toEqual({
    disableAllHooks: true,
    permissions: { defaultMode: 'default' },
    agent: '',
    outputStyle: 'default',
    env: { ...told, CLAUDE_CODE_DISABLE_FILE_MENTIONS: '1' },
    apiKeyHelper: '',
  })
  // Of the model router, beside a token in those settings.
  await runEngine(question({ env: { ...told, YELTO_CLAUDE_TOKEN: 'secret' } }))
  expect(JSON.parse(argsOf(2)[argsOf(2).indexOf('--settings') + 1] ?? '')).toMatchObject({
    env: told,
    apiKeyHelper: 'printenv YELTO_CLAUDE_TOKEN',
  })
  expect(argsOf(2).join()).not.toContain('secret')
})

test('Codex answers in a file, or else in its output', async () => {
  vi.stubEnv('CODEX_HOME', bin)
  const message = printed(
    { item: { type: 'agent_message', text: 'из вывода' } },
    { item: { type: 'reasoning', text: 'x' } },
  )
  install(
    'codex',
    `${message}\n[ $N = 1 ] && while [ "$1" ]; do [ "$1" = --output-last-message ] && echo -n 'из файла' > "$2"; shift; done`,
  )
  expect(await runEngine(question({ engine: 'codex', model: 'gpt-5' }))).toEqual({ ok: true, text: 'из файла' })
  expect(await runEngine(question({ engine: 'codex' }))).toEqual({ ok: true, text: 'из вывода' })
  expect(argsOf(1).join(' ')).toMatch(
    /^exec --json --skip-git-repo-check -s read-only .*-c approval_policy="never" .*-m gpt-5 -$/,
  )
  expect(inputOf(1)).toBe('Роль\n\nВопрос')
  expect(readdirSync(cwd)).toEqual([])
  // There it writes down the user's environment.
  expect(statSync(join(bin, 'shell_snapshots')).mode & 0o077).toBe(0)
})

test('what goes wrong has its own code', async () => {
  expect(await runEngine(question())).toEqual({ ok: false, code: 'no-cli' })
  install('claude', 'echo "Not  logged\n in" >&2; exit 1')
  expect(await runEngine(question())).toEqual({ ok: false, code: 'empty', detail: 'Not logged in' })
  install('claude', 'sleep 600')
  expect(await runEngine(question({ timeoutMs: 300 }))).toEqual({ ok: false, code: 'timeout' })
  expect(await runEngine(question({ cwd: join(cwd, 'gone') }))).toMatchObject({ ok: false, code: 'failed' })
  expect(engineFailureText('codex', 'empty', 'что-то')).toBe('Codex вернул пустой ответ: что-то')
  expect(engineFailureText('codex', 'empty', 'Not logged in')).toBe('Codex не подключён: нужно войти в аккаунт.')
})

test('a new run of a slot ends the one before, however soon it comes, and no other', async () => {
  const answer = printed({ type: 'result', result: 'ok' })
  install('claude', `case "$*" in *stay*) touch ${bin}/pid.$$; exec sleep 600;; esac\n${answer}`)
  const stay = { model: 'stay' }
  const other = runEngine(question({ ...stay, slot: 'game 1' }))
  const replaced = [runEngine(question(stay)), runEngine(question(stay))]
  expect(await runEngine(question())).toEqual({ ok: true, text: 'ok' })
  expect(await Promise.all(replaced)).toMatchObject([{ code: 'empty' }, { code: 'empty' }])
  const running = () => {
    const pids = readdirSync(bin).flatMap((name) => /^pid\.(\d+)$/.exec(name)?.[1] ?? [])
    return pids.filter((pid) => existsSync(`/proc/${pid}`)).length
  }
  await vi.waitFor(() => expect(running()).toBe(1), 10_000)
  abortEngine('game 1')
  expect(await other).toMatchObject({ code: 'empty' })
})
