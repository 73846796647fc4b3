import { expect, test } from 'vitest'
import { askRulesOf, asksWithAllRights } from './all-rights.ts'

const SEVERAL = { decision_reason_type: 'subcommandResults' }
const SUGGESTED = { permission_suggestions: [{ type: 'addRules', behavior: 'allow' }] }
const line = (command: string) => ({ ...SEVERAL, ...SUGGESTED, tool_name: 'Bash', input: { command } })
const rules = (...ask: string[]) => ({ effective: { permissions: { ask } } })
const withRule = rules('Bash(git push:*)')
const withoutRule = { effective: { permissions: { allow: ['Bash(ls:*)'] } } }

test.each<[what: string, request: object, settings: object, asks: boolean]>([
  ['a command', SUGGESTED, withRule, false],
  ['a dangerous command', { decision_reason_type: 'safetyCheck' }, withoutRule, true],
  [
    'a dangerous command in a pipe',
    { ...line('touch a && rm -rf ~ | tail -3'), classifier_approvable: false },
    withoutRule,
    true,
  ],
  ['an ordinary pipe', { ...line('echo a | tee .env'), classifier_approvable: true }, withoutRule, false],
  ['a command under a rule', { decision_reason_type: 'rule' }, withRule, true],
  ['a nested one', { decision_reason_type: 'other', matched_ask_rule: { source: 'userSettings' } }, withRule, true],
  ['a loop', { decision_reason_type: 'other', permission_suggestions: [] }, withRule, false],
  ['several commands, one under a rule', SEVERAL, withRule, true],
  ['a pipe with one under a rule', line('git add . && git  push 2>&1 | tail -3'), withRule, true],
  ['a pipe beside a rule', line('npm test 2>&1 | tail -3'), withRule, false],
  ['a pipe beside rules for other tools', line('npm test | tail -3'), rules('WebFetch', 'Edit(test/**)'), false],
  ['a pipe under a rule with a gap', line('npm run site:prod | tail -3'), rules('Bash(npm run *:prod)'), true],
  ['too many commands for a suggestion', SEVERAL, withoutRule, false],
  ['several commands in an older version', SEVERAL, {}, true],
])('with all rights, Claude Code asks about %s: %j, %j: %s', (_, request, settings, asks) => {
  expect(asksWithAllRights({ ...request }, askRulesOf(settings))).toBe(asks)
})
