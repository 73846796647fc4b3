import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { BrainSettings } from '#main/assistant/own-agent'
import { ownEnvironment } from '#main/base/processes'
import { createChatEngine } from '#main/programs/chats'
import type { Network } from '#main/programs/network'
import { askOrCodex, type BrainAnswer, ClaudeBrain, findEngine } from '#main/programs/one-shot'
import { withDeadline } from '#shared/base'
import { PRIVATE_FOLDER, userMessage } from '#shared/platform'
import type { ChatEvent } from '#shared/programs/chats'
import { prepareToolFreeCatalog } from './tool-free.ts'

const ANSWER_MS = 120_000
const STOPPED = 'Остановлено'

export interface GlobalBrainDeps extends Pick<Network, 'envForProvider'> {
  /** Each turn works in an empty folder of its own in here. */
  folder: string
  settings(): BrainSettings
  /** Makes Codex write its list of models. */
  discoverModels(): Promise<unknown>
}

interface Turn {
  chatId: string
  system: string
  prompt: string
  signal: AbortSignal
}

interface Place {
  folder: string
  settings: BrainSettings
  /** What the network guard gives for the program. */
  network: Record<string, string>
}

/** Answers single prompts, with a program that has no tools, sees nothing of the user's and stores nothing. */
export class GlobalBrain {
  constructor(private readonly deps: GlobalBrainDeps) {}

  ask(chatId: string, system: string, prompt: string, signal: AbortSignal): Promise<BrainAnswer> {
    const turn = { chatId, system, prompt, signal }
    return askOrCodex(
      this.deps.settings(),
      (settings) => this.run(turn, settings).catch((error): BrainAnswer => ({ ok: false, error: userMessage(error) })),
      (given) => (given.ok ? '' : given.error),
    )
  }

  private async run(turn: Turn, settings: BrainSettings): Promise<BrainAnswer> {
    const { envForProvider, folder: base } = this.deps
    let folder: string | undefined
    try {
      const network = await envForProvider(settings.engine)
      if (!network) throw new Error('Подключение движка заблокировано сетевой защитой')
      await mkdir(base, { recursive: true, mode: PRIVATE_FOLDER })
      folder = await mkdtemp(join(base, 'turn-'))
      const place = { folder, settings, network }
      return await (settings.engine === 'claude' ? this.askClaude(turn, place) : this.askCodex(turn, place))
    } finally {
      if (folder) await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
    }
  }

  private async askClaude({ system, prompt, signal }: Turn, { folder, settings, network }: Place) {
    const bin = await findEngine('claude')
    if (!bin) throw new Error('Claude Code не установлен')
    const briefingPath = join(folder, 'briefing.txt')
    await writeFile(briefingPath, system)
    const { model, effort } = settings
    const brain = new ClaudeBrain({ bin, cwd: folder, model, effort, briefingPath, env: network, isolated: true })
    const answer = await brain.ask(prompt, signal)
    brain.close()
    return answer
  }

  private async askCodex(turn: Turn, { folder, settings, network }: Place): Promise<BrainAnswer> {
    const { chatId, system, prompt, signal } = turn
    const env = { ...ownEnvironment(), ...network }
    const modelCatalogFile = await prepareToolFreeCatalog(folder, env, this.deps.discoverModels)
    if (signal.aborted) throw new Error(STOPPED)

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
    let stop = () => {}
    const answer = new Promise<BrainAnswer>((resolve, reject) => {
      const fail = (message: string) => reject(new Error(message))
      stop = () => fail(STOPPED)
      signal.addEventListener('abort', stop)
      take = (event) => {
        if (event.type === 'permission.request') {
          void engine.respond(event.requestId, { behavior: 'deny' })
          fail('У общего агента нет инструментов')
        } else if (event.type === 'error') fail(event.message)
        else if (event.type === 'turn.end') {
          const { status, text = '', error = STOPPED, failure } = event
          resolve(status === 'ok' ? { ok: true, text } : { ok: false, error, resetsAt: failure?.resetsAt })
        }
      }
      engine.send({ turnId: randomUUID(), text: prompt }).catch(reject)
    })
    try {
      return await withDeadline(answer, ANSWER_MS, () => {
        throw new Error('Агент не ответил за 120 секунд')
      })
    } finally {
      signal.removeEventListener('abort', stop)
      engine.kill('stop')
    }
  }
}
