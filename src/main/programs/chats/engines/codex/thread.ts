import { folderOutsideProjects } from '#main/base/platform'
import { foldersOfAnswer } from '#main/base/trust'
import { idOrNothing, messageOf, objectOrEmpty, onlyObjects, onlyTexts, textOrEmpty } from '#shared/base'
import type { ChatEngineConfig } from '../../engine.ts'
import type { Fields } from '../fields.ts'
import { codexPermissions, threadConfig, threadSandbox } from './access.ts'
import type { Connection } from './connection.ts'
import { instructionsOf, tellInstructions } from './instructions.ts'
import { withoutProjectSkills } from './project-skills.ts'

const HELLO = {
  clientInfo: { name: 'yeltocode', title: 'YeltoCode', version: '0.9.0' },
  capabilities: { experimentalApi: true },
}
/** Codex can't read the beginning of a session that a full disk has cut off. */
const THREAD_GONE = /no rollout found|thread not found|failed to parse first rollout record/i
/** A thread keeps the model provider with which it was begun. The user, or an extension, has set up another one since. */
const PROVIDER_GONE = /cannot change this thread's model provider|model provider .* is no longer configured/i

export interface Thread {
  id: string
  model?: string
  /** what it was started with */
  params: Fields
  /** A turn of it may have been given a model or an effort, which the thread then keeps for good. */
  isSet: boolean
  /** What Codex takes by itself, once asked for. */
  own?: Promise<OwnChoice>
}

interface OwnChoice {
  /** of the user's settings */
  settings: Fields
  models: Fields[]
}

const idOf = (opened: Fields) => idOrNothing(objectOrEmpty(opened.thread).id)

const cannotWrite = ({ sandbox, approvalPolicy }: Fields) =>
  objectOrEmpty(sandbox).type === 'readOnly' && approvalPolicy === 'never'

/**
 * Codex takes a thread that may write for the user's trust in its project, and keeps that for good. A read-only one is told
 * of no trust: only the servers that Codex itself knows of are switched off in it. It looks up the thread's own folder first,
 * and then a project that isn't always the one which we see.
 */
async function trustOf({ cwd, trusted, readOnly }: ChatEngineConfig): Promise<Fields> {
  if (trusted && readOnly) return {}
  const answer = { trust_level: trusted ? 'trusted' : 'untrusted' }
  return { projects: Object.fromEntries((await foldersOfAnswer(cwd)).map((folder) => [folder, answer])) }
}

async function threadParams(server: Connection, config: ChatEngineConfig): Promise<Fields> {
  const { request } = server
  const { cwd, trusted, model, readOnly, toolFree, taskContext, systemPromptFile } = config
  const { approvalPolicy } = codexPermissions(config)
  const effective = readOnly || !trusted ? await request('config/read', { cwd, includeLayers: false }) : undefined
  return {
    cwd,
    model: model || undefined,
    approvalPolicy,
    sandbox: threadSandbox(config),
    developerInstructions: toolFree ? '' : systemPromptFile ? await instructionsOf(config) : undefined,
    ...(taskContext && { baseInstructions: taskContext.baseInstructions, ephemeral: true, environments: [] }),
    config: {
      ...threadConfig(config, effective?.config, await folderOutsideProjects()),
      ...(await trustOf(config)),
      ...(await withoutProjectSkills(server, config)),
    },
  }
}

/**
 * The thread that Codex knows by the chat's id, else one that holds the conversation, else a new one. `params`: what each is
 * opened with.
 */
async function findThread(server: Connection, config: ChatEngineConfig, params: Fields): Promise<Fields> {
  const { request } = server
  if (config.taskContext) return request('thread/start', params)
  const resume = (threadId: string) => request('thread/resume', { threadId, ...params })
  let isLocked = false
  const known = config.sessionId
    ? await resume(config.sessionId).catch((error) => {
        isLocked = PROVIDER_GONE.test(messageOf(error))
        if (!isLocked && !THREAD_GONE.test(messageOf(error))) throw error
      })
    : undefined
  const restored = known ? undefined : await config.restoreSession?.(isLocked)
  const goesOn = known ?? (restored && (await resume(restored)))
  const opened = goesOn || (await request('thread/start', params))
  const threadId = idOf(opened)
  if (threadId) await tellInstructions(server, config, threadId, !goesOn)
  return opened
}

