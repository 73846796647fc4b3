import type { Clock } from '#main/base/timing'

const MAX_RECORDS = 200

/** One pane that runs a sub-agent. */
export interface AgentRecord {
  agentId: string
  paneId: string
  workspaceId: string
  title: string
  /** "running" or "loop" at work; "done", "error" or any text that it reports; "closed" when its program ended first */
  status: string
  prompt: string
  isLoop: boolean
  /** where the outcome is typed */
  orchestratorPaneId?: string
  origin: 'control' | 'yelt'
  /** the agent's pane was created without taking the user there */
  background: boolean
  startedAt: number
  finishedAt?: number
  result?: unknown
  error?: unknown
}

export interface AgentPane {
  paneId: string
  workspaceId: string
  title?: string
  prompt?: string
  background?: boolean
}

type Spawned = AgentPane & Partial<Pick<AgentRecord, 'isLoop' | 'orchestratorPaneId'>> & Pick<AgentRecord, 'origin'>

const atWork = ({ isLoop }: Pick<AgentRecord, 'isLoop'>): string => (isLoop ? 'loop' : 'running')
const works = ({ status }: AgentRecord): boolean => status === 'running' || status === 'loop'

/** What outsiders see of a record: neither the prompt nor who gave it. */
export const agentView = (record: AgentRecord) => {
  const { agentId, title, status, result, error, isLoop } = record
  const { paneId, workspaceId, origin, background, startedAt, finishedAt } = record
  return {
    agentId,
    title,
    status,
    result,
    error,
    isLoop,
    paneId,
    workspaceId,
    origin,
    background,
    startedAt,
    finishedAt,
  }
}

/** The panes that were started as sub-agents, so that their outcome can be reported. */
export class AgentRegistry {
  private readonly records = new Map<string, AgentRecord>()
  private readonly byPane = new Map<string, string>()
  private lastNumber = 0

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  register({ title, prompt = '', background = false, isLoop = false, ...pane }: Spawned): AgentRecord {
    const agentId = `a${++this.lastNumber}`
    const record: AgentRecord = {
      ...pane,
      agentId,
      title: title || agentId,
      status: atWork({ isLoop }),
      prompt,
      isLoop,
      background,
      startedAt: this.clock.now(),
    }
    this.records.set(agentId, record)
    this.byPane.set(pane.paneId, agentId)
    this.prune()
    return record
  }

  ofPane(paneId: string): AgentRecord | undefined {
    return this.records.get(this.byPane.get(paneId) ?? '')
  }

  /** In the order of their starts. */
  list(workspaceId?: string): AgentRecord[] {
    return [...this.records.values()].filter((record) => !workspaceId || record.workspaceId === workspaceId)
  }

  /** What an agent says of its work; any status is taken. */
  report(record: AgentRecord, { status, result, error }: { status: string; result?: unknown; error?: unknown }): void {
    record.status = status
    if (result !== undefined && result !== null) record.result = result
    if (error !== undefined && error !== null) record.error = error
    if (status === 'done' || status === 'error') record.finishedAt = this.clock.now()
  }

  /** The pane's process ended. A restarted pane goes on with the task, and can still report. */
  noteEnd(paneId: string): void {
    const record = this.ofPane(paneId)
    if (!record || record.status === 'done' || record.status === 'error') return
    record.status = 'closed'
    record.finishedAt = this.clock.now()
  }

  noteStart(paneId: string): void {
    const record = this.ofPane(paneId)
    if (record?.status !== 'closed') return
    record.status = atWork(record)
    delete record.finishedAt
  }

  unregisterPane(paneId: string): void {
    this.noteEnd(paneId)
    this.byPane.delete(paneId)
  }

  /** Agents at work stay, however many there are. */
  private prune() {
    for (const record of this.records.values()) {
      if (this.records.size <= MAX_RECORDS) return
      if (!works(record)) this.records.delete(record.agentId)
    }
  }
}
