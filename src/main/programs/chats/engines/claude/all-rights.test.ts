import { expect, test } from 'vitest'
import { asksWithAllRights, mayAskByRule } from './all-rights.ts'

const SEVERAL = { decision_reason_type: 'subcommandResults' }
const SUGGESTED = { permission_suggestions: [{ type: 'addRules', behavior: 'allow' }] }
const withRule = { effective: { permissions: { ask: ['Bash(git push:*)'] } } }
const withoutRule = { effective: { permissions: { allow: ['Bash(ls:*)'] } } }

test.each<[what: string, request: object, settings: object, asks: boolean]>([
  ['a command', SUGGESTED, withRule, false],
  ['a dangerous command', { decision_reason_type: 'safetyCheck' }, withoutRule, true],
  ['a command under a rule', { decision_reason_type: 'rule' }, withRule, true],
  ['a nested one', { decision_reason_type: 'other', matched_ask_rule: { source: 'userSettings' } }, withRule, true],
  ['a loop', { decision_reason_type: 'other', permission_suggestions: [] }, withRule, false],
  ['several commands, one under a rule', SEVERAL, withRule, true],
  ['several commands beside a rule', { ...SEVERAL, ...SUGGESTED }, withRule, false],
  ['too many commands for a suggestion', SEVERAL, withoutRule, false],
  ['several commands in an older version', SEVERAL, {}, true],
])('with all rights, Claude Code asks about %s: %j, %j: %s', (_, request, settings, asks) => {
  expect(asksWithAllRights({ ...request }, mayAskByRule(settings))).toBe(asks)
})
