import { expect, test } from 'vitest'
import type { LoadedState, Pane, Workspace } from '#shared/window/state'
import { ACTIONS } from './actions.ts'
import { Simulation, type Step } from './simulation.ts'

// For longer runs by hand, and to see a fault again.
const STEPS = Number(process.env.STEPS ?? 3000)
const SEED = Number(process.env.SEED ?? 48)

function randomOf(seed: number) {
  let state = seed >>> 0
  return (below: number) => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below
  }
}

const pane = (id: string, i: number): Pane => ({
  id,
  title: id,
  agent: 'shell',
  geom: { x: i * 50, y: i * 50, w: 500, h: 300, z: i + 1 },
})
const workspace = (id: string): Workspace => ({
  id,
  name: id,
  root: `/${id}`,
  panes: [pane(`${id}1`, 0), pane(`${id}2`, 1)],
  layoutMode: 'split',
  layout: null,
  createdAt: 1,
  updatedAt: 1,
})
const SAVED: LoadedState = {
  version: 2,
  workspaces: ['a', 'b', 'c'].map(workspace),
  activeWorkspaceId: 'a',
  mainCanvasLayoutMode: 'canvas',
  mainCanvasAuto: false,
  mainCanvasAutoCount: 6,
}

const EVENTS: readonly [Step['name'], number][] = [
  ['hear', 60],
  ['say', 60],
  ['wait', 3],
  ['reload', 1],
  ['popout', 2],
  ['dock', 1],
  ['restart', 1],
  ['settle', 5],
]
const NAMES = [
  ...EVENTS.flatMap(([name, times]) => Array.from({ length: times }, () => name)),
  ...Object.keys(ACTIONS).flatMap((name) => [name, name]),
] as Step['name'][]

function stepsOf(seed: number, count: number): Step[] {
  const random = randomOf(seed)
  return Array.from({ length: count }, () => ({
    name: NAMES[random(NAMES.length)]!,
    window: random(6),
    workspace: random(60),
    pane: random(60),
    number: random(60_000),
  }))
}

const faultOf = (steps: readonly Step[]): Promise<string | undefined> =>
  Simulation.run(SAVED, steps).then(
    () => undefined,
    (error: Error) => error.message,
  )

/** Leaves out whatever the fault doesn't need. */
async function shrink(steps: readonly Step[]): Promise<readonly Step[]> {
  let rest = steps
  let size = Math.ceil(rest.length / 2)
  while (size > 0) {
    const before = rest.length
    for (let i = 0; i < rest.length; ) {
      const fewer = rest.toSpliced(i, size)
      if (await faultOf(fewer)) rest = fewer
      else i += size
    }
    if (size > 1) size = Math.ceil(size / 2)
    else if (rest.length === before) size = 0
  }
  return rest
}

test(`windows that work side by side lose nothing in ${STEPS} steps`, async () => {
  const steps = stepsOf(SEED, STEPS)
  const fault = await faultOf(steps)
  if (fault === undefined) return
  const failed = Number(/^step (\d+)/.exec(fault)?.[1] ?? steps.length)
  const fewest = await shrink(steps.slice(0, failed + 1))
  expect.fail([`seed ${SEED}: ${await faultOf(fewest)}`, ...fewest.map((step) => JSON.stringify(step))].join('\n'))
})
