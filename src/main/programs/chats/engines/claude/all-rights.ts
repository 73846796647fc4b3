import { objectOrEmpty, onlyObjects, textOrEmpty } from '#shared/base'
import type { Fields } from '../fields.ts'

// What Claude Code asks also of a user who has given it all rights.

/** Given for a line with several commands. Each of them may have a reason of its own, which is not told. */
const SEVERAL = 'subcommandResults'
/** For these reasons it asks only while it lacks rights; for a rule or hook of the user, or for danger, in any case. */
const ORDINARY_REASONS: unknown[] = [undefined, 'other', SEVERAL, 'workingDir']

/** The user's rules by which it asks, as before each "git push". None are known of a version that doesn't tell its settings. */
export function askRulesOf(settings: unknown): string[] | undefined {
  const { effective } = objectOrEmpty(settings)
  const { ask } = objectOrEmpty(objectOrEmpty(effective).permissions)
  return effective ? (Array.isArray(ask) ? ask.map(textOrEmpty) : []) : undefined
}

/** Also true of a line that only has the rule's words in it: a card too many does less harm than one too few. */
function mayConcern(rule: string, { tool_name, input }: Fields): boolean {
  const line = textOrEmpty(objectOrEmpty(input).command).replace(/\s+/g, ' ')
  const [tool, commands = ''] = rule.split(/\((.*)\)$/s)
  return tool === tool_name && commands.split(/:?\*/).every((part) => line.includes(part.trim()))
}

/** `request`: as the program sends it. */
export function asksWithAllRights(request: Fields, rules: readonly string[] | undefined): boolean {
  const { decision_reason_type, matched_ask_rule, classifier_approvable, permission_suggestions } = request
  // Of a danger in a pipe only this is told: that no program may allow it.
  if (matched_ask_rule || classifier_approvable === false) return true
  if (!ORDINARY_REASONS.includes(decision_reason_type)) return true
  if (decision_reason_type !== SEVERAL || rules?.length === 0) return false
  // Where one of the commands falls under a rule, nothing could be allowed for good; but a pipe has suggestions for the others.
  return !rules || onlyObjects(permission_suggestions).length === 0 || rules.some((rule) => mayConcern(rule, request))
}
