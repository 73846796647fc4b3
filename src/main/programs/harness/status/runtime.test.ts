import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import type { AgentStatusEvent } from '#shared/programs/harness'
import { CLAUDE, CODEX, GEMINI, NEW_CLAUDE, OPENCODE } from '../screens/recorded.ts'
import { readClaudeHook } from './hook-post.ts'
import { HarnessRuntime } from './runtime.ts'
import { AgentStatuses } from './statuses.ts'

let statuses: AgentStatuses
let runtime: HarnessRuntime
let published: AgentStatusEvent[]
let messages: (string | undefined)[]
let told: string[]
let takesFailures: boolean
/** Gives up the continue of the last failed turn. */
let abandon: ((undelivered: boolean) => void) | undefined
let shown: readonly string[]
/** what Claude Code has answered without a word to us */
let unheard: { id: string; text: string } | undefined
let sessionsNoted: number

const CLAUDE_PANE = { agent: 'claude' }
const OPENCODE_PANE = { agent: 'custom', customCommand: 'opencode' }
const AIDER_PANE = { agent: 'custom', customCommand: 'aider' }

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 })
  published = []
  messages = []
  told = []
  takesFailures = false
  shown = []
  unheard = undefined
  sessionsNoted = 0
  statuses = new AgentStatuses()
  const tell =
    (name: string) =>
    (...details: unknown[]) =>
      void told.push([name, ...details.slice(1)].join(' '))
  runtime = new HarnessRuntime({
    clock: systemClock,
    statuses,
    terminals: {
      has: (paneId) => paneId === 'p',
      notePane: tell('note'),
      mirror: { rows: () => [...shown], scanOften: () => {} },
    },
    events: { emit: (event, ...details) => tell(event)(...details) },
    titles: { title: tell('title'), opencodeSession: tell('session') },
    prompts: { noteAgentEvent: () => {} },
    autoContinue: {
      prompted: tell('prompted'),
      completed: tell('done'),
      failure(paneId, text, kind, giveUp) {
        tell('failure')(paneId, text, kind)
        abandon = giveUp
        return takesFailures
      },
      waiting: () => takesFailures,
    },
    noteUnheardSession: async () => void sessionsNoted++,
    unheardAnswer: async () => unheard,
    claudeAnswered: (_paneId, { text }) => tell('heard')('p', text),
    publish(record, _harness, message) {
      published.push(record)
      messages.push(message)
    },
  })
})
afterEach(() => {
  runtime.forget('p')
  vi.useRealTimers()
})

const wait = (ms: number) => vi.advanceTimersByTime(ms)
const events = () => published.map(({ status, event }) => `${status} ${event}`)
const claudeHook = (event: string, more = {}) =>
  statuses.handleAgentHook(readClaudeHook({ paneId: 'p', event, ...more }))
const plugin = (event: string, more = {}) => runtime.opencodeHook({ paneId: 'p', event, ...more })
function show(harness: string, rows: readonly string[]) {
  shown = rows
  runtime.onScreen('p', harness, rows)
}

it.each([
  ['in time', ['\x1b'], 9000, ['idle Interrupted']],
  ['too late', ['\x1b'], 12_000, []],
  ['after a new prompt', ['\x1b', '\r'], 1000, []],
  ['without the key', ['\x1b[A'], 1000, []],
])('Claude Code: the mark of a stopped turn %s', (_when, keys, ms, expected) => {
  runtime.attach('p', CLAUDE_PANE)
  claudeHook('UserPromptSubmit')
  for (const key of keys) runtime.input('p', key)
  show('claude', CLAUDE.working)
  wait(ms)
  show('claude', CLAUDE.interrupted)
  expect(events()).toEqual(expected)
})

const RULE = '─'.repeat(60)
const NOTICE = '◐ medium · /effort'.padStart(58)
const still = (notice = '') => [
  '❯ почини вход',
  '',
  '● Sprouting…',
  notice,
  RULE,
  '❯ а ещё',
  RULE,
  '  ⏸ manual mode on',
]
const { named, takenBack, refused, afterRefusal, overwrite, declined, userQuestion } = NEW_CLAUDE

