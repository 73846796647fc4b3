import { systemOpener } from '#desktop'
import { createBrowser } from '#main/browser'
import { createContinuation } from '#main/continuation'
import { createControl } from '#main/control'
import { createConversations } from '#main/conversations'
import { createCopies } from '#main/copies'
import { createEngines } from '#main/engines'
import { createFiles } from '#main/files'
import { createGit } from '#main/git'
import { createHandoffs } from '#main/handoffs'
import { createBuildSpawnSpec, createHarness, launchServices, limitLine } from '#main/harness'
import { createProjectMemory } from '#main/memory'
import { createNetwork, redactLoginTokens } from '#main/network'
import { createNotices } from '#main/notices'
import { createSettingsInForce, loopbackPorts, yeltoPath } from '#main/platform'
import { createSessions, sessionRegistry } from '#main/sessions'
import { createShell } from '#main/shell'
import { createSleep } from '#main/sleep'
import { createStatistics } from '#main/statistics'
import { createStored } from '#main/stored'
import type { Life, Subsystem } from '#main/subsystem'
import { createTerminals, type LaunchStage } from '#main/terminals'
import { createThreads } from '#main/threads'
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
  add(createGit())
  add(createFiles({ userData, settings, trash: systemOpener.moveToTrash }))
  add(createSessions({ settings }))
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
      historyFilters: [redactLoginTokens],
    }),
  )
  const network = add(createNetwork({ settings, shell, stored, terminals }))
  const conversations = add(
    createConversations({
      sessionsDir: yeltoPath('sessions'),
      settings,
      adapters: sessionRegistry,
      isPaneAlive: terminals.has,
      isLimitLine: (provider, line, next) => limitLine(provider, line, next, Date.now()) !== undefined,
    }),
  )
  const harness = add(createHarness({ settings, shell, stored, terminals, network, links: conversations.panes }))
  add(createHandoffs({ conversations, shell, stored, terminals, harness, network }))
  const continuation = add(createContinuation({ shell, terminals, harness }))
  const sleep = add(createSleep({ settings, shell, terminals, harness, continuation }))
  const copies = add(createCopies({ shell, stored, terminals }))
  const threads = add(createThreads({ settings, life, shell, network, conversations, harness }))
  add(
    createControl({ threads, conversations, copies, settings, shell, stored, terminals, harness, continuation, sleep }),
  )
  add(createNotices({ settings, shell, terminals, harness, threads }))
  add(createUpdates({ userData, shell }))
  add(createUsage({ userData, settings, terminals }))
  add(createProjectMemory())
  add(
    createBrowser({
      settings,
      keychain: stored.keychain,
      shell,
      ownPorts: () => [...loopbackPorts(), ...network.tunnelPorts()],
    }),
  )
  add(createStatistics({ dist, userData, shell, network }))

  // What happens before a pane's program starts, in this order. Each stage may amend the launch or refuse it.
  const stages = checkAllListed(all, [
    copies.stages.parallel,
    network.stages.plan,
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
