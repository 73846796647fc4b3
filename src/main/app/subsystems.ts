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
import { createTerminals } from '#main/terminals'
import { createUpdates } from '#main/updates'
import { createUsage } from '#main/usage'
import { checkAllListed, launchStages } from './launch-stages.ts'

export interface ApplicationPlace {
  /** The folder of the built programs and pages. */
  dist: string
  /** The profile's folder of the application's own files. */
  userData: string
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

  const stages = launchStages({ harness, continuation })
  checkAllListed(stages, all)
  add(terminals.createLauncher(stages))

  for (const { requests = {} } of all) shell.serve(requests)
  // The plans name the steps of these four: the first window waits for them.
  return { all, shell, stored, terminals, continuation }
}

export type Subsystems = ReturnType<typeof createSubsystems>
