import { expect, it, test } from 'vitest'
import { blockingDialog } from './blocking-dialog.ts'
import {
  claudeBusy,
  claudeInputBox,
  claudeInputEmpty,
  claudeInterrupted,
  claudePromptReady,
  claudeRunsHooks,
  claudeTurnStopped,
} from './claude.ts'
import {
  codexGoalStopped,
  codexInputEmpty,
  codexLastEnter,
  codexNetFailure,
  codexQueued,
  codexScreenStatus,
} from './codex.ts'
import { genericPromptReady, screenTail } from './generic.ts'
import { asksAboutLimit } from './limit-notice.ts'
import { codexFailureKind, netFailureKind } from './net-failure.ts'
import { opencodeInputEmpty, opencodeScreenStatus, opencodeTerminalTitle } from './opencode.ts'
import { asksForTrust, shownQuestion } from './question.ts'
import { CLAUDE, CODEX, NEW_CLAUDE, OPENCODE } from './recorded.ts'

it.each([
  ['ready', 'idle'],
  ['draft', 'idle'],
  ['working', 'working'],
  ['asking', 'waiting'],
  ['askingForTool', 'waiting'],
  ['serverAsks', 'waiting'],
  ['serverSendsToPage', 'waiting'],
  ['hooks', 'waiting'],
  ['trust', 'waiting'],
  ['update', 'waiting'],
  ['newModel', 'waiting'],
  ['openElsewhere', 'waiting'],
  ['login', 'waiting'],
  ['goalRests', 'waiting'],
  ['planned', 'waiting'],
  ['plannedNarrow', 'waiting'],
  ['goalAtLimit', 'idle'],
  ['failed', 'idle'],
  ['starting', undefined],
  ['withoutSession', undefined],
  ['heldBack', undefined],
  ['framed', 'idle'],
  ['hooksRun', 'working'],
  ['queued', 'working'],
  ['answering', 'working'],
  ['answeringVim', 'working'],
  ['queueing', 'working'],
] as const)('Codex: %s is %s', (screen, status) => {
  expect(codexScreenStatus(CODEX[screen])).toBe(status)
})

test.each([
  ["another vendor's model", '  qwen3-coder default · ~/…', '  ← for agents      ⚠ 2 · f2'],
  ['the folder in place of the model', '  ~/project · main', '  ← for agents ⚠ 2 warnings · f2 to view'],
  ["Vim's keys in place of the shortcuts", '  main', '  ← for agents               INSERT · ⚠ 2 warnings · f2 to view'],
])('Codex takes prompts below which it shows %s', (_, ...below) => {
  expect(codexScreenStatus(['› Ask Codex to do anything', '', ...below])).toBe('idle')
})

const QUEUE = `
• Working (12s • esc to interrupt)

• Messages to be submitted after next
  tool call
  ↳ таблицу не удаляй
• Queued follow-up inputs
  ↳ [Image #1] почему кнопка уехала?
  ↳ вставка

    слово
    …
  ↳ посмотри ещё раз внимательно на это
    место, please edit
    then edit README
      ↳ и почини
    shift+← edit last queued message

────────────────────────────────────────
› начало
  › конец
────────────────────────────────────────
  GPT-6-Sol default fast · ~/project ·
  Починить вход
  tab to queue message`.split('\n')

it.each([
  [
    'several',
    QUEUE,
    [
      'таблицу не удаляй',
      '[Image #1] почему кнопка уехала?',
      'вставка слово …',
      'посмотри ещё раз внимательно на это место, please edit then edit README ↳ и почини',
    ],
  ],
  [
    'one while a command is begun',
    CODEX.queued.toSpliced(-6, 0, '› /model  choose what model to use'),
    ['думай 2', 'а потом 3'],
  ],
  ['none in an answer', CODEX.answering.toSpliced(2, 0, '    ↳ вход', '  ↳ выход'), []],
  ['none', CODEX.working, []],
  ['none after the turn', CODEX.ready, []],
  ['nobody knows what behind a question', CODEX.asking, undefined],
  ['nobody knows what behind a list', CODEX.choosing, undefined],
  ['nobody knows what behind marks', CODEX.marking, undefined],
  ['nobody knows what before its input line is drawn', ['› думай 2', '', ...QUEUE.slice(0, 6)], undefined],
])('Codex shows what waits for the end of its turn: %s', (_, screen, queued) => {
  expect(codexQueued(screen)).toEqual(queued)
})

