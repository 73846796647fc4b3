import { searchable } from '#shared/base'
import type { TaskRecord, TaskStatus, TeamRecord } from '#shared/team/tasks'

/** A team whose work is over stands among the tasks, in the column of the status. */
export interface EndedTeam {
  team: TeamRecord
  status: TaskStatus
}

interface Shown {
  tasks: TaskRecord[]
  /** Those that may still go on. */
  teams: TeamRecord[]
  endedTeams: EndedTeam[]
}

interface Board {
  tasks: readonly TaskRecord[]
  teams: readonly TeamRecord[]
  /** The selected team. */
  teamId: string
}

/** What the board shows of all that there is. A search also finds the tasks of teams that are not selected. */
export function shownOf({ tasks, teams, teamId }: Board, search: string): Shown {
  const words = searchable(search).split(/\s+/).filter(Boolean)
  function isFound(...texts: readonly (string | undefined)[]) {
    if (words.length === 0) return true
    const text = searchable(texts.join('\n'))
    return words.every((word) => text.includes(word))
  }
  const shown: Shown = { tasks: [], teams: [], endedTeams: [] }
  const archived = new Set<string>()
  for (const task of tasks) {
    const { id, ownerTeamId, title, instruction, root, workspace, status } = task
    if (status === 'archived') archived.add(id)
    const isShown = words.length > 0 || !ownerTeamId || ownerTeamId === teamId
    if (isShown && isFound(id, title, instruction, root, workspace?.branch)) shown.tasks.push(task)
  }
  for (const team of teams) {
    if (!isFound(team.id, team.title)) continue
    if (archived.has(team.parentTaskId)) shown.endedTeams.push({ team, status: 'archived' })
    else if (team.state === 'done') shown.endedTeams.push({ team, status: 'done' })
    else shown.teams.push(team)
  }
  return shown
}
