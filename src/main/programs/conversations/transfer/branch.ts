import type { CanonSession } from '#shared/programs/canon'
import type { ConversationLink, LinkEntry } from '#shared/programs/conversations'
import { nativeOf } from '../providers.ts'
import type { CollectedCanon } from './collect.ts'
import { checkedLink } from './native.ts'
import type { Run } from './run.ts'
import { requestedSource } from './source.ts'

/** Sessions that went their own way become a conversation of their own. Answers its id. */
export async function splitBranch(
  { links, sidecars }: Run,
  { conversationId, title }: ConversationLink,
  move: readonly LinkEntry[],
  atMsgId: string,
  branchCanon?: CanonSession,
): Promise<string | undefined> {
  const branchTitle = title ? `${title} (ветка)` : 'Ветка беседы'
  const branch = await links.forkConversation({ conversationId, move, atMsgId, title: branchTitle })
  if (branch && branchCanon) await sidecars.writeSidecar(branch.conversationId, branchCanon)
  await links.flushLinks()
  return branch?.conversationId
}

/** Splits off the session that was collected, when it has parted from the conversation. */
export async function splitDiverged(run: Run, link: ConversationLink, head: LinkEntry, collected: CollectedCanon) {
  const { branch, session } = collected
  return branch && splitBranch(run, link, [head], branch.atMsgId, { ...session, messages: branch.messages })
}

/** Splits off the session that the conversation would be read from. Our copy stays behind: it is another history. */
export async function splitSource(run: Run): Promise<string | undefined> {
  const link = await checkedLink(run)
  const source = link && (await requestedSource(run, link))
  const branchId = source && (await splitBranch(run, link, [source], source.writtenThrough?.msgId ?? ''))
  if (!branchId) return undefined
  // What we knew of the session was of its earlier history.
  const unknown = { readCursor: undefined, nativeProjection: undefined, writtenThrough: undefined }
  await run.links.upsertLink({ conversationId: branchId, entry: { ...nativeOf(source), ...unknown } })
  return branchId
}

/** Splits off a target that has a turn of its own, with as much of our copy as it was given. */
export async function splitAdvanced(run: Run, link: ConversationLink, entry: LinkEntry) {
  const stored = await run.sidecars.readSidecarState(link.conversationId)
  const { msgId = '', count } = entry.writtenThrough ?? {}
  if (!stored?.complete) return splitBranch(run, link, [entry], msgId)
  const { messages } = stored.session
  // The count is of the written messages, which the carry limits may have made fewer.
  const held = messages.findIndex(({ id }) => id === msgId) + 1 || count
  return splitBranch(run, link, [entry], msgId, { ...stored.session, messages: messages.slice(0, held) })
}
