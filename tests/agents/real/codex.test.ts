import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { codexScreenStatus, limitNoticeOf } from '#main/programs/harness'
import { findCodexRollout, openDatabase } from '#main/programs/sessions'
import { RESUME_GOAL } from '#shared/programs/harness'
import { TITLE } from './model-service.ts'
import { leaveNote, PANE, type RealPanes, startPanes } from './panes.ts'
import { programOf } from './programs.ts'
import { PIXEL } from './subscriptions.ts'

const refused = (reason: string) => ({ ok: false, reason: expect.stringContaining(reason) })
const FIVE_LINES = 'раз\nдва\nтри\nчетыре\nдумай 2; ответь 42'

let panes: RealPanes
const movedProject = () => join(panes.home, 'moved')

beforeEach(async () => {
  panes = await startPanes()
  const callback = join(panes.home, "it's mine.sh")
  panes.write("it's mine.sh", `#!/bin/sh\necho "$1 $2" >> '${join(panes.home, 'told')}'\n`, 0o755)
  panes.write(
    '.codex/config.toml',
    `
notify = [${JSON.stringify(callback)}, "a"]
model = "gpt-6-sol"
model_provider = "local"
check_for_update_on_startup = false
[model_providers.local]
name = "Local"
base_url = "${panes.model.url}"
wire_api = "responses"
request_max_retries = 0
stream_max_retries = 0
[projects."${panes.project}"]
trust_level = "trusted"
[projects."${movedProject()}"]
trust_level = "trusted"
`,
  )
})
afterEach(() => panes.close())

const start = async (options: Parameters<RealPanes['spawn']>[0] = {}) => {
  panes.spawn({ agent: 'codex', ...options })
  expect(await panes.ready()).toBe(true)
}

const rolloutOf = (sessionId: string) => {
  const path = findCodexRollout(sessionId) ?? expect.fail(`no session file of ${sessionId}`)
  const lines = readFileSync(path, 'utf8').trim().split('\n')
  return lines.map((line) => JSON.parse(line) as { type: string; payload: Record<string, unknown> })
}

test('takes five lines as one prompt, reports its turn and goes on with its session when the project has moved', async () => {
  await start({ model: 'gpt-6-luna', effort: 'high' })
  await panes.submit(FIVE_LINES)
  await panes.until(() => panes.completions().length === 1)
  expect(panes.model.requests).toMatchObject([{ model: 'gpt-6-luna', effort: 'high', prompts: [FIVE_LINES] }])
  expect(panes.course()).toEqual(['working', 'idle'])
  expect(panes.completions()).toEqual(['42'])
  await panes.until(() => codexScreenStatus(panes.rows()) === 'idle')

  const told = () => readFileSync(join(panes.home, 'told'), 'utf8').trim().split('\n')
  await panes.until(() => told().some((line) => line.startsWith('a {') && line.includes('agent-turn-complete')))
  await panes.until(() => panes.asked('renamePane').at(-1)?.title === TITLE)
  const sessionId = await panes.until(() => panes.asked('bindCodexSession').at(-1)?.sessionId as string)
  expect(rolloutOf(sessionId)[0]).toMatchObject({ type: 'session_meta', payload: { id: sessionId } })

  await panes.end()
  renameSync(panes.project, movedProject())
  await start({ agentSessionId: sessionId, cwd: movedProject() })
  await panes.submit('а теперь?')
  await panes.until(() => panes.completions().length === 2)
  expect(panes.model.requests.at(-1)?.prompts).toEqual([FIVE_LINES, 'а теперь?'])
})

test('starts only when another Codex has taken the earlier sessions in, about which it would write into its input line', async () => {
  await start()
  await panes.end()
  const store = join(panes.home, '.codex')
  const file = readdirSync(store).find((name) => /^state_\d+\.sqlite$/.test(name)) ?? expect.fail('no database')
  const database = openDatabase(join(store, file))
  onTestFinished(() => void database.close())
  database.prepare("UPDATE backfill_state SET status = 'running', updated_at = ?").run(Math.floor(Date.now() / 1000))
  panes.spawn({ agent: 'codex' })
  const submitted = panes.submit('ответь 42')
  await sleep(5000) // Codex looks twice in this time
  database.exec("UPDATE backfill_state SET status = 'complete'")
  expect(await panes.ready()).toBe(true)
  expect(await submitted).toEqual({ ok: true })
  expect(panes.terminals.getBuffer(PANE)).not.toContain('backfill')
})

