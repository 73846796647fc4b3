import { dirname, relative } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promptPictureFolders } from '#main/base/platform'
import { mayStartPrograms } from '#main/base/trust'
import { objectOrEmpty, onlyObjects, onlyTexts, textOnly, textOrEmpty } from '#shared/base'
import { isInside } from '#shared/platform'
import { heardAnswer, type PermissionDecision, type PermissionSubject } from '#shared/programs/chats'
import { isTaskWorktree } from '#shared/project/git'
import type { ChatEngineConfig, EngineTurn } from '../../engine.ts'
import { type Fields, isOwnTool, optionsIn, reasonOf, recordOnly, siteOf, textsOf } from '../fields.ts'
import type { Client } from './client.ts'

// What OpenCode asks of the human, and what is sent to it.

export type Asked = PermissionSubject & { kind: 'tool' | 'question' }

/** A patch that moves a file asks by its old place alone; the new one stands in the details. */
function filesOf(patterns: unknown, metadata: unknown): string[] {
  const changed = onlyObjects(objectOrEmpty(metadata).files).map(({ relativePath }) => textOrEmpty(relativePath))
  return [...new Set([...onlyTexts(patterns), ...changed.filter(Boolean)])]
}

export const permissionAsked = ({ permission, patterns, metadata }: Fields): Asked => ({
  kind: 'tool',
  toolName: textOrEmpty(permission),
  title: 'OpenCode запрашивает разрешение',
  detail: filesOf(patterns, metadata).join('\n'),
  input: recordOnly(metadata),
})

export const questionAsked = ({ questions }: Fields): Asked => ({
  kind: 'question',
  toolName: 'question',
  title: 'Вопрос OpenCode',
  questions: onlyObjects(questions).map(({ question, header, options, multiple }, position) => ({
    id: String(position),
    question: textOrEmpty(question),
    header: textOnly(header),
    options: optionsIn(options),
    multiSelect: multiple === true,
  })),
})

const READS = ['read', 'glob', 'grep', 'list', 'lsp', 'skill', 'todowrite']

type Rights = Partial<Pick<ChatEngineConfig, 'permissionMode' | 'addDirs' | 'cwd'>>

/** Beside a task's copy lies that of its check, with the reports of what has failed. */
const isOfCheck = (cwd: string, path: string) => isTaskWorktree(relative(dirname(cwd), path).split(/[\\/]/)[0] ?? '')

/** Comes before every other request about a file outside the chat's folder; the patterns are such as `/place/src/*`. */
const isInPlaces = ({ toolName, detail = '' }: Asked, { addDirs = [], cwd = '' }: Rights): boolean =>
  toolName === 'external_directory' &&
  detail.split('\n').every((pattern) => {
    const path = pattern.replace(/\*+$/, '')
    return isOfCheck(cwd, path) || [...addDirs, ...promptPictureFolders()].some((place) => isInside(place, path))
  })

/**
 * OpenCode itself knows no modes and asks for everything. One question about a project reads dozens of its files, and an
 * agent that works unattended would wait for nothing.
 */
export function isAllowed(asked: Asked, config: Rights): boolean {
  const { permissionMode: mode } = config
  if (asked.kind !== 'tool') return false
  if (mode === 'bypassPermissions' || isOwnTool(asked.toolName)) return true
  const { toolName, detail = '' } = asked
  const isPlainEdit = toolName === 'edit' && !detail.split('\n').some(mayStartPrograms)
  return READS.includes(toolName) || (mode === 'acceptEdits' && isPlainEdit) || isInPlaces(asked, config)
}

/** By tool: how much of the web one allows with its card. Each search has words of its own. */
const ON_THE_WEB = new Map([
  ['websearch', () => ''],
  ['webfetch', siteOf],
])

/**
 * Names what a card asks about. OpenCode's own "always" would allow more (`rm *` for `rm a`), so the engine itself
 * remembers what was allowed for the session.
 */
export const actionOf = ({ toolName, detail, input }: Asked): string =>
  JSON.stringify([toolName, ON_THE_WEB.get(toolName)?.(detail) ?? detail, input?.command])

export function deliver(client: Client, id: string, { questions }: Asked, decision: PermissionDecision) {
  const { behavior, answers } = decision
  if (!questions) {
    const reply = behavior === 'allow' ? { reply: 'once' } : { reply: 'reject', message: reasonOf(decision) }
    return client.answer('permission', id, 'reply', reply)
  }
  if (behavior === 'deny') return client.answer('question', id, 'reject')
  return client.answer('question', id, 'reply', {
    answers: questions.map((asked) => heardAnswer(asked, answers?.[asked.id])),
  })
}

export function promptOf(turn: EngineTurn, { model = '', permissionMode }: ChatEngineConfig) {
  const [providerID, ...modelPath] = model.split('/')
  if (modelPath.length === 0) throw new Error('Укажите провайдера и модель в настройках OpenCode')
  // A scaled copy keeps its name but not its format, and a provider refuses a picture of another kind than is stated.
  const kinds = (turn.blocks ?? []).flatMap((block) => (block.type === 'image' ? block.source.media_type : []))
  const picture = (path: string, at: number) => ({ type: 'file', mime: kinds[at], url: pathToFileURL(path).href })
  return {
    model: { providerID, modelID: modelPath.join('/') },
    agent: permissionMode === 'plan' ? 'plan' : 'build',
    parts: [...textsOf(turn).map((text) => ({ type: 'text', text })), ...(turn.imagePaths ?? []).map(picture)],
  }
}
