import { objectOrEmpty, onlyObjects } from '#shared/base'
import type { Fields } from '../fields.ts'

// What Claude Code asks also of a user who has given it all rights.

/** That of a line with several commands: each may have one of its own, which is not told. */
const SEVERAL = 'subcommandResults'
/** With these it asks only for want of rights. For a rule or hook of the user, or for danger, it asks with all of them. */
const ORDINARY_REASONS: unknown[] = [undefined, 'other', SEVERAL, 'workingDir']

/** Whether rules of the user have it ask, as before each "git push". Versions that don't tell their settings may have some. */
export function mayAskByRule(settings: unknown): boolean {
  const { effective } = objectOrEmpty(settings)
  const { ask } = objectOrEmpty(objectOrEmpty(effective).permissions)
  return !effective || (Array.isArray(ask) && ask.length > 0)
}

/** `request`: as the program sends it. */
export function asksWithAllRights(request: Fields, hasRules: boolean): boolean {
  const { decision_reason_type, matched_ask_rule, permission_suggestions } = request
  if (matched_ask_rule || !ORDINARY_REASONS.includes(decision_reason_type)) return true
  // Where one of the commands falls under such a rule, there is nothing that could be allowed for good.
  return hasRules && decision_reason_type === SEVERAL && onlyObjects(permission_suggestions).length === 0
}