it('takes no option of a list for a question of Codex, and a question before all else', () => {
  const offer = ['Would you like to run it on production now?', '', '  1. Yes, proceed', '  2. No, leave it', '']
  for (const state of ['ready', 'draft', 'framed'] as const)
    expect(codexScreenStatus([...offer, ...CODEX[state]])).toBe('idle')
  expect(codexScreenStatus([...CODEX.working.slice(2), ...CODEX.asking.slice(-6)])).toBe('waiting')
})

it('finds the failure right above the input line of Codex only', () => {
  const text = 'stream disconnected before completion: error sending request for url'
  expect(codexNetFailure(CODEX.failed)).toBe(text)
  expect(codexNetFailure(CODEX.ready)).toBeUndefined()
  expect(codexNetFailure([`■ ${text}`, 'a', 'b', 'c', ...CODEX.draft])).toBeUndefined()
  expect(codexNetFailure([`■ ${text}`, '› ещё раз', '• Готово', ...CODEX.draft])).toBeUndefined()
})

it.each([
  ['ready', true, true],
  ['draft', true, false],
  ['longDraft', true, false],
  ['working', false, true],
  ['asking', false, null],
  ['interrupted', true, true],
  ['trust', false, null],
] as const)('Claude Code: %s takes a prompt: %s, its input line is empty: %s', (screen, ready, empty) => {
  expect(claudePromptReady(CLAUDE[screen])).toBe(ready)
  expect(claudeInputEmpty(CLAUDE[screen], CLAUDE[screen])).toBe(empty)
  expect(claudeInputBox(CLAUDE[screen])).toBe(empty !== null)
})

it.each([
  ['suggestion', undefined, true, false],
  ['nextStep', undefined, true, false],
  ['failed', undefined, true, false],
  ['failedWithoutColours', undefined, true, false],
  ['named', 'working', true, false],
  ['longName', undefined, true, false],
  ['workingWithDraft', 'working', false, false],
  ['secondLine', undefined, false, false],
  ['shellMode', undefined, false, false],
  ['besideQuestion', 'waiting', false, false],
  ['clearedBesideQuestion', 'waiting', true, false],
  ['refused', undefined, true, true],
  ['afterRefusal', undefined, true, false],
  ['stoppedAnswer', undefined, false, true],
  ['declined', undefined, true, true],
  ['style', 'waiting', null, false],
  ['trust', 'waiting', null, false],
  ['key', 'waiting', null, false],
  ['autoMode', 'waiting', null, false],
  ['userQuestion', 'waiting', null, false],
  ['overwrite', 'waiting', null, false],
  ['models', 'waiting', null, false],
] as const)('Claude Code 2.1.358: %s is %s, its box is empty: %s, its turn was stopped: %s', (screen, ...expected) => {
  const { rows, undimmed } = NEW_CLAUDE[screen]
  expect([claudeBusy(rows), claudeInputEmpty(rows, undimmed), claudeTurnStopped(rows)]).toEqual(expected)
})

it.each([
  ['✶ Forming… (running Stop hooks… 1/2 · 5s · ↓ 1 tokens)', true],
  ['· Wrangling… (Проверяю тесты… 1/3 · 4s)', true],
  ['✻ Thinking… (5s · ↓ 1 tokens · thought for 1s)', false],
  // With "Reduce motion".
  ['● Forming… (running Stop hooks… 1/2 · 5s · ↓ 1 tokens)', true],
  ['● Thinking… (5s · ↓ 1 tokens)', false],
])('Claude Code with %s has only hooks left to run: %s', (line, expected) => {
  const rows = NEW_CLAUDE.workingWithDraft.rows.map((row) => (/^[✻✽✶✢·*]/.test(row) ? line : row))
  expect(rows).toContain(line)
  expect([claudeBusy(rows), claudeRunsHooks(rows)]).toEqual(['working', expected])
})

it('Claude Code works also where a status line of several rows stands above the only sign of that', () => {
  const { rows } = NEW_CLAUDE.clearedBesideQuestion
  const box = rows.slice(rows.findIndex((row) => /^─+$/.test(row)))
  expect(claudeBusy(['● Sprouting…', '', ...box.toSpliced(3, 0, '  main', '  42 %', '  Opus')])).toBe('working')
})

it.each([
  ['● Sprouting… (1m 2s · ↓ 1 tokens)', 'working'],
  ['● Убрал старые тесты, снимки… (12 файлов)', undefined],
])('a line with the mark of answers tells of work by its time alone: %s', (line, expected) => {
  const { rows } = NEW_CLAUDE.workingWithDraft
  const shown = rows.map((row) => (/^[✻✽✶✢·*]/.test(row) ? line : row))
  expect(shown).toContain(line)
  expect(claudeBusy(shown)).toBe(expected)
})

