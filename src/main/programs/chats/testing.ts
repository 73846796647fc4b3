import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { ChatEngineId, ChatEvent, ChatEventBody, ChatMeta, PermissionDecision } from '#shared/programs/chats'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import type { ChatManagerDeps, ChatSettings } from './deps.ts'
import type { ChatEngine, ChatEngineConfig, EngineTurn } from './engine.ts'
import { ChatManager } from './manager.ts'
import { profileChatStorage } from './storage.ts'

/** A data folder for one test. */
export function createDataFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'chats-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    // What a chat still writes must not reach the chats of whoever runs the tests.
    vi.stubEnv('YELTO_DATA_DIR', folder)
    removeFolder(folder)
  })
  return folder
}

/** Something that a test lets happen when it sees fit. */
export function gate() {
  let open = () => {}
  const opened = new Promise<void>((resolve) => {
    open = resolve
  })
  return { open, opened }
}

/** An engine without a program: the test says what happens in its turns. */
export class FakeEngine implements ChatEngine {
  alive = false
  busy = false
  isOnItsOwn = false
  awaitsHelpers = false
  lastActivity = Date.now()
  sessionId = undefined
  pendingRequests: string[] = []
  readonly chatId: string
  readonly turns: EngineTurn[] = []
  readonly setOptions = vi.fn(async () => {})
  readonly waitForExit = vi.fn(async () => {})
  readonly kill = vi.fn((_reason: string) => {
    this.alive = false
    if (this.busy) this.end({ status: 'stopped' })
  })
  /** What the engine's start waits for. */
  starting?: Promise<void>

  constructor(
    readonly engine: ChatEngineId,
    readonly config: ChatEngineConfig,
  ) {
    this.chatId = config.chatId
  }

  get turnId(): string {
    return this.turns.at(-1)?.turnId ?? ''
  }

  emit(body: ChatEventBody): void {
    this.lastActivity = Date.now()
    this.config.onEvent({ ...body, chatId: this.chatId, ts: Date.now() })
  }

  async send(turn: EngineTurn): Promise<void> {
    await this.starting
    this.alive = this.busy = true
    this.turns.push(turn)
    this.emit({ type: 'turn.start', turnId: turn.turnId, text: turn.text })
    this.emit({ type: 'session.init', engine: this.engine, sessionId: this.config.sessionId ?? `s-${this.chatId}` })
  }

  ask(requestId: string, detail = 'ls'): void {
    this.pendingRequests.push(requestId)
    const subject = { kind: 'command', toolName: 'Bash', title: 'Выполнить команду', detail } as const
    this.emit({ type: 'permission.request', turnId: this.turnId, requestId, ...subject })
  }

  respond(requestId: string, decision: PermissionDecision): boolean {
    if (!this.pendingRequests.includes(requestId)) return false
    this.pendingRequests = this.pendingRequests.filter((id) => id !== requestId)
    this.emit({ type: 'permission.resolved', requestId, decision, by: 'human' })
    return true
  }

  end(fields?: Partial<ChatEventBody<'turn.end'>>): void {
    this.busy = false
    this.emit({ type: 'turn.end', turnId: this.turnId, status: 'ok', ...fields })
  }

  async stop(): Promise<void> {
    this.end({ status: 'stopped' })
  }
}

/** A manager over the data folder in force, with fake engines. It is disposed of after the test. */
export function createTestManager(given: Partial<ChatManagerDeps> = {}) {
  const settings: ChatSettings = { chatMaxConcurrent: 8, chatIdleEvictMin: 10, chatBare: false, claudeEffort: '' }
  const engines: FakeEngine[] = []
  const events: ChatEvent[] = []
  const lists: ChatMeta[][] = []
  const deps = {
    storage: profileChatStorage,
    broadcast: (...[channel, payload]) => void (channel === 'chat:event' ? events.push(payload) : lists.push(payload)),
    settings: () => settings,
    netPlan: vi.fn<ChatManagerDeps['netPlan']>(async () => ({ env: {} })),
    handoff: vi.fn<ChatManagerDeps['handoff']>(),
    attention: vi.fn<ChatManagerDeps['attention']>(),
    attentionDrop: vi.fn(),
    createEngine: vi.fn((engine: ChatEngineId, config: ChatEngineConfig) => {
      const made = new FakeEngine(engine, config)
      engines.push(made)
      return made
    }),
  } satisfies ChatManagerDeps
  const manager = new ChatManager({ ...deps, ...given })
  onTestFinished(() => manager.dispose())

  /** Sends a turn and answers the engine that took it. */
  async function say(chatId: string, text = 'привет', source?: Parameters<ChatManager['send']>[1]) {
    const result = await manager.send({ chatId, text }, source)
    if (!result.ok) throw new Error(result.error)
    return engines.findLast((engine) => engine.chatId === chatId) as FakeEngine
  }
  const thread = async (input: Parameters<ChatManager['create']>[0] = {}) => (await manager.create(input)).id
  return { manager, deps, settings, engines, events, lists, say, thread }
}
