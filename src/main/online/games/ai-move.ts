import type { EngineOutcome, EngineQuestion } from '#main/programs/one-shot'
import { objectOrEmpty, textOrEmpty } from '#shared/base'
import {
  type AiMoveReply,
  type AiMoveRequest,
  type BotQuestion,
  type GameState,
  gameDef,
  type Seat,
} from '#shared/online/games'
import { programCan } from '#shared/programs/harness'
import { parseAiMove } from './answer.ts'
import { aiPrompt } from './prompt.ts'

const TIMEOUT_MS = 40_000
const ATTEMPTS = 2

export interface AiMoveDeps {
  /** Holds the temporary files of the agent programs. */
  cwd: string
  /** A newer question of the same slot ends this one. */
  slot: EngineQuestion['slot']
  /** What the network guard gives for the program; null when it must not go out now. */
  env(engine: string): Promise<Record<string, string> | null>
  runEngine(question: EngineQuestion): Promise<EngineOutcome>
  /** The built-in bot, which must not think on the main thread. */
  botMove(question: BotQuestion): Promise<string>
}

const levelOf = (level: unknown) => Math.min(3, Math.max(1, Number(level) || 2))

/** A move of an agent program, or of the built-in bot when the program has none to offer: no game waits for ever. */
export async function gameAiMove(request: unknown, deps: AiMoveDeps): Promise<AiMoveReply> {
  const { engine, persona, model, level, ...asked }: { [Name in keyof AiMoveRequest]?: unknown } =
    objectOrEmpty(request)
  const def = gameDef(String(asked.game))
  const seat = Number(asked.seat) as Seat
  const state = asked.state as GameState
  const legal = def.legalMoves(state, seat)
  if (legal.length === 0) throw new Error('Сейчас не ход соперника')

  const botInstead = async (note?: string): Promise<AiMoveReply> => {
    const question = { game: def.id, state, seat, level: levelOf(level), seed: Date.now() }
    return { move: await deps.botMove(question), source: 'bot', ...(note && { note }) }
  }
  if (!programCan(engine, 'oneShot')) return botInstead()
  const env = await deps.env(engine)
  if (!env) return botInstead('Защита сети: прокси движка недоступен — ходит встроенный бот')

  const { system, user } = aiPrompt(def, state, seat, textOrEmpty(persona))
  const reminder = '\n\nПрошлый ответ не был допустимым ходом. Выбери строго из списка.'
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const outcome = await deps.runEngine({
      engine,
      system,
      env,
      model: textOrEmpty(model),
      cwd: deps.cwd,
      slot: deps.slot,
      timeoutMs: TIMEOUT_MS,
      user: attempt === 1 ? user : user + reminder,
      // A move needs no tools, and the user's MCP servers would be started for every one.
      unarmed: true,
    })
    if (!outcome.ok) {
      return botInstead(
        outcome.code === 'no-cli' ? 'CLI не найден — ходит встроенный бот' : 'ИИ не ответил — ходит встроенный бот',
      )
    }
    const answer = parseAiMove(outcome.text, legal)
    if (answer) return { move: answer.move, source: 'ai', ...(answer.say && { say: answer.say }) }
  }
  return botInstead('ИИ дважды предложил недопустимый ход — сходил встроенный бот')
}
