import { isSent } from '#main/base/platform'
import { textOnly, textOrEmpty } from '#shared/base'
import { type ChatEventBody, heardAnswer, type PermissionDecision, REFUSED } from '#shared/programs/chats'
import type { ContentBlock, EngineTurn } from '../../engine.ts'
import { elicitationResult } from '../elicitation.ts'
import { addedTo, type Fields, siteOf } from '../fields.ts'

// What is written to Claude Code.

export type PermissionRequest = ChatEventBody<'permission.request'>

export function userMessage({ text, blocks = [], ...turn }: EngineTurn, sessionId: string) {
  const hasText = blocks.some((block) => block.type === 'text' && block.text === text)
  const needsText = blocks.length === 0 || (text.trim() !== '' && !hasText)
  const content: ContentBlock[] = needsText ? [{ type: 'text', text }, ...blocks] : [...blocks]
  for (const added of addedTo(turn)) content.push({ type: 'text', text: added })
  return { type: 'user', message: { role: 'user', content }, parent_tool_use_id: null, session_id: sessionId }
}

/** A tool's server asks the human something. */
export const ELICITATION = 'elicitation'

/**
 * Never with the rules that the program suggests for the session: for one file it wants the whole folder, for an edit all
 * edits, and it would go on with that when the user has taken the rights back.
 */
function decisionBody({ toolName, input, questions = [] }: PermissionRequest, decision: PermissionDecision) {
  if (toolName === ELICITATION) return elicitationResult(decision, input?.requested_schema)
  if (decision.behavior === 'deny') return { behavior: 'deny', message: decision.message?.trim() || REFUSED }
  const answers = questions.map((asked) => [asked.id, heardAnswer(asked, decision.answers?.[asked.id]).join(', ')])
  return {
    behavior: 'allow',
    updatedInput: {
      ...input,
      ...decision.updatedInput,
      ...(decision.answers && { answers: Object.fromEntries(answers) }),
    },
  }
}

/** Without what `AGAIN` has added. */
export const idInProgram = (requestId: string): string => requestId.replace(/\++$/, '')

export const controlResponse = (request: PermissionRequest, decision: PermissionDecision) => ({
  type: 'control_response',
  response: {
    subtype: 'success',
    request_id: idInProgram(request.requestId),
    response: decisionBody(request, decision),
  },
})

/** The program goes on as it would without the hook. */
export const hookResponse = (request_id: unknown) => ({
  type: 'control_response',
  response: { subtype: 'success', request_id, response: {} },
})

export const refusal = (request_id: unknown) => ({
  type: 'control_response',
  response: { subtype: 'error', request_id, error: 'Unsupported request' },
})

const COMMAND = ['command', 'dangerouslyDisableSandbox']
/** The fields that make two calls of a tool the same action; for other tools it is the whole input. */
const ACTION_FIELDS = new Map([
  ['Bash', COMMAND],
  ['PowerShell', COMMAND],
  ['NotebookEdit', ['notebook_path']],
  ['WebSearch', []],
  ['WebFetch', ['site']],
  ...['Read', 'Write', 'Edit', 'MultiEdit'].map((tool): [string, string[]] => [tool, ['file_path']]),
])

/** Having sent it, the user has said yes. */
export const readsSent = ({ toolName, input }: PermissionRequest, sent: Iterable<string> = []): boolean =>
  toolName === 'Read' && isSent(textOrEmpty(input?.file_path), sent)

/** Names what a card asks about, by which the engine itself remembers what was allowed for the session. */
export function actionOf({ toolName, input }: PermissionRequest): string {
  const fields: Fields = { ...input, site: siteOf(textOnly(input?.url)) }
  return JSON.stringify([toolName, ACTION_FIELDS.get(toolName)?.map((field) => fields[field]) ?? input])
}
