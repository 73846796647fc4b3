import { objectOrEmpty, onlyObjects, text, textOrEmpty, wholeNumber } from '#shared/base'
import { capHeadTail, type DiffStat, EMPTY_USAGE, memoryMark, TOOL_OUTPUT_CAP } from '#shared/programs/chats'
import { PICTURE } from '../../engine.ts'
import { HOOK_REFUSED, HOOK_STOPPED } from '../../failures.ts'
import { type Fields, firstText, recordOnly } from '../fields.ts'
import type { Emit } from '../outlet.ts'
import { changedPaths, turnUsage } from './shared.ts'

/** Of a tool's streamed output, for the case that its end does not repeat it. */
const GATHERED_CAP = 12_000
/** Of the output and of each diff inside a tool's input. */
const INPUT_TEXT_CAP = 8000

const TOOL_VERBS = new Map<unknown, string>([
  ['commandExecution', 'Выполняю'],
  ['fileChange', 'Правлю'],
  ['mcpToolCall', 'Вызываю'],
  ['webSearch', 'Ищу'],
  ['imageView', 'Смотрю'],
])

/** How a hook ends that lets nothing pass. */
const REFUSALS: unknown[] = ['blocked', 'stopped']

const tokensIn = (counts: unknown): number[] =>
  ['inputTokens', 'cachedInputTokens', 'outputTokens'].map((name) => wholeNumber(objectOrEmpty(counts)[name]))
const minus = (a: number[], b: number[]) => a.map((count, at) => count - (b[at] ?? 0))

const withCut = (record: Fields, field: string): Fields =>
  typeof record[field] === 'string' ? { ...record, [field]: capHeadTail(record[field], INPUT_TEXT_CAP) } : record

const slimItem = (item: Fields): Fields => ({
  ...withCut(item, 'aggregatedOutput'),
  ...(Array.isArray(item.changes) && { changes: onlyObjects(item.changes).map((change) => withCut(change, 'diff')) }),
})

const argumentOf = (item: Fields): string =>
  firstText(item.command, item.query, item.path, changedPaths(item.changes), item.tool) ?? ''

const diffStatOf = (diff: string): DiffStat => ({
  add: diff.match(/^\+(?!\+\+)/gm)?.length ?? 0,
  del: diff.match(/^-(?!--)/gm)?.length ?? 0,
})

const planText = ({ explanation, plan }: Fields): string =>
  [
    textOrEmpty(explanation),
    ...onlyObjects(plan).map(({ status, step }) => `- [${status === 'completed' ? 'x' : ' '}] ${textOrEmpty(step)}`),
  ]
    .filter(Boolean)
    .join('\n')

export type TurnReader = ReturnType<typeof createTurnReader>

