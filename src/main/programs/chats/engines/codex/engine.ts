import { missingProgram } from '#main/base/platform'
import { findProgram } from '#main/base/processes'
import { codexTransport } from '#shared/programs/engines'
import type { ChatEngine, ChatEngineConfig, EngineTurn } from '../../engine.ts'
import { applyOptions } from '../options.ts'
import { askVersion } from '../program.ts'
import { type EngineState, withState } from '../state.ts'
import { createCodexChatEngine } from './app-server.ts'
import { createCodexExecEngine } from './exec.ts'
import { START_CANCELLED } from './shared.ts'

const TRANSPORTS = { 'codex-appserver': createCodexChatEngine, 'codex-exec': createCodexExecEngine }

/** Asks Codex for its version at the first turn, and from then on is the engine that this version needs. */
export function createAutoCodexEngine(given: ChatEngineConfig): ChatEngine {
  if (given.taskContext && !given.readOnly) throw new Error('Изолированный помощник требует read-only')
  const config = { ...given }
  let chosen: ChatEngine | undefined
  let choosing: AbortController | undefined

  async function choose(cancelled: AbortSignal): Promise<ChatEngine> {
    const path = await findProgram('codex', config)
    if (!path) throw new Error(await missingProgram('codex'))
    const transport = codexTransport(await askVersion(path, config.env))
    cancelled.throwIfAborted()
    if (config.readOnly && transport === 'codex-exec') {
      throw new Error('Для задач только для чтения обновите Codex: нужен app-server')
    }
    return TRANSPORTS[transport](path, config)
  }

  async function send(turn: EngineTurn) {
    if (choosing) throw new Error('Codex запускается')
    try {
      choosing = new AbortController()
      chosen ??= await choose(choosing.signal)
    } finally {
      choosing = undefined
    }
    await chosen.send(turn)
  }

  const cancel = () => choosing?.abort(new Error(START_CANCELLED))

  const state = (): EngineState =>
    chosen ?? {
      alive: Boolean(choosing),
      busy: Boolean(choosing),
      lastActivity: Date.now(),
      sessionId: config.sessionId,
      pendingRequests: [],
    }

  return withState(state, {
    engine: 'codex',
    chatId: config.chatId,
    send,
    respond: (requestId, decision) => chosen?.respond(requestId, decision) ?? false,
    async setOptions(options) {
      applyOptions(config, options)
      await chosen?.setOptions(options)
    },
    async stop() {
      cancel()
      await chosen?.stop()
    },
    kill(reason) {
      cancel()
      chosen?.kill(reason)
    },
    backgroundWork: async () => chosen?.backgroundWork?.() ?? [],
    endsWorkNext: () => chosen?.endsWorkNext?.() ?? false,
    waitForExit: async () => chosen?.waitForExit(),
  })
}
