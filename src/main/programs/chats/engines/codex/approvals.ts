import { onlyObjects, textOnly, textOrEmpty } from '#shared/base'
import type { ChatQuestion, PermissionDecision, PermissionKind, PermissionSubject } from '#shared/programs/chats'
import { answerList, type Fields, firstText, optionsIn } from '../fields.ts'
import type { ServerMessage } from './connection.ts'

interface Approval {
  kind: PermissionKind
  title: string
  /** The result that the server gets for a decision. */
  result(decision: PermissionDecision, params: Fields): Fields
}

const questionsIn = (params: Fields): ChatQuestion[] =>
  onlyObjects(params.questions).map(({ id, question, header, options, isSecret }) => ({
    id: textOrEmpty(id),
    question: textOrEmpty(question),
    header: textOnly(header),
    options: optionsIn(options),
    secret: isSecret === true || undefined,
  }))

/** The decision as the chat may remember it. */
export function withoutSecrets(decision: PermissionDecision, params: Fields): PermissionDecision {
  const secrets = questionsIn(params).filter(({ secret }) => secret)
  if (!decision.answers || secrets.length === 0) return decision
  const told = Object.entries(decision.answers).filter(([answered]) => !secrets.some(({ id }) => id === answered))
  return { ...decision, answers: Object.fromEntries(told) }
}

const verdict: Approval['result'] = ({ behavior, forSession }) => ({
  decision: behavior === 'deny' ? 'decline' : forSession ? 'acceptForSession' : 'accept',
})

const grant: Approval['result'] = ({ behavior, forSession }, { permissions }) => ({
  permissions: behavior === 'allow' ? permissions : {},
  scope: forSession ? 'session' : 'turn',
})

const answers: Approval['result'] = (decision, params) => {
  const given = decision.behavior === 'allow' ? decision.answers : undefined
  return {
    answers: Object.fromEntries(questionsIn(params).map(({ id }) => [id, { answers: answerList(given?.[id]) }])),
  }
}

/** The requests of the server that the human can answer, by method. */
export const APPROVALS = new Map<string, Approval>([
  ['item/commandExecution/requestApproval', { kind: 'command', title: 'Выполнить команду', result: verdict }],
  ['item/fileChange/requestApproval', { kind: 'fileChange', title: 'Разрешить доступ', result: verdict }],
  ['item/permissions/requestApproval', { kind: 'tool', title: 'Разрешить доступ', result: grant }],
  ['item/tool/requestUserInput', { kind: 'question', title: 'Вопрос', result: answers }],
])

export type OpenApproval = ServerMessage & Approval

/** `toolArg`: the request for a change of files does not name them, only its tool does. */
export const subjectOf = ({ method, params, kind, title }: OpenApproval, toolArg?: string): PermissionSubject => ({
  toolId: textOnly(params.itemId),
  toolName: method,
  title,
  detail: firstText(params.command, params.reason, params.grantRoot, toolArg),
  input: params,
  questions: kind === 'question' ? questionsIn(params) : undefined,
})