test('reports its turns also when the conversation is too long for a notify program', async () => {
  await start({ permissionMode: 'bypassPermissions' })
  // Linux takes 128 KB for one argument, and this text has two bytes for each letter.
  const log = 'Журнал сборки. '.repeat(5000)
  // Of a first turn that is over before its file is found, only the end is told.
  await panes.submit(`${log}; думай 2; ответь раз`)
  await panes.until(() => panes.completions().length === 1)
  await panes.submit('ответь два')
  await panes.until(() => panes.completions().length === 2)
  expect(panes.completions()).toEqual(['раз', 'два'])
  expect(panes.course()).toEqual(['working', 'idle', 'working', 'idle'])
})

test('trusts the hooks, which tell each step once', async () => {
  panes.settings.codexHooks = true
  await start()
  await panes.submit('спроси touch made; ответь 42')
  await panes.until(() => panes.status() === 'waiting')
  await panes.until(() => codexScreenStatus(panes.rows()) === 'waiting')
  expect(await panes.preview()).toMatch(/^Would you like to run.*touch made/)
  panes.press('\r')
  await panes.until(() => panes.completions().length === 1)
  const hooks = panes.posts.filter(({ type }) => type === 'hook').map(({ event }) => event)
  expect(hooks).toEqual(['UserPromptSubmit', 'PermissionRequest', 'PostToolUse', 'Stop'])
  expect(panes.course()).toEqual(['working', 'waiting', 'working', 'idle'])
})

test('takes a prompt during a turn, stops at Esc, and leaves a shell that gets no prompts', async () => {
  await start()
  panes.press('черновик')
  await panes.until(() => panes.rows().some((row) => row.startsWith('› черновик')))
  await panes.until(() => codexScreenStatus(panes.rows()) === 'idle')
  panes.press('\x03')
  await panes.until(() => !panes.rows().some((row) => row.includes('черновик')))

  await panes.submit('думай 60')
  await panes.until(() => panes.status() === 'working')
  await panes.submit('думай 3; ответь 42') // joins the turn
  await panes.until(() => panes.completions().length === 1)
  expect(panes.course()).toEqual(['working', 'idle'])

  await panes.submit('думай 60')
  // Until the turn has begun, Escape is for the prompt before.
  await panes.until(() => codexScreenStatus(panes.rows()) === 'working')
  panes.press('\x1b')
  await panes.until(() => panes.unanswered.length > 0)
  expect([panes.status(), panes.unanswered]).toEqual(['idle', ['stopped']])

  // Its session file tells of the stop first, and until the screen does, Ctrl+C is for the turn.
  await panes.until(() => codexScreenStatus(panes.rows()) === 'idle')
  panes.press('\x03')
  await panes.until(() => panes.rows().some((row) => row.startsWith('$')))
  expect(await panes.submit('touch run-by-the-shell')).toEqual(refused('не печатаю'))
})

test('loses what waits for the end of its turn, which is known as it was written', async () => {
  await start({ cols: 40 })
  await panes.submit('думай 60')
  await panes.until(() => panes.status() === 'working')
  const picture = join(panes.home, 'shot.png')
  writeFileSync(picture, Buffer.from(PIXEL, 'base64'))
  const prompts = [
    [`${picture} `, 'почему кнопка уехала?'],
    [`Журнал\n${'сборка прошла\n'.repeat(100)}`, 'почини'],
    ['', 'посмотри внимательно на это место и почини'],
  ]
  const rows = () => panes.rows().join('\n')
  for (const [pasted, typed = ''] of prompts) {
    if (pasted) panes.press(`\x1b[200~${pasted}\x1b[201~`)
    panes.press(typed)
    await panes.until(() => rows().includes(typed.slice(-6)))
    await sleep(500) // keys that follow at once count as one paste
    panes.press('\t')
    await panes.until(() => /^› Ask Codex/m.test(rows()))
  }
  expect(await panes.harness.leftTexts()).toEqual([[PANE, prompts.map((parts) => parts.join('')).join('\n')]])

  const sessionId = panes.harness.sessionOf(PANE)
  await panes.end()
  await start({ agentSessionId: sessionId, resume: true })
  expect(await panes.harness.leftTexts()).toEqual([])
  expect(rows()).not.toContain('кнопка')
})

