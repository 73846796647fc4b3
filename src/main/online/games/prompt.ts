import type { GameDef, GameState, Seat } from '#shared/online/games'

const MOST_MOVES = 400
const PERSONA_LENGTH = 300

/** What an agent program is asked for one move. It reads only what its seat may know. */
export function aiPrompt(def: GameDef, state: GameState, seat: Seat, persona = '') {
  const legal = def.legalMoves(state, seat)
  const shown = legal.slice(0, MOST_MOVES).join(' ')
  return {
    system: [
      `Ты играешь в игру «${def.title}» против человека внутри приложения YeltoCode.`,
      persona ? `Твой характер: ${persona.slice(0, PERSONA_LENGTH)}` : 'Играй сильно и честно.',
      'Ответь ОДНОЙ строкой JSON без пояснений: {"move":"<ход из списка>","say":"<короткая реплика сопернику, до 80 знаков, можно пусто>"}.',
      'Ход обязан быть ровно одним из допустимых.',
    ].join('\n'),
    user: `${def.describe(state, seat)}\n\nДопустимые ходы (${legal.length}): ${shown}${legal.length > MOST_MOVES ? ' …' : ''}`,
  }
}
