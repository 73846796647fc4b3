import type { ListedWorkspace } from '#bridge'
import type { Snapshot } from '../snapshot.ts'
import { END, folded, NUMBERED_WORKSPACE, numberIn, ordinalBefore, START, WORKSPACE, type Words } from './words.ts'

/** Where a command was given, and what it may name. */
export interface Place {
  snapshot: Snapshot
  contextWorkspaceId?: string
}

const HERE = new RegExp(`(?:текущ[a-zа-яё0-9_]*|этом|нашем) ${WORKSPACE}|${START}(?:здесь|тут|сюда)${END}`)
/** Shorter names stand in too many words. */
const SHORTEST_NAME = 3

/** The item with the longest name that stands in the text. */
function named<Item>(text: string, items: readonly Item[], nameOf: (item: Item) => string): Item | undefined {
  const found = items
    .map((item) => ({ item, name: folded(nameOf(item)) }))
    .filter(({ name }) => name.length >= SHORTEST_NAME && text.includes(name))
  return found.toSorted((a, b) => b.name.length - a.name.length)[0]?.item
}

/** The workspace that a folded phrase names, or else the current one. */
export function resolveWorkspace(text: string, { snapshot, contextWorkspaceId }: Place): ListedWorkspace | undefined {
  const { workspaces, activeWorkspaceId } = snapshot
  const position =
    numberIn(text, `${NUMBERED_WORKSPACE}(\\d{1,2})${END}`) ??
    numberIn(text, `${START}(\\d{1,2}) ?-?[ыио]?м? ${WORKSPACE}`) ??
    ordinalBefore(text, WORKSPACE)
  if (position !== undefined) return workspaces[position - 1]
  const current = workspaces.find(({ id }) => id === (contextWorkspaceId || activeWorkspaceId))
  if (HERE.test(text)) return current ?? workspaces[0]
  return named(text, workspaces, ({ name }) => name) ?? current
}

/** The position of a pane, where the folded phrase names one: "терминал 2", "второй терминал". */
export const panePosition = (text: string, words: Words): number | undefined =>
  numberIn(text, `${words.numberedPane}(\\d{1,2})${END}`) ?? ordinalBefore(text, words.pane)

/** The pane that a folded phrase names by its position or title. */
export function resolvePane(text: string, { panes }: ListedWorkspace, words: Words) {
  const position = panePosition(text, words)
  return position === undefined ? named(text, panes, ({ title }) => title) : panes[position - 1]
}
