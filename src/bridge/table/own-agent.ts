import { list } from '../arguments.ts'
import { event, request, signal } from '../members.ts'

export const ownAgent = {
  memoryList: request('memory:list', list('root')),
  memoryRead: request('memory:read', list('root', 'name')),
  memoryWrite: request('memory:write', list('root', 'name', 'content')),
  memoryDelete: request('memory:delete', list('root', 'name')),
  memoryInit: request('memory:init', list('root')),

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
