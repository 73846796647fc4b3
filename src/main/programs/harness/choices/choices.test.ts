import { appendFileSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import { createEvents } from '#shared/base'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { setPaneHarness } from '../pane-harness.ts'
import { OPENCODE } from '../screens/recorded.ts'
import { claudeChoices, claudeMode } from './claude.ts'
import { codexChoices } from './codex.ts'
import { createOpencodeChoices, modelShown, opencodeChoiceOf } from './opencode.ts'
import { createProgramChoices } from './program-choices.ts'

const at = (minute: number) => `2026-12-28T14:0${minute}:00.000Z`
const SINCE = Date.parse(at(2))

const said = (minute: number, content: string) =>
  JSON.stringify({ type: 'user', timestamp: at(minute), message: { role: 'user', content } })
const output = (text: string) => `<local-command-stdout>${text}</local-command-stdout>`
const command = (args: string) =>
  `<command-name>/model</command-name>\n            <command-message>model</command-message>\n            <command-args>${args}</command-args>`

test.each([
  [
    'from the list',
    [said(3, command('')), said(3, output('Set model to `Haiku 5.5` and saved as your default for new sessions'))],
    { model: 'haiku' },
  ],
  ['for this session', [said(3, output('Set model to `Opus 5.6` for this session only'))], { model: 'opus' }],
  [
    'with a longer context',
    [said(3, output('Set model to \x1b[1mSonnet 4.5 (1M context)\x1b[22m'))],
    { model: 'sonnet[1m]' },
  ],
  [
    'by its full name',
    [said(3, command('claude-opus-4-1')), said(3, output('Set model to Opus 4.1'))],
    { model: 'claude-opus-4-1' },
  ],
  [
    'the default',
    [said(3, command('default')), said(3, output('Set model to `Opus 5.6 (default)` and saved as your default'))],
    { model: '' },
  ],
  [
    'an effort',
    [said(3, output('Set effort level to high (saved as your default for new sessions): Thorough'))],
    { effort: 'high' },
  ],
  ['no effort', [said(3, output('Effort level set to auto'))], { effort: '' }],
  ['nothing: the question was declined', [said(3, output('Kept model as Sonnet 5.6'))], {}],
  ['nothing since then', [said(1, output('Set model to `Haiku 5.5`'))], {}],
  ['nothing: somebody only wrote so', [said(3, 'Set model to `Haiku 5.5`')], {}],
])('what was chosen in Claude Code: %s', (_name, lines, chosen) => {
  expect(claudeChoices(['cut off"}', ...lines, ''], SINCE)).toEqual(chosen)
})

const RULE = '─'.repeat(24)
test.each([
  ['  ⏸ manual mode on · ? for', 'default'],
  ['  ⏵⏵ accept edits on ·', 'acceptEdits'],
  ["  ⏵⏵ don't ask on · ←…", 'dontAsk'],
  ['  Press Ctrl-C again to exit', undefined],
])('the line below the box %j means %s', (line, mode) => {
  expect(claudeMode([RULE, '❯ ', RULE, line])).toBe(mode)
  // The same words in an answer.
  expect(claudeMode(['● ⏵⏵ bypass permissions on', RULE, '❯ ', RULE, line])).toBe(mode)
})

const managed = (access: string) => ({
  type: 'managed',
  file_system: { entries: [{ access: 'read' }, { access }] },
})
const PLANS = { collaboration_mode: { mode: 'plan' } }
const settings = (minute: number, more: object = {}) =>
  JSON.stringify({
    timestamp: at(minute),
    type: 'event_msg',
    payload: {
      type: 'thread_settings_applied',
      thread_settings: {
        model: 'gpt-6-sol',
        approval_policy: 'on-request',
        approvals_reviewer: 'user',
        permission_profile: { type: 'disabled' },
        ...more,
      },
    },
  })

test.each([
  [
    'a model with its effort',
    { model: 'gpt-6-luna', reasoning_effort: 'medium' },
    { model: 'gpt-6-luna', effort: 'medium' },
  ],
  ['full rights', { approval_policy: 'never' }, { permissionMode: 'bypassPermissions' }],
  ['the project to write in', { permission_profile: managed('write') }, { permissionMode: 'acceptEdits' }],
  ['only to read', { permission_profile: managed('read') }, { permissionMode: 'default' }],
  [
    'rights for which no mode stands, so that Codex keeps them itself',
    { permission_profile: managed('write'), approvals_reviewer: 'auto_review' },
    { permissionMode: '' },
  ],
  ['nothing new', {}, {}],
  ['nothing: it plans, with an effort of its own', { reasoning_effort: 'medium', ...PLANS }, {}],
  [
    'a model while it plans',
    { model: 'gpt-6-luna', reasoning_effort: 'medium', ...PLANS },
    { model: 'gpt-6-luna', effort: '' },
  ],
])('what was chosen in Codex: %s', (_name, more, chosen) => {
  expect(codexChoices([settings(1), settings(3), settings(4, more)], SINCE)).toEqual(chosen)
  expect(codexChoices([settings(1, more)], SINCE)).toEqual({})
})

const used = (...ids: string[]) => ({
  recent: ids.map((id) => ({ providerID: id.slice(0, id.indexOf('/')), modelID: id.slice(id.indexOf('/') + 1) })),
})
test.each([
  ['second local', ['local/first', 'local/second'], 'local/second'],
  ['Claude Sonnet 4.5 Anthropic', ['anthropic/claude-sonnet-4-5-20250929'], 'anthropic/claude-sonnet-4-5-20250929'],
  ['Kimi K2 OpenRouter', ['router/moonshotai/kimi-k2'], 'router/moonshotai/kimi-k2'],
  ['GPT-5 Codex OpenAI', ['openai/gpt-5', 'openai/gpt-5-codex'], 'openai/gpt-5-codex'],
  ['Another', ['local/first'], undefined],
])('the model that OpenCode shows as "%s"', (shown, ids, id) => {
  expect(modelShown(shown, used(...ids))).toBe(id)
  // The default model, of which only a variant was chosen.
  expect(modelShown(shown, { variant: Object.fromEntries(ids.map((each) => [each, 'high'])) })).toBe(id)
})

test('a choice that Claude Code writes down late is taken over as well', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'choices-'))
  onTestFinished(() => removeFolder(folder))
  const file = join(folder, 'session.jsonl')
  // biome-ignore lint/suspicious/noExplicitAny: events of two sources
  const events = createEvents<any>('test')
  const inPage = vi.fn(async () => ({ ok: true }))
  let now = SINCE
  const after = (_ms: number, act: () => void) => systemClock.after(1, act)
  const terminals = { on: events.on, mirror: events, output: { launchOf: () => undefined } }
  createProgramChoices({ clock: { now: () => now, after }, terminals, transcriptOf: () => file, inPage } as never)
  setPaneHarness('p', { agent: 'claude' })
  events.emit('spawned', { options: { paneId: 'p' } })

  now = Date.parse(at(9))
  for (const [minute, effort] of [
    [3, 'low'],
    [4, 'high'],
  ] as const) {
    const told = `Set effort level to ${effort} (saved as your default for new sessions)`
    // Lines also hold times of other things.
    const snapshot = JSON.stringify({ type: 'file-history-snapshot', snapshot: { timestamp: at(8) } })
    appendFileSync(file, `${said(minute, output(told))}\n${snapshot}\n`)
    events.emit('screen', 'p', [`  ⎿  ${told}`], true)
    await vi.waitFor(() => expect(inPage).toHaveBeenLastCalledWith('setPaneOpts', expect.objectContaining({ effort })))
  }
})

