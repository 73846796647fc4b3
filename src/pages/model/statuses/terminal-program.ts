import { askUser } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { withDeadline } from '#shared/base'
import { isTerminalKind, type Pane } from '#shared/window/state'
import { useAgentStatusStore } from './store.ts'

/** A look takes milliseconds, on a busy machine seconds. Whoever does not wait for it closes a program without a question. */
const LOOK_MS = 5000

/**
 * The name of the program that would end with a terminal, or ''. The pane's own agent is none: its status tells more. Nor is
 * tmux, whose session goes on.
 */
export const programInTerminal = ({ id, agent }: Pane): Promise<string> | undefined =>
  isTerminalKind(agent) ? withDeadline(yelto.ptyJob(id), LOOK_MS, () => '').catch(() => '') : undefined

/**
 * Asks before a restart of these panes that would end more than their agents, such as a site or a training. An agent at work
 * runs commands itself: of that turn the caller tells.
 */
export async function mayRestart(...paneIds: readonly string[]): Promise<boolean> {
  const { workspaces } = useStore.getState()
  const { statuses } = useAgentStatusStore.getState()
  const resting = paneIds.filter((id) => statuses[id]?.status !== 'working')
  const panes = resting.flatMap((id) => findPane(workspaces, id)?.pane ?? [])
  const programs = await Promise.all(panes.map(programInTerminal))
  const running = panes.flatMap(({ title }, at) =>
    programs[at] ? `В панели «${title}» ещё выполняется ${programs[at]}.` : [],
  )
  const text = `${running.join('\n')} Перезапустить? Эта работа прервётся.`
  return running.length === 0 || askUser({ text, confirm: 'Перезапустить', danger: true })
}