it.each([
  ['Esc before the first word', 'UserPromptSubmit', named, '\x1b', takenBack, ['idle Interrupted']],
  ['Ctrl+C during a tool', 'PreToolUse', named, '\x03', refused, ['idle Interrupted']],
  ['"No"', 'PermissionRequest', overwrite, '3', refused, ['idle Interrupted']],
  ['Esc at a question', 'PermissionRequest', userQuestion, '\x1b', declined, ['idle Interrupted']],
  ['"Yes" with the mouse', 'PermissionRequest', overwrite, '', named, ['working PermissionAnswered']],
  ['an Esc that stops nothing', 'UserPromptSubmit', named, '\x1b', NEW_CLAUDE.workingWithDraft, []],
  ['Esc beside background work', 'PreToolUse', afterRefusal, '\x1b', afterRefusal, []],
])('Claude Code: %s, after which it prints only once', (_what, hook, before, key, after, expected) => {
  runtime.attach('p', CLAUDE_PANE)
  claudeHook(hook)
  show('claude', before.rows)
  runtime.input('p', key)
  show('claude', after.rows)
  wait(2000)
  expect(events()).toEqual(expected)
})

it('sees an answer by the mouse also soon after one by a key', () => {
  runtime.attach('p', CLAUDE_PANE)
  for (const key of ['1', '']) {
    claudeHook('PermissionRequest')
    show('claude', overwrite.rows)
    wait(1000)
    runtime.input('p', key)
    show('claude', named.rows)
    wait(2000)
  }
  expect(events()).toEqual(['working PermissionAnswered', 'working PermissionAnswered'])
})

it('keeps a stopped turn of Claude Code stopped when the hook of its last tool comes late', () => {
  runtime.attach('p', CLAUDE_PANE)
  const fired = (event: string, firedAt = Date.now()) => claudeHook(event, { firedAt })
  fired('UserPromptSubmit')
  runtime.input('p', '\x1b')
  show('claude', CLAUDE.interrupted)
  for (const late of [-50, 50]) fired('PreToolUse', Date.now() + late)
  wait(100)
  expect(statuses.agentStatusOf('p')).toBe('idle')
  fired('UserPromptSubmit')
  fired('PreToolUse')
  expect(statuses.agentStatusOf('p')).toBe('working')
})

it('takes no earlier key for the answer to a question whose dialog is not drawn yet', () => {
  runtime.attach('p', CLAUDE_PANE)
  claudeHook('UserPromptSubmit')
  show('claude', named.rows)
  runtime.input('p', '\x1b')
  wait(100)
  claudeHook('PermissionRequest')
  wait(1000)
  expect(events()).toEqual([])
})

it('calls the human to a question with which Claude Code wakes from its sleep', () => {
  claudeHook('Stop')
  runtime.attach('p', CLAUDE_PANE)
  show('claude', NEW_CLAUDE.trust.rows)
  expect(events()).toEqual(['waiting ClaudeStartQuestion'])
})

it('calls the human to the questions at the start of Claude Code, but not to a list that he opened', () => {
  runtime.attach('p', CLAUDE_PANE)
  const shows = (...screens: (keyof typeof NEW_CLAUDE)[]) => {
    for (const screen of screens) show('claude', NEW_CLAUDE[screen].rows)
  }
  shows('trust', 'key', 'suggestion', 'autoMode', 'suggestion')
  const asked = ['waiting ClaudeStartQuestion', 'idle StartQuestion']
  expect(events()).toEqual([...asked, ...asked])
  runtime.input('p', '\r')
  shows('models', 'autoMode')
  expect(events()).toEqual([...asked, ...asked])
  expect(messages[0]).toMatch(/^Trust this folder\?/)
})

it('says once what to do when Claude Code refuses root full rights', () => {
  runtime.attach('p', CLAUDE_PANE)
  show('claude', NEW_CLAUDE.root.rows)
  show('claude', NEW_CLAUDE.root.rows)
  expect(told).toEqual([expect.stringContaining('IS_SANDBOX=1')])
})

it('corrects Claude Code also where the human started it in a shell', () => {
  runtime.attach('p', { agent: 'shell' })
  claudeHook('UserPromptSubmit')
  runtime.claudeReported('p')
  runtime.input('p', '\x1b')
  show('claude', CLAUDE.interrupted)
  expect(events()).toEqual(['idle Interrupted'])
})

