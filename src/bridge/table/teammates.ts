import { list } from '../arguments.ts'
import { event, request } from '../members.ts'

export const teammates = {
  agentCreate: request('agent:create', list('spec')),
  agentUpdate: request('agent:update', list('id', 'patch')),
  agentDelete: request('agent:delete', list('id')),
  agentChatCreate: request('agent:chat-create', list('agentId', 'spec')),
  agentMemoryList: request('agent:memory-list', list('agentId')),
  agentMemoryRead: request('agent:memory-read', list('agentId', 'name')),
  agentMemoryWrite: request('agent:memory-write', list('agentId', 'name', 'text')),
  agentMemoryDelete: request('agent:memory-delete', list('agentId', 'name')),
  agentSkillsList: request('agent:skills-list', list('agentId')),
  agentSkillRead: request('agent:skill-read', list('agentId', 'slug')),
  agentSkillWrite: request('agent:skill-write', list('agentId', 'slug', 'text')),
  agentSkillDelete: request('agent:skill-delete', list('agentId', 'slug')),
  agentDraft: request('agent:draft', list('description')),
  agentMessage: request('agent:message', list('fromAgentId', 'toAgentId', 'text')),

  agentsList: request('agents:list'),
  onAgentsChanged: event('agents:changed'),

  routinesList: request('routines:list'),
  onRoutinesChanged: event('routines:changed'),

  routineSave: request('routine:save', list('routine')),
  routineDelete: request('routine:delete', list('id')),
  routineRunNow: request('routine:run-now', list('id')),
  routineSetEnabled: request('routine:set-enabled', list('id', 'enabled')),
}
