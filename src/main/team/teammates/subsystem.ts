import type { Settings } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Network } from '#main/programs/network'
import { abortEngine } from '#main/programs/one-shot'
import type { Shell } from '#main/window/shell'
import { text } from '#shared/base'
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

/** The user's teammate agents: their cards, and the notes and skills in their homes. */
export function createTeammates({ userData, settings, shell, network, removeDependents }: TeammatesDeps) {
  const registry = new AgentsRegistry({
    changed: (agents) => shell.broadcast('agents:changed', agents),
    defaults() {
      const { agentsDefaultAccess, agentsWriteSkills } = settings.current()
      return { access: agentsDefaultAccess, writeSkills: agentsWriteSkills }
    },
  })
  const loaded = () => registry.init().then(() => registry)
  const homeOf = async (agentId: string) => (await loaded()).require(agentId).home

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
      'agent:memory-write': async (agentId, name, text) => writeMemory(await homeOf(agentId), name, text),
      'agent:memory-delete': async (agentId, name) => deleteMemory(await homeOf(agentId), name),
      'agent:skills-list': async (agentId) => listSkills(await homeOf(agentId)),
      'agent:skill-read': async (agentId, slug) => readSkill(await homeOf(agentId), slug),
      'agent:skill-write': async (agentId, slug, text) => writeSkill(await homeOf(agentId), slug, text),
      'agent:skill-delete': async (agentId, slug) => deleteSkill(await homeOf(agentId), slug),
    },
    quit: { kills: [{ name: 'engineRuns', run: () => abortEngine() }] },
    registry,
  } satisfies Subsystem & { registry: AgentsRegistry }
}

export type Teammates = ReturnType<typeof createTeammates>
