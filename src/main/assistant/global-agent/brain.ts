import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ClaudeBrain } from '#main/assistant/brains'
import type { BrainSettings } from '#main/assistant/own-agent'
import { createChatEngine } from '#main/programs/chats'
import { claudeAccessDisabled } from '#main/programs/one-shot'
import { messageOf, withDeadline } from '#shared/base'
import { PRIVATE_FOLDER } from '#shared/platform'
import type { ChatEvent } from '#shared/programs/chats'
import { prepareToolFreeCatalog } from './tool-free.ts'

const ANSWER_MS = 120_000
const STOPPED = 'Остановлено'

export interface GlobalBrainDeps {
  /** Each turn works in an empty folder of its own in here. */
  folder: string
  settings(): BrainSettings
  networkEnv(engine: 'claude' | 'codex'): Promise<Record<string, string> | undefined>
  baseEnv(): Record<string, string>
  locate(name: string): Promise<string | null | undefined>
  /** Makes Codex write its list of models. */
  discoverModels(): Promise<unknown>
}

interface Turn {
  chatId: string
  system: string
  prompt: string
  folder: string
  env: Record<string, string>
  settings: BrainSettings
  /** Takes what ends the program; it is called at once when the turn was stopped before. */
  onStop(kill: () => void): void
  stopped(): boolean
}

/** Answers single prompts, with a program that has no tools, sees nothing of the user's and stores nothing. */
export class GlobalBrain {
  private readonly active = new Map<string, () => void>()

  constructor(private readonly deps: GlobalBrainDeps) {}

  async ask(chatId: string, system: string, prompt: string): Promise<string> {
    const settings = this.deps.settings()
    try {
      return await this.run(chatId, system, prompt, settings)
    } catch (error) {
      if (settings.engine !== 'claude' || !claudeAccessDisabled(messageOf(error))) throw error
      return this.run(chatId, system, prompt, { ...settings, engine: 'codex', model: '' })
    }
  }

  cancel(chatId: string): void {
    this.active.get(chatId)?.()
  }

  private async run(chatId: string, system: string, prompt: string, settings: BrainSettings): Promise<string> {
    const { networkEnv, baseEnv, folder: base } = this.deps
    let stopped = false
    let kill = () => {}
    const cancel = () => {
      stopped = true
      kill()
    }
    this.active.set(chatId, cancel)
    let folder: string | undefined
    try {
      const network = await networkEnv(settings.engine)
      if (!network) throw new Error('Подключение движка заблокировано сетевой защитой')
      await mkdir(base, { recursive: true, mode: PRIVATE_FOLDER })
      folder = await mkdtemp(join(base, 'turn-'))
      if (stopped) throw new Error(STOPPED)
      const turn: Turn = {
        chatId,
        system,
        prompt,
        folder,
        settings,
        env: { ...baseEnv(), ...network },
        stopped: () => stopped,
        onStop(end) {
          kill = end
          if (stopped) end()
        },
      }
      return await (settings.engine === 'claude' ? this.askClaude(turn) : this.askCodex(turn))
    } finally {
      if (this.active.get(chatId) === cancel) this.active.delete(chatId)
      if (folder) await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
    }
  }

  private async askClaude({ system, prompt, folder, settings, env, onStop, stopped }: Turn): Promise<string> {
    const bin = await this.deps.locate('claude')
    if (!bin) throw new Error('Claude Code не установлен')
    const briefingPath = join(folder, 'briefing.txt')
    await writeFile(briefingPath, system)
    if (stopped()) throw new Error(STOPPED)
    const { model, effort } = settings
    const brain = new ClaudeBrain({ bin, cwd: folder, model, effort, briefingPath, env, isolated: true })
    onStop(() => brain.kill())
    const answer = await brain.ask(prompt)
    brain.close()
    if (!answer.ok) throw new Error(answer.error)
    return answer.text
  }

  private async askCodex(turn: Turn): Promise<string> {
    const { chatId, system, prompt, folder, settings, env, onStop, stopped } = turn
    const modelCatalogFile = await prepareToolFreeCatalog(folder, { ...this.deps, env })
    if (stopped()) throw new Error(STOPPED)

    let take: (event: ChatEvent) => void = () => {}
    const engine = createChatEngine('codex', {
      chatId,
      cwd: folder,
      env,
      readOnly: true,
      trusted: false,
      toolFree: true,
      modelCatalogFile,
      systemPromptFile: '',
      taskContext: { baseInstructions: system },
      model: settings.model || undefined,
      effort: settings.effort,
      onEvent: (event) => take(event),
    })
    const answer = new Promise<string>((resolve, reject) => {
      const fail = (message: string) => reject(new Error(message))
      onStop(() => fail(STOPPED))
      take = (event) => {
        if (event.type === 'permission.request') {
          void engine.respond(event.requestId, { behavior: 'deny' })
          fail('У общего агента нет инструментов')
        } else if (event.type === 'error') fail(event.message)
        else if (event.type === 'turn.end') {
          if (event.status === 'ok') resolve(event.text ?? '')
          else fail(event.error ?? STOPPED)
        }
      }
      engine.send({ turnId: randomUUID(), text: prompt }).catch(reject)
    })
    try {
      return await withDeadline(answer, ANSWER_MS, () => {
        throw new Error('Агент не ответил за 120 секунд')
      })
    } finally {
      engine.kill('stop')
    }
  }
}
