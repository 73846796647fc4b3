import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, vi } from 'vitest'
import { type ChatEngineId, type ChatEvent, type ChatEventType, reduceChatEvents } from '#shared/programs/chats'
import { type AgentHome, createAgentHome } from '../../../../../tests/agents/home.ts'
import type { ChatEngineConfig, EngineTurn } from '../engine.ts'
import { createChatEngine } from './index.ts'

export const until = <T>(read: () => T) => vi.waitUntil(read, { timeout: 60_000, interval: 10 })

export type TestChat = ReturnType<typeof openChat>

/** An engine with all that it has said. The caller ends it with `close`. */
export function openChat(id: ChatEngineId, config: Omit<ChatEngineConfig, 'chatId' | 'onEvent'>) {
  const events: ChatEvent[] = []
  const engine = createChatEngine(id, { ...config, chatId: 'c1', onEvent: (event) => events.push(event) })
  const all = <Type extends ChatEventType>(type: Type) =>
    events.filter((event) => event.type === type) as unknown as ChatEvent<Type>[]
  const view = () => reduceChatEvents('c1', events)
  let turns = 0

  const send = (text: string, more?: Partial<EngineTurn>) => engine.send({ turnId: `t${++turns}`, text, ...more })
  /** The end of the turn that was sent last. */
  const ended = () => until(() => all('turn.end').find(({ turnId }) => turnId === `t${turns}`))
  return {
    engine,
    events,
    all,
    view,
    send,
    ended,
    items: () => view().turns.at(-1)?.items ?? [],
    turn: (text: string, more?: Partial<EngineTurn>) => send(text, more).then(ended),
    /** Sends a turn and waits for its card. */
    async card(text: string) {
      await send(text)
      return until(() => all('permission.request').find(({ turnId }) => turnId === `t${turns}`))
    },
    async close() {
      engine.kill('stop')
      await engine.waitForExit()
    },
  }
}

export const OPENCODE_CONNECTION = {
  YELTO_OPENCODE_PROVIDER: 'compatible',
  YELTO_OPENCODE_BASE_URL: 'http://127.0.0.1:9/v1',
  YELTO_OPENCODE_MODEL: 'first',
}

/** Gives each test of the file a home folder with the stand-ins, and chats in it that end with the test. */
export function withStandIns() {
  let agents: AgentHome
  const chats: TestChat[] = []

  beforeEach(() => {
    agents = createAgentHome()
    vi.stubEnv('HOME', agents.home)
    vi.stubEnv('YELTO_DATA_DIR', join(agents.home, 'data'))
    writeFileSync(join(agents.home, 'prompt.md'), 'Будь краток')
  })
  afterEach(async () => {
    await Promise.all(chats.splice(0).map((chat) => chat.close()))
    vi.unstubAllEnvs()
    agents.remove()
  })

  const path = (name: string) => join(agents.home, name)
  return {
    path,
    /** The starts of a program, without those that only asked for its version. */
    runs: (id: ChatEngineId) => agents.runs(id).filter(({ args }) => !args.includes('--version')),
    /** What the last start was sent, message by message. */
    sent: (id: ChatEngineId) =>
      (agents.runs(id).at(-1) ?? expect.fail('not started')).input().map(({ data }) => JSON.parse(data)),

    /** Puts a shell script in the place of a stand-in; it tells `version` when asked. */
    replace(id: ChatEngineId, script: string, version = '1.19.5') {
      mkdirSync(path('bin'), { recursive: true })
      writeFileSync(path(`bin/${id}`), `#!/bin/sh\n[ "$1" = --version ] && echo ${version} && exit\n${script}\n`)
      chmodSync(path(`bin/${id}`), 0o755)
    },

    open(id: ChatEngineId, { env, trusted = true, ...config }: Partial<ChatEngineConfig> = {}) {
      const chat = openChat(id, {
        trusted,
        cwd: agents.project,
        systemPromptFile: path('prompt.md'),
        model: id === 'opencode' ? 'compatible/first' : undefined,
        env: {
          ...agents.env,
          PATH: `${path('bin')}:${agents.env.PATH}`,
          AGENT_OPENCODE_VERSION: '1.19.5',
          ...OPENCODE_CONNECTION,
          ...env,
        },
        ...config,
      })
      chats.push(chat)
      return chat
    },
  }
}