/** Greets a new server and opens the chat's thread in it. */
export async function openThread(server: Connection, config: ChatEngineConfig): Promise<Thread> {
  await server.request('initialize', HELLO)
  server.write({ method: 'initialized' })
  const params = await threadParams(server, config)
  const opened = await findThread(server, config, params)
  const id = idOf(opened)
  if (!id) throw new Error('Codex не вернул идентификатор беседы')
  if (config.readOnly && !cannotWrite(opened)) throw new Error('Codex не подтвердил запрет записи и расширения прав')
  return { id, model: idOrNothing(opened.model), params, isSet: Boolean(config.sessionId || config.model) }
}

/** A thread like the last one that knows nothing of its turn. */
export async function freshThread({ request }: Connection, last: Thread): Promise<Thread> {
  const opened = await request('thread/start', last.params)
  const id = idOf(opened)
  if (!id || !cannotWrite(opened)) throw new Error('Codex не подтвердил изоляцию помощника')
  request('thread/unsubscribe', { threadId: last.id }).catch(() => {}) // it only frees the server's memory
  return { ...last, id }
}

async function ownChoice({ request }: Connection, cwd: string): Promise<OwnChoice> {
  const ask = (method: string, params: Fields) => request(method, params).catch((): Fields => ({}))
  const [{ config }, { data }] = await Promise.all([
    ask('config/read', { cwd, includeLayers: false }),
    ask('model/list', {}),
  ])
  return { settings: objectOrEmpty(config), models: onlyObjects(data) }
}

/** The model and the effort of the next turn. Codex must be told its own choice when the user goes back to that. */
export async function choiceFor(server: Connection, thread: Thread, { cwd, model, effort }: ChatEngineConfig) {
  const isSet = thread.isSet
  thread.isSet ||= Boolean(model || effort)
  if (!isSet || (model && effort)) return { model, effort }
  thread.own ??= ownChoice(server, cwd)
  const { settings, models } = await thread.own
  const chosen = model || idOrNothing(settings.model) || idOrNothing(models.find(({ isDefault }) => isDefault)?.model)
  const known = models.find((each) => each.model === chosen)
  return {
    model: chosen,
    effort: effort || idOrNothing(settings.model_reasoning_effort) || idOrNothing(known?.defaultReasoningEffort),
  }
}

const UNCONFIRMED: unknown[] = ['untrusted', 'modified']

/**
 * Codex runs a hook that is new or has changed only once its user has confirmed it, and none of a file with a mistake. In a
 * terminal it tells him, here it leaves the hooks out without a word. Answers the files of the former, and what Codex says of the
 * latter. Older versions have no such list.
 */
export async function hooksNotRun({ request }: Connection, cwd: string) {
  const { data } = await request('hooks/list', { cwds: [cwd] }).catch((): Fields => ({}))
  const places = onlyObjects(data)
  const left = places
    .flatMap(({ hooks }) => onlyObjects(hooks))
    .filter(({ enabled, trustStatus }) => enabled === true && UNCONFIRMED.includes(trustStatus))
  return {
    unconfirmed: [...new Set(left.map(({ sourcePath }) => textOrEmpty(sourcePath)))],
    mistakes: places.flatMap(({ warnings }) => onlyTexts(warnings)),
  }
}

export async function hasOutsideTools({ request }: Connection, threadId: string): Promise<boolean> {
  const { data, nextCursor } = await request('mcpServerStatus/list', { threadId, limit: 100 })
  if (!Array.isArray(data) || nextCursor) return true
  return onlyObjects(data).some(({ tools }) => Object.keys(objectOrEmpty(tools)).length > 0)
}

/** The commands that run on in the background. Older versions have no such list. */
export async function backgroundCommands(
  { request }: Pick<Connection, 'request'>,
  threadId: unknown,
): Promise<Fields[]> {
  const { data } = await request('thread/backgroundTerminals/list', { threadId }).catch((): Fields => ({}))
  return onlyObjects(data)
}

/**
 * An interrupt leaves a command that has run for more than a moment working in the background. Those of the stopped
 * turn are ended; a server that an earlier turn has started stays.
 */
export async function interruptTurn(
  { request }: Connection,
  threadId: unknown,
  turnId: unknown,
  isOfTurn: (itemId: unknown) => boolean,
): Promise<void> {
  await request('turn/interrupt', { threadId, turnId })
  const running = await backgroundCommands({ request }, threadId)
  const terminate = ({ processId }: Fields) => request('thread/backgroundTerminals/terminate', { threadId, processId })
  await Promise.allSettled(running.flatMap((command) => (isOfTurn(command.itemId) ? terminate(command) : [])))
}