test('folders that Claude Code was given for its session are there after a sleep, and after nothing else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'choices-'))
  onTestFinished(() => removeFolder(folder))
  const file = join(folder, 'session.jsonl')
  // biome-ignore lint/suspicious/noExplicitAny: events of two sources
  const events = createEvents<any>('test')
  let minute = 2
  const clock = {
    now: () => Date.parse(at(minute)),
    after: (_ms: number, act: () => void) => systemClock.after(1, act),
  }
  const terminals = { on: events.on, mirror: events, output: { launchOf: () => undefined } }
  const links = { paneSession: () => ({ sessionId: 'known' }) }
  let whileRead = () => {}
  const transcriptOf = () => {
    setImmediate(() => whileRead())
    return file
  }
  const choices = createProgramChoices({ clock, terminals, links, transcriptOf } as never)
  setPaneHarness('p', { agent: 'claude' })
  const start = () => {
    minute++
    events.emit('spawned', { options: { paneId: 'p' } })
  }
  const show = (text: string) => {
    const line = JSON.parse(said(minute, output(text.replaceAll(/\/\S+( b)?/g, '\x1b[1m$&\x1b[22m'))))
    appendFileSync(file, `${JSON.stringify({ ...line, rowSource: 'local' })}\n`)
    events.emit(
      'screen',
      'p',
      text.split('\n').map((row, index) => `  ${index ? ' ' : '⎿'}  ${row}`),
      true,
    )
  }
  const tell = async (text: string, expected: string[]) => {
    show(text)
    await vi.waitFor(() => expect(choices.foldersOf('p')).toEqual(expected))
  }
  start()
  const prompt = output('Added /secret as a working directory for this session')
  appendFileSync(file, `${said(minute, prompt)}\n`)
  await tell('Added /a b as a working directory for this session · /permissions to manage', ['/a b'])
  const added = ['/c', '/d'].map((each) => `Added directory ${each} to workspace for this session`)
  await tell(added.join('\n'), ['/a b', '/c', '/d'])
  events.emit('suspended', 'p')
  start()
  await tell('Removed directory /c from workspace', ['/a b', '/d'])
  events.emit('exited', { paneId: 'p' })
  start()
  await tell('Added /e as a working directory for this session', ['/e'])
  events.emit('suspended', 'p')
  events.emit('conversationChanged', 'p')
  expect(choices.foldersOf('p')).toEqual([])
  start()
  choices.sessionBegan('p', 'known')
  await tell('Added /f as a working directory for this session', ['/f'])
  minute++
  choices.sessionBegan('p', 'begun by hand')
  await tell('Added /g as a working directory for this session', ['/g'])
  await new Promise<void>((resolve) => {
    whileRead = () => {
      whileRead = () => {}
      events.emit('suspended', 'p')
      events.emit('conversationChanged', 'p')
      resolve()
    }
    show('Added /h as a working directory for this session')
  })
  start()
  await tell('Added /i as a working directory for this session', ['/i'])
})