test('tells in which session it works also when the user has started it anew in the shell', async () => {
  await start()
  await panes.submit('ответь 1')
  await panes.until(() => panes.completions().length === 1)
  const bound = () => panes.asked('bindCodexSession').at(-1)?.sessionId as string
  const first = bound()
  await panes.until(() => codexScreenStatus(panes.rows()) === 'idle')
  panes.press('\x03')
  await panes.until(() => panes.rows().some((row) => row.startsWith('To continue this session')))
  panes.press('codex\r')
  await panes.until(() => panes.rows().some((row) => row.startsWith('›')))
  await panes.until(() => codexScreenStatus(panes.rows()) === 'idle')
  await panes.submit('думай 3; ответь 2')
  await panes.until(() => panes.completions().length === 2)
  expect(bound()).not.toBe(first)

  await panes.end()
  await start({ agentSessionId: bound() })
  await panes.submit('а теперь?')
  await panes.until(() => panes.completions().length === 3)
  expect(panes.model.requests.at(-1)?.prompts).toEqual(['думай 3; ответь 2', 'а теперь?'])
})

test.each([70, 160])('keeps its conversation while a side chat is open in %i columns', async (cols) => {
  let letGo = () => {}
  const held = new Promise<undefined>((resolve) => {
    letGo = () => resolve(undefined)
  })
  panes.model.script.say = (body) => (body.includes('ответь сбоку') ? undefined : held)
  await start({ cols })
  await panes.submit('ответь раз')
  await panes.until(() => panes.status() === 'working')
  const session = await panes.until(() => panes.harness.sessionOf(PANE))
  const shows = (text: string) => panes.until(() => panes.rows().some((row) => row.includes(text)))
  for (const [typed, shown] of [
    ['/side', '› Ask a follow-up'],
    ['ответь сбоку', '• сбоку'],
  ] as const) {
    panes.press(typed)
    await shows(`› ${typed}`)
    await sleep(500) // an Enter that follows at once counts as one paste with the text
    panes.press('\r')
    await shows(shown)
  }
  const course = panes.course()
  expect(course.at(-1)).toBe('working')
  expect(await panes.submit('ответь два')).toEqual(refused('список или диалог'))
  expect(panes.prompts.draftFor(PANE)).toEqual({ text: '', shown: '' })
  letGo()
  await panes.until(() => panes.completions().length === 1)
  expect([panes.completions(), panes.course()]).toEqual([['раз'], [...course, 'idle']])
  expect(panes.harness.sessionOf(PANE)).toBe(session)

  panes.press('\x1f') // back to the conversation
  await shows('^/ for side')
  expect(panes.prompts.draftFor(PANE)).toEqual({ text: '', shown: '' })
})

test('sends a prompt that it could only read together with its Enter', async () => {
  await start()
  const program = programOf(PANE, panes.home)
  process.kill(program, 'SIGSTOP')
  const submitted = panes.submit('ответь 42')
  await sleep(7000)
  process.kill(program, 'SIGCONT')
  expect(await submitted).toEqual({ ok: true })
  await panes.until(() => panes.completions().length === 1)
  expect(panes.model.requests.map(({ prompts }) => prompts.at(-1)?.trim())).toEqual(['ответь 42'])
})

test('calls the human to its trust question, which no prompt answers', async () => {
  panes.write('other/.git/HEAD', 'ref: refs/heads/main\n')
  panes.write('other/.codex/config.toml', 'model = "gpt-6-luna"\n')
  panes.spawn({ agent: 'codex', cwd: join(panes.home, 'other') })
  const submitted = panes.submit('1') // before the question, the program shows an input line
  await panes.until(() => panes.status() === 'waiting')
  expect(await submitted).toEqual(refused('ответить может только он сам'))
  expect(await panes.preview()).toMatch(/^Trust this folder\?/)
})

test('calls the human when it wants to update itself, and takes a prompt after his answer', async () => {
  const config = readFileSync(join(panes.home, '.codex/config.toml'), 'utf8')
  panes.write('.codex/config.toml', config.replace('check_for_update_on_startup = false', ''))
  const known = { latest_version: '999.0.0', last_checked_at: new Date().toISOString(), dismissed_version: null }
  panes.write('.codex/version.json', JSON.stringify(known))
  panes.spawn({ agent: 'codex' })
  const given = panes.paneHands.submit(PANE, 'ответь 42', { wait: 60_000 })
  await panes.until(() => panes.status() === 'waiting')
  expect(await panes.preview()).toMatch(/^Update available/)
  panes.press('2')
  expect(await given).toEqual({ ok: true })
  await panes.until(() => panes.completions().length === 1)
})

