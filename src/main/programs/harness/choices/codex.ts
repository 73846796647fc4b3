import { objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { AgentOpts } from '#shared/window/state'

/** The screen shows that something was chosen. Any text may say so: what it is, only the session's file tells. */
export const CODEX_CHOSEN = /^• (?:Model changed|Permission|Reasoning)/

const SETTINGS = '"type":"thread_settings_applied"'

/**
 * The mode that starts Codex with these rights. Empty for others: a session that is resumed without any keeps those that
 * it had.
 */
function modeOf(settings: Record<string, unknown>): string {
  if (settings.approvals_reviewer !== 'user') return ''
  const { type, file_system: files } = objectOrEmpty(settings.permission_profile)
  if (type === 'disabled') return settings.approval_policy === 'never' ? 'bypassPermissions' : ''
  if (type !== 'managed' || settings.approval_policy !== 'on-request') return ''
  const { entries } = objectOrEmpty(files)
  if (!Array.isArray(entries)) return ''
  return entries.some((entry) => objectOrEmpty(entry).access === 'write') ? 'acceptEdits' : 'default'
}

const effortOf = (word: unknown): string =>
  HARNESS_CAPS.codex.efforts.some((known) => known === word) ? `${word}` : ''

/** What the human has chosen in Codex since then, by the end of its session's file. */
export function codexChoices(lines: readonly string[], since: number): AgentOpts {
  let effort: string | undefined
  const applied = lines.flatMap((line) => {
    if (!line.includes(SETTINGS)) return []
    const { timestamp, payload } = objectOrEmpty(parsedOrNothing(line))
    const settings = objectOrEmpty(objectOrEmpty(payload).thread_settings)
    // While it plans, Codex has an effort of its own, which nobody need have chosen.
    if (objectOrEmpty(settings.collaboration_mode).mode !== 'plan') effort = effortOf(settings.reasoning_effort)
    return [
      {
        at: Date.parse(textOrEmpty(timestamp)),
        model: textOrEmpty(settings.model),
        effort,
        permissionMode: modeOf(settings),
        rights: JSON.stringify([settings.approval_policy, settings.approvals_reviewer, settings.permission_profile]),
      },
    ]
  })
  const last = applied.at(-1)
  if (!last || !(last.at >= since)) return {}
  // Only what differs was chosen: the rest may be the user's defaults, which the pane follows.
  const before = applied.findLast(({ at }) => at < since) ?? applied[0] ?? last
  const { model, effort: lastEffort } = last
  const isOther = model !== before.model || lastEffort !== before.effort
  return {
    ...(isOther && { model, ...(lastEffort !== undefined && { effort: lastEffort }) }),
    ...(last.rights !== before.rights && { permissionMode: last.permissionMode }),
  }
}
