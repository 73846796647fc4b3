import { setTimeout as pause } from 'node:timers/promises'
import { messageOf, serialQueue } from '#shared/base'
import type { AllocatedPort, CommandResult, TaskRecord, TaskWorkspace, WorkspaceConfig } from '#shared/team/tasks'
import type { runQualityCommand } from '../commands/command.ts'
import type { CopyPackages } from '../packages.ts'
import type { TaskPatch, TaskRecords } from '../records.ts'
import { TaskRefusal } from '../refusal.ts'
import { allocatePorts } from './ports.ts'
import { probeHealth, probePort } from './probes.ts'

const NOT_BEFORE = ['preparing', 'archiving', 'archived', 'failed']
/** The user is told of a preview that isn't ready by then. */
const READY_WITHIN_MS = 30_000
const PROBE_EVERY_MS = 250
/** Some projects install and build for minutes before they answer. Each look stands in their logs. */
const PROBE_LATE_EVERY_MS = 2000
/** Another round of probes takes up to a second. */
const LAST_ROUND_MS = 500

/** Runs the project's own `run` command in a task's copy. The task's status stays what it is. */
export class Previews {
  /** Nobody else may take a port before it is noted. */
  private readonly allocations = serialQueue()

  constructor(
    private readonly records: TaskRecords,
    private readonly packages: CopyPackages,
    private readonly runCommand: typeof runQualityCommand,
  ) {}

  run(id: string): Promise<void> {
    return this.records.serial(id, () => this.allocations.run(() => this.begin(id)))
  }

  private async begin(id: string) {
    const record = this.records.get(id)
    const { workspace, workspaceProfile: profile, status } = record
    const { run, ports = [] } = profile?.config ?? {}
    if (!workspace || !profile || !run || NOT_BEFORE.includes(status) || this.records.previews.has(id)) {
      throw new TaskRefusal('Нет доступной команды run или она уже выполняется')
    }
    const others = this.records.list().filter(({ preview }) => preview?.state === 'running')
    const inUse = others.flatMap(({ allocatedPorts = [] }) => allocatedPorts.map(({ port }) => port))
    const allocatedPorts = await allocatePorts(ports, inUse)
    const message = 'Запущена согласованная команда run; порты переданы через YELTO_PORT_*'
    await this.records.save(record, status, message, { preview: { state: 'running' }, allocatedPorts })

    const controller = new AbortController()
    this.records.previews.set(id, controller)
    this.finish(id, controller, workspace, { ...profile.config, run }, allocatedPorts).catch((error) =>
      console.error('[tasks] run:', error),
    )
    if (allocatedPorts.length === 0) return
    this.observe(id, controller, profile.config, allocatedPorts).catch((error) =>
      console.error('[tasks] ports:', error),
    )
  }

  /** The end of the command is recorded like any other. */
  stop(id: string): void {
    this.records.previews.get(id)?.abort()
  }

  private save(id: string, message: string, patch: TaskPatch) {
    return this.records.serial(id, (): Promise<TaskRecord> => {
      const record = this.records.get(id)
      return this.records.note(record, record.status, message, patch)
    })
  }

  private async finish(
    id: string,
    controller: AbortController,
    { worktree }: TaskWorkspace,
    { run, env }: WorkspaceConfig & { run: string },
    ports: readonly AllocatedPort[],
  ) {
    const variables = Object.fromEntries(ports.map((port) => [port.env, String(port.port)]))
    let message = 'Команда run завершена'
    await this.packages.restore(worktree)
    const result = await this.runCommand(worktree, run, 0, controller.signal, env, variables).catch(
      (error: unknown): CommandResult => {
        message = 'Ошибка run'
        return { command: run, ok: false, output: messageOf(error), durationMs: 0 }
      },
    )
    try {
      if (!this.records.isDisposed) await this.save(id, message, { preview: { state: 'stopped', result } })
    } finally {
      if (this.records.previews.get(id) === controller) this.records.previews.delete(id)
    }
  }

  /** Says whether the ports answer, and tells of those that come to do so later: until then their buttons lead nowhere. */
  private async observe(
    id: string,
    controller: AbortController,
    config: WorkspaceConfig,
    allocated: readonly AllocatedPort[],
  ) {
    const { signal } = controller
    const deadline = Date.now() + READY_WITHIN_MS
    const isOver = () => signal.aborted || this.records.previews.get(id) !== controller
    async function look(port: AllocatedPort): Promise<AllocatedPort> {
      const health = config.ports.find(({ name }) => name === port.name)?.health
      const reachable = await (health ? probeHealth(port.port, health, signal) : probePort(port.port, signal))
      return { ...port, check: health ? 'http' : 'tcp', reachable }
    }
    /** As the user was told of them. */
    let told: readonly AllocatedPort[] | undefined

    while (!isOver()) {
      const ports = await Promise.all((told ?? allocated).map((port) => (port.reachable ? port : look(port))))
      const answering = ports.filter(({ reachable }) => reachable)
      const ready = answering.length === ports.length
      const isNews = told
        ? answering.length > told.filter(({ reachable }) => reachable).length
        : deadline - Date.now() < LAST_ROUND_MS
      if (ready || isNews) {
        const checks = answering.map(({ name, check }) => `${name} (${check})`).join(', ')
        const message = ready
          ? `Готовность preview подтверждена: ${checks}. Это не полная проверка приложения.`
          : told
            ? `Часть preview уже отвечает: ${checks}.`
            : 'Не все проверки preview прошли за 30 секунд. Если проект ещё запускается, подождите; иначе проверьте YELTO_PORT_* и health в workspace.json.'
        await this.records.serial(id, async () => {
          const record = this.records.get(id)
          if (isOver() || record.preview?.state !== 'running') return
          await this.records.save(record, record.status, message, { allocatedPorts: ports })
        })
        told = ports
      }
      if (ready) return
      // A stop ends the wait early.
      await pause(told ? PROBE_LATE_EVERY_MS : PROBE_EVERY_MS, undefined, { signal }).catch(() => {})
    }
  }
}
