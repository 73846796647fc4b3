import { inCurrent } from '#pages/model/actions'
import { useChromeStore } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { initChangesTriggers } from './changes/triggers.ts'
import { startParallelSync } from './copies/store.ts'

export const gitPart: PagePart = {
  actions: { worktree: inCurrent(() => useChromeStore.getState().setWsModal('worktree')) },
  watchers: { changes: initChangesTriggers, parallel: startParallelSync },
}
