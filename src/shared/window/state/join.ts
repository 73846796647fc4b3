import type { MainCanvasItem, Pane, StoredState, Workspace } from './types.ts'

/** Puts together what two sides made of one value: `mine` holds wherever it changed `base`. */
type Join<Value> = (base: Value, mine: Value, theirs: Value) => Value

const same = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b)

const whole = <Value>(base: Value, mine: Value, theirs: Value): Value => (same(base, mine) ? theirs : mine)

const fields =
  <Fields extends object>(joins: { [Key in keyof Fields]?: Join<Fields[Key]> } = {}): Join<Fields> =>
  (base, mine, theirs) => {
    if (same(base, mine)) return theirs
    const joined = { ...theirs }
    for (const key of Object.keys({ ...base, ...mine }) as (keyof Fields)[]) {
      joined[key] = (joins[key] ?? whole)(base[key], mine[key], theirs[key])
    }
    return joined
  }

/** What one side added stays, and what one side removed goes. */
const entries =
  <Entry>(idOf: (entry: Entry) => string, join: Join<Entry>): Join<Entry[] | undefined> =>
  (base = [], mine = [], theirs = []) => {
    if (base === mine) return theirs
    const [before, here, there] = [base, mine, theirs].map((list) => new Map(list.map((entry) => [idOf(entry), entry])))
    const inOrder = same([...before!.keys()], [...here!.keys()]) ? [there!, here!] : [here!, there!]
    const ids = new Set(inOrder.flatMap((list) => [...list.keys()]))
    return [...ids].flatMap((id) => {
      const [old, one, other] = [before!.get(id), here!.get(id), there!.get(id)]
      if (!old) return one ?? other ?? []
      return one && other ? join(old, one, other) : []
    })
  }

const marks: Join<Record<string, number> | undefined> = (base = {}, mine = {}, theirs = {}) => {
  const joined = fields<Record<string, number>>()(base, mine, theirs)
  // A mark that was removed would else leave its name, in every state from then on.
  return joined === theirs ? theirs : Object.fromEntries(Object.entries(joined).filter(([, at]) => at !== undefined))
}

const idOf = ({ id }: { id: string }): string => id

const workspace = fields<Workspace>({ panes: entries(idOf, fields<Pane>()) as Join<Pane[]> })

/** The state with the changes of two windows that did not know of each other's. Pages repair the layout trees. */
export const joinStates: Join<StoredState> = fields<StoredState>({
  workspaces: entries<Workspace>(idOf, (base, mine, theirs) => {
    const joined = workspace(base, mine, theirs)
    const { panes, activePaneId, maximizedPaneId } = joined
    const has = (paneId: string | undefined) => panes.some(({ id }) => id === paneId)
    if (has(activePaneId) && (!maximizedPaneId || has(maximizedPaneId))) return joined
    return {
      ...joined,
      activePaneId: has(activePaneId) ? activePaneId : panes.at(-1)?.id,
      maximizedPaneId: has(maximizedPaneId) ? maximizedPaneId : undefined,
    }
  }),
  mainCanvas: entries(({ paneId }) => paneId, whole<MainCanvasItem>),
  paneUsedAt: marks,
  mainCanvasAutoHidden: marks,
})