it('knows a question of Claude Code beside an empty box, whatever it asks', () => {
  const { rows } = NEW_CLAUDE.clearedBesideQuestion
  expect(claudeBusy(rows.map((row) => row.replace('Do you want to proceed?', 'Какой цвет?')))).toBe('waiting')
})

it('takes no answer about the choices of Codex for its question', () => {
  const answer = ['• Codex asks:', '  1. Resume goal', '  2. Leave paused']
  expect(codexScreenStatus([...answer, ...CODEX.framed])).toBe('idle')
})

it('tells the dim hint of Codex from a draft', () => {
  const undimmed = CODEX.framed.map((row) => row.replace(' Ask Codex to do anything', ''))
  expect(codexInputEmpty(CODEX.framed, undimmed)).toBe(true)
  expect(codexInputEmpty(CODEX.framed, CODEX.framed)).toBe(false)
  expect(codexInputEmpty(CODEX.ready, CODEX.ready)).toBe(true)
  expect(codexInputEmpty(['›', '  вторая строка'], ['›', '  вторая строка'])).toBe(false)
  expect(codexInputEmpty(CODEX.searching, undimmed)).toBeNull()
  expect(codexInputEmpty([...CODEX.framed, '  reverse-i-search:'], undimmed)).toBeNull()
  expect(codexInputEmpty(CODEX.choosing, CODEX.choosing)).toBeNull()
  expect(codexInputEmpty(CODEX.marking, CODEX.marking)).toBeNull()
  expect(codexInputEmpty(CODEX.goalRests, CODEX.goalRests)).toBeNull()
  expect(codexInputEmpty(CODEX.plannedNarrow, CODEX.plannedNarrow)).toBeNull()
  const rule = '─'.repeat(30)
  const line = [rule, '› Ask Codex to do anything', rule]
  const isBeside = (left: string[], right: string[]) => {
    const rows = left.map((row, at) => `${row.padEnd(rule.length)}│${right[at]}`)
    return codexInputEmpty(rows, rows)
  }
  expect([isBeside(line, ['', '›', '']), isBeside(['', '›', ''], line)]).toEqual([null, null])
  // Both are dim while text is selected.
  const selected = CODEX.framed.with(-1, '  ^c copy · enter copy & follow · esc clear')
  expect(codexInputEmpty(selected, undimmed)).toBe(true)
  const draft = selected.map((row) => row.replace('Ask Codex to do anything', 'черновик'))
  expect(codexInputEmpty(draft, undimmed)).toBe(false)
})

it.each([
  [[], undefined],
  [['  вторая строка'], undefined],
  [[''], 'kept'],
  [['  вторая строка', ''], 'kept'],
])('what Codex made of an Enter, with %j below the first line of its box: %s', (more, fate) => {
  const input = CODEX.framed.findLastIndex((row) => row.startsWith('›'))
  expect(codexLastEnter(CODEX.framed.toSpliced(input + 1, 0, ...more))).toBe(fate)
  expect(codexLastEnter(CODEX.heldBack)).toBe('taken')
})

it.each([
  [[...CODEX.starting, ...CODEX.asking], 'Would you like to run the following command? $ ls'],
  [
    CODEX.askingForTool,
    'Allow the yelto-browser MCP server to run tool "browser_navigate"? url: http://localhost:3000',
  ],
  [CODEX.serverAsks, 'Server: notes В какой календарь записать? Календарь'],
  [CODEX.goalRests, 'Resume paused goal?'],
  [CODEX.planned, 'Implement this plan?'],
  [OPENCODE.asking, '△ Permission required $ ls'],
  [NEW_CLAUDE.key.rows, 'Do you want to use this API key?'],
  [CODEX.ready, ''],
])('finds the words of a question: %#', (rows, question) => {
  expect(shownQuestion(rows)).toBe(question)
})

it('takes a choice between two rules for no input box', () => {
  expect(claudeInputBox(['───', '❯ 1. Yes', '───'])).toBe(false)
})

it('sees the mark of a stopped turn', () => {
  expect(claudeInterrupted(CLAUDE.interrupted)).toBe(true)
  expect(claudeInterrupted([...CLAUDE.interrupted, '', ''])).toBe(true)
  expect(claudeInterrupted(['● Interrupted the download'])).toBe(false)
})

it.each([
  ['starting', undefined],
  ['ready', 'idle'],
  ['working', 'working'],
  ['asking', 'waiting'],
  ['stopping', 'working'],
  ['retrying', 'working'],
  ['low', 'idle'],
  ['narrow', 'idle'],
  ['narrowWorking', 'working'],
  ['menu', undefined],
] as const)('OpenCode: %s is %s', (screen, status) => {
  expect(opencodeScreenStatus(OPENCODE[screen])).toBe(status)
})