it('follows Claude Code in a command of the user only where its screen shows it, and until it has ended', () => {
  runtime.attach('p', { agent: 'custom', customCommand: 'claude --verbose' })
  runtime.claudeReported('p') // it works for the command, unseen
  expect(runtime.harnessOf('p')).toBe('generic')
  shown = CLAUDE.ready
  runtime.claudeReported('p')
  expect(runtime.harnessOf('p')).toBe('claude')
  runtime.handStartedEnded('p')
  expect(runtime.harnessOf('p')).toBe('generic')
})

it.each([
  ['Claude Code works', CLAUDE_PANE, CLAUDE.working, ['working ClaudeScreen']],
  ['Claude Code asks', CLAUDE_PANE, CLAUDE.asking, ['waiting ClaudeScreen']],
  ['Claude Code rests', CLAUDE_PANE, CLAUDE.ready, []],
  ['Codex asks', { agent: 'codex' }, CODEX.asking, ['waiting CodexScreen']],
  ['Codex rests', { agent: 'codex' }, CODEX.ready, []],
  ['OpenCode asks', OPENCODE_PANE, OPENCODE.asking, ['waiting OpencodeScreen']],
])('reads from the screen of a program that outlived the application: %s', (_state, pane, rows, expected) => {
  runtime.attach('p', pane)
  runtime.catchUp('p', rows)
  expect(events()).toEqual(expected)
})

it('follows the screen of OpenCode from what was found there, though it had shown rest before', () => {
  runtime.attach('p', OPENCODE_PANE)
  show('opencode', OPENCODE.ready)
  runtime.catchUp('p', OPENCODE.working)
  show('opencode', OPENCODE.ready)
  expect(events()).toEqual(['working OpencodeScreen', 'idle OpencodeScreen'])
})

it('sees that a question of Claude Code was answered when it leaves the screen', () => {
  runtime.attach('p', CLAUDE_PANE)
  claudeHook('PermissionRequest')
  runtime.input('p', '2')
  show('claude', CLAUDE.working)
  expect(events()).toEqual([]) // the key has only just been pressed
  show('claude', CLAUDE.asking)
  wait(500)
  expect(events()).toEqual([])
  show('claude', CLAUDE.working)
  expect(events()).toEqual(['working PermissionAnswered'])
})

it('takes no key for an answer when a failed turn waits, or when the question stays', () => {
  runtime.attach('p', CLAUDE_PANE)
  claudeHook('StopFailure', { error: 'rate_limit' })
  runtime.input('p', '2')
  wait(500)
  show('claude', CLAUDE.ready)

  claudeHook('PermissionRequest')
  show('claude', CLAUDE.asking)
  runtime.input('p', 'y')
  wait(30_000)
  expect(events()).toEqual([])
})

it('reads OpenCode from its screen until the plugin reports', () => {
  runtime.attach('p', OPENCODE_PANE)
  show('opencode', OPENCODE.ready)
  show('opencode', OPENCODE.working)
  wait(1000)
  show('opencode', OPENCODE.asking)
  show('opencode', OPENCODE.working)
  wait(1500)
  show('opencode', OPENCODE.ready)
  expect(events()).toEqual([
    'working OpencodeScreen',
    'waiting OpencodeScreen',
    'working OpencodeScreen',
    'idle AgentTurnComplete',
  ])
  expect(published.at(-1)?.completion).toMatchObject({ id: 'screen:1:1000000', agent: 'opencode', heuristic: true })

  plugin('session.execution.started', { ts: 10 })
  show('opencode', OPENCODE.asking)
  runtime.attach('p', OPENCODE_PANE) // a window was loaded again
  show('opencode', OPENCODE.asking)
  expect(statuses.agentStatusOf('p')).toBe('working')

  runtime.forget('p')
  runtime.attach('p', OPENCODE_PANE)
  show('opencode', OPENCODE.asking)
  expect(statuses.agentStatusOf('p')).toBe('waiting')
})

