import { asEffort, asModel, safeChatId } from '#main/programs/chats'
import { type Form, fields, oneOf, onlyTexts, textOrEmpty } from '#shared/base'
import { type AgentAccess, normalizeChatEngine } from '#shared/programs/chats'
import { AGENT_ACCESS, type AgentFace, FACE_EYES, FACE_SHAPES, type TeammateAgent } from '#shared/team/teammates'

const MAX_PLACES = 20
const [LEAST_BUDGET, USUAL_BUDGET, LARGEST_BUDGET] = [500, 4000, 20_000]

/** What an agent gets whose record does not say it. */
export interface AgentDefaults {
  access: AgentAccess
}

const upTo = (length: number) => (value: unknown) => textOrEmpty(value).trim().slice(0, length)
const flagOr = (fallback: boolean) => (value: unknown) => (typeof value === 'boolean' ? value : fallback)
const time = (value: unknown) => (typeof value === 'number' && value > 0 ? value : Date.now())

/** Each part is checked alone: a wrong colour keeps a good shape. */
export const normalizeFace: Form<AgentFace> = fields<AgentFace>({
  shape: oneOf(FACE_SHAPES, 'round'),
  color: (value) => /^#[0-9a-f]{6}$/.exec(textOrEmpty(value).toLowerCase())?.[0] ?? '#5c8fff',
  eyes: oneOf(FACE_EYES, 'dots'),
})

function places(value: unknown): string[] {
  const given = onlyTexts(value).map(upTo(1000)).filter(Boolean)
  return [...new Set(given)].slice(0, MAX_PLACES)
}

function budget(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return USUAL_BUDGET
  return Math.min(LARGEST_BUDGET, Math.max(LEAST_BUDGET, Math.round(value)))
}

/** Any record in, a valid one out; without a valid id or a name there is none. The order is that of the file. */
export function normalizeAgent(raw: unknown, defaults: AgentDefaults, defaultHome: (id: string) => string) {
  const agent = fields<TeammateAgent>({
    id: (value) => (safeChatId(value) === textOrEmpty(value).trim() ? textOrEmpty(value).trim() : ''),
    name: upTo(60),
    face: normalizeFace,
    engine: normalizeChatEngine,
    brief: upTo(8000),
    home: upTo(1000),
    places,
    model: asModel,
    effort: (value) => asEffort(upTo(10)(value)),
    access: oneOf(AGENT_ACCESS, defaults.access),
    memoryBudgetTokens: budget,
    canMessageAgents: flagOr(true),
    canRunRoutines: flagOr(true),
    writeSkills: flagOr(true),
    pinned: (value) => value === true || undefined,
    createdAt: time,
    updatedAt: time,
  })(raw)
  if (!agent.id || !agent.name) return undefined
  return { ...agent, home: agent.home || defaultHome(agent.id) }
}
