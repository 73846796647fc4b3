import { tellUser } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'

/** For who has closed the view meanwhile, in which the hand-off was under way. */
export function tellOutcome(paneId: string, outcome: 'выполнен' | 'не выполнен', note: string): void {
  const pane = findPane(useStore.getState().workspaces, paneId)?.pane
  void tellUser(`Перенос беседы ${pane ? `в «${pane.title}» ` : ''}${outcome}. ${note}`)
}
