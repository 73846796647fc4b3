import { readFile } from 'node:fs/promises'
import { type Exit, type Program, startProgram } from '#main/base/processes'
import { locateCodexRollout } from '#main/programs/sessions'
import { idOrNothing, messageOf, objectOrEmpty, text, textOrEmpty } from '#shared/base'
import { capHeadTail, type TurnEndStatus } from '#shared/programs/chats'
import type { ChatEngine, ChatEngineConfig, EngineTurn } from '../../engine.ts'
import { type Fields, firstText, textsOf } from '../fields.ts'
import { createOutlet } from '../outlet.ts'
import { exitOf } from '../program.ts'
import { withState } from '../state.ts'
import { execArgs, hasFullAccess, withHiddenToken } from './exec-arguments.ts'
import { execUsage, storedTokens } from './exec-usage.ts'
import { changedPaths, STILL_ANSWERING, takeOptions } from './shared.ts'

const NO_PERMISSIONS =
  'У этой версии Codex нет интерактивных разрешений. Доступ только на чтение; обновите CLI для правок с подтверждением.'
const TOOLS: unknown[] = ['command_execution', 'file_change', 'mcp_tool_call', 'web_search']
/** After the end of its turn the program only closes its session; one that works on would do so unseen. */
const AFTER_TURN_MS = 5000

interface Turn {
  turnId: string
  startedAt: number
  finalText: string
  usageBase: Fields
  stopped?: boolean
}

const exitError = ({ code, stderr }: Exit) =>
  code === 0 ? 'Codex не прислал результат хода' : stderr || `Codex завершился (${code ?? '?'})`

/** A Codex without an app server: one `codex exec` for each turn, which cannot ask for permissions. */
export function createCodexExecEngine(path: string, given: ChatEngineConfig): ChatEngine {
  const config = withHiddenToken({ ...given })
  const { emit, lastActivity } = createOutlet('codex', config)
  let program: Program | undefined
  let turn: Turn | undefined

  function finish(ended: Turn, status: TurnEndStatus, error?: string, tokens: Fields = {}) {
    if (turn !== ended) return
    turn = undefined
    program?.kill(AFTER_TURN_MS)
    const usage = execUsage(tokens, ended.usageBase, ended.startedAt)
    emit({ type: 'turn.end', turnId: ended.turnId, status, text: ended.finalText, error, usage })
  }

  function takeItem(current: Turn, item: Fields, done: boolean) {
    const { turnId } = current
    if (item.type === 'agent_message' && done) {
      current.finalText = textOrEmpty(item.text)
      emit({ type: 'text.final', turnId, msgId: text(item.id), text: current.finalText })
    }
    if (!TOOLS.includes(item.type)) return
    const toolId = text(item.id)
    const verb = item.type === 'file_change' ? 'Правлю' : 'Выполняю'
    const arg = firstText(item.command, item.query, item.tool, changedPaths(item.changes)) ?? ''
    emit({ type: 'tool.start', turnId, toolId, name: text(item.type), verb, arg })
    if (!done) return
    const result = firstText(item.aggregated_output) ?? JSON.stringify(item.changes ?? item.result ?? '')
    emit({ type: 'tool.finish', turnId, toolId, ok: item.status !== 'failed', text: capHeadTail(result) })
  }

  function receive(current: Turn, line: Fields) {
    if (turn !== current) return
    const sessionId = idOrNothing(line.thread_id)
    if (line.type === 'thread.started' && sessionId) {
      config.sessionId = sessionId
      const permissionMode = hasFullAccess(config) ? 'bypassPermissions' : 'plan'
      emit({ type: 'session.init', engine: 'codex', sessionId, model: config.model, permissionMode })
    } else if (line.type === 'turn.completed') finish(current, 'ok', undefined, objectOrEmpty(line.usage))
    else if (line.type === 'turn.failed' || line.type === 'error') {
      finish(current, 'error', firstText(objectOrEmpty(line.error).message, line.message) ?? 'Ошибка Codex')
    } else takeItem(current, objectOrEmpty(line.item), line.type === 'item.completed')
  }

  async function run(current: Turn, next: EngineTurn) {
    await exitOf(program, 'Codex')
    if (!config.sessionId || !(await locateCodexRollout(config.sessionId, config.env.CODEX_HOME))) {
      config.sessionId = await config.restoreSession?.()
    }
    const { sessionId, systemPromptFile } = config
    const instructions = !sessionId && systemPromptFile ? [await readFile(systemPromptFile, 'utf8')] : []
    current.usageBase = await storedTokens(config)
    if (current.stopped) return finish(current, 'stopped')
    if (!hasFullAccess(config)) emit({ type: 'error', message: NO_PERMISSIONS })

    const started = startProgram(path, execArgs(config, next.imagePaths), config)
    program = started
    started.onMessage((line) => receive(current, line))
    void started.exited.then((exit) => {
      if (program === started) program = undefined
      if (current.stopped) finish(current, 'stopped')
      else finish(current, 'error', exitError(exit))
    })
    started.closeInput([...instructions, ...textsOf(next)].join('\n\n'))
  }

  async function send(next: EngineTurn) {
    if (turn) throw new Error(STILL_ANSWERING)
    const current = { turnId: next.turnId, startedAt: Date.now(), finalText: '', usageBase: {} }
    turn = current
    emit({ type: 'turn.start', turnId: next.turnId, text: next.text })
    await run(current, next).catch((error) => {
      finish(current, 'error', messageOf(error))
      throw error
    })
  }

  function kill() {
    if (turn) turn.stopped = true
    program?.kill()
  }

  const waitForExit = () => exitOf(program, 'Codex')

  const state = () => ({
    alive: Boolean(program),
    busy: Boolean(turn),
    lastActivity: lastActivity(),
    sessionId: config.sessionId,
    pendingRequests: [],
  })

  return withState(state, {
    engine: 'codex',
    chatId: config.chatId,
    send,
    respond: () => false,
    setOptions: async (options) => void takeOptions(config, options, emit, turn && 'working'),
    async stop() {
      if (!turn) return
      kill()
      await waitForExit()
    },
    kill,
    waitForExit,
  })
}
