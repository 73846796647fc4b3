import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import type { ChatService } from '#main/team/chat-service'
import type { Teammates } from '#main/team/teammates'
import type { Shell } from '#main/window/shell'
import { settledWithin, text } from '#shared/base'
import { programCan } from '#shared/programs/harness'
import { isRunActive, openRoutineChat, outcomeOf } from './routine-chats.ts'
import { RoutineScheduler } from './scheduler.ts'
import { RoutinesStore, routinesFile } from './store.ts'

/** So long the first check waits for the chats that an update has cut off. */
const RESUME_MS = 60_000

export interface RoutinesDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'ui'>
  agents: Pick<Teammates, 'registry'>
  threads: Pick<ChatService, 'chats' | 'manager' | 'on' | 'resumed'>
  harness: Pick<Harness, 'attention'>
  network: Pick<Network, 'reachOf'>
}

/** What teammate agents do on a schedule. */
export function createRoutines({ settings, shell, agents, threads, harness, network }: RoutinesDeps) {
  const store = new RoutinesStore(routinesFile(yeltoPath('routines.json')), (routines) =>
    shell.broadcast('routines:changed', routines),
  )
  /** That it did not run needs the user no more. */
  const settle = (id: string) => harness.attention.attentionDropWaiting('routine', id)
  const scheduler = new RoutineScheduler({
    store,
    enabled: () => settings.current().routinesEnabled,
    run(routine, runId, knownFailure) {
      settle(routine.id)
      const surroundings = { chats: threads.chats, agents: agents.registry, routines: store.list() }
      return openRoutineChat(routine, runId, surroundings, knownFailure)
    },
    hasPlace: () => threads.manager.hasPlaceFor(''), // for a chat that is still to be made
    async isServed({ agentId }) {
      const engine = agents.registry.get(agentId)?.engine
      return !programCan(engine, 'accounts') || (await network.reachOf(engine)) === 'served'
    },
    isRunActive: (run) => isRunActive(run, threads.manager),
    missed({ id, agentId, name }, reason) {
      // The user has forbidden them to the agent himself.
      if (agents.registry.get(agentId)?.canRunRoutines === false) return
      const text = `Не запустилась вовремя: ${reason.replace(/\.$/, '')}. Её можно запустить кнопкой «Сейчас».`
      const title = `Рутина «${name}»`
      harness.attention.attentionPush({ kind: 'routine', refId: id, agentId, title, text, reason: 'error' })
    },
  })
  threads.on('turnEnded', ({ routineRunId }, end) => {
    if (routineRunId) scheduler.markRunEnded(routineRunId, ...outcomeOf(end))
  })
  settings.on('saved', () => scheduler.poke())

  return {
    requests: {
      async 'routines:list'() {
        await store.init()
        return store.list()
      },
      async 'routine:save'({ agentId, name, instruction, schedule = {}, ...rest }) {
        const texts = { agentId: text(agentId), name: text(name), instruction: text(instruction) }
        const saved = await store.save({ ...rest, ...texts, schedule })
        scheduler.poke()
        // The schedule may have gone on meanwhile, and the pages know of that.
        return store.get(saved.id) ?? saved
      },
      async 'routine:delete'(id) {
        await store.remove(id)
        settle(id)
      },
      'routine:run-now': (id) => scheduler.runNow(id),
      async 'routine:set-enabled'(id, enabled) {
        await store.setEnabled(id, enabled)
        scheduler.poke()
      },
    },
    start: [
      {
        name: 'routines',
        needs: ['window'],
        async run() {
          // Each run asks for them again, and needs to know them all.
          await Promise.all([threads.chats(), agents.registry.init(), store.init()]).catch((error) =>
            console.error('[routines]', error),
          )
          shell.ui().desktop.power.on('resume', () => scheduler.poke())
          // Else a second agent would begin beside one that goes on in a moment.
          void settledWithin(threads.resumed(), RESUME_MS).then(() => scheduler.start())
        },
      },
    ],
    quit: {
      kills: [{ name: 'routines', run: () => scheduler.stop() }],
      saves: [{ name: 'routinesStore', run: () => store.flush() }],
    },
    async dropByAgent(agentId: string) {
      const own = store.list().filter((routine) => routine.agentId === agentId)
      await store.dropByAgent(agentId)
      for (const { id } of own) settle(id)
    },
    /** By name. */
    list: () => store.list(),
    runNow: (id: string) => scheduler.runNow(id),
  } satisfies Subsystem & Record<string, unknown>
}

export type Routines = ReturnType<typeof createRoutines>
