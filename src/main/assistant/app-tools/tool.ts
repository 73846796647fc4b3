import type { InPage } from '#bridge'
import type { McpTool } from '#main/base/rpc'
import type { ChatManager } from '#main/programs/chats'
import type { Handoffs } from '#main/programs/handoffs'
import type { ChatService } from '#main/team/chat-service'
import type { Routines } from '#main/team/routines'
import type { Teammates } from '#main/team/teammates'
import { textOnly } from '#shared/base'
import type { ChatMeta } from '#shared/programs/chats'
import type { SendAgentMessage } from './agent-messages.ts'
import type { Caller } from './caller.ts'
import type { TaskDispatcher } from './dispatcher.ts'
import type { Panes } from './panes.ts'
import type { ProjectFiles } from './project-files.ts'

/** For a tool whose only purpose is to change the user's view. */
export const NOT_SHOWN = 'Не показано: человек сейчас печатает, его экран остался как был'

export interface ToolDeps {
  agents: Pick<Teammates, 'registry'>
  chats: ChatManager
  sendToTask: ChatService['sendToTask']
  routines: Pick<Routines, 'list' | 'runNow'>
  sendAgentMessage: SendAgentMessage
  /** Answers whether the user sees it now. */
  showChat(chat: ChatMeta): Promise<boolean>
  inPage: InPage
  panes: Panes
  handoff: Handoffs['handoff']
  dispatcher: TaskDispatcher
  files: ProjectFiles
  /** The user lets the agent change what he sees. */
  mayMoveScreen(): boolean
  /** A new, empty folder for a workspace of that name. */
  createFolder(name: string): Promise<string>
  /** Tells the user a line in the agent's name. */
  say(text: string): void
}

/** The values that a model has sent. */
export interface Given {
  /** Trimmed; the empty text when there is none. */
  text(name: string): string
  /** Fails when there is none. */
  required(name: string): string
  number(name: string): number
  /** The argument as it was sent. */
  raw(name: string): unknown
}

export interface ToolContext {
  caller: Caller
  signal: AbortSignal
  /** Writes what the call does into the application's log. */
  note(summary: string): void
}

export interface Tool extends McpTool {
  /** Needs a right that the user gives in the settings: to change what he sees, or to destroy. */
  needs?: 'screen' | 'destruction'
  run(given: Given, deps: ToolDeps, context: ToolContext): unknown
}

type Property =
  { type: 'string' | 'number' | 'boolean'; description: string } | { type: 'array'; description: string; items: object }

export const string = (description: string) => ({ type: 'string', description }) as const
export const number = (description: string) => ({ type: 'number', description }) as const
export const boolean = (description: string) => ({ type: 'boolean', description }) as const
export const schema = (properties: Record<string, Property> = {}, ...required: string[]) => ({
  type: 'object',
  properties,
  required,
})

export function givenBy(args: Record<string, unknown>): Given {
  const text = (name: string) => textOnly(args[name])?.trim() ?? ''
  return {
    text,
    required(name) {
      const value = text(name)
      if (!value) throw new Error(`не указан ${name}`)
      return value
    },
    number: (name) => Number(args[name]),
    raw: (name) => args[name],
  }
}