test('calls the human to its plan, which only he approves', async () => {
  await start()
  panes.model.script.say = (body) =>
    body.includes('Implement the plan') ? '42' : 'Вот он.\n\n<proposed_plan>\n# Починить вход\n</proposed_plan>'
  panes.press('\x1b[Z')
  await panes.until(() => panes.rows().some((row) => row.includes('Plan mode')))
  await panes.submit('спланируй вход')
  await panes.until(() => panes.course().join().endsWith('idle,waiting'))
  expect(await panes.preview()).toBe('Implement this plan?')
  expect(await panes.submit('а тесты?')).toMatchObject({ ok: false })
  expect(panes.status()).toBe('waiting')
  panes.press('\r')
  await panes.until(() => panes.completions().length > 0)
  expect([panes.completions(), panes.unanswered, panes.status()]).toEqual([['42'], [], 'idle'])
  expect(panes.model.requests.map(({ prompts }) => prompts.at(-1))).toEqual(['спланируй вход', 'Implement the plan.'])
})

test('goes on in the folder to which the user has moved the conversation', async () => {
  await start()
  await panes.submit('ответь 42')
  await panes.until(() => panes.completions().length === 1)
  mkdirSync(movedProject())
  panes.press(`/cd ${movedProject()}`)
  // An Enter right behind it would be a line end.
  await sleep(1000)
  panes.press('\r')
  const isThere = () => panes.rows().some((row) => row.includes('default') && row.includes('~/moved'))
  await panes.until(isThere)
  await panes.submit('ответь 43')
  await panes.until(() => panes.completions().length === 2)
  const agentSessionId = panes.asked('bindCodexSession').at(-1)?.sessionId as string
  await panes.end()
  await start({ agentSessionId, resume: true })
  expect(isThere()).toBe(true)
})

test('hears what has changed since the conversation began, and reports its turns as before', async () => {
  await start()
  await panes.submit('ответь 42')
  await panes.until(() => panes.completions().length === 1)
  const agentSessionId = panes.asked('bindCodexSession').at(-1)?.sessionId as string
  await panes.end()

  panes.settings.codexHooks = true
  const note = leaveNote(panes, 'Работай в основной папке.')
  // The note waits for the next prompt.
  await start({ agentSessionId, resume: true })
  await panes.end()
  await start({ agentSessionId, resume: true })
  await panes.submit('ответь 43')
  await panes.until(() => panes.completions().length === 2)
  expect(panes.model.bodies.at(-1)).toContain('Работай в основной папке.')
  expect(existsSync(note)).toBe(false)
  expect(panes.posts.flatMap(({ type, event }) => (type === 'hook' ? event : []))).toEqual(['UserPromptSubmit', 'Stop'])
})

test('gets no prompt into a recalled draft', async () => {
  await start()
  await panes.submit('привет')
  await panes.until(() => panes.completions().length === 1)
  panes.press('\x1b[A')
  await panes.until(() => panes.rows().filter((row) => row.startsWith('› привет')).length === 2)
  expect(await panes.submit('задача')).toEqual(refused('текст человека'))
})

test('goes on in its session after a step back, and tells each answer once', async () => {
  await start()
  for (const word of ['раз', 'два']) {
    await panes.submit(`ответь ${word}`)
    await panes.until(() => panes.completions().at(-1) === word)
  }
  await panes.until(() => panes.posts.length === 2)
  for (const [keys, shown] of [
    ['\x1b', /esc again|edit previous|Browsing/i],
    ['\x1b', /rewind/],
    ['\r', /Conversation reverted/],
  ] as const) {
    panes.press(keys)
    await panes.until(() => shown.test(panes.rows().join('\n')))
  }
  panes.press(' три')
  await panes.until(() => panes.rows().some((row) => row.includes('два три')))
  panes.press('\r')
  await panes.until(() => panes.posts.length === 3)
  expect(panes.model.requests.at(-1)?.prompts).toEqual(['ответь раз', 'ответь два три'])
  await panes.until(() => panes.completions().length === 3)
  const sessions = new Set(panes.asked('bindCodexSession').map(({ sessionId }) => sessionId as string))
  expect([[...sessions], panes.completions()]).toEqual([[panes.posts[0]?.threadId], ['раз', 'два', 'два три']])

  // An earlier version of the application took the last file's own id for that of the session.
  const [further] = /[^_]+(?=\.jsonl$)/.exec(findCodexRollout([...sessions][0]!) ?? '') ?? []
  await panes.end()
  await start({ agentSessionId: further, resume: true })
  await panes.until(() => panes.rows().some((row) => row.includes('ответь два три')))
})

