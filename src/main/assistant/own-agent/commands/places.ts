import type { ListedPane, ListedWorkspace } from '#bridge'
import type { PlanAgent } from '#shared/assistant'
import { foldSpaces } from '#shared/base'
import { harnessOf } from '#shared/programs/harness'
import { isTerminalKind } from '#shared/window/state'
import { activeIn, type Snapshot } from '../snapshot.ts'
import type { Grammar } from './grammar.ts'
import type { Reader } from './reader.ts'
import { anyOf, declined, END, folded, GAP, numbered, ORDINAL, positionOf, WORKSPACE, type Words } from './words.ts'

const QUOTED = (name: string) => `["'«“„]?(${name})["'»”“]?`

export const nameOf = (text: string) => folded(foldSpaces(text))
const sameName = (name: string, said: string) => nameOf(name) === nameOf(said)

/** The workspace whose name comes next, in whatever case. */
function readName(reader: Reader, workspaces: readonly ListedWorkspace[]): ListedWorkspace | undefined {
  const found = workspaces.flatMap((workspace) => {
    const name = nameOf(workspace.name)
    const [, said] = (name && reader.look(`${GAP}${QUOTED(declined(name))}${END}`)) || []
    return said ? [{ workspace, said, isExact: sameName(name, said) }] : []
  })
  const longest = Math.max(...found.map(({ said }) => said.length))
  const fitting = found.filter(({ said }) => said.length === longest)
  const exact = fitting.filter(({ isExact }) => isExact)
  const [only, ...others] = exact.length > 0 ? exact : fitting
  if (!only || others.length > 0) return undefined
  reader.take(QUOTED(declined(nameOf(only.workspace.name))))
  return only.workspace
}

/** The workspace that comes next: "проект 2", "второй проект", "проект api", "этот проект". */
export function readWorkspace(reader: Reader, snapshot: Snapshot): ListedWorkspace | undefined {
  const { workspaces } = snapshot
  return reader.attempt(() => {
    if (reader.take(`(?:текущ|эт|наш)[а-я]*\\s+${WORKSPACE}`)) return activeIn(snapshot) ?? workspaces[0]
    const [, , position] = reader.take(numbered(WORKSPACE)) ?? []
    if (position) return workspaces[positionOf(position) - 1]
    const [, ordinal] = reader.take(`(${ORDINAL})\\s+${WORKSPACE}`) ?? []
    if (ordinal) return workspaces[positionOf(ordinal) - 1]
    reader.take(WORKSPACE)
    return readName(reader, workspaces)
  })
}

/** The workspace in which something shall happen: "в проекте 2", "здесь". */
export const readPlace = (reader: Reader, snapshot: Snapshot): ListedWorkspace | undefined =>
  reader.attempt(() => {
    if (reader.take('здесь|тут|сюда')) return activeIn(snapshot) ?? snapshot.workspaces[0]
    return reader.take('в|во') && readWorkspace(reader, snapshot)
  })

/** A pane as it was named. */
export interface NamedPane {
  position?: number
  noun?: string
  agent?: PlanAgent
  title?: string
}

/** Whether panes of that kind are called so. A window, a tab and the user's own words may be any. */
function isCalled(noun: string | undefined, pane: ListedPane): boolean {
  if (noun?.startsWith('терминал')) return isTerminalKind(pane.agent)
  if (noun?.startsWith('агент')) return harnessOf(pane) !== undefined
  return true
}

/** The pane that comes next, as one speaks of it or, when it is `told` something, as one speaks to it. */
export function readPane(
  reader: Reader,
  snapshot: Snapshot,
  { words, grammar, told }: { words: Words; grammar: Grammar; told: boolean },
): NamedPane | undefined {
  const [pane, agents] = told ? [words.paneTold, words.agentTold] : [words.pane, words.agent]
  return reader.attempt(() => {
    const [, ordinal, itsNoun] = reader.take(`(${ORDINAL})\\s+(${pane})`) ?? []
    if (ordinal) return { position: positionOf(ordinal), noun: itsNoun }
    const [, counted, position] = reader.take(numbered(pane)) ?? []
    if (position) return { position: positionOf(position), noun: counted }
    const [, noun] = reader.take(`(${pane})`) ?? []
    const [, agent] = reader.take(`(${noun ? words.agent : agents})`) ?? []
    if (agent) return { noun, agent: grammar.agents.get(agent) }
    const titles = snapshot.workspaces.flatMap(({ panes }) => panes.map(({ title }) => nameOf(title))).filter(Boolean)
    const [, title] = ((noun || !told) && reader.take(QUOTED(anyOf(titles)))) || []
    return noun || title ? { noun, title } : undefined
  })
}

/** The panes that may be meant. */
export const panesCalled = ({ noun, agent, title }: NamedPane, { panes }: ListedWorkspace): ListedPane[] =>
  panes.filter(
    (pane) =>
      isCalled(noun, pane) && (!agent || pane.agent === agent) && (title === undefined || sameName(pane.title, title)),
  )

/** Beside a browser, a tab may be one of its pages. */
export const isUnclear = ({ noun }: NamedPane, { panes }: ListedWorkspace): boolean =>
  noun?.startsWith('вкладк') === true && panes.some(({ agent }) => agent === 'browser')

/** The only pane that can be meant. */
export function resolvePane(named: NamedPane, workspace: ListedWorkspace): ListedPane | undefined {
  if (isUnclear(named, workspace)) return undefined
  const called = panesCalled(named, workspace)
  if (named.position === undefined) return called.length === 1 ? called[0] : undefined
  // A user who says "терминал 2" may have counted the browser beside it, or not.
  const [counted, amongAll] = [called[named.position - 1], workspace.panes[named.position - 1]]
  return counted === amongAll ? counted : undefined
}
