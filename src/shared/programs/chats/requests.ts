import { type Form, fields, flag, isRecord, objectOrEmpty, oneOf, onlyTexts, text, textOnly } from '#shared/base'
import { normalizeChatEngine } from './engines.ts'
import type { PermissionDecision } from './events.ts'
import type { ChatPatch, ChatSendInput, ThreadSpec } from './meta.ts'

// The forms of what pages ask of chats.

export const MAX_TURN_LENGTH = 200_000
/** More than a turn takes, so that the user is told about those that are left out. */
const MAX_PATHS = 20

const upTo = (length: number) => (value: unknown) => textOnly(value)?.slice(0, length)

const ifGiven =
  <Checked>(form: Form<Checked>) =>
  (value: unknown) =>
    value === undefined ? undefined : form(value)

const clearedOr = (form: Form<string | undefined>) => ifGiven((value) => form(value) ?? '')

const options = { model: upTo(200), effort: upTo(10), permissionMode: upTo(30) }

export const threadSpec = fields<ThreadSpec>({
  workspaceId: upTo(120),
  cwd: upTo(1000),
  title: upTo(200),
  engine: upTo(10),
  ...options,
})

export const chatPatch = fields<ChatPatch>({
  title: ifGiven(text),
  pinned: ifGiven(flag),
  unread: ifGiven(flag),
  model: clearedOr(options.model),
  effort: clearedOr(options.effort),
  permissionMode: clearedOr(options.permissionMode),
  engine: ifGiven(normalizeChatEngine),
})

export const sanitizeSendInput = fields<ChatSendInput>({
  chatId: text,
  text: (value) => upTo(MAX_TURN_LENGTH)(value) ?? '',
  attachments: (value) => onlyTexts(value).slice(0, MAX_PATHS),
  messageId: upTo(80),
  ...options,
})

function answers(value: unknown): PermissionDecision['answers'] {
  const entries = Object.entries(objectOrEmpty(value))
    .filter(([, answer]) => typeof answer === 'string' || Array.isArray(answer))
    .map(([id, answer]) => [id, textOnly(answer) ?? onlyTexts(answer)])
  return entries.length ? Object.fromEntries(entries) : undefined
}

/** Whatever is not plainly an allowance is a denial. */
export const sanitizeDecision = fields<PermissionDecision>({
  behavior: oneOf(['allow'], 'deny'),
  forSession: (value) => flag(value) || undefined,
  message: upTo(MAX_TURN_LENGTH),
  answers,
  updatedInput: (value) => (isRecord(value) ? value : undefined),
})
