import type { ListedPane, ListedWorkspace } from '#bridge'
import { projectOf } from '#main/project/copies'
import { type AgentStatus, customProgram, harnessOf, reportsTurns } from '#shared/programs/harness'
import { oneLine } from './briefing.ts'

export type RosterPane = Pick<
  ListedPane,
  'id' | 'title' | 'agent' | 'model' | 'effort' | 'cwd' | 'customCommand' | 'engineId' | 'agentSessionId'
>

export type RosterWorkspace = Pick<ListedWorkspace, 'id' | 'name' | 'root'> & { panes: RosterPane[] }

/** What a pane was last asked, and what it said. */
export interface Essence {
  task?: string
  answer?: string
}

export interface RosterDeps {
  statusOf(paneId: string): AgentStatus | undefined
  /** Why the pane's last turn failed: it waits for the human too, but asks nothing. */
  failureOf(paneId: string): string | undefined
  /** A limit has stopped the pane's turn, which goes on by itself later: a text for the pane waits for that. */
  awaitsReset(paneId: string): boolean
  alive(paneId: string): boolean
  /** What would get a command in place of the terminal's shell: the project's server, say. */
  programIn(paneId: string): Promise<string>
  essence(pane: RosterPane): Promise<Essence>
  /** New agents get no copies of its project, and see each other's files at once. */
  sharesFolder(workspace: Pick<RosterWorkspace, 'id' | 'root'>): Promise<boolean>
}

const STATUS_WORD: Record<AgentStatus, string> = {
  working: 'работает',
  waiting: 'ждёт человека',
  idle: 'свободен',
}

const NO_PANES = '(терминалов нет)'
const SHARED = 'Новые терминалы не получают здесь своей копии проекта. Все, у кого её нет, работают в одной папке.'

/** Shells, and the panes whose program is known. */
export const routablePanes = (panes: readonly RosterPane[]): RosterPane[] =>
  panes.filter((pane) => pane.agent === 'shell' || harnessOf(pane) !== undefined)

interface Known extends Essence {
  program: string
  /** Where the pane works, when that is not the project's folder. */
  folder: string | undefined
}

function rosterLine(pane: RosterPane, deps: RosterDeps, { task, answer, program, folder }: Known): string {
  const { statusOf, failureOf, awaitsReset, alive } = deps
  const harness = harnessOf(pane)
  const kind = pane.agent === 'custom' ? customProgram(pane) : pane.agent
  const who = [kind, pane.model, pane.effort].filter(Boolean).join(' · ')
  const [status, failure] = [statusOf(pane.id), failureOf(pane.id)]
  const free = program ? `в нём работает ${program}` : 'свободен'
  const rest = alive(pane.id) ? free : 'не запущен (поднимется при отправке)'
  // An agent that the user has started by hand in a terminal is no free shell.
  const shown = status && !(program && status === 'idle') ? STATUS_WORD[status] : rest
  const ended = failure ? `последний ход не удался: ${oneLine(failure, 200)}` : shown
  const state = awaitsReset(pane.id) ? 'упёрся в лимит и потом продолжит сам' : ended
  const mark = harness && !reportsTurns(harness) ? ' | конец хода по затиханию' : ''
  // Elsewhere the work is in the project at once, as in a folder of it.
  const place = folder ? ` | ${projectOf(folder) === folder ? 'папка' : 'своя копия'}: ${folder}` : ''
  return [
    `- id: ${pane.id} | «${oneLine(pane.title || kind, 80)}» | ${who} | ${state}${mark}${place}`,
    task && `  последняя задача: ${oneLine(task, 300)}`,
    answer && `  последний ответ: ${oneLine(answer, 500)}`,
  ]
    .filter(Boolean)
    .join('\n')
}

export async function rosterOf(
  { id, root, panes }: Pick<RosterWorkspace, 'id' | 'root' | 'panes'>,
  withEssence: boolean,
  deps: RosterDeps,
  lastTask: (paneId: string) => string | undefined,
): Promise<string[]> {
  const lines = await Promise.all(
    routablePanes(panes).map(async (pane) => {
      const known: Essence = withEssence ? await deps.essence(pane).catch(() => ({})) : {}
      const task = known.task || (withEssence ? lastTask(pane.id) : undefined)
      const program = await deps.programIn(pane.id)
      return rosterLine(pane, deps, { ...known, task, program, folder: pane.cwd === root ? undefined : pane.cwd })
    }),
  )
  return [...(lines.length > 0 ? lines : [NO_PANES]), ...((await deps.sharesFolder({ id, root })) ? [SHARED] : [])]
}
