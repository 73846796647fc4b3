import type { WorkspaceAgentEntry, WorkspaceAgentEntryFields, WorkspaceAgentEvent } from '#shared/assistant'
import type { AgentRecords } from './records.ts'

let sequence = 0

/** What each workspace's agent did, kept and shown to the pages. */
export class WorkspaceLog {
  constructor(
    private readonly records: AgentRecords,
    private readonly emit: (event: WorkspaceAgentEvent) => void,
  ) {}

  add(workspaceId: string, fields: WorkspaceAgentEntryFields): WorkspaceAgentEntry {
    const at = Date.now()
    return this.put(workspaceId, { id: `${at.toString(36)}-${(++sequence).toString(36)}`, at, ...fields })
  }

  put(workspaceId: string, entry: WorkspaceAgentEntry): WorkspaceAgentEntry {
    this.records.put(workspaceId, entry)
    this.emit({ workspaceId, entry })
    return entry
  }
}
