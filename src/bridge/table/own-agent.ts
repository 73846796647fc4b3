import type {
  AgentAnswer,
  AgentCommand,
  AgentCommandUnderWay,
  AgentRunEvent,
  GlobalAgentNews,
  GlobalAgentState,
  GlobalChat,
  OwnAgentStatus,
  WorkspaceAgentAnswer,
  WorkspaceAgentEvent,
  WorkspaceAgentRequest,
  WorkspaceAgentStatus,
  WorkspaceAgentView,
} from '#shared/assistant'
import { fields, flag, idOrNothing, oneOf, path, text } from '#shared/base'
import type { MemoryList } from '#shared/project/notes'
import type { TtsAudio } from '#shared/voice'
import { list, objectOf, optional } from '../arguments.ts'
import { event, request, signal } from '../members.ts'

const root = path('root')

const workspaceRequest = fields<WorkspaceAgentRequest>({
  workspaceId: text,
  text,
  source: oneOf(['voice', 'text'], 'text'),
})

export const ownAgent = {
  memoryList: request('memory:list', list({ root })).answers<MemoryList>(),
  memoryRead: request('memory:read', list({ root }, { name: text })).answers<string>(),
  memoryWrite: request('memory:write', list({ root }, { name: text }, { content: text })).answers<void>(),
  memoryDelete: request('memory:delete', list({ root }, { name: text })).answers<void>(),
  memoryInit: request('memory:init', list({ root })).answers<MemoryList>(),
  /** Answers the name to open: that of the new note, or of the one that already has it. */
  memoryCreate: request('memory:create', list({ root }, { name: text }, { content: text })).answers<string>(),
  /** Checks and saves in one message, which is all that a closing page can send. */
  memoryRescue: request(
    'memory:rescue',
    list({ root }, { name: text }, { content: text }, { base: text }),
  ).answers<void>(),

  yeltSubmit: request('yelt:submit', list({ input: objectOf<AgentCommand>() })).answers<AgentAnswer>(),
  /**
   * Carries out a command that only asks or shows something, beside whatever is under way, and answers what to say. Null for
   * any other one, with which nothing happens.
   */
  yeltBeside: request('yelt:beside', list({ command: text }, { workspaceId: text })).answers<string | null>(),
  /** Runs a plan that waits for the user. */
  yeltConfirm: request('yelt:confirm', list({ planId: text })).answers<AgentAnswer>(),
  /** A new page of the window asks what became of the last command; with `wait`, once that is answered. */
  yeltUnderWay: request('yelt:underWay', list({ wait: flag })).answers<AgentCommandUnderWay | null>(),
  /** Stops that plan or task alone, or else all that the window has given. */
  yeltCancel: request('yelt:cancel', list({ planId: optional(idOrNothing) })).answers<{ ok: boolean }>(),
  yeltStatus: request('yelt:status').answers<OwnAgentStatus>(),
  /** Brings the main window forward, which then opens the agent. */
  openYeltAgent: request('yelt:openAgent').answers<void>(),
  onOpenYeltAgent: signal('yelt:openAgent'),
  onYeltEvent: event('yelt:event').carries<AgentRunEvent>(),
  onYeltGlobal: event('yelt:global').carries<GlobalAgentNews>(),
  onYeltWs: event('yelt:ws').carries<WorkspaceAgentEvent>(),
  /** A line of the agent as speech; null ends what is being said. */
  onYeltSay: event('yelt:say').carries<TtsAudio | null>(),
  onYeltSayError: event('yelt:sayError').carries<{ code: string; message: string }>(),

  yeltGlobalGet: request('yeltGlobal:get').answers<GlobalAgentState>(),
  yeltGlobalRetrySave: request('yeltGlobal:retrySave').answers<void>(),
  yeltGlobalCreate: request('yeltGlobal:create').answers<GlobalChat>(),
  yeltGlobalRename: request('yeltGlobal:rename', list({ id: text }, { title: text })).answers<void>(),
  yeltGlobalRemove: request('yeltGlobal:remove', list({ id: text })).answers<void>(),
  /** Answers as soon as the message is saved. */
  yeltGlobalSubmit: request('yeltGlobal:submit', list({ id: text }, { text })).answers<void>(),
  yeltGlobalCompact: request('yeltGlobal:compact', list({ id: text })).answers<void>(),
  yeltGlobalStop: request('yeltGlobal:stop', list({ id: text })).answers<void>(),

  yeltWsGet: request('yeltWs:get', list({ workspaceId: text })).answers<WorkspaceAgentView>(),
  yeltWsSubmit: request('yeltWs:submit', list({ input: workspaceRequest })).answers<WorkspaceAgentAnswer>(),
  yeltWsSetMode: request(
    'yeltWs:setMode',
    list({ workspaceId: text }, { mode: oneOf(['agent', 'terminals'], 'agent') }),
  ).answers<WorkspaceAgentStatus>(),
  yeltWsReset: request('yeltWs:reset', list({ workspaceId: text })).answers<WorkspaceAgentStatus>(),
  yeltWsCancel: request('yeltWs:cancel', list({ workspaceId: text })).answers<{ ok: true }>(),
  /** Starts the brain ahead of the first request, without waiting for it. */
  yeltWsWarm: request('yeltWs:warm', list({ workspaceId: text })).answers<{ ok: true }>(),
}
