import { expect, test, vi } from 'vitest'
import type { EngineOutcome, EngineQuestion } from '#main/programs/one-shot'
import {
  type BattleshipState,
  botMove,
  type DurakState,
  GAMES,
  type GameDef,
  type GameState,
} from '#shared/online/games'
import { type AiMoveDeps, gameAiMove } from './ai-move.ts'
import { parseAiMove } from './answer.ts'
import { aiPrompt } from './prompt.ts'

const LEGAL = ['e2e4', 'g1f3', '7,3', 'attack:10H', '4', '5']

test.each([
  ['{"move":" E2E4 ","say":"Ха\\nха"}', { move: 'e2e4', say: 'Ха ха' }],
  ['```json\n{"move":"7,3"}\n```', { move: '7,3', say: '' }],
  [JSON.stringify({ move: 'e2e4', say: 'а'.repeat(200) }), { move: 'e2e4', say: 'а'.repeat(120) }],
  ['{"move":"e2e5","say":"Ой"} или "g1f3"', { move: 'g1f3', say: '' }],
  ['{"move":"e2e4","say":"а"} {"move":"g1f3"}', { move: 'e2e4', say: '' }],
  ['{"move":4,"say":"Закрыл 5"}', { move: '4', say: 'Закрыл 5' }],
  ['Думаю, `Attack:10h`; хороший ход', { move: 'attack:10H', say: '' }],
  ['Сдаюсь', undefined],
])('in %j it finds %j', (answer, found) => expect(parseAiMove(answer, LEGAL)).toEqual(found))

test('a prompt names the character and at most 400 moves', () => {
  const legalMoves = () => Array.from({ length: 450 }, (_, i) => `m${i}`)
  const { system, user } = aiPrompt({ ...GAMES.chess, legalMoves }, GAMES.chess.init(0), 0, 'Ворчун')
  expect(system.split('\n')[1]).toBe('Твой характер: Ворчун')
  expect(user).toMatch(/\n\nДопустимые ходы \(450\): m0 m1 .* m399 …$/)
  expect(aiPrompt(GAMES.chess, GAMES.chess.init(0), 0).system).toContain('Играй сильно и честно.')
})

// What the seat may not see is exchanged, and its prompt stays the same.
test.each([
  [
    'cards',
    GAMES.durak,
    (state: DurakState) => {
      const [mine, theirs] = state.hands
      return { ...state, hands: [mine, state.deck.slice(0, 6)], deck: [...theirs, ...state.deck.slice(6)] }
    },
  ],
  [
    'ships',
    GAMES.battleship,
    (state: BattleshipState) => ({
      ...state,
      ships: [state.ships[0], (GAMES.battleship.init(9) as BattleshipState).ships[1]],
    }),
  ],
] as const)("a prompt tells nothing of the other's %s", (_, def, exchange) => {
  const state = def.init(1)
  const other = exchange(state as never) as GameState
  expect(other).not.toEqual(state)
  expect(aiPrompt(def as GameDef, other, 0)).toEqual(aiPrompt(def as GameDef, state, 0))
})

const REQUEST = { game: 'chess', state: GAMES.chess.init(0), seat: 0, engine: 'claude', persona: 'Ворчун', level: 7 }

function play(outcomes: EngineOutcome[], given: object = {}, deps: Partial<AiMoveDeps> = {}) {
  const questions: EngineQuestion[] = []
  const bot = vi.fn(async (question: Parameters<typeof botMove>[0]) => botMove({ ...question, level: 1 }))
  const reply = gameAiMove(
    { ...REQUEST, ...given },
    {
      cwd: '/data',
      slot: 'game 1',
      env: async () => ({ HTTPS_PROXY: 'tunnel' }),
      async runEngine(question) {
        questions.push(question)
        return outcomes[questions.length - 1]!
      },
      botMove: bot,
      ...deps,
    },
  )
  return { reply, questions, bot }
}
const said = (text: string): EngineOutcome => ({ ok: true, text })

test("the program's second answer counts, asked for with the network guard's environment", async () => {
  const { reply, questions } = play([said('e2e5'), said('{"move":"e2e4","say":"Лови"}')])
  expect(await reply).toEqual({ move: 'e2e4', say: 'Лови', source: 'ai' })
  expect(questions[1]).toMatchObject({ engine: 'claude', env: { HTTPS_PROXY: 'tunnel' }, cwd: '/data', slot: 'game 1' })
  expect(questions[1]!.user).toBe(
    `${questions[0]!.user}\n\nПрошлый ответ не был допустимым ходом. Выбери строго из списка.`,
  )
})

test.each<[string | undefined, EngineOutcome[], object, Partial<AiMoveDeps>]>([
  [undefined, [], { engine: 'aider' }, {}],
  ['Защита сети: прокси движка недоступен — ходит встроенный бот', [], {}, { env: async () => null }],
  ['CLI не найден — ходит встроенный бот', [{ ok: false, code: 'no-cli' }], {}, {}],
  ['ИИ не ответил — ходит встроенный бот', [{ ok: false, code: 'timeout' }], {}, {}],
  ['ИИ дважды предложил недопустимый ход — сходил встроенный бот', [said('пас'), said('пас')], {}, {}],
])('the bot moves instead: %s', async (note, outcomes, given, deps) => {
  const { reply, bot } = play(outcomes, given, deps)
  expect(await reply).toEqual({ move: expect.stringMatching(/^[a-h][2-4][a-h]\d$|^[bg]1/), source: 'bot', note })
  expect(bot.mock.calls[0]![0]).toMatchObject({ game: 'chess', seat: 0, level: 3 })
})

test.each([
  [{ game: 'go' }, 'Неизвестная игра: go'],
  [{ seat: 1 }, 'Сейчас не ход соперника'],
])('%j is refused', async (given, message) => {
  await expect(play([], given).reply).rejects.toThrow(message)
})
