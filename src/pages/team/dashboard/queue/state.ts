import { create } from 'zustand'
import { without } from '#shared/base'
import { readKept } from './kept.ts'
import type { Skips } from './order.ts'
import type { PaneRow, PanesSnapshot } from './service/records.ts'

/** What is unfolded or on: by the row's id, unless it says otherwise. */
export interface Marks {
  /** With a "q" before the id in the list of further cases, without one in the map. */
  open: ReadonlySet<string>
  /** Workspaces whose finished panes are shown too. */
  unfolded: ReadonlySet<string>
  msgOpen: ReadonlySet<string>
  wideMedia: ReadonlySet<string>
}

interface QueueState extends Marks {
  /** Empty while no panel is shown. */
  token: string
  data: PanesSnapshot | undefined
  offline: boolean

  sending: ReadonlySet<string>
  /** Proposals as the user has changed them, by their `proposalKey`: a change of one is none of the next. */
  props: Readonly<Record<string, string>>
  /** The options that the user has picked, by their `optionKey`: the next question of a pane has others. */
  picks: Readonly<Record<string, string>>
  errors: Readonly<Record<string, string>>
  /** Last messages of agents, by the `changeKey` of their rows. */
  msgs: Readonly<Record<string, string>>

  queueAll: boolean
  mapOpen: boolean
  skips: Skips
  morningHidden: string
  /** The row whose text box is to get the keyboard; "now" for that of the current case. */
  focusWant: string | undefined
  /** Panes that were opened from the brief, by their task. */
  reopened: Readonly<Record<string, string>>
}

const NONE: ReadonlySet<string> = new Set()

/** A panel as it opens. What the user has begun to write is no part of it: it waits for him while he looks at a pane. */
export const openPanel = () => ({
  open: NONE,
  unfolded: NONE,
  msgOpen: NONE,
  wideMedia: NONE,
  offline: false,
  queueAll: false,
  focusWant: undefined,
  ...readKept(),
})

export const useQueue = create<QueueState>()(() => ({
  token: '',
  data: undefined,
  offline: false,
  open: NONE,
  unfolded: NONE,
  msgOpen: NONE,
  wideMedia: NONE,
  sending: NONE,
  props: {},
  picks: {},
  errors: {},
  msgs: {},
  reopened: {},
  queueAll: false,
  mapOpen: false,
  skips: {},
  morningHidden: '',
  focusWant: undefined,
}))

export const queueState = useQueue.getState
export const setQueue = useQueue.setState

type SetName = keyof Marks | 'sending'
type TextsName = 'props' | 'picks' | 'errors' | 'msgs'

export function switchMark(name: SetName, key: string, on = !queueState()[name].has(key)): void {
  const marks = new Set(queueState()[name])
  if (on) marks.add(key)
  else marks.delete(key)
  setQueue({ [name]: marks })
}

/** Without a text, the one that is there goes. */
export function setText(name: TextsName, key: string, text?: string): void {
  const rest = without(queueState()[name], key)
  setQueue({ [name]: text === undefined ? rest : { ...rest, [key]: text } })
}

/** Where the user types his own answer to the agent of a row. */
export const answerTo = (id: string): string => `answer:${id}`

export const proposalKey = ({ id, proposal }: PaneRow): string => `${id}\n${proposal}`

/** Folds a row wherever it stands, as its case is settled. */
export function foldRow({ id }: PaneRow): void {
  switchMark('open', id, false)
  switchMark('open', `q${id}`, false)
  switchMark('msgOpen', id, false)
}