it('follows the plugin of OpenCode in the order of its time', () => {
  runtime.attach('p', OPENCODE_PANE)
  plugin('session.execution.started', { ts: 10 })
  plugin('permission.asked', { ts: 20, message: 'bash ls' })
  plugin('permission.replied', { ts: 30 })
  plugin('permission.asked', { ts: 19 })
  plugin('session.renamed', { ts: 1, title: 'Вход' })
  plugin('session.renamed', { ts: 2, title: 'Вход' })
  plugin('session.switched', { sessionID: 'ses_2' })
  plugin('session.answered', { ts: 35, text: '41' })
  const answer = { sessionID: 'ses_1', eventId: 'e1', text: '42' }
  plugin('session.execution.succeeded', { ts: 40, ...answer })
  plugin('session.execution.started', { ts: 50 })
  plugin('session.execution.succeeded', { ts: 60, ...answer })
  runtime.opencodeHook({ paneId: 'gone', event: 'permission.asked' })
  expect(events()).toEqual([
    'working OpencodePlugin',
    'waiting OpencodePlugin',
    'working OpencodePlugin',
    'idle AgentTurnComplete',
    'working OpencodePlugin',
    'idle OpencodePlugin',
  ])
  expect(messages[1]).toBe('bash ls')
  expect(told).toEqual([
    'prompted',
    'title Вход',
    'session ses_2',
    'answered 41 35',
    'done',
    'answered 42 40 ',
    'prompted',
    'done',
  ])
})

it.each([
  ['asks', OPENCODE.ready, 'permission.asked', ['waiting', 'working', 'waiting']],
  ['allows everything by itself', OPENCODE.allowingAll, 'permission.asked', ['waiting']],
  [
    'asks for the model though it allows everything',
    OPENCODE.allowingAll,
    'form.created',
    ['waiting', 'working', 'waiting'],
  ],
])('an OpenCode that %s', (_what, screen, asked, expected) => {
  runtime.attach('p', OPENCODE_PANE)
  plugin('session.execution.started', { ts: 10 })
  published = []
  shown = screen
  plugin(asked, { ts: 20 })
  wait(100)
  plugin('permission.replied', { ts: 30 })
  wait(5000)
  // Should it not answer after all, the user has to.
  plugin(asked, { ts: 40 })
  wait(5000)
  expect(published.map(({ status }) => status)).toEqual(expected)
})

it('tells posts of OpenCode from the same millisecond apart by their numbers', () => {
  runtime.attach('p', OPENCODE_PANE)
  plugin('session.execution.interrupted', { ts: 10, seq: 5 })
  plugin('permission.rejected', { ts: 10, seq: 4 })
  expect(statuses.agentStatusOf('p')).toBe('idle')
  plugin('session.execution.started', { ts: 11, seq: 2 }) // the plugin was loaded anew
  expect(statuses.agentStatusOf('p')).toBe('working')
})

it.each([
  ['by a key of the human', ['\x1b'], 0, false, 'idle', ['unanswered stopped']],
  ['by itself, for a moment', [], 4000, false, 'working', []],
  ['by itself, for good', [], 6000, false, 'idle', ['unanswered stopped']],
  ['because the program ends', [], 6000, true, 'idle', ['unanswered lost']],
])('a turn of OpenCode 1.x is broken off %s', (_, keys, after, ends, status, news) => {
  runtime.attach('p', OPENCODE_PANE)
  plugin('session.execution.started')
  for (const key of keys) runtime.input('p', key)
  told = []
  plugin('session.execution.failed', { errorType: 'aborted' })
  if (ends) runtime.programLost('p')
  wait(after)
  expect([statuses.agentStatusOf('p'), told]).toEqual([status, news])
})

it('tells a program that died at work from one that was ended after its failed turn', () => {
  runtime.attach('p', OPENCODE_PANE)
  const lostAfter = (event: string, more = {}) => {
    plugin(event, more)
    told = []
    runtime.programLost('p')
    return [statuses.agentStatusEventOf('p'), told]
  }
  const died = { status: 'idle', error: 'Программа агента завершилась посреди работы.' }
  expect(lostAfter('session.execution.started')).toMatchObject([died, ['unanswered lost']])
  // The next one dies before it has reported a turn.
  expect(lostAfter('ready')).toMatchObject([died, ['unanswered lost']])
  const ended = { status: 'idle', error: 'Кончилась квота провайдера' }
  const failed = { errorType: 'provider.quota' }
  expect(lostAfter('session.execution.failed', failed)).toMatchObject([ended, ['unanswered stopped']])
})