/** Turns the app server's notifications about one turn into events, and keeps what the turn's end tells. */
export function createTurnReader(turnId: string, emit: Emit, nextRevision: () => number) {
  const startedAt = Date.now()
  const toolArgs = new Map<string, string>()
  const outputs = new Map<string, string>()
  const thinkingSince = new Map<string, number>()
  let finalText: string | undefined
  /** The text that is being written. */
  let unfinished: string | undefined
  /** The message has reached the model, to which the user may send more words in the turn. */
  let isHeard = false
  /** A hook of the user's has refused what was sent last. Codex then ends the turn, and calls it completed. */
  let refusal: { error: string; text: string } | undefined
  let tokens: number[] = []
  let usageBase: number[] | undefined

  const revisePlan = (text: string) => emit({ type: 'plan.revision', turnId, revision: nextRevision(), text })

  function thinkingPiece({ itemId, delta }: Fields) {
    const msgId = text(itemId)
    if (!thinkingSince.has(msgId)) thinkingSince.set(msgId, Date.now())
    emit({ type: 'thinking', turnId, msgId, text: textOrEmpty(delta), done: false })
  }

  function outputPiece({ itemId, delta }: Fields) {
    const toolId = text(itemId)
    const piece = textOrEmpty(delta).slice(-TOOL_OUTPUT_CAP) // no view keeps more
    outputs.set(toolId, ((outputs.get(toolId) ?? '') + piece).slice(-GATHERED_CAP))
    emit({ type: 'tool.output', turnId, toolId, text: piece })
  }

  function tool(toolId: string, item: Fields, verb: string, done: boolean) {
    if (!toolArgs.has(toolId)) {
      const arg = argumentOf(item)
      toolArgs.set(toolId, arg)
      emit({ type: 'tool.start', turnId, toolId, name: text(item.type), verb, arg, input: slimItem(item) })
    }
    if (!done) return
    const diff = onlyObjects(item.changes)
      .flatMap((change) => firstText(change.diff) ?? [])
      .join('\n')
    const result = firstText(
      item.aggregatedOutput,
      outputs.get(toolId),
      diff,
      item.result && JSON.stringify(item.result),
    )
    outputs.delete(toolId)
    emit({
      type: 'tool.finish',
      turnId,
      toolId,
      ok: item.status !== 'failed' && item.status !== 'declined' && !item.error,
      text: result && capHeadTail(result),
      durationMs: typeof item.durationMs === 'number' ? item.durationMs : undefined,
      diffStat: diff ? diffStatOf(diff) : undefined,
    })
  }

  function say(msgId: string, said: string) {
    finalText = said || finalText
    unfinished = undefined
    emit({ type: 'text.final', turnId, msgId, text: said })
  }

  function textPiece({ itemId, delta }: Fields) {
    unfinished = text(itemId)
    emit({ type: 'text.delta', turnId, msgId: unfinished, text: textOrEmpty(delta) })
  }

  function takeItem(item: Fields, done: boolean) {
    const msgId = text(item.id)
    const said = textOrEmpty(item.text)
    const verb = TOOL_VERBS.get(item.type)
    isHeard = true
    // More was sent, or the model goes on. The tool that was denied may only end now.
    if (!verb) refusal = undefined
    if (verb) tool(msgId, item, verb, done)
    else if (item.type === 'reasoning') {
      const now = Date.now()
      if (!done) thinkingSince.set(msgId, now)
      emit({
        type: 'thinking',
        turnId,
        msgId,
        done,
        durationMs: done ? now - (thinkingSince.get(msgId) ?? now) : undefined,
      })
    } else if (item.type === 'agentMessage' && done) say(msgId, said)
    else if (item.type === 'imageGeneration' && done && item.savedPath) {
      // Codex tells its model that the user sees the picture, so no answer names the file.
      say(msgId, `${PICTURE}(<${text(item.savedPath)}>)`)
    } else if (item.type === 'plan' && done && said) revisePlan(said)
    else if (item.type === 'contextCompaction' && done) for (const mark of memoryMark(turnId, 'compaction')) emit(mark)
  }

  function hookDone({ run }: Fields) {
    const { eventName, status, entries } = objectOrEmpty(run)
    if (eventName !== 'userPromptSubmit' || !REFUSALS.includes(status)) return
    const said = onlyObjects(entries).map((entry) => textOrEmpty(entry.text))
    refusal = { error: isHeard ? HOOK_STOPPED : HOOK_REFUSED, text: said.join('\n') }
  }

  /** The totals are those of the whole thread; the first report of a turn tells where they stood before it. */
  function countTokens({ tokenUsage }: Fields) {
    const { total, last } = objectOrEmpty(tokenUsage)
    if (recordOnly(total)) {
      usageBase ??= minus(tokensIn(total), tokensIn(last))
      tokens = minus(tokensIn(total), usageBase)
    } else tokens = tokensIn(last)
  }

  const readers = new Map<string, (params: Fields) => void>([
    ['item/agentMessage/delta', textPiece],
    ['item/reasoning/textDelta', thinkingPiece],
    ['item/reasoning/summaryTextDelta', thinkingPiece],
    ['item/commandExecution/outputDelta', outputPiece],
    ['item/fileChange/outputDelta', outputPiece],
    ['item/started', ({ item }) => takeItem(objectOrEmpty(item), false)],
    ['item/completed', ({ item }) => takeItem(objectOrEmpty(item), true)],
    ['turn/plan/updated', (params) => revisePlan(planText(params))],
    ['thread/tokenUsage/updated', countTokens],
    ['hook/completed', hookDone],
  ])

  return {
    take: (method: string, params: Fields) => readers.get(method)?.(params),
    /** The connection broke, and the model is asked once more. */
    takeBackUnfinished() {
      if (unfinished) emit({ type: 'text.final', turnId, msgId: unfinished, text: '' })
      unfinished = undefined
    },
    /** Of a helper agent's work only the tools are kept, for its requests and for a stop. */
    noteHelpersItem(item: Fields) {
      if (TOOL_VERBS.has(item.type)) toolArgs.set(text(item.id), argumentOf(item))
    },
    argOf: (toolId: unknown) => toolArgs.get(text(toolId)),
    /** The failure of a turn that a hook has ended; the summary's text says why. */
    endedByHook: () => refusal?.error,
    summary: () => ({
      text: refusal?.text ?? finalText,
      usage: { ...EMPTY_USAGE, ...turnUsage(tokens[0], tokens[1], tokens[2], startedAt) },
    }),
  }
}
