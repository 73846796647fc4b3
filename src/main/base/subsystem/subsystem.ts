import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'

/**
 * What the application takes from every subsystem. `create…` in the folder's `subsystem.ts` returns these members
 * beside what it offers to the subsystems above it. Making a subsystem only wires it: work begins in its start steps.
 */
export interface Subsystem {
  /** What pages may ask of it. */
  requests?: Handlers<AppPage>
  /** Stages of a pane's launch. The application puts all stages in order, and does not start when one is left out. */
  stages?: Record<string, { name: string }>
  start?: readonly StartStep<Milestone>[]
  /** Removes what nobody needs any more: soon after the start, and daily, since the application may run for weeks. */
  upkeep?: readonly UpkeepStep[]
  quit?: { [Phase in QuitPhase]?: readonly Step[] }
}

/** The steps of the start plan that a subsystem's own steps can wait for. */
type Milestone = 'desktop' | 'environment' | 'settings' | 'store' | 'ptyd' | 'window'

export interface StartStep<Earlier extends string = string> {
  /** Also the tag of the step's log lines. */
  name: string
  /** Steps that must have succeeded: when one fails, this step is left out. */
  needs?: readonly Earlier[]
  /** Steps that must have ended, whichever way. */
  after?: readonly Earlier[]
  /** Infinity for a step that waits for the user. */
  limitMs?: number
  run(): unknown
}

/**
 * - `first`: synchronous, before any program is killed.
 * - `kills` stop what runs, while `saves` write what must survive.
 * - `finals` remove markers, one after the other.
 * - `last`: synchronous, right before the process exits, also when the other phases ran out of time.
 */
export type QuitPhase = 'first' | 'kills' | 'saves' | 'finals' | 'last'

/** One of quitting or of the upkeep. */
export interface Step {
  name: string
  run(): unknown
}

export interface UpkeepStep extends Step {
  /** It runs also while nothing may be removed. */
  keeps?: true
}

/** How the application ends, for everything that has to know or may ask for it. */
export interface Life {
  /** True from the first request to quit on. */
  quitting(): boolean
  quit(): void
  /** Ends the process at once. */
  leave(code?: number): void
}