test('gets prompts while a shell that it opened for itself waits for input', async () => {
  await start({ permissionMode: 'bypassPermissions' })
  await panes.submit('открой bash -i')
  await panes.until(() => panes.completions().length === 1)
  expect(await panes.submit('привет')).toEqual({ ok: true })
  await panes.until(() => panes.completions().length === 2)
})

test('shows a failed connection, after which the turn goes on by itself, and a usage limit', async () => {
  await start()
  // The vendor is reachable, without the proxy that keeps the program here.
  vi.stubEnv('HTTPS_PROXY', undefined)
  vi.stubGlobal('fetch', async () => new Response())
  await panes.submit('упади 1')
  await panes.until(() => panes.model.requests.at(-1)?.prompts.at(-1) === 'Продолжай')
  await panes.until(() => panes.completions().length === 1)

  await panes.submit('лимит 1')
  const notice = await panes.until(() => limitNoticeOf('codex', panes.rows().join('\n'), Date.now()))
  expect(notice).toMatchObject({ kind: 'unknown', resetsAt: expect.any(Number) })
})

const goalIsStopped = () => panes.rows().some((row) => /Goal (?:hit usage limits|stalled) \(/.test(row))

test('goes on with a goal whose turn has lost its connection', async () => {
  await start()
  vi.stubEnv('HTTPS_PROXY', undefined)
  vi.stubGlobal('fetch', async () => new Response())
  panes.model.delays.answer = 500
  panes.model.losses.next = 1
  await panes.submit('/goal покрой orders тестами')
  await panes.until(goalIsStopped)
  await panes.until(() => panes.completions().length > 2)
})

test('goes on with what the user has asked for meanwhile, and leaves the goal that its limit has stopped', async () => {
  panes.model.accounts.usedUp.set('claude', { window: 'five_hour', resetsAt: Math.floor(Date.now() / 1000) + 3600 })
  await start()
  vi.stubEnv('HTTPS_PROXY', undefined)
  vi.stubGlobal('fetch', async () => new Response())
  await panes.submit('/goal покрой orders тестами')
  await panes.until(goalIsStopped)
  await panes.submit('и почини вход')
  await panes.until(() => panes.model.requests.length === 2)
  expect(panes.prompts.continuation(PANE, 'limit')).toBe(RESUME_GOAL)

  panes.model.accounts.usedUp.clear()
  await panes.submit('упади 1')
  await panes.until(() => panes.completions().length === 1)
  expect(panes.model.requests.at(-1)?.prompts).toEqual(['и почини вход', 'упади 1', 'Продолжай'])
  expect(panes.prompts.continuation(PANE, 'limit')).toBe('Продолжай')
})

test('takes a goal up again that its limit has stopped, and asks about it at the next start', async () => {
  panes.model.accounts.usedUp.set('claude', { window: 'five_hour', resetsAt: Math.floor(Date.now() / 1000) + 3600 })
  await start()
  await panes.submit('/goal покрой orders тестами')
  await panes.until(goalIsStopped)
  const agentSessionId = await panes.until(() => panes.asked('bindCodexSession').at(-1)?.sessionId as string)
  await panes.end()
  panes.spawn({ agent: 'codex', agentSessionId, resume: true })
  await panes.until(() => panes.status() === 'waiting')
  expect(await panes.submit('Продолжай')).toEqual(refused('открыт список или диалог'))
  panes.press('\x1b')
  await panes.until(goalIsStopped)

  panes.model.accounts.usedUp.clear()
  panes.model.delays.answer = 500
  const answered = panes.completions().length
  expect(await panes.submit(RESUME_GOAL)).toEqual({ ok: true })
  await panes.until(() => panes.completions().length > answered + 2)
})

test('goes on with its goal by itself after a restart, and is not told to when the user then stops it', async () => {
  panes.model.delays.answer = 2000
  await start()
  await panes.submit('/goal покрой orders тестами')
  await panes.until(() => panes.status() === 'working')
  const agentSessionId = await panes.until(() => panes.asked('bindCodexSession').at(-1)?.sessionId as string)
  panes.continuation.keepTurn(PANE)
  panes.terminals.kill(PANE)
  await panes.until(() => !panes.terminals.has(PANE))
  expect(panes.continuation.goesOn(PANE)).toBe(true)
  const before = panes.model.requests.length
  // Codex may miss an Escape between two turns of a goal: the last one gets no answer, and so lasts until it is pressed.
  panes.model.script.say = () => (panes.model.requests.length > before + 1 ? new Promise(() => {}) : undefined)
  panes.spawn({ agent: 'codex', agentSessionId, resume: true })
  await panes.until(() => panes.model.requests.length > before + 1)
  panes.press('\x1b')
  await panes.until(() => panes.rows().some((row) => row.includes('Goal paused (')))
  expect(panes.continuation.goesOn(PANE)).toBe(false)
  expect(panes.model.requests.flatMap(({ prompts }) => prompts)).toEqual([])
})

test.each([
  ['default', { approval_policy: 'on-request', sandbox_policy: { type: 'read-only' } }],
  ['plan', { sandbox_policy: { type: 'read-only' } }],
  ['acceptEdits', { approval_policy: 'on-request', sandbox_policy: { type: 'workspace-write' } }],
  ['bypassPermissions', { approval_policy: 'never', sandbox_policy: { type: 'danger-full-access' } }],
])('knows the permission mode %s', async (permissionMode, rights) => {
  await start({ permissionMode })
  await panes.submit('привет')
  await panes.until(() => panes.completions().length === 1)
  const sessionId = await panes.until(() => panes.asked('bindCodexSession').at(-1)?.sessionId as string)
  const context = rolloutOf(sessionId).findLast(({ type }) => type === 'turn_context')
  expect(context?.payload).toMatchObject(rights)
})

test.each([
  ['.codex', undefined, true],
  ['.codex', 'default', false],
  ['.codex', 'plan', false],
  ['.codex', 'acceptEdits', true],
  ['project/.codex', 'plan', false],
  ['project/.codex', 'acceptEdits', true],
])('reads no file that %s keeps from it by now, with the permission mode %s', async (place, permissionMode, writes) => {
  await start()
  await panes.submit('ответь раз')
  await panes.until(() => panes.completions().length === 1)
  const agentSessionId = await panes.until(() => panes.asked('bindCodexSession').at(-1)?.sessionId as string)
  await panes.end()
  panes.write('vault/key', 'из сейфа')
  const file = join(panes.home, place, 'config.toml')
  const settings = existsSync(file) ? readFileSync(file, 'utf8') : ''
  const profile = `[permissions.own]\nextends = ":workspace"\nfilesystem = { "${panes.home}/vault" = "deny" }`
  panes.write(join(place, 'config.toml'), `default_permissions = "own"\n${settings}${profile}\n`)
  await start({ agentSessionId, permissionMode })
  await panes.submit('выполни cat ~/vault/key || touch made')
  await panes.until(() => panes.completions().length === 2)
  expect(panes.model.bodies.at(-1)).toContain('Permission denied')
  expect([panes.model.bodies.at(-1)?.includes('из сейфа'), existsSync(join(panes.project, 'made'))]).toEqual([
    false,
    writes,
  ])
})

test.each([
  ['', true],
  ['sandbox_mode = "read-only"', false],
])('goes on where its profile of permissions is deleted since, by what counts now: "%s"', async (rights, writes) => {
  const file = join(panes.home, '.codex/config.toml')
  const settings = readFileSync(file, 'utf8')
  writeFileSync(file, `default_permissions = "own"\n${settings}\n[permissions.own]\nextends = ":workspace"\n`)
  await start()
  await panes.submit('ответь раз')
  await panes.until(() => panes.completions().length === 1)
  const agentSessionId = await panes.until(() => panes.asked('bindCodexSession').at(-1)?.sessionId as string)
  await panes.end()
  writeFileSync(file, `${rights}\n${settings}`)
  await start({ agentSessionId, resume: true })
  await panes.submit('выполни touch made')
  await panes.until(() => panes.completions().length === 2)
  expect(existsSync(join(panes.project, 'made'))).toBe(writes)
})
