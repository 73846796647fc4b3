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
  return entries.some((entry) => objectOrEmpty(entry).access === 'write') ? 'acceptEdits' : 'plan'
}

/** What the human has chosen in Codex since then, by the end of its session's file. */
export function codexChoices(lines: readonly string[], since: number): AgentOpts {
  const applied = lines.flatMap((line) => {
    if (!line.includes(SETTINGS)) return []
    const { timestamp, payload } = objectOrEmpty(parsedOrNothing(line))
    const settings = objectOrEmpty(objectOrEmpty(payload).thread_settings)
    const effort = textOrEmpty(settings.reasoning_effort)
    return [
      {
        at: Date.parse(textOrEmpty(timestamp)),
        model: textOrEmpty(settings.model),
        effort: HARNESS_CAPS.codex.efforts.some((known) => known === effort) ? effort : '',
        permissionMode: modeOf(settings),
        rights: JSON.stringify([settings.approval_policy, settings.approvals_reviewer, settings.permission_profile]),
      },
    ]
  })
  const last = applied.at(-1)
  if (!last || !(last.at >= since)) return {}
  // Only what differs was chosen: the rest may be the user's defaults, which the pane follows.
  const before = applied.findLast(({ at }) => at < since) ?? applied[0] ?? last
  return {
    ...((last.model !== before.model || last.effort !== before.effort) && { model: last.model, effort: last.effort }),
    ...(last.rights !== before.rights && { permissionMode: last.permissionMode }),
  }
}
