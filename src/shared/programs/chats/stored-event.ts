import { isRecord } from '#shared/base'
import type { ChatEvent, ChatEventBody, ChatEventType } from './events.ts'

const FORMS = {
  text: (value: unknown) => typeof value === 'string',
  number: (value: unknown) => typeof value === 'number',
  flag: (value: unknown) => typeof value === 'boolean',
  record: isRecord,
  list: Array.isArray,
  records: (value: unknown) => Array.isArray(value) && value.every(isRecord),
}
type Form = keyof typeof FORMS

/** The form of each field, with "?" for those that may be missing. */
type Fields<Event> = {
  [Name in keyof Event as Name extends 'type' ? never : Name]-?: undefined extends Event[Name] ? `${Form}?` : Form
}

const EVENTS: { [Type in ChatEventType]: Fields<ChatEventBody<Type>> } = {
  'session.init': {
    engine: 'text',
    sessionId: 'text',
    model: 'text?',
    permissionMode: 'text?',
    tools: 'list?',
    cliVersion: 'text?',
  },
  'turn.start': { turnId: 'text', text: 'text', attachments: 'records?', source: 'text?', messageId: 'text?' },
  'text.delta': { turnId: 'text', msgId: 'text', text: 'text' },
  'text.final': { turnId: 'text', msgId: 'text', text: 'text' },
  thinking: { turnId: 'text', msgId: 'text', text: 'text?', done: 'flag', durationMs: 'number?' },
  'tool.start': { turnId: 'text', toolId: 'text', name: 'text', verb: 'text', arg: 'text', input: 'record?' },
  'tool.output': { turnId: 'text', toolId: 'text', text: 'text' },
  'tool.finish': {
    turnId: 'text',
    toolId: 'text',
    ok: 'flag',
    text: 'text?',
    diffStat: 'record?',
    durationMs: 'number?',
  },
  'permission.request': {
    turnId: 'text',
    requestId: 'text',
    kind: 'text',
    toolId: 'text?',
    toolName: 'text',
    title: 'text',
    detail: 'text?',
    input: 'record?',
    questions: 'records?',
    suggestions: 'list?',
    plan: 'text?',
    planFilePath: 'text?',
  },
  'permission.resolved': { requestId: 'text', decision: 'record', by: 'text' },
  'plan.revision': { turnId: 'text', revision: 'number', text: 'text', planFilePath: 'text?' },
  'turn.end': {
    turnId: 'text',
    status: 'text',
    usage: 'record?',
    text: 'text?',
    error: 'text?',
    failure: 'record?',
    unanswered: 'flag?',
  },
  error: { message: 'text', fatal: 'flag?' },
  status: { status: 'text', detail: 'text?' },
}

/**
 * An event as a journal holds it. Nothing for one that lacks what the chat's view needs, or that a newer version has
 * written; what is wrong in it and may be missing is left out.
 */
export function storedEvent(value: unknown): ChatEvent | undefined {
  if (!isRecord(value) || typeof value.type !== 'string' || !Object.hasOwn(EVENTS, value.type)) return undefined
  if (typeof value.ts !== 'number') return undefined
  const event = { ...value }
  for (const [name, form] of Object.entries<string>(EVENTS[value.type as ChatEventType])) {
    if (FORMS[form.replace('?', '') as Form](event[name])) continue
    if (!form.endsWith('?')) return undefined
    delete event[name]
  }
  return event as unknown as ChatEvent
}