it('a program that has only asked something at its start has broken nothing off when it is gone', () => {
  runtime.attach('p', CLAUDE_PANE)
  show('claude', NEW_CLAUDE.trust.rows)
  expect(statuses.agentStatusOf('p')).toBe('waiting')
  told = []
  runtime.programLost('p')
  expect([statuses.agentStatusOf('p'), told]).toEqual([undefined, ['unanswered stopped']])
})

it('Claude Code works while it makes the conversation shorter, until it takes prompts again', async () => {
  runtime.attach('p', CLAUDE_PANE)
  claudeHook('PreCompact', { source: 'auto' })
  expect(statuses.agentStatusOf('p')).toBeUndefined()
  claudeHook('PreCompact', { source: 'manual' })
  runtime.claudeCompacts('p')
  wait(600) // its working line is not drawn yet
  show('claude', NEW_CLAUDE.workingWithDraft.rows)
  wait(60_000)
  expect(statuses.agentStatusOf('p')).toBe('working')
  show('claude', NEW_CLAUDE.suggestion.rows)
  await vi.advanceTimersByTimeAsync(2000)
  expect(statuses.agentStatusOf('p')).toBe('idle')
  expect(told).toEqual(['unanswered silent'])
})

it('a prompt that waited until the conversation was shorter begins a turn, which may go on in the background', () => {
  runtime.attach('p', CLAUDE_PANE)
  claudeHook('PreCompact', { source: 'manual' })
  runtime.claudeCompacts('p')
  show('claude', NEW_CLAUDE.workingWithDraft.rows)
  wait(60_000)
  expect(claudeHook('UserPromptSubmit')).toMatchObject({ status: 'working', event: 'UserPromptSubmit' })
  claudeHook('Stop', { hasBackgroundWork: true })
  show('claude', NEW_CLAUDE.suggestion.rows)
  wait(60_000)
  expect([statuses.agentStatusOf('p'), told]).toEqual(['working', []])
})

it.each([
  ['after a prompt that a hook has refused', () => {}, NEW_CLAUDE.suggestion.rows, ['idle ClaudeScreen']],
  ['after it was stopped from a phone', () => {}, CLAUDE.interrupted, ['idle Interrupted']],
  ['in the middle of its work', () => {}, CLAUDE.working, []],
  ['beside a draft, with less motion, before the service answers', () => {}, still(), []],
  ['as before, beside a notice', () => {}, still(NOTICE), []],
  ['until its failed turn is continued', () => (takesFailures = true), NEW_CLAUDE.failed.rows, []],
  [
    'while agents work in the background',
    () => claudeHook('Stop', { hasBackgroundWork: true }),
    NEW_CLAUDE.suggestion.rows,
    [],
  ],
  [
    'while an agent works on that an earlier run has left in the background',
    () => {
      statuses.clearAgentStatus('p')
      claudeHook('PreToolUse', { subagent: true })
    },
    NEW_CLAUDE.suggestion.rows,
    [],
  ],
])('Claude Code stands still %s', async (_when, happen, rows, expected) => {
  runtime.attach('p', CLAUDE_PANE)
  claudeHook('UserPromptSubmit')
  happen()
  show('claude', rows)
  wait(4000)
  expect(events()).toEqual([])
  await vi.advanceTimersByTimeAsync(2000)
  expect(events()).toEqual(expected)
})

it('Claude Code works on when a prompt has waited for the turn before it, whose end its hooks may hold up', () => {
  runtime.attach('p', CLAUDE_PANE)
  const works = (ms: number) => {
    for (let shownFor = 0; shownFor < ms; shownFor += 100) {
      show('claude', CLAUDE.working)
      wait(100)
    }
  }
  for (const event of ['UserPromptSubmit', 'UserPromptSubmit', 'Stop']) claudeHook(event)
  works(1000)
  show('claude', CLAUDE.ready)
  wait(2000)
  expect(statuses.agentStatusOf('p')).toBe('idle')
  works(2000)
  expect(events()).toEqual(['working ClaudeScreen'])
  claudeHook('Stop')
  show('claude', CLAUDE.ready)
  wait(10_000)
  expect(statuses.agentStatusOf('p')).toBe('idle')
  expect(told).toEqual([])
})

