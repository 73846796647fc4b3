import type { TurnResume } from '#main/programs/harness'
import { settledWithin } from '#shared/base'

const MIRRORS_MS = 4000
const STATE_MS = 2000

export interface PrepareUpdateDeps {
  turns: Pick<TurnResume, 'freeze'>
  chats: { freeze(): number }
  saveMirrors(): Promise<unknown>
  flushState(): Promise<unknown>
}

/** Saves what an update script would lose when it ends the application's processes without a normal quit. */
export function createPrepareUpdate(deps: PrepareUpdateDeps) {
  return async (): Promise<{ panes: number; chats: number }> => {
    const panes = deps.turns.freeze()
    const chats = deps.chats.freeze()
    // What takes longer goes on behind the answer; what fails was worth a try.
    await settledWithin(deps.saveMirrors(), MIRRORS_MS)
    await settledWithin(deps.flushState(), STATE_MS)
    return { panes, chats }
  }
}
