import type { DetectedEngine } from '#shared/engines'
import { fields, flag, onlyTexts, text } from '#shared/forms'
import type { SessionList } from '#shared/sessions'
import { list, missingAs, optional } from '../arguments.ts'
import { event, message, request } from '../members.ts'

const listOptions = fields<{ background?: boolean; extraRoots?: string[] }>({ background: flag, extraRoots: onlyTexts })
const detectOptions = fields<{ force?: boolean }>({ force: flag })

export const conversations = {
  sessionProviders: request('session:providers'),
  sessionList: request(
    'session:list',
    list({ root: text }, { all: missingAs(false, flag) }, { options: missingAs({}, listOptions) }),
  ).answers<SessionList>(),
  sessionLinks: request('session:links', list('conversationId')),
  sessionPlan: request('session:plan', list('req')),
  sessionHandoff: request('session:handoff', list('req')),
  sessionTransfer: request('session:transfer', list('req')),
  sessionSync: request('session:sync', list('conversationId')),
  sessionRepair: request('session:repair', list('conversationId')),
  sessionLabel: request('session:label', list('conversationId', 'patch')),
  sessionForget: message('session:forget', list('conversationId')),
  onSessionChanged: event('session:changed'),
  onSessionProgress: event('session:progress'),

  chatSend: request('chat:send', list('input')),
  chatStop: request('chat:stop', list('chatId')),
  chatPermission: request('chat:permission', list('chatId', 'requestId', 'decision')),
  chatLoad: request('chat:load', list('chatId')),
  chatUpdate: request('chat:update', list('chatId', 'patch')),
  chatDelete: request('chat:delete', list('chatId')),
  onChatEvent: event('chat:event'),

  chatsList: request('chats:list'),
  onChatsChanged: event('chats:changed', { skipsAuxiliary: true }),

  threadCreate: request('thread:create', list('spec')),

  enginesDetect: request('engines:detect', list({ options: optional(detectOptions) })).answers<DetectedEngine[]>(),

  slashSkills: request('slash:skills', list('input')),
  slashPreview: request('slash:preview', list('input')),
}
