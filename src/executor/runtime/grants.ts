import { isDeepStrictEqual } from 'node:util'
import { limitWays } from '#main/base/processes'
import { isRecord } from '#shared/base'
import { pathKey } from '#shared/platform'
import { programCan } from '#shared/programs/harness'
import type { ExecutorConfiguration, ExecutorSettings, TaskGrant } from '#shared/team/executor'
import { isUuid, type TaskRecord } from '#shared/team/tasks'

const MOST_GRANTS = 50
const MOST_GRANT = 500_000
/** The main process says every few seconds at the latest that it is there. */
const LEASE_MS = 15_000
/** Nobody tells when a VPN comes or goes, or when a way is open again: what a grant says of these holds only for a start. */
const FRESH_MS = 10_000

const isSame = (a: string, b: string) => pathKey(a) === pathKey(b)

function checkedGrant(value: unknown): TaskGrant {
  const wrong = () => new Error('Некорректное разрешение задачи')
  if (!isRecord(value)) throw wrong()
  const { taskId, root, plans, environment, background, needsVpn, choices } = value
  if (!isUuid(taskId) || typeof root !== 'string' || !root || typeof background !== 'boolean') throw wrong()
  if (typeof needsVpn !== 'boolean' || typeof choices !== 'string') throw wrong()
  if (!isRecord(plans) || !isRecord(environment) || JSON.stringify(value).length > MOST_GRANT) throw wrong()
  const fits = ([engine, plan]: [string, unknown]) =>
    programCan(engine, 'chats') && isRecord(plan) && isRecord(plan.env)
  if (!Object.entries(plans).every(fits)) throw new Error('Некорректная сетевая политика')
  return structuredClone(value) as unknown as TaskGrant
}

/** What the main process lets tasks use. Nothing of it is ever written down. */
export class Grants {
  /** When the main process was last heard of. */
  desktopSeenAt = Date.now()
  choicesMade?: number

  private readonly grants = new Map<string, TaskGrant>()
  /** By a clock that goes on while the computer sleeps. */
  private readonly grantedAt = new Map<string, number>()
  private chatSettings: Partial<ExecutorSettings> = {}
  private choices = ''
  private configurations = 0
  /** By a clock that nobody sets. After a sleep, which some systems count, the next sign of life renews it. */
  private desktopUntil = 0

  settings(): ExecutorSettings {
    // Before the first configuration there is no grant either, and so no chat that could need them.
    return this.chatSettings as ExecutorSettings
  }

  /** Takes all settings or none. Answers for which tasks what their programs were started with no longer holds. */
  configure({
    settings,
    grants = [],
    choices,
    configurations = 0,
    choicesMade,
    ways,
    path,
  }: Partial<ExecutorConfiguration>): (taskId: string) => boolean {
    const isSound = isRecord(settings) && Array.isArray(grants) && grants.length <= MOST_GRANTS
    if (!isSound || typeof choices !== 'string' || !(ways === undefined || Array.isArray(ways))) {
      throw new Error('Некорректная конфигурация исполнителя')
    }
    const checked = grants.map(checkedGrant)
    for (const { taskId, root } of checked) {
      const held = this.grants.get(taskId)
      if (held && !isSame(held.root, root)) throw new Error('Разрешение уже связано с другим проектом')
    }
    const areOthers = choices !== this.choices || configurations !== this.configurations
    const changed = checked.filter((grant) => !isDeepStrictEqual(grant, this.grants.get(grant.taskId)))
    this.chatSettings = structuredClone(settings)
    this.choices = choices
    this.configurations = configurations
    this.choicesMade = choicesMade
    for (const grant of checked) {
      this.grants.set(grant.taskId, grant)
      this.grantedAt.set(grant.taskId, Date.now())
    }
    this.desktopIsThere()
    limitWays(() => ways)
    if (path) process.env.PATH = path
    return (id) => areOthers || changed.some(({ taskId }) => taskId === id)
  }

  desktopIsThere(): void {
    this.desktopSeenAt = Date.now()
    this.desktopUntil = performance.now() + LEASE_MS
  }

  desktopHasGone(): void {
    this.desktopUntil = 0
  }

  /**
   * The user has chosen another route or login since, the services of the main process that it names are gone, or the VPN may
   * be. A proxy that is away for a moment makes none old: in place of it the next one might name the direct way.
   */
  isOutdated({ taskId, choices, needsVpn, plans }: TaskGrant): boolean {
    const isForNow = needsVpn || Object.values(plans).some(({ block }) => block)
    const isOld = isForNow && Date.now() - (this.grantedAt.get(taskId) ?? 0) > FRESH_MS
    return isOld || choices !== this.choices
  }

  /** The task needs the main process, and that isn't there. */
  mustWait({ background }: TaskGrant): boolean {
    return !background && performance.now() > this.desktopUntil
  }

  covers(id: string, root: string): boolean {
    const grant = this.grants.get(id)
    return grant !== undefined && isSame(grant.root, root)
  }

  /** The roles of a team use the grant of the task that integrates their results. */
  of({ id, ownerTeamId }: TaskRecord, tasks: readonly TaskRecord[]): TaskGrant {
    const owner = ownerTeamId || id
    const grant = this.grants.get(owner)
    const parent = tasks.find((task) => task.id === owner)
    if (!grant || !parent || !isSame(grant.root, parent.root)) {
      throw new Error('После перезапуска подтвердите окружение задачи в Desktop. Старые секреты не сохранены.')
    }
    return grant
  }

  list(): Pick<TaskGrant, 'taskId' | 'background'>[] {
    return [...this.grants.values()].map(({ taskId, background }) => ({ taskId, background }))
  }

  forget(): void {
    this.grants.clear()
  }
}
