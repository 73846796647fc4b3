import type { Continuation } from '#main/continuation'
import type { Harness } from '#main/harness'
import type { Subsystem } from '#main/subsystem'
import type { LaunchStage } from '#main/terminals'

/** What happens before a pane's program starts, in this order. Each stage may amend the launch or refuse it. */
export const launchStages = ({
  harness,
  continuation,
}: {
  harness: Harness
  continuation: Continuation
}): LaunchStage[] => [
  harness.stages.agentHomes,
  continuation.stages.locate,
  harness.stages.opencodeVersion,
  harness.stages.attach,
]

/** A stage may be a guard: the application must not run with one left out. */
export function checkAllListed(listed: readonly object[], subsystems: readonly Subsystem[]): void {
  const missing = subsystems
    .flatMap(({ stages = {} }) => Object.values(stages))
    .find((stage) => !listed.includes(stage))
  if (missing) throw new Error(`The launch stage "${missing.name}" is not in the list of stages`)
}
