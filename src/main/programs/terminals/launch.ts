import type { SpawnExtras, SpawnOptions } from './backend.ts'

/** One start of a pane's program. Stages amend `options` and `extras` in place. */
export interface Launch {
  readonly options: SpawnOptions
  readonly extras: SpawnExtras
  /** No window draws the pane. */
  readonly background: boolean
}

/** Why the program must not start; the pane shows it. */
export interface Refusal {
  refuse: string
  /** The agent program that is not installed: the pane helps to install it. */
  missing?: string
}

type StageResult = Refusal | undefined

export interface LaunchStage {
  /** The stage's mark in the timing trace of the launch. */
  name: string
  /** A stage that throws ends the launch as one that refuses does. */
  run(launch: Launch): StageResult | Promise<StageResult>
}
