import { askUser } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { withDeadline } from '#shared/base'
import { isTerminalKind, type Pane } from '#shared/window/state'

/** A look takes milliseconds, on a busy machine seconds. After that the user is asked: it may be his work. */
const LOOK_MS = 5000

/**
 * The name of the program that would end with a terminal; '' for none, undefined when that can't be told. The pane's own agent
 * is none: its status tells more. Nor is tmux, whose session goes on.
 */
export const programInTerminal = async ({ id, agent }: Pane): Promise<string | undefined> =>
  isTerminalKind(agent) ? withDeadline(yelto.ptyJob(id), LOOK_MS, () => undefined).catch(() => undefined) : ''

/** What would end with these panes besides their agents, or might, by lines; empty when nothing would. */
export async function runningIn(panes: readonly Pane[]): Promise<string> {
  const programs = await Promise.all(panes.map(programInTerminal))
  const running = panes.flatMap(({ title }, at) =>
    programs[at] ? `В панели «${title}» ещё выполняется ${programs[at]}.` : [],
  )
  const unknown = panes.filter((_, at) => programs[at] === undefined).map(({ title }) => `«${title}»`)
  const where = `${unknown.length === 1 ? 'панели' : 'панелях'} ${unknown.join(', ')}`
  if (unknown.length > 0) running.push(`Не удалось узнать, выполняется ли что-нибудь в ${where}.`)
  return running.join('\n')
}

/** The same of a restart of these panes. Of an agent's turn the caller tells. */
export function endedByRestart(...paneIds: readonly string[]): Promise<string> {
  const { workspaces } = useStore.getState()
  return runningIn(paneIds.flatMap((id) => findPane(workspaces, id)?.pane ?? []))
}

/** Asks before that. */
export async function mayRestart(...paneIds: readonly string[]): Promise<boolean> {
  const running = await endedByRestart(...paneIds)
  const text = `${running} Перезапустить? Всё, что там идёт, прервётся.`
  return !running || askUser({ text, confirm: 'Перезапустить', danger: true })
}
