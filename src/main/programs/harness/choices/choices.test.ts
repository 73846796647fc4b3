import { expect, test } from 'vitest'
import { claudeChoices, claudeMode } from './claude.ts'
import { codexChoices } from './codex.ts'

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
  ['only to read', { permission_profile: managed('read') }, { permissionMode: 'plan' }],
  [
    'rights for which no mode stands, so that Codex keeps them itself',
    { permission_profile: managed('write'), approvals_reviewer: 'auto_review' },
    { permissionMode: '' },
  ],
  ['nothing new', {}, {}],
])('what was chosen in Codex: %s', (_name, more, chosen) => {
  expect(codexChoices([settings(1), settings(3), settings(4, more)], SINCE)).toEqual(chosen)
  expect(codexChoices([settings(1, more)], SINCE)).toEqual({})
})
