import { collectPaneIds } from '#pages/model/layout'
import type { LayoutNode, LayoutSplit, LoadedState, Workspace } from '#shared/window/state'

/** What each window arranges for itself, and what follows from the rest. Whether it is sound is checked apart. */
const DERIVED = [
  'panes',
  'layout',
  'layoutAuto',
  'canvasArranged',
  'activePaneId',
  'maximizedPaneId',
  'updatedAt',
  'geom',
]

const ON_CANVAS = '.mainCanvas'

/** Texts are never written twice, unlike switches. */
const TEXT = /t\d/

type Fields = Map<string, string>

export type Work = Pick<
  LoadedState,
  'workspaces' | 'mainCanvas' | 'mainCanvasLayoutMode' | 'mainCanvasAuto' | 'mainCanvasAutoCount'
>

/** All that the user has made, one line for each value; the empty text stands for the thing itself. */
function fieldsOf(work: Work): Fields {
  const fields: Fields = new Map()
  const note = (owner: string, values: object) => {
    fields.set(owner, '')
    for (const [name, value] of Object.entries(values)) {
      if (value !== undefined && !DERIVED.includes(name)) fields.set(`${owner}.${name}`, JSON.stringify(value))
    }
  }
  const { mainCanvasLayoutMode, mainCanvasAuto, mainCanvasAutoCount } = work
  note('application', { mainCanvasLayoutMode, mainCanvasAuto, mainCanvasAutoCount })
  for (const workspace of work.workspaces) {
    note(workspace.id, workspace)
    for (const pane of workspace.panes) note(`${workspace.id}/${pane.id}`, pane)
  }
  for (const { workspaceId, paneId } of work.mainCanvas ?? [])
    fields.set(`${workspaceId}/${paneId}${ON_CANVAS}`, 'shown')
  return fields
}

/**
 * What must come out of the work of several windows. Each value that a window changed replaces the one that it had
 * before its eyes; of those that nobody has seen when he wrote his own, any may hold.
 */
export class Expected {
  private readonly values = new Map<string, (string | undefined)[]>()
  private readonly removed = new Set<string>()
  /** By value: the windows that changed it since all agreed. */
  private readonly writers = new Map<string, Set<unknown>>()
  /** What whoever wrote a text had read before, from one text to the one that it replaced. */
  private readonly replaced = new Map<string, string | undefined>()

  begin(work: Work): void {
    for (const [key, value] of fieldsOf(work)) this.values.set(key, [value])
  }

  /** A window did something by itself. */
  changed(before: Work, after: Work, window: unknown): void {
    const [old, now] = [fieldsOf(before), fieldsOf(after)]
    for (const key of new Set([...old.keys(), ...now.keys()])) {
      const [was, is] = [old.get(key), now.get(key)]
      if (was === is) continue
      if (is === undefined && was === '') this.removed.add(key)
      if (is && TEXT.test(is)) this.replaced.set(`${key}${is}`, was)
      const known = this.values.get(key) ?? [undefined]
      const writers = (this.writers.get(key) ?? new Set()).add(window)
      this.writers.set(key, writers)
      // A switch that another window has moved there and back looks as this one saw it, and was still moved later.
      const isUnclear = writers.size > 1 && !(is && TEXT.test(is))
      const seen = isUnclear ? -1 : known.indexOf(was)
      this.values.set(key, [...(seen < 0 ? known : known.toSpliced(seen, 1)), is])
    }
  }

  /** What a window shows never goes back to what was before. */
  heard(before: Work, after: Work): void {
    const now = fieldsOf(after)
    for (const [key, was] of fieldsOf(before)) {
      const is = now.get(key)
      if (was === is) continue
      if (was === '' && !this.isGone(key)) throw new Error(`${key} vanished`)
      for (let older = this.olderThan(key, was); older !== undefined; older = this.olderThan(key, older)) {
        if (older === is) throw new Error(`${key} went back from ${was} to ${is}`)
      }
    }
  }

  private olderThan(key: string, text: string): string | undefined {
    return this.replaced.get(`${key}${text}`)
  }

  /** Nothing is on its way any more. */
  settled(where: string, work: Work): void {
    const fields = fieldsOf(work)
    for (const key of new Set([...this.values.keys(), ...fields.keys()])) {
      // The canvas shows no archive.
      const isHidden = key.endsWith(ON_CANVAS) && fields.get(`${key.split('/')[0]}.archived`) === 'true'
      if (isHidden || this.isRight(key, fields.get(key))) continue
      const wanted = this.values.get(key)?.join(' or ')
      throw new Error(`${where}: ${key} is ${fields.get(key)}, not ${this.isGone(key) ? 'removed' : wanted}`)
    }
    // What all windows agree on now is what the next ones change.
    this.writers.clear()
    for (const key of this.values.keys()) {
      if (this.isGone(key)) this.values.delete(key)
      else this.values.set(key, [fields.get(key)])
    }
    for (const workspace of work.workspaces) checkWorkspace(where, workspace)
    const ids = work.workspaces.flatMap(({ id, panes }) => [id, ...panes.map((pane) => pane.id)])
    if (new Set(ids).size !== ids.length) throw new Error(`${where}: something is there twice`)
  }

  private isRight(key: string, value: string | undefined): boolean {
    if (this.isGone(key)) return value === undefined
    return this.values.get(key)?.includes(value) ?? value === undefined
  }

  /** What was removed stays so, and takes with it what was added to it meanwhile. */
  private isGone(key: string): boolean {
    const [owner = ''] = key.split('.')
    const [workspace = ''] = owner.split('/')
    return this.removed.has(owner) || this.removed.has(workspace)
  }
}

function checkWorkspace(where: string, { id, panes, layout, activePaneId, maximizedPaneId }: Workspace): void {
  const own = panes.map((pane) => pane.id).sort()
  const laidOut = collectPaneIds(layout).sort()
  if (own.join() !== laidOut.join()) throw new Error(`${where}: ${id} has ${own}, its layout ${laidOut}`)
  for (const { sizes, children } of splitsOf(layout)) {
    const sum = sizes.reduce((all, size) => all + size, 0)
    if (sizes.length !== children.length || Math.abs(sum - 1) > 0.001)
      throw new Error(`${where}: ${id} has sizes ${sizes}`)
  }
  for (const chosen of [activePaneId, maximizedPaneId]) {
    if (chosen && !own.includes(chosen)) throw new Error(`${where}: ${id} shows ${chosen}, which is gone`)
  }
}

const splitsOf = (node: LayoutNode | null): LayoutSplit[] =>
  node?.type === 'split' ? [node, ...node.children.flatMap(splitsOf)] : []
