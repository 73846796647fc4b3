import { asEffort, asModel } from '#main/programs/chats'
import type { PlanEffort } from '#shared/assistant'
import { isRecord, listOrEmpty, onlyTexts, parsedOrNothing, textOrEmpty } from '#shared/base'
import { HARNESS_CAPS, type ProgramWith, programCan } from '#shared/programs/harness'
import { oneLine } from './briefing.ts'

const SEND_MAX = 8
const TASK_MAX = 20_000
const TITLE_MAX = 40
/** So much of a task that does not go out the user is shown. */
const SHOWN = 200

export type DecisionAction =
  | { kind: 'send'; paneId: string; text: string }
  | {
      kind: 'new'
      agent: ProgramWith<'inMenus'>
      text: string
      title?: string
      model?: string
      effort?: PlanEffort
    }

export interface WorkspaceDecision {
  reply: string
  actions: DecisionAction[]
  /** The pane that has answered asks the human, and can't go on without him. */
  asks: boolean
  /** Ids of messages that no pane is to get any more. */
  recall: string[]
  /** Why some items became no action. */
  dropped: string[]
}

/** The object that begins at the text's first brace; what surrounds it counts for nothing. */
export function extractJson(text: string): Record<string, unknown> | undefined {
  const start = text.indexOf('{')
  let depth = 0
  let quoted = false
  for (let i = start; i >= 0 && i < text.length; i++) {
    const sign = text[i]
    if (quoted) {
      if (sign === '\\') i++
      else if (sign === '"') quoted = false
    } else if (sign === '"') quoted = true
    else if (sign === '{') depth++
    else if (sign === '}' && --depth === 0) {
      const value = parsedOrNothing(text.slice(start, i + 1))
      return isRecord(value) ? value : undefined
    }
  }
  return undefined
}

function newPane({ agent, model, effort, title }: Record<string, unknown>, text: string): DecisionAction {
  const program = programCan(agent, 'inMenus') ? agent : 'claude'
  const named = { title: oneLine(textOrEmpty(title), TITLE_MAX) || undefined }
  if (!HARNESS_CAPS[program].model) return { kind: 'new', agent: program, text, ...named }
  return {
    kind: 'new',
    agent: program,
    text,
    ...named,
    model: asModel(textOrEmpty(model).trim()),
    effort: asEffort(effort),
  }
}

/** Nothing when the answer holds no usable object. */
export function parseDecision(answer: string, paneIds: ReadonlySet<string>): WorkspaceDecision | undefined {
  const found = extractJson(answer)
  if (!found) return undefined
  const reply = textOrEmpty(found.reply).trim()
  const decision: WorkspaceDecision = {
    reply,
    actions: [],
    asks: found.asks === true,
    recall: onlyTexts(found.recall),
    dropped: [],
  }
  const items = listOrEmpty(found.send)
  for (const item of items.slice(0, SEND_MAX).filter(isRecord)) {
    const whole = textOrEmpty(item.text).trim()
    const text = whole.slice(0, TASK_MAX)
    if (whole !== text) decision.dropped.push(`конец задачи, в которой больше ${TASK_MAX} символов`)
    const pane = textOrEmpty(item.pane).trim()
    if (!text) decision.dropped.push('пустая задача')
    else if (pane === 'new') decision.actions.push(newPane(item, text))
    else if (paneIds.has(pane)) decision.actions.push({ kind: 'send', paneId: pane, text })
    else decision.dropped.push(`терминала ${pane || '(без id)'} нет в воркспейсе`)
  }
  for (const { text } of items.slice(SEND_MAX).filter(isRecord)) {
    const task = oneLine(textOrEmpty(text), SHOWN)
    decision.dropped.push(`за раз уходит не больше ${SEND_MAX} задач, повторите эту: «${task}»`)
  }
  return decision
}

const PATH = String.raw`(?:[a-z]:[\\/]|\/)`
const FILE_PATH = new RegExp(
  String.raw`"(${PATH}[^"\r\n]*?\.[a-z\d]{1,8})"|(?<=^|[\s(«])(${PATH}[^\s"«»]*?\.[a-z\d]{1,8})(?=$|[\s,;!?)»]|\.(?:\s|$))`,
  'gi',
)

/** The absolute paths of files in a text, each once. */
export const filePaths = (text: string): string[] => [
  ...new Set([...text.matchAll(FILE_PATH)].map(([, quoted, bare]) => quoted ?? bare ?? '')),
]

/** A task that lost the files of its request gets them back; never a command, which would take them for its own: `rm -r dist`. */
export function keepFiles(
  actions: readonly DecisionAction[],
  request: string,
  isCommand: (action: DecisionAction) => boolean,
): DecisionAction[] {
  const paths = filePaths(request)
  if (paths.length === 0 || actions.some(({ text }) => paths.some((path) => text.includes(path)))) return [...actions]
  const added = paths.map((path) => (/\s/.test(path) ? `"${path}"` : path)).join(' ')
  return actions.map((action) => (isCommand(action) ? action : { ...action, text: `${action.text} ${added}` }))
}
