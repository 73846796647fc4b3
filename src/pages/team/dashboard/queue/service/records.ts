// What the queue's service answers, in the form in which the panel uses it.

import {
  type Form,
  fields,
  flag,
  idOrNothing,
  numberOnly,
  numberOr,
  objectOnly,
  onlyObjects,
  onlyTexts,
  text,
  textOrEmpty,
  unlessFalse,
} from '#shared/base'

export interface RowStep {
  t: string
  done: boolean
}

export interface GoalCompass {
  name: string
  goal: string
  target: string
  now: string
  /** What stands in the way. */
  gap: string
  /** In per cent. */
  pct: number
}

export interface MediaItem {
  id: string
  /** "url", "image", "video", "audio"; anything else is a plain file. */
  kind: string
  /** A web address or a local path. */
  ref: string
  label: string
}

export interface DecisionOption {
  label: string
  detail: string
  recommended: boolean
  /** What the agent is told; without it the choice closes the case. */
  reply: string
}

/** A pane, a session whose terminal is closed, or a step towards the project's goal. */
export interface PaneRow {
  id: string
  ws_id: string
  ws: string
  title: string
  /** The pane's kind. */
  agent: string
  state: string
  /** Newer than `state`. */
  state_live?: string
  kind: string
  kind_ru: string
  ask: string
  why?: string
  where?: string
  goal?: string
  blocker?: string
  steps: RowStep[]
  done_n: number
  total_n: number
  /** In hours. */
  age_h?: number
  minutes: number
  /** Differs after each change of the pane. */
  last: string
  closed: boolean
  session_id: string
  provider: string
  cwd?: string
  replied: boolean
  /** A step towards the project's goal, which no pane has asked for. */
  grow: boolean
  compass?: GoalCompass
  media: MediaItem[]
  options: DecisionOption[]
  proposal?: string
  proposal_label?: string
  /** The proposal goes to this person by Telegram. */
  send?: { name: string }
  /** What the agent is told when the proposal is approved. */
  approve?: string
  replies: string[]
}

export interface MorningTask {
  id: string
  state: string
  working: boolean
  closed: boolean
  project: string
  title: string
  where: string
  next: string
  pane_id: string
  ws_id: string
  provider: string
  session_id: string
  cwd?: string
}

export interface MorningData {
  id: string
  since: string
  until: string
  goal: string
  summary?: string
  first?: string
  tasks: MorningTask[]
}

export interface PanesSnapshot {
  workspaces: { id: string; name: string; panes: PaneRow[] }[]
  closed: PaneRow[]
  goals: PaneRow[]
  /** Ids of the rows that wait for the user, first one first. */
  queue: string[]
  /** The service looks through the panes. */
  running: boolean
  progress?: { done: number; total: number }
  yelto_ok: boolean
  /** When the service last had looked through all panes. */
  updated?: number
  minutes: number
  morning?: MorningData
}

/** Of the cases that the service gives no time for. */
const USUAL_MINUTES = 5

const number = numberOr(0)
const listOf =
  <Item>(item: Form<Item>): Form<Item[]> =>
  (value) =>
    onlyObjects(value).map(item)
const ifGiven =
  <Item>(item: Form<Item>): Form<Item | undefined> =>
  (value) =>
    objectOnly(value) && item(value)

const row = fields<PaneRow>({
  id: text,
  ws_id: text,
  ws: text,
  title: text,
  agent: text,
  state: text,
  state_live: idOrNothing,
  kind: text,
  kind_ru: text,
  ask: text,
  why: idOrNothing,
  where: idOrNothing,
  goal: idOrNothing,
  blocker: idOrNothing,
  steps: listOf(fields<RowStep>({ t: text, done: flag })),
  done_n: number,
  total_n: number,
  age_h: numberOnly,
  minutes: numberOr(USUAL_MINUTES),
  last: text,
  closed: flag,
  session_id: textOrEmpty,
  provider: text,
  cwd: idOrNothing,
  replied: flag,
  grow: flag,
  compass: ifGiven(fields<GoalCompass>({ name: text, goal: text, target: text, now: text, gap: text, pct: number })),
  media: listOf(fields<MediaItem>({ id: text, kind: text, ref: text, label: text })),
  options: listOf(fields<DecisionOption>({ label: text, detail: text, recommended: flag, reply: textOrEmpty })),
  proposal: idOrNothing,
  proposal_label: idOrNothing,
  send: ifGiven(fields<{ name: string }>({ name: text })),
  approve: idOrNothing,
  replies: onlyTexts,
})

const task = fields<MorningTask>({
  id: text,
  state: text,
  working: flag,
  closed: flag,
  project: text,
  title: text,
  where: text,
  next: text,
  pane_id: textOrEmpty,
  ws_id: textOrEmpty,
  provider: text,
  session_id: textOrEmpty,
  cwd: idOrNothing,
})

const morning = fields<MorningData>({
  id: text,
  since: text,
  until: text,
  goal: text,
  summary: idOrNothing,
  first: idOrNothing,
  tasks: listOf(task),
})

export const readSnapshot = fields<PanesSnapshot>({
  workspaces: listOf(fields<PanesSnapshot['workspaces'][number]>({ id: text, name: text, panes: listOf(row) })),
  closed: listOf(row),
  goals: listOf(row),
  queue: onlyTexts,
  running: flag,
  progress: ifGiven(fields<{ done: number; total: number }>({ done: number, total: number })),
  yelto_ok: unlessFalse,
  // Milliseconds, or a date as text.
  updated: (value) => new Date(value as string).getTime() || undefined,
  minutes: number,
  morning: ifGiven(morning),
})
