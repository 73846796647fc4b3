import { askUser } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { withDeadline } from '#shared/base'
import { isTerminalKind, type Pane } from '#shared/window/state'
import { useAgentStatusStore } from './store.ts'

/** A look takes milliseconds, on a busy machine seconds. After that the user is asked: it may be his work. */
const LOOK_MS = 5000

/**
 * The name of the program that would end with a terminal; '' for none, undefined when that can't be told. The pane's own agent
 * is none: its status tells more. Nor is tmux, whose session goes on. `computing`: only what computes.
 */
export const programInTerminal = async ({ id, agent }: Pane, computing = false): Promise<string | undefined> =>
  isTerminalKind(agent)
    ? withDeadline(yelto.ptyJob(id, computing), LOOK_MS, () => undefined).catch(() => undefined)
    : ''

/**
 * What would end with these panes besides their agents, or might, by lines; empty when nothing would. Of panes `inTurn` only what
 * computes counts.
 */
export async function runningIn(panes: readonly Pane[], inTurn?: (pane: Pane) => boolean): Promise<string> {
  const programs = await Promise.all(panes.map((pane) => programInTerminal(pane, inTurn?.(pane))))
  const running = panes.flatMap(({ title }, at) =>
    programs[at] ? `В панели «${title}» ещё выполняется ${programs[at]}.` : [],
  )
  const unknown = panes.filter((_, at) => programs[at] === undefined).map(({ title }) => `«${title}»`)
  const where = `${unknown.length === 1 ? 'панели' : 'панелях'} ${unknown.join(', ')}`
  if (unknown.length > 0) running.push(`Не удалось узнать, выполняется ли что-нибудь в ${where}.`)
  return running.join('\n')
}

/**
 * What a restart of these panes would end besides their agents, such as a site or a training. Of an agent's turn and its short
 * commands the caller tells, but not of a training that the agent watches over.
 */
export function endedByRestart(...paneIds: readonly string[]): Promise<string> {
  const { workspaces } = useStore.getState()
  const { statuses } = useAgentStatusStore.getState()
  const panes = paneIds.flatMap((id) => findPane(workspaces, id)?.pane ?? [])
  return runningIn(panes, ({ id }) => statuses[id]?.status === 'working')
}

/** Asks before that. */
export async function mayRestart(...paneIds: readonly string[]): Promise<boolean> {
  const running = await endedByRestart(...paneIds)
  const text = `${running} Перезапустить? Всё, что там идёт, прервётся.`
  return !running || askUser({ text, confirm: 'Перезапустить', danger: true })
}
