import { createContinuation } from '#main/continuation'
import { createControl } from '#main/control'
import { createEngines } from '#main/engines'
import { createFiles } from '#main/files'
import { createBuildSpawnSpec, createHarness, launchServices } from '#main/harness'
import { createNotices } from '#main/notices'
import { createSettingsInForce } from '#main/platform'
import { createSessions } from '#main/sessions'
import { createShell } from '#main/shell'
import { createSleep } from '#main/sleep'
import { createStored } from '#main/stored'
import type { Life, Subsystem } from '#main/subsystem'
import { createTerminals, type LaunchStage } from '#main/terminals'
import { createUpdates } from '#main/updates'
import { createUsage } from '#main/usage'

export interface ApplicationPlace {
  /** The folder of the built programs and pages. */
  dist: string
  /** The profile's folder of the application's own files. */
  userData: string
}

/** A stage may be a guard: the application must not run with one left out. */
export function checkAllListed(subsystems: readonly Subsystem[], listed: LaunchStage[]): LaunchStage[] {
  const missing = subsystems
    .flatMap(({ stages = {} }) => Object.values(stages))
    .find((stage) => !listed.some((known) => known === stage))
  if (missing) throw new Error(`The launch stage "${missing.name}" is not in the list of stages`)
  return listed
}

/** All subsystems of the main process, each after those that it uses. Listeners are called in this order too. */
export function createSubsystems({ dist, userData }: ApplicationPlace, life: Life) {
  const all: Subsystem[] = []
  const add = <S extends Subsystem>(subsystem: S): S => {
    all.push(subsystem)
    return subsystem
  }

  const settings = createSettingsInForce()
  add(createFiles({ settings }))
  add(createSessions())
  add(createEngines({ settings }))
  const shell = add(createShell({ dist, userData, settings, life }))
  const stored = add(createStored({ userData, settings, shell, life }))
  const terminals = add(
    createTerminals({
      pages: shell,
      desktop: () => shell.ui().desktop,
      settings,
      state: stored.state,
      quitting: life.quitting,
      buildSpawnSpec: createBuildSpawnSpec(launchServices(stored.keys)),
      historyFilters: [],
    }),
  )
  const harness = add(createHarness({ settings, shell, stored, terminals }))
  const continuation = add(createContinuation({ shell, terminals, harness }))
  const sleep = add(createSleep({ settings, shell, terminals, harness, continuation }))
  add(createControl({ settings, shell, stored, terminals, harness, continuation, sleep }))
  add(createNotices({ settings, shell, terminals, harness }))
  add(createUpdates({ userData, shell }))
  add(createUsage({ userData, settings, terminals }))

  // What happens before a pane's program starts, in this order. Each stage may amend the launch or refuse it.
  const stages = checkAllListed(all, [
    harness.stages.agentHomes,
    continuation.stages.locate,
    harness.stages.opencodeVersion,
    harness.stages.attach,
  ])
  add(terminals.createLauncher(stages))

  for (const { requests = {} } of all) shell.serve(requests)
  // The plans name the steps of these four: the first window waits for them.
  return { all, shell, stored, terminals, continuation }
}

export type Subsystems = ReturnType<typeof createSubsystems>
