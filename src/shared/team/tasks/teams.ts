import { isRecord } from '#shared/base'
import { CHAT_ENGINES, type ChatEngineId } from '#shared/programs/chats'
import { TEAM_MODES, type TeamMode, taskModel } from './modes.ts'
import type { TaskCreateInput } from './task.ts'

export interface TeamRole {
  id: string
  title: string
  instruction: string
  engine: ChatEngineId
  model?: string
  /** roles whose work must be done first */
  dependsOn: string[]
  readOnly: boolean
}

/** One node of a team's graph: a role, or a step that the system adds. */
export interface TeamStep extends TeamRole {
  taskId: string
  launched?: boolean
}

export interface TeamEvent {
  /** from 1 on, without gaps */
  seq: number
  at: number
  message: string
}

export const TEAM_STATES = ['queued', 'running', 'paused', 'done'] as const
export type TeamState = (typeof TEAM_STATES)[number]

export interface TeamRecord {
  /** also that of the task that integrates the results */
  id: string
  version: 1
  requestHash: string
  title: string
  mode: TeamMode
  state: TeamState
  parentTaskId: string
  steps: TeamStep[]
  createdAt: number
  updatedAt: number
  events: TeamEvent[]
  error?: string
  /** None of the tasks tells of that error. */
  hasOwnError?: boolean
}

export interface TeamCreateInput {
  /** of the task that integrates the results */
  task: TaskCreateInput
  mode: TeamMode
  roles: TeamRole[]
  /** The user has seen roles, dependencies and checks. */
  confirmed: boolean
}

const MOST_ROLES = 12
const ROLE_ID = /^[a-z][a-z0-9_-]{0,39}$/
/** The steps that the system adds to the roles. */
const RESERVED: readonly unknown[] = ['lead', 'judge', 'integrator']

const isFilled = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= most

const isEngine = (value: unknown): value is ChatEngineId => CHAT_ENGINES.some((engine) => engine === value)

function checkedRole(role: unknown, ids: ReadonlySet<unknown>, mode: TeamMode): TeamRole {
  const wrong = () => new Error('Некорректная роль команды')
  if (!isRecord(role)) throw wrong()
  const { id, title, instruction, engine, dependsOn, readOnly } = role
  if (typeof id !== 'string' || !ROLE_ID.test(id) || RESERVED.includes(id)) throw wrong()
  if (!isFilled(title, 120) || !isFilled(instruction, 10_000)) throw wrong()
  if (!isEngine(engine) || typeof readOnly !== 'boolean' || !Array.isArray(dependsOn)) throw wrong()
  const usable = dependsOn.every((other) => other !== id && ids.has(other))
  if (!usable || new Set(dependsOn).size < dependsOn.length) throw wrong()
  const model = taskModel(role.model)
  return {
    id,
    title: title.trim(),
    instruction: instruction.trim(),
    engine,
    ...(model && { model }),
    dependsOn: [...dependsOn],
    readOnly: mode === 'fusion' || readOnly,
  }
}

/** Takes away whoever waits for nobody that is left, until nobody can be taken. */
function hasCycle(roles: readonly TeamRole[]): boolean {
  let left = roles
  for (;;) {
    const ids = new Set(left.map((role) => role.id))
    const waiting = left.filter((role) => role.dependsOn.some((id) => ids.has(id)))
    if (waiting.length === left.length) return left.length > 0
    left = waiting
  }
}

export function validateTeamRoles(mode: unknown, roles: unknown): TeamRole[] {
  const known = TEAM_MODES.find((each) => each === mode)
  if (!known || !Array.isArray(roles) || roles.length < 1 || roles.length > MOST_ROLES) {
    throw new Error('Проверьте состав команды (1–12 ролей)')
  }
  const ids = new Set<unknown>(roles.map((role) => (isRecord(role) ? role.id : role)))
  if (ids.size < roles.length) throw new Error('Повторяющиеся роли')
  const checked = roles.map((role) => checkedRole(role, ids, known))
  if (hasCycle(checked)) throw new Error('Цикл зависимостей в команде')

  const independent = checked.every((role) => role.dependsOn.length === 0)
  if (known === 'swarm' && !(checked.length === 3 && independent && checked.every((role) => !role.readOnly))) {
    throw new Error('Swarm: три независимые роли реализации и ведущий')
  }
  if (known === 'fusion' && !([2, 3].includes(checked.length) && independent)) {
    throw new Error('Fusion: два или три независимых анализа')
  }
  return checked
}
