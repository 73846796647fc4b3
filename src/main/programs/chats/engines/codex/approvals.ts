import { objectOrEmpty, onlyObjects, textOnly, textOrEmpty } from '#shared/base'
import {
  type ChatQuestion,
  describeTool,
  heardAnswer,
  type PermissionDecision,
  type PermissionKind,
  type PermissionSubject,
} from '#shared/programs/chats'
import { elicitationResult, elicitedQuestions } from '../elicitation.ts'
import { type Fields, firstText, isOwnTool, optionsIn } from '../fields.ts'
import type { ServerMessage } from './connection.ts'

interface Approval {
  kind: PermissionKind
  title: string
  /** The result that the server gets for a decision. */
  result(decision: PermissionDecision, params: Fields): Fields
}

export function questionsIn({ questions, serverName, message, requestedSchema, url }: Fields): ChatQuestion[] {
  if (serverName) {
    return elicitedQuestions(textOrEmpty(serverName), textOrEmpty(message), requestedSchema, textOrEmpty(url))
  }
  return onlyObjects(questions).map(({ id, question, header, options, isSecret }) => ({
    id: textOrEmpty(id),
    question: textOrEmpty(question),
    header: textOnly(header),
    options: optionsIn(options),
    secret: isSecret === true || undefined,
  }))
}

// Never for the session: Codex would go on with that when the user has taken the rights back.

const verdict: Approval['result'] = ({ behavior }) => ({ decision: behavior === 'deny' ? 'decline' : 'accept' })

const grant: Approval['result'] = ({ behavior }, { permissions }) => ({
  permissions: behavior === 'allow' ? permissions : {},
  scope: 'turn',
})

const answers: Approval['result'] = (decision, params) => {
  const given = decision.behavior === 'allow' ? decision.answers : undefined
  return {
    answers: Object.fromEntries(
      questionsIn(params).map((asked) => [asked.id, { answers: heardAnswer(asked, given?.[asked.id]) }]),
    ),
  }
}

const elicited: Approval['result'] = (decision, { requestedSchema }) => ({
  content: null,
  ...elicitationResult(decision, requestedSchema),
  _meta: null,
})

const FILE_CHANGE = 'item/fileChange/requestApproval'

/** By method. */
const APPROVALS = new Map<string, Approval>([
  ['item/commandExecution/requestApproval', { kind: 'command', title: 'Выполнить команду', result: verdict }],
  [FILE_CHANGE, { kind: 'fileChange', title: 'Разрешить доступ', result: verdict }],
  ['item/permissions/requestApproval', { kind: 'tool', title: 'Разрешить доступ', result: grant }],
  ['item/tool/requestUserInput', { kind: 'question', title: 'Вопрос', result: answers }],
])

const ELICITATION = 'mcpServer/elicitation/request'

/** Codex asks in the name of a tool's server whether that tool may be used. */
const calledTool = ({ serverName, _meta }: Fields): string | undefined => {
  const { codex_approval_kind: kind, tool_name: tool } = objectOrEmpty(_meta)
  return kind === 'mcp_tool_call' ? `mcp__${textOrEmpty(serverName)}__${textOrEmpty(tool)}` : undefined
}

/** How the human can answer a request of the server, if he can. */
export function approvalOf({ method, params }: ServerMessage): Approval | undefined {
  if (method !== ELICITATION) return APPROVALS.get(method)
  return calledTool(params)
    ? { kind: 'tool', title: 'Вызвать инструмент', result: elicited }
    : { kind: 'question', title: 'Вопрос', result: elicited }
}

export const isOwnCall = ({ params }: ServerMessage): boolean => isOwnTool(calledTool(params) ?? '')

export type OpenApproval = ServerMessage & Approval & { subject: PermissionSubject; actions: string[] }

/**
 * Names what a card asks about, each file by itself, by which the engine remembers what was allowed for the session. Nothing
 * for what can't be told apart from another request. `toolArg`: as for `subjectOf`.
 */
export function actionsOf({ method, params, kind }: ServerMessage & Approval, toolArg?: string): string[] {
  const tool = calledTool(params)
  if (tool) return [tool]
  const { kind: asked = 'command', command, cwd, networkApprovalContext, grantRoot, reason } = params
  if (kind === 'question' || asked !== 'command') return []
  // What is to run outside the sandbox comes with a reason, in other words each time.
  const isOutside = !!reason
  if (method === FILE_CHANGE) {
    return toolArg ? toolArg.split(', ').map((path) => JSON.stringify([method, path, grantRoot, isOutside])) : []
  }
  const { permissions = params.additionalPermissions } = params
  return [JSON.stringify([method, toolArg, command, cwd, networkApprovalContext, permissions, isOutside])]
}

/** `toolArg`: the request for a change of files does not name them, only its tool does. */
export function subjectOf(
  { method, params, kind, title }: ServerMessage & Approval,
  toolArg?: string,
): PermissionSubject {
  const tool = calledTool(params)
  if (tool) {
    const input = objectOrEmpty(objectOrEmpty(params._meta).tool_params)
    return { toolName: tool, title, detail: describeTool(tool, input).verb, input }
  }
  return {
    toolId: textOnly(params.itemId),
    toolName: method,
    title,
    detail: firstText(params.command, params.reason, params.grantRoot, toolArg),
    input: params,
    questions: kind === 'question' ? questionsIn(params) : undefined,
  }
}