it('reads turns and questions of Claude Code from its screen where its hooks do not run', async () => {
  const course = async (happen: () => void) => {
    runtime.forget('p')
    statuses.forget('p')
    runtime.attach('p', CLAUDE_PANE)
    published = []
    happen()
    show('claude', NEW_CLAUDE.suggestion.rows)
    runtime.input('p', '\r')
    for (const rows of [NEW_CLAUDE.models.rows, named.rows, overwrite.rows]) {
      show('claude', rows)
      wait(2000)
    }
    runtime.input('p', '1')
    show('claude', named.rows)
    wait(2000)
    show('claude', NEW_CLAUDE.suggestion.rows)
    await vi.advanceTimersByTimeAsync(6000)
    return events()
  }
  const turn = ['working ClaudeScreen', 'waiting ClaudeScreen', 'working PermissionAnswered', 'idle ClaudeScreen']
  expect(await course(() => {})).toEqual(turn)
  expect(told).toEqual(['askedUnheard', 'unanswered silent'])
  told = []
  expect(await course(() => (unheard = { id: '1', text: 'Готово' }))).toEqual(turn)
  expect(told).toEqual(['askedUnheard', 'heard Готово'])
  expect(await course(() => runtime.claudeReported('p'))).toEqual([])
})

it('notes the session of a Claude Code without hooks as each turn begins, also right behind the one before', () => {
  const takeTurn = () => {
    show('claude', named.rows)
    wait(2000)
    show('claude', NEW_CLAUDE.suggestion.rows)
    wait(1000)
  }
  runtime.attach('p', CLAUDE_PANE)
  takeTurn()
  takeTurn()
  expect(sessionsNoted).toBe(2)
  runtime.claudeReported('p')
  takeTurn()
  expect(sessionsNoted).toBe(2)
})

it('believes the plugin of OpenCode also after the clock was set back', () => {
  runtime.attach('p', OPENCODE_PANE)
  plugin('session.execution.started', { ts: 999_000 })
  vi.setSystemTime(500_000)
  plugin('session.execution.interrupted', { ts: 499_000 })
  expect(statuses.agentStatusOf('p')).toBe('idle')
})

it('leaves a failed turn of OpenCode working while it is tried again, and says why another waits', () => {
  runtime.attach('p', OPENCODE_PANE)
  plugin('session.execution.started')
  const failed = { errorType: 'provider.transport', message: 'нет сети' }
  takesFailures = true
  plugin('session.execution.failed', failed)
  expect(statuses.agentStatusOf('p')).toBe('working')
  takesFailures = false
  plugin('session.execution.failed', failed)
  expect(statuses.agentStatusEventOf('p')).toMatchObject({ status: 'waiting', error: 'Ход оборвался ошибкой API' })
  plugin('session.execution.failed', { errorType: 'provider.quota', message: 'всё' })
  expect(statuses.agentStatusEventOf('p')).toMatchObject({ status: 'waiting', error: 'Кончилась квота провайдера' })
  expect(told).toEqual([
    'prompted',
    ...Array(2).fill('failure нет сети unreachable'),
    'unanswered failed',
    'opencodeLimit всё',
    'unanswered failed',
  ])
})

it('tries an answer of Codex again whose connection broke, and tells of one that the service keeps back', () => {
  runtime.attach('p', { agent: 'codex' })
  statuses.handleCodexStatus('p', 'working')
  takesFailures = true
  runtime.onCodexNetFailure('p', 'stream disconnected before completion: stream closed')
  expect(statuses.agentStatusOf('p')).toBe('working')
  const reason = 'Incomplete response returned, reason: content_filter'
  runtime.onCodexNetFailure('p', `stream disconnected before completion: ${reason}`)
  const error = expect.stringContaining('фильтр сервиса')
  expect(statuses.agentStatusEventOf('p')).toMatchObject({ status: 'waiting', error })
  expect(told).toEqual(['failure stream disconnected before completion: stream closed mid-stream', 'unanswered failed'])
})

