import type { AgentStatus } from '#shared/programs/harness'
import { isRule, type Rows } from './rows.ts'

/** How many rows with text the readers look at, and how far above the input line the state is shown. */
const STATUS_ROWS = 10
/** In a narrow pane a question takes this many. */
const QUESTION_ROWS = 20
const KEY_ROWS = 5
const FAILURE_ROWS = 12
const ABOVE_PROMPT = 3

const APPROVAL_OPTION =
  /^(?:[›❯>]\s*)?\d+\.\s+(?:Yes, (?:proceed|just this once|grant|and (?:don't ask again|allow))|Allow for this session)/i
const APPROVAL_TAIL =
  /esc to cancel|No, and tell Codex|Would you like to|Do you want to approve|grant these permissions/i
const HOOKS_REVIEW = /Hooks need review|Trust all and continue|t trust\s*·\s*esc back/i
/** Below a question for which Codex waits; in a narrow pane they take a row each. */
const ANSWER_KEYS = /\benter to submit\b.* esc to (?:interrupt|cancel)$|\bmove · enter select · esc close$/
/**
 * The same while Codex starts: it asks whether to update itself, whether to take a newer model, or who the user is, or another
 * one has the conversation.
 */
const START_KEYS =
  /\benter continue · esc skip$|\benter\/esc confirm · \^c quit$|\banother provider Press enter to continue$|\bpress R to continue here\b/
/** Codex works on beside a question that waits here for its answer, or has been opened for one. */
const ASKS_BESIDE = /^\? \d+ questions?\b|^enter submit\b/
const TRUST_OPTION = /^(?:[›❯>]\s*)?\d+\.\s+Trust and continue/i
const WORKING = /^(?:[•·●◦*]\s*)?.+\((?:.*esc to interrupt\)|(?:\d+[hms]\s?)+•.*…$)/i
/** Older versions, such as 0.150, show the start of their servers as work, though no turn has begun. */
const STARTS_SERVERS = /^[•◦]\s(?:Starting MCP servers|Booting MCP server)\b.*\((?:\d+[hms]\s?)+•/
/** A long title may leave no room for the time. */
const TITLE_ONLY = /^[•◦]\s.*…$/
/** The only sign of work while an answer is being written: the working line makes room for it. With Vim's keys it is "twice". */
const WORKING_FOOTER = /(?:^|[·•]\s*)esc (?:twice )?to interrupt\b/i
/** Prompts that wait for the end of the turn stand between the working line and the input line. */
const QUEUED = /^(?:↳\s|[•·●◦*]\s+(?:Messages to be submitted|Queued follow-up)\b)/i
const QUEUED_PROMPT = /^ {2}↳ (.*)/
/** Below them: "shift+← edit last queued message". */
const QUEUED_KEYS = /^\s+\S+ ?\+ ?\S+ edit\b/
/** A list covers the input line, and marks its choice in the same way. */
const LIST_KEYS = /^\s*enter select · esc back$/
/** The same of a list in which the user marks several, as that of the status line. */
const MARKING_KEYS = /^\s*space toggle ·/
/** Asked when a turn has made a plan. */
const PLAN_QUESTION = /^Implement this plan\?/
/**
 * Asked when a conversation is resumed whose goal rests. It stands in the middle of the conversation, beside the input line,
 * and gets all keys: an Enter sets the goal going. Where an agent writes of these choices, neither is marked.
 */
const GOAL_CHOICE = /› (?:1\. Resume goal|2\. Leave paused)(?:\s|$)/
/** Below the input line; of a goal that the user has paused Codex says just that. */
const GOAL_STOPPED = /\bGoal (hit usage limits|stalled)\b/
/**
 * The user chooses what stands in the status line, and the model may be any vendor's. A narrow pane and Vim's keys leave no
 * room for the shortcuts.
 */
const FOOTER =
  /context left|\? for shortcuts|^← for agents\b|\bgpt-|\bo[134]\b|\b(?:default|minimal|low|medium|high|xhigh|max|ultra)(?: fast)?\s*[·•]/i
const HEADER = /^\s*>_ OpenAI Codex \(v/
/** Below the input line, which stays in view, the user looks for words of the conversation, or for an older prompt. */
const SEARCH = /^(?:Find|reverse-i-search):/
/** Below it while the user has text of the conversation selected: what stands in the line is dim then as its hint is. */
const SELECTION = /^\^c copy\b/
/** Above the input line of a wide pane in which a side chat stands beside the conversation, with a line of its own. */
const SIDE_BY_SIDE = /^[─\s]+│/
/** Cut where the pane is narrow. */
const HINT = 'Ask Codex to do anything'
const WAITS_FOR_START = /^Waiting for startup\b/
const NET_FAILURE = /^■\s+(stream disconnected before completion.*)$/i
const STOPPED = /^■\s+(Conversation interrupted\b.*)$/i

const isPrompt = (row: string): boolean => /^[›❯]\s/.test(row) || row === '›'
/** The marked choice of a question, which stands in place of the input line. */
const MARKED_CHOICE = /^[›❯]\s+\d+\./

/** The last rows that say something: the rules around the input line and queued prompts don't count. */
const tailOf = (rows: Rows, length: number): string[] =>
  rows
    .map((row) => row.trim())
    .filter((row) => row && !isRule(row) && !QUEUED.test(row))
    .slice(-length)

/**
 * Codex draws its input line before it has a session, and may still ask whether it can trust the folder: what is typed
 * until then is held back or answers that question. The names of model and folder below the line come last.
 */
const isStarting = (rows: Rows, below: readonly string[]): boolean =>
  below.some((row) => WAITS_FOR_START.test(row)) ||
  (below.length === 1 && below[0] === '? for shortcuts' && rows.some((row) => HEADER.test(row)))

const isBelowList = (row: string): boolean => LIST_KEYS.test(row) || MARKING_KEYS.test(row)

const isLineAbove = (row: string): boolean => /^\S/.test(row) && !isRule(row) && !QUEUED.test(row)

/** The last line above the input line, apart from its details, tells what Codex works on; it is cut at the pane's width. */
function showsWork(rows: Rows): boolean {
  const input = rows.findLastIndex((row) => isPrompt(row.trim()))
  const lastLine = rows.slice(0, input).findLast(isLineAbove) ?? ''
  const rule = rows[input - 1] ?? ''
  return WORKING.test(lastLine) || (isRule(rule) && lastLine.length >= rule.length - 1 && TITLE_ONLY.test(lastLine))
}

export const codexStartsServers = (rows: Rows): boolean => rows.some((row) => STARTS_SERVERS.test(row))

export type GoalStop = 'limit' | 'network'

/**
 * What has stopped the goal for which Codex began turn after turn, unless the user did. Other prompts get one turn and leave
 * it so.
 */
export function codexGoalStopped(rows: Rows): GoalStop | undefined {
  const below = rows.slice(rows.findLastIndex(isPrompt) + 1).join('\n')
  const [, how] = GOAL_STOPPED.exec(below) ?? []
  if (!how) return undefined
  return how === 'stalled' ? 'network' : 'limit'
}

export const codexAsksAboutGoal = (rows: Rows): boolean => rows.some((row) => GOAL_CHOICE.test(row))

/** A list covers the input line. At some usage limits Codex opens one by itself. */
export const codexShowsList = (rows: Rows): boolean => LIST_KEYS.test(tailOf(rows, 1).join())

/** In a narrow pane the keys take two rows. */
export const codexAsksAboutPlan = (rows: Rows): boolean =>
  tailOf(rows, QUESTION_ROWS).some((row) => PLAN_QUESTION.test(row)) &&
  [1, 2].some((count) => LIST_KEYS.test(tailOf(rows, count).join(' ')))

/** What Codex does by its screen; nothing when the screen does not tell. */
export function codexScreenStatus(rows: Rows): AgentStatus | undefined {
  const question = tailOf(rows, QUESTION_ROWS)
  const shows = (mark: RegExp) => question.some((row) => mark.test(row))
  // Above an input line, an answer only speaks of such choices.
  const input = question.findLast(isPrompt)
  const hasInputLine = input !== undefined && !MARKED_CHOICE.test(input)
  const asksToChoose = (shows(APPROVAL_OPTION) && shows(APPROVAL_TAIL)) || shows(TRUST_OPTION)
  if ((asksToChoose && !hasInputLine) || shows(HOOKS_REVIEW)) return 'waiting'
  const keys = question.slice(-KEY_ROWS).join(' ')
  if (
    codexAsksAboutPlan(rows) ||
    codexAsksAboutGoal(rows) ||
    shows(ASKS_BESIDE) ||
    ANSWER_KEYS.test(keys) ||
    START_KEYS.test(keys)
  )
    return 'waiting'
  const tail = question.slice(-STATUS_ROWS)
  const prompt = tail.findLastIndex(isPrompt)
  if (prompt < 0) return undefined
  if (showsWork(rows)) return 'working'
  const below = tail.slice(prompt + 1)
  if (below.some((row) => WORKING_FOOTER.test(row))) return 'working'
  if (isStarting(rows, below)) return undefined
  return below.some((row) => FOOTER.test(row)) ? 'idle' : undefined
}

/**
 * The prompts that wait for the end of the turn, each in one line; of a long one only the beginning, then " …". Nothing when
 * something covers them, or the screen is drawn in part only. An answer that is being written may hold the same arrows, but
 * not below such a heading.
 */
export function codexQueued(rows: Rows): string[] | undefined {
  const input = rows.findLastIndex(isPrompt)
  const above = rows.slice(0, Math.max(0, input))
  // The names that a begun command may stand for are offered between them and the input line.
  const lastLine = above.findLastIndex((row) => isLineAbove(row) && !isPrompt(row))
  const heading = above.findIndex((row, at) => at > lastLine && QUEUED.test(row))
  const prompts: string[] = []
  let isInside = false
  for (const row of heading < 0 ? [] : above.slice(heading)) {
    const [, begun] = QUEUED_PROMPT.exec(row) ?? []
    const goesOn: boolean = isInside && /^(?:\s|$)/.test(row) && !QUEUED_KEYS.test(row)
    if (begun !== undefined) prompts.push(begun)
    else if (goesOn && row.trim()) prompts.push(`${prompts.pop()} ${row.trim()}`)
    isInside = begun !== undefined || goesOn
  }
  const isDrawn = !rows.slice(input + 1).some((row) => isLineAbove(row) || isBelowList(row))
  const status = codexScreenStatus(rows)
  return prompts.length > 0 || (isDrawn && (status === 'working' || status === 'idle')) ? prompts : undefined
}

/**
 * Whether the input line holds no draft; null when the rows show none, or two, or a search or a list that takes the keys. A
 * dim hint is no draft.
 */
export function codexInputEmpty(rows: Rows, undimmed: Rows): boolean | null {
  const input = rows.findLastIndex((row) => isPrompt(row.trim()))
  const end = rows.findIndex((row, at) => at > input && isRule(row))
  const isSearching = end >= 0 && rows.slice(end + 1).some((row) => SEARCH.test(row.trim()))
  const isChoosing = rows.slice(input + 1).some(isBelowList)
  const areTwo = SIDE_BY_SIDE.test(rows[input - 1] ?? '')
  const isAsked = codexAsksAboutPlan(rows) || codexAsksAboutGoal(rows)
  if (input < 0 || areTwo || isSearching || isChoosing || isAsked) return null
  const isSelected = rows.slice(input + 1).some((row) => SELECTION.test(row.trim()))
  const typed = isSelected ? rows : undimmed
  const firstLine = typed[input]?.replace(/[›❯]/, '').trim() ?? ''
  const secondLine = isRule(rows[input + 1] ?? '') ? '' : typed[input + 1]
  return (isSelected ? HINT.startsWith(firstLine) : !firstLine) && !secondLine?.trim()
}

/**
 * What became of an Enter while its text stands in the input box. Codex keeps a prompt there until its servers are up. It
 * also takes quick keys for a paste: when a busy machine lets it read a text and its Enter at once, that is a line end.
 */
export function codexLastEnter(rows: Rows): 'taken' | 'kept' | undefined {
  const input = rows.findLastIndex((row) => isPrompt(row.trim()))
  if (input < 0) return undefined
  if (rows.slice(input).some((row) => WAITS_FOR_START.test(row.trim()))) return 'taken'
  const end = rows.findIndex((row, at) => at > input && isRule(row))
  return end - input > 1 && rows[end - 1]?.trim() === '' ? 'kept' : undefined
}

/** What Codex says right above its input line of how the last turn ended. */
function lastNotice(rows: Rows, kind: RegExp): string | undefined {
  const tail = tailOf(rows, FAILURE_ROWS)
  const prompt = tail.findLastIndex(isPrompt)
  if (prompt < 0) return undefined
  for (const row of tail.slice(Math.max(0, prompt - ABOVE_PROMPT), prompt).reverse()) {
    if (/^[›❯]\s/.test(row)) return undefined
    const notice = kind.exec(row)?.[1]
    if (notice) return notice
  }
  return undefined
}

/** The network failure that ended the last turn. */
export const codexNetFailure = (rows: Rows): string | undefined => lastNotice(rows, NET_FAILURE)

/** The words with which Codex confirms that the human has stopped the last turn. */
export const codexStopNotice = (rows: Rows): string | undefined => lastNotice(rows, STOPPED)
