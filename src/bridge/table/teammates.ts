import { flag, text } from '#shared/base'
import type { ChatMeta } from '#shared/programs/chats'
import type {
  AgentCardDraft,
  AgentPatch,
  AgentSkillEntry,
  AgentSpec,
  MemoryNoteEntry,
  Routine,
  RoutineInput,
  TeammateAgent,
} from '#shared/team/teammates'
import { list, objectOf, optional, passedOn } from '../arguments.ts'
import { event, request } from '../members.ts'

const agentId = { agentId: text }

export const teammates = {
  /** Pinned agents first, then by name. */
  agentsList: request('agents:list').answers<TeammateAgent[]>(),
  onAgentsChanged: event('agents:changed').carries<TeammateAgent[]>(),

  agentCreate: request('agent:create', list({ spec: objectOf<AgentSpec>() })).answers<TeammateAgent>(),
  agentUpdate: request(
    'agent:update',
    list({ id: text }, { patch: objectOf<AgentPatch>() }),
  ).answers<TeammateAgent | null>(),
  /** Fails, and leaves everything as it is, when the agent's own files cannot be moved to the trash. */
  agentDelete: request('agent:delete', list({ id: text })).answers<void>(),
  agentDraft: request('agent:draft', list({ description: text })).answers<AgentCardDraft>(),
  agentChatCreate: request(
    'agent:chat-create',
    list(agentId, { spec: optional(objectOf<{ title?: string }>()) }),
  ).answers<ChatMeta>(),
  agentMessage: request(
    'agent:message',
    list({ fromAgentId: text }, { toAgentId: text }, { text: passedOn<string>() }),
  ).answers<void>(),

  /** The newest first. */
  agentMemoryList: request('agent:memory-list', list(agentId)).answers<MemoryNoteEntry[]>(),
  agentMemoryRead: request('agent:memory-read', list(agentId, { name: text })).answers<string>(),
  agentMemoryWrite: request('agent:memory-write', list(agentId, { name: text }, { text })).answers<void>(),
  agentMemoryDelete: request('agent:memory-delete', list(agentId, { name: text })).answers<void>(),
  agentSkillsList: request('agent:skills-list', list(agentId)).answers<AgentSkillEntry[]>(),
  agentSkillRead: request('agent:skill-read', list(agentId, { slug: text })).answers<string>(),
  agentSkillWrite: request('agent:skill-write', list(agentId, { slug: text }, { text })).answers<void>(),
  agentSkillDelete: request('agent:skill-delete', list(agentId, { slug: text })).answers<void>(),

  /** By name. */
  routinesList: request('routines:list').answers<Routine[]>(),
  onRoutinesChanged: event('routines:changed').carries<Routine[]>(),
  routineSave: request('routine:save', list({ routine: objectOf<RoutineInput>() })).answers<Routine>(),
  routineDelete: request('routine:delete', list({ id: text })).answers<void>(),
  routineRunNow: request('routine:run-now', list({ id: text })).answers<{ chatId: string }>(),
  routineSetEnabled: request('routine:set-enabled', list({ id: text }, { enabled: flag })).answers<void>(),
}