it.each([
  ['could not be typed', true, { status: 'waiting', error: 'Ход оборвался ошибкой API' }],
  ['is no longer needed, since the human goes on himself', false, { status: 'idle' }],
] as const)('OpenCode works no more when its continue %s', (_, undelivered, record) => {
  runtime.attach('p', OPENCODE_PANE)
  plugin('session.execution.started')
  takesFailures = true
  plugin('session.execution.failed', { errorType: 'provider.transport', message: 'нет сети' })
  abandon?.(undelivered)
  expect(statuses.agentStatusEventOf('p')).toMatchObject(record)
  expect(told.at(-1)).toBe('unanswered failed')
})

it('leaves a program waiting whose Claude Code asks, until it is answered', () => {
  runtime.attach('p', AIDER_PANE)
  runtime.input('p', 'сделай\r')
  show('aider', ['Работаю'])
  wait(3000)
  show('aider', ['Работаю', '│ > Разрешить? │'])
  claudeHook('PermissionRequest')
  wait(60_000)
  expect(statuses.agentStatusOf('p')).toBe('waiting')
  runtime.input('p', '\r')
  show('aider', ['Работаю дальше'])
  expect(statuses.agentStatusOf('p')).toBe('working')
})

it('calls a program that reports nothing waiting while it asks, and not finished', () => {
  runtime.attach('p', { agent: 'custom', customCommand: 'gemini' })
  runtime.input('p', 'сделай файл\r')
  show('gemini', GEMINI.asking)
  wait(10_000)
  expect(events()).toEqual(['working Heuristic', 'waiting Heuristic'])
  expect(messages.at(-1)).toContain('Allow execution of [Shell]?')
  // It takes the number of an answer without an Enter.
  runtime.input('p', '1')
  show('gemini', GEMINI.ready)
  wait(4000)
  expect(events().slice(2)).toEqual(['working Heuristic', 'idle AgentTurnComplete'])
})

it('calls such a program waiting also when it asks before its first prompt', () => {
  const gemini = { agent: 'custom', customCommand: 'gemini' }
  runtime.attach('p', gemini)
  show('gemini', GEMINI.signIn)
  wait(10_000)
  expect(events()).toEqual(['waiting Heuristic'])
  runtime.input('p', '1')
  show('gemini', GEMINI.ready)
  wait(4000)
  expect(events().slice(1)).toEqual(['working Heuristic', 'idle Heuristic']) // an answer ends no turn
  runtime.forget('p')

  runtime.attach('p', gemini)
  runtime.input('p', '1. почини вход')
  show('gemini', [' > 1. почини вход', '   2. проверь'])
  wait(10_000)
  expect(events()).toHaveLength(3) // his own list
})

it('infers the turns of programs that report nothing', () => {
  runtime.attach('p', AIDER_PANE)
  const output = (ms: number, rows: string[]) => {
    for (let at = 0; at < ms; at += 1000) {
      show('aider', rows)
      wait(1000)
    }
  }
  output(2000, ['Добро пожаловать'])
  expect(events()).toEqual([]) // nobody has asked for anything

  runtime.input('p', 'привет\r')
  output(5000, ['Ответ: 42', '│ > Спросите ещё │'])
  wait(2400)
  expect(events()).toEqual(['working Heuristic'])
  wait(200)
  expect(events()).toEqual(['working Heuristic', 'idle AgentTurnComplete'])
  expect(published.at(-1)?.completion).toMatchObject({ text: 'Ответ: 42', agent: 'generic', heuristic: true })

  runtime.input('p', '\r')
  output(1000, ['│ > Спросите ещё │'])
  wait(10_000)
  expect(events().slice(2)).toEqual(['working Heuristic', 'idle Heuristic']) // too short for an answer

  runtime.input('p', '\r')
  output(3000, ['считаю'])
  wait(7900)
  expect(statuses.agentStatusOf('p')).toBe('working') // without an input line the silence must be longer
  wait(200)
  expect(statuses.agentStatusOf('p')).toBe('idle')
})
