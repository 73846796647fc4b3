import type { Settings } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Network } from '#main/programs/network'
import { abortEngine } from '#main/programs/one-shot'
import type { Shell } from '#main/window/shell'
import { createEvents, text } from '#shared/base'
import type { TeammateAgent } from '#shared/team/teammates'
import { draftAgent } from './draft.ts'
import {
  deleteMemory,
  deleteSkill,
  listMemory,
  listSkills,
  readMemory,
  readSkill,
  writeMemory,
  writeSkill,
} from './home.ts'
import { AgentsRegistry } from './registry.ts'

export interface TeammatesDeps {
  userData: string
  settings: Settings
  shell: Pick<Shell, 'broadcast'>
  network: Pick<Network, 'envForProvider'>
  /** Removes what an agent leaves behind: its chats and its routines. */
  removeDependents(agentId: string): Promise<unknown>
}

interface TeammatesEvents {
  /** The user has changed what an agent is told or may do: its card, its notes or its skills. */
  changed: [agentId: string, card: TeammateAgent, before: TeammateAgent]
}

/** The user's teammate agents: their cards, and the notes and skills in their homes. */
export function createTeammates({ userData, settings, shell, network, removeDependents }: TeammatesDeps) {
  const events = createEvents<TeammatesEvents>('teammates')
  const registry = new AgentsRegistry({
    updated: (agent, before) => events.emit('changed', agent.id, agent, before),
    changed: (agents) => shell.broadcast('agents:changed', agents),
    defaults: () => ({ access: settings.current().agentsDefaultAccess }),
    writeSkills: () => settings.current().agentsWriteSkills,
  })
  settings.on('saved', (now, before) => {
    if (now.agentsWriteSkills === before.agentsWriteSkills) return
    for (const agent of registry.list()) events.emit('changed', agent.id, agent, agent)
  })
  const loaded = () => registry.init().then(() => registry)
  const homeOf = async (agentId: string) => (await loaded()).require(agentId).home
  async function changeHome(agentId: string, change: (home: string) => Promise<void>): Promise<void> {
    await change(await homeOf(agentId))
    const agent = registry.get(agentId)
    if (agent) events.emit('changed', agentId, agent, agent)
  }

  return {
    requests: {
      'agents:list': async () => (await loaded()).list(),
      'agent:create': (spec) => registry.create({ ...spec, name: text(spec.name) }),
      'agent:update': (id, patch) => registry.update(id, patch),
      'agent:delete': (id) => registry.remove(id, () => removeDependents(id)),
      async 'agent:draft'(description) {
        const { yeltEngine: engine, yeltModel: model } = settings.current()
        const env = await network.envForProvider(engine)
        if (!env) throw new Error('Защита сети: прокси движка недоступен')
        return draftAgent(description, { engine, model, cwd: userData, env })
      },

      'agent:memory-list': async (agentId) => listMemory(await homeOf(agentId)),
      'agent:memory-read': async (agentId, name) => readMemory(await homeOf(agentId), name),
      'agent:memory-write': (agentId, name, text) => changeHome(agentId, (home) => writeMemory(home, name, text)),
      'agent:memory-delete': (agentId, name) => changeHome(agentId, (home) => deleteMemory(home, name)),
      'agent:skills-list': async (agentId) => listSkills(await homeOf(agentId)),
      'agent:skill-read': async (agentId, slug) => readSkill(await homeOf(agentId), slug),
      'agent:skill-write': (agentId, slug, text) => changeHome(agentId, (home) => writeSkill(home, slug, text)),
      'agent:skill-delete': (agentId, slug) => changeHome(agentId, (home) => deleteSkill(home, slug)),
    },
    quit: {
      kills: [{ name: 'engineRuns', run: () => abortEngine() }],
      // An agent whose removal was cut off would be back.
      saves: [{ name: 'teammates', run: () => registry.settled() }],
    },
    on: events.on,
    registry,
  } satisfies Subsystem & Record<string, unknown>
}

export type Teammates = ReturnType<typeof createTeammates>
