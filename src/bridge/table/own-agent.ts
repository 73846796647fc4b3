import { path, text } from '#shared/forms'
import type { MemoryList } from '#shared/memory'
import { list } from '../arguments.ts'
import { event, request, signal } from '../members.ts'

const root = path('root')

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

  yeltSubmit: request('yelt:submit', list('input')),
  yeltConfirm: request('yelt:confirm', list('planId')),
  yeltCancel: request('yelt:cancel', list('planId')),
  yeltStatus: request('yelt:status'),
  openYeltAgent: request('yelt:openAgent'),
  onOpenYeltAgent: signal('yelt:openAgent'),
  onYeltEvent: event('yelt:event'),
  onYeltGlobal: event('yelt:global'),
  onYeltWs: event('yelt:ws'),
  onYeltSay: event('yelt:say'),
  onYeltSayError: event('yelt:sayError'),

  yeltGlobalGet: request('yeltGlobal:get'),
  yeltGlobalRetrySave: request('yeltGlobal:retrySave'),
  yeltGlobalCreate: request('yeltGlobal:create'),
  yeltGlobalRename: request('yeltGlobal:rename', list('id', 'title')),
  yeltGlobalRemove: request('yeltGlobal:remove', list('id')),
  yeltGlobalSubmit: request('yeltGlobal:submit', list('id', 'text')),
  yeltGlobalCompact: request('yeltGlobal:compact', list('id')),
  yeltGlobalStop: request('yeltGlobal:stop', list('id')),

  yeltWsGet: request('yeltWs:get', list('workspaceId')),
  yeltWsSubmit: request('yeltWs:submit', list('input')),
  yeltWsSetMode: request('yeltWs:setMode', list('workspaceId', 'mode')),
  yeltWsReset: request('yeltWs:reset', list('workspaceId')),
  yeltWsCancel: request('yeltWs:cancel', list('workspaceId')),
  yeltWsWarm: request('yeltWs:warm', list('workspaceId')),
}