test('what was chosen in OpenCode is kept until a turn begins with it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'choices-'))
  onTestFinished(() => removeFolder(folder))
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('YELTO_DATA_DIR', folder)
  vi.stubEnv('XDG_STATE_HOME', folder)
  mkdirSync(join(folder, 'opencode'))
  const last = { ...used('opencode/big-pickle', 'local/second'), variant: { 'local/second': 'high' } }
  writeFileSync(join(folder, 'opencode/model.json'), JSON.stringify(last))

  // biome-ignore lint/suspicious/noExplicitAny: events of two sources
  const events = createEvents<any>('test')
  const clock = { ...systemClock, after: (_ms: number, act: () => void) => systemClock.after(1, act) }
  const choices = createOpencodeChoices({ clock, terminals: { on: events.on, mirror: events } as never })
  setPaneHarness('p', { agent: 'custom', customCommand: 'opencode' })
  const show = (names: string) =>
    events.emit(
      'screen',
      'p',
      OPENCODE.ready.map((row) => row.replace('Build  big-pickle', names)),
      true,
    )

  // Without a key it was the program itself, which has only now loaded its session.
  show('Build · big-pickle Zen')
  show('Build · second local')
  events.emit('input', 'p', '\t')
  show('Plan · second local')
  const kept = (choice: object | undefined) => vi.waitFor(() => expect(opencodeChoiceOf('p')).toEqual(choice))
  await kept({ agent: 'plan', model: 'local/second', variant: 'high' })
  show('Plan · big-pickle Zen')
  await kept({ agent: 'plan', model: 'opencode/big-pickle' })
  choices.turnBegan('p')
  await kept(undefined)
})

test.each([
  ['taken away', 'bypassPermissions', ['auto', '', 'auto'], ['', 'bypassPermissions']],
  ['given', '', ['', 'auto', ''], []],
])('full rights that are %s in OpenCode', (_name, permissionMode, shown, taken) => {
  // biome-ignore lint/suspicious/noExplicitAny: events of two sources
  const events = createEvents<any>('test')
  const inPage = vi.fn(async () => ({ ok: true }))
  const output = { launchOf: () => ({ permissionMode }), noteLaunch: () => {} }
  const terminals = { on: events.on, mirror: events, output }
  createProgramChoices({ clock: systemClock, terminals, links: {}, transcriptOf: () => undefined, inPage } as never)
  setPaneHarness('p', { agent: 'custom', customCommand: 'opencode' })
  events.emit('spawned', { options: { paneId: 'p' } })
  for (const auto of shown) {
    const names = `Build ${auto}`.trim()
    const rows = OPENCODE.ready.map((row) => row.replace('Build  big-pickle', `${names} · first local`))
    events.emit('screen', 'p', rows, true)
  }
  const told = taken.map((mode) => ['setPaneOpts', { paneId: 'p', permissionMode: mode, restart: false, inUse: true }])
  expect(inPage.mock.calls).toEqual(told)
})

test('a Claude Code that has left its full rights to plan may be given them again after a sleep', () => {
  // biome-ignore lint/suspicious/noExplicitAny: events of two sources
  const events = createEvents<any>('test')
  const inPage = vi.fn(async () => ({ ok: true }))
  const terminals = { on: events.on, mirror: events, output: { launchOf: () => undefined } }
  const choices = createProgramChoices({ clock: systemClock, terminals, inPage } as never)
  setPaneHarness('p', { agent: 'claude' })
  const launch = (permissionMode: string, shown: string[]) => {
    const options = { paneId: 'p', permissionMode }
    const mayHaveAll = choices.mayHaveAllAgain(options)
    events.emit('spawned', { options })
    for (const mode of shown) events.emit('screen', 'p', [RULE, '❯ ', RULE, `  ${mode} on ·`], true)
    events.emit('suspended', 'p')
    return mayHaveAll
  }
  const [plan, all] = ['⏸ plan mode', '⏵⏵ bypass permissions']
  expect(launch('plan', [plan])).toBe(false)
  expect(launch('bypassPermissions', [all, plan])).toBe(false)
  expect(launch('plan', [plan])).toBe(true)
  // He approves the plan with full rights.
  expect(launch('plan', [plan, all])).toBe(true)
  expect(inPage).toHaveBeenLastCalledWith(
    'setPaneOpts',
    expect.objectContaining({ permissionMode: 'bypassPermissions' }),
  )
  expect(launch('bypassPermissions', [all, plan])).toBe(false)
  // In the pane's menu he has chosen others.
  expect(launch('acceptEdits', ['⏵⏵ accept edits', plan])).toBe(false)
  expect(launch('plan', [plan])).toBe(false)
})
