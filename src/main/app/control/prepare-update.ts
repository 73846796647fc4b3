import type { Continuation } from '#main/programs/continuation'
import type { Conversations } from '#main/programs/conversations'
import type { BegunTexts } from '#main/programs/pane-hands'
import type { Terminals } from '#main/programs/terminals'
import type { ChatService } from '#main/team/chat-service'
import type { ProfileData } from '#main/window/profile-data'
import { settledWithin } from '#shared/base'

const MIRRORS_MS = 4000
const STATE_MS = 2000

export interface PrepareUpdateDeps {
  continuation: Pick<Continuation, 'freeze'>
  threads: Pick<ChatService, 'freeze'>
  terminals: { files: Pick<Terminals['files'], 'savePanes'>; mirror: Pick<Terminals['mirror'], 'all'> }
  begunTexts: Pick<BegunTexts, 'keepForUpdate'>
  stored: { state: Pick<ProfileData['state'], 'flush'> }
  conversations: Pick<Conversations, 'flushLinks'>
}

/** Saves what an update script would lose when it ends the application's processes without a normal quit. */
export async function prepareUpdate(deps: PrepareUpdateDeps) {
  const { continuation, threads, terminals, begunTexts, stored, conversations } = deps
  const panes = continuation.freeze()
  const chats = threads.freeze()
  // What takes longer goes on behind the answer; what fails was worth a try.
  await settledWithin(terminals.files.savePanes(terminals.mirror.all()), MIRRORS_MS)
  const saves = [begunTexts.keepForUpdate(), stored.state.flush(), conversations.flushLinks()]
  await settledWithin(Promise.allSettled(saves), STATE_MS)
  return { panes, chats }
}