it.each([
  ['ready', true],
  ['placeholder', true],
  ['low', true],
  ['sidePanel', true],
  ['draft', false],
  ['secondLine', false],
  ['shellMode', false],
  ['list', null],
  ['searchedList', null],
  ['help', null],
  ['asking', null],
] as const)('OpenCode: the box of %s is empty: %s', (screen, empty) => {
  expect(opencodeInputEmpty(OPENCODE[screen])).toBe(empty)
})

test.each([
  ['hit usage limits', 'limit'],
  ['stalled', 'network'],
  // by the user
  ['paused', undefined],
])('the goal of Codex that is %s has been stopped by %s', (how, stop) => {
  const rows = CODEX.goalAtLimit.map((row) => row.replace('hit usage limits', how))
  expect(codexGoalStopped(rows)).toBe(stop)
})

test.each([
  [CODEX.goalRests, true],
  [CODEX.outOfCredits, true],
  [CODEX.goalAtLimit, false],
  [CODEX.planned, false],
  [CODEX.asking, false],
])('after the reset of a limit Escape may close what covers the input line: %#', (rows, may) => {
  expect(asksAboutLimit(rows)).toBe(may)
})

test('a dialog blocks typing, an input line never does', () => {
  expect(blockingDialog(CLAUDE.trust.join('\r\n'))).toBe(true)
  expect(blockingDialog(CODEX.hooks.join('\n'))).toBe(true)
  expect(blockingDialog(CODEX.newModel.join('\n'))).toBe(true)
  const style = NEW_CLAUDE.style.rows
  expect(blockingDialog([...style, ...Array(40).fill('')].join('\n'))).toBe(true)
  expect(blockingDialog(style.slice(-10).join('\n'))).toBe(true)
  expect(blockingDialog(['Do you trust me?', ...CLAUDE.ready].join('\n'))).toBe(false)
  expect(blockingDialog(['Please log in to continue', ...CODEX.ready].join('\n'))).toBe(false)
})

const plainQuestion = [' Do you trust the files in this folder?', '', ' ❯ 1. Yes', '   2. No (Esc)']

test.each([
  ...[CLAUDE.trust, NEW_CLAUDE.trust.rows, CODEX.trust, CODEX.hooks, plainQuestion].map(
    (rows) => [true, rows] as const,
  ),
  ...[CLAUDE.asking, CODEX.asking, CLAUDE.ready, CODEX.ready].map(
    (rows) => [false, [...plainQuestion, ...rows]] as const,
  ),
])('a question about trust: %s', (isOne, rows) => {
  expect(asksForTrust(rows)).toBe(isOne)
})

it.each([
  ['OC | Починить вход…', 'Починить вход'],
  ['OC | New session - 2026', undefined],
  ['OC | ', undefined],
  ['zsh', undefined],
])('the title %j names the conversation %j', (raw, title) => {
  expect(opencodeTerminalTitle(raw)).toBe(title)
})

it('leaves of a screen what the program said', () => {
  const screen = ['╭────╮', '│ Привет │', '╰────╯', '', 'Готово: 42  ', '  строка 2', '────', '│ > │', '> черновик']
  expect(screenTail(screen)).toBe('Привет\nГотово: 42\n  строка 2')
  expect(screenTail(screen, 1)).toBe('строка 2')
  expect(screenTail(['╭───╮', '│ ❯ │', '╰───╯', '>'])).toBe('')
  expect(genericPromptReady(['Готово', '│ > Введите запрос │'])).toBe(true)
  expect(genericPromptReady(['Готово', '->'])).toBe(false)
})

it.each([
  ['API Error: Unable to connect to API (ConnectionRefused)', 'unreachable'],
  ['Can’t reach the API server', 'unreachable'],
  ['Connection closed mid-response. The response above may be incomplete.', 'mid-stream'],
  ['Unable to connect to API: self-signed certificate', undefined],
  ['API Error: 400 invalid request', undefined],
  ['', undefined],
])('%j is a failure of the kind %s', (text, kind) => {
  expect(netFailureKind(text)).toBe(kind)
})

it.each([
  ['stream disconnected before completion: incomplete response', 'mid-stream'],
  ['stream disconnected before completion: error sending request for url', 'unreachable'],
  ['stream disconnected before completion: operation timed out', 'unreachable'],
])('Codex: %j is %s', (text, kind) => {
  expect(codexFailureKind(text)).toBe(kind)
})
