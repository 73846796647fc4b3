// The conversation as we have it ourselves, for when the session in which it goes on is gone or cannot be read.

import { NoAnswerInTime } from '#main/programs/sessions'
import { foldSpaces, messageOf } from '#shared/base'
import { type CanonMessage, renumber, stripHandoffs } from '#shared/programs/canon'
import type { ConversationLink, LinkEntry } from '#shared/programs/conversations'
import { programFailure } from '#shared/programs/harness'
import { isHollow } from '../store/link-rules.ts'
import { type CollectedCanon, collectCanon } from './collect.ts'
import { HistoryChanged } from './join.ts'
import { pathOf, readNative } from './native.ts'
import { type Run, stepProgress } from './run.ts'

const GONE = 'Прежней сессии больше нет'
const UNREADABLE = 'Прежнюю сессию не удалось прочитать'
const FROM_COPY =
  'беседа продолжена по копии YeltoCode. Сказанное в этой сессии после последнего переноса могло в неё не войти'
const FROM_CHAT = 'беседа продолжена по записям чата'

const wordsOf = ({ blocks }: CanonMessage): string =>
  foldSpaces(blocks.map((block) => (block.type === 'text' ? block.text : '')).join(' '))

const promptsIn = (messages: readonly CanonMessage[]) =>
  messages.flatMap((message, at) => {
    const words = message.role === 'user' ? wordsOf(message) : ''
    return words ? [{ at, words }] : []
  })

/** Which of the `later` prompts is the last of the `earlier` ones. A prompt may occur often, so those before it count too. */
function samePrompt(earlier: ReturnType<typeof promptsIn>, later: ReturnType<typeof promptsIn>): number {
  let best = { at: -1, run: 0 }
  for (const at of later.keys()) {
    let run = 0
    while (run <= at && run < earlier.length && later[at - run]?.words === earlier.at(-1 - run)?.words) run++
    if (run > best.run) best = { at, run }
  }
  return best.at
}

/**
 * The stored messages, and what the caller has after them. The two lists have no ids in common, so the last stored
 * prompt is looked for by its words.
 */
export function withNewer(stored: readonly CanonMessage[], kept: readonly CanonMessage[]): CanonMessage[] {
  const [earlier, later] = [promptsIn(stored), promptsIn(kept)]
  const last = earlier.at(-1)
  const same = samePrompt(earlier, later)
  if (!last || same < 0) {
    const until = stored.findLast(({ ts }) => ts)?.ts ?? 0
    return [...stored, ...kept.filter(({ ts }) => stored.length === 0 || (ts ?? 0) > until)]
  }
  const from = later[same]!.at + 1
  const to = later[same + 1]?.at ?? kept.length
  const answer = kept.slice(from, to)
  const said = stored.slice(last.at + 1).findLast((message) => message.role === 'assistant' && wordsOf(message))
  if (!said) return [...stored.slice(0, answer.length > 0 ? last.at + 1 : undefined), ...kept.slice(from)]
  // The answer may have gone on since it was stored.
  const upTo = answer.findLastIndex((message) => message.role === 'assistant' && wordsOf(message) === wordsOf(said))
  return [...stored, ...kept.slice(upTo < 0 ? to : from + upTo + 1)]
}

/** Nothing, when neither we nor the caller have kept a message. */
async function keptCanon(run: Run, link: ConversationLink, why: string): Promise<CollectedCanon | undefined> {
  const { conversationId } = link
  const stored = (await run.sidecars.readSidecarState(conversationId))?.session
  const given = await run.req.history?.()
  const messages = renumber(withNewer(stored?.messages ?? [], stripHandoffs(given?.messages ?? [])))
  const session = stored && stored.messages.length > 0 ? stored : given
  if (!session || messages.length === 0) return undefined
  const warnings = [`${why}: ${given ? FROM_CHAT : FROM_COPY}.`]
  const { meta, report } = session
  return {
    session: {
      ...session,
      conversationId,
      meta: { ...meta, title: meta.title || link.title, cwd: meta.cwd || link.cwd, updatedAt: Date.now() },
      messages,
      pending: given?.pending ?? session.pending,
      report: { ...report, warnings: [...report.warnings, ...warnings] },
    },
    added: messages.length - (stored?.messages.length ?? 0),
    warnings,
    headDelivered: {},
  }
}

/** Whether the session could not be read because there is none. */
async function isGone(run: Run, link: ConversationLink, head: LinkEntry, error: unknown): Promise<boolean> {
  const hasFiles = run.adapters.adapterFor(head.provider).locate !== undefined
  return hasFiles ? !(await pathOf(run, link, head)) : programFailure(messageOf(error), Date.now())?.kind === 'session'
}

/**
 * The conversation as it stands now, from its session or, failing that, from what was kept of it. Nothing when there is
 * neither.
 */
export async function collectSource(
  run: Run,
  link: ConversationLink,
  head: LinkEntry,
  options: { tolerant?: boolean } = {},
): Promise<CollectedCanon | undefined> {
  // A session that is only locked for the present account is still there to be read.
  const isLocked = run.req.isLost && run.req.crossAccount
  const isLost = head.state === 'missing' && !isLocked
  if (isLost || !run.adapters.adapterFor(head.provider).caps.canRead) {
    return keptCanon(run, link, isLost ? GONE : UNREADABLE)
  }
  run.progress('read', 0, 1)
  // A copy that can't be read says nothing of the session.
  const stored = await run.sidecars.readSidecarState(link.conversationId, stepProgress(run, 'readCopy'))
  try {
    const collected = await collectCanon(run, link, head, { ...options, stored })
    // Another session takes its place.
    return isLocked ? { ...collected, headPatch: undefined } : collected
  } catch (error) {
    // A program that is merely slow still has what was said last.
    const passes = error instanceof HistoryChanged || (error instanceof NoAnswerInTime && !run.req.history)
    const kept = passes
      ? undefined
      : await keptCanon(run, link, (await isGone(run, link, head, error)) ? GONE : UNREADABLE)
    if (!kept) throw error
    console.warn(`[session] сессия ${head.provider} ${head.sessionId} не прочитана:`, error)
    return kept
  }
}

/**
 * With what the conversation can go on in its head, to which it is to return: with the session itself, or else with what was
 * kept of it. The program alone knows of sessions that are no files; it is asked only by a caller who has the history, since
 * that takes seconds.
 */
export async function whatIsLeft(run: Run, link: ConversationLink, head: LinkEntry) {
  const { paneId, history } = run.req
  const { caps, locate } = run.adapters.adapterFor(head.provider)
  const isKnown = head.state !== 'missing'
  if (!caps.canRead) return isKnown ? 'session' : 'nothing'
  const path = await pathOf(run, link, head)
  const isThere = async () => {
    if (locate) return path !== undefined && !(await isHollow(path))
    return !history || readNative(run, link, head, { keepRaw: false }).catch(() => false)
  }
  if (isKnown && (await isThere())) return 'session'
  if (history || (await run.sidecars.readSidecarMeta(link.conversationId)).count > 0) return 'copy'
  // A pane's conversation has no file before its first message.
  return isKnown && !path && paneId ? 'session' : 'nothing'
}
