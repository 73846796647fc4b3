import { flag, text } from '#shared/base'
import {
  type ChatEvent,
  type ChatMeta,
  type ChatSendResult,
  chatPatch,
  type LoadedChat,
  type SlashInput,
  type SlashPreview,
  type SlashSkill,
  sanitizeDecision,
  sanitizeSendInput,
  threadSpec,
} from '#shared/programs/chats'
import { list, objectOf, optional } from '../arguments.ts'
import { event, request } from '../members.ts'

export const chats = {
  chatSend: request('chat:send', list({ input: sanitizeSendInput })).answers<ChatSendResult>(),
  chatStop: request('chat:stop', list({ chatId: text })).answers<void>(),
  /** False when the request is no longer open. */
  chatPermission: request(
    'chat:permission',
    list({ chatId: text }, { requestId: text }, { decision: sanitizeDecision }),
  ).answers<boolean>(),
  /** `glance`: only the very last events, which fill a window and arrive at once. `whole`: all that the journal has. */
  chatLoad: request(
    'chat:load',
    list({ chatId: text }, { glance: optional(flag) }, { whole: optional(flag) }),
  ).answers<LoadedChat>(),
  chatUpdate: request('chat:update', list({ chatId: text }, { patch: chatPatch })).answers<ChatMeta | null>(),
  chatDelete: request('chat:delete', list({ chatId: text })).answers<void>(),
  onChatEvent: event('chat:event').carries<ChatEvent>(),

  /** Pinned chats first, then the newest. */
  chatsList: request('chats:list').answers<ChatMeta[]>(),
  /** Those that are new or have changed. */
  onChatsChanged: event('chats:changed', { skipsAuxiliary: true }).carries<ChatMeta[]>(),
  onChatsGone: event('chats:gone', { skipsAuxiliary: true }).carries<string[]>(),

  threadCreate: request('thread:create', list({ spec: threadSpec })).answers<ChatMeta>(),

  slashSkills: request('slash:skills', list({ input: objectOf<SlashInput>() })).answers<SlashSkill[]>(),
  slashPreview: request(
    'slash:preview',
    list({ input: objectOf<SlashInput & { text: string }>() }),
  ).answers<SlashPreview>(),
}
