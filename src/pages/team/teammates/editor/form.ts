import type { AppSettings } from '#shared/programs/settings'
import type { AgentEffort, AgentSpec, TeammateAgent } from '#shared/team/teammates'
import { DEFAULT_FACE } from '../face/faces.ts'

/** What the user can change of an agent. The empty text: the program decides. */
export type AgentForm = Omit<
  TeammateAgent,
  'id' | 'home' | 'model' | 'effort' | 'pinned' | 'createdAt' | 'updatedAt'
> & {
  model: string
  effort: AgentEffort | ''
}

export const MEMORY_BUDGET = { min: 500, max: 20_000, step: 500 }

/** `project`: the folder of the open workspace. A new agent shall know it: most tasks are about the user's work. */
export function fromAgent(
  agent: TeammateAgent | undefined,
  settings: Pick<AppSettings, 'agentsDefaultAccess'>,
  project: string | undefined,
): AgentForm {
  return {
    name: agent?.name ?? '',
    face: agent?.face ?? DEFAULT_FACE,
    engine: agent?.engine ?? 'claude',
    brief: agent?.brief ?? '',
    places: agent?.places ?? (project ? [project] : []),
    model: agent?.model ?? '',
    effort: agent?.effort ?? '',
    access: agent?.access ?? settings.agentsDefaultAccess,
    memoryBudgetTokens: agent?.memoryBudgetTokens ?? 4000,
    canMessageAgents: agent?.canMessageAgents ?? true,
    canRunRoutines: agent?.canRunRoutines ?? true,
    writeSkills: agent?.writeSkills ?? true,
  }
}

const same = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b)

/** The edits that change anything: what another window or the main process has stored meanwhile may be the same. */
export function realEdits(edits: Partial<AgentForm>, base: AgentForm): Partial<AgentForm> {
  const fields = Object.entries(edits) as [keyof AgentForm, unknown][]
  const real = fields.filter(([name, value]) => !same(value, base[name]))
  return real.length === fields.length ? edits : Object.fromEntries(real)
}

/** A field without a value is sent all the same: it clears the stored one. */
export const toSpec = (form: AgentForm): AgentSpec => ({
  ...form,
  model: form.model || undefined,
  effort: form.effort || undefined,
})
