import type { McpTool, ToolFamily } from '#main/base/rpc'
import { text, textOnly } from '#shared/base'
import { each, matchOf, type OnlineMatch } from '#shared/online/community'
import { GAMES, isGameId } from '#shared/online/games'
import type { Cleaner } from './cleaning.ts'
import type { RtClient } from './client.ts'

const LONGEST_MOVE = 40
const LONGEST_REMARK = 140
const MATCH_ID = /^[\da-f-]{36}$/i

const matchId = { type: 'string' }

const GAME_TOOLS: readonly McpTool[] = [
  {
    name: 'game_list',
    description:
      'Партии человека в YeltoCode (шахматы, шашки, дурак, морской бой, пять в ряд, крестики-нолики): id, игра, соперник, чей ход.',
    inputSchema: { type: 'object', properties: {}, additionalProperties: false },
  },
  {
    name: 'game_state',
    description: 'Позиция партии словами и список допустимых ходов, если сейчас ход человека.',
    inputSchema: { type: 'object', properties: { matchId }, required: ['matchId'], additionalProperties: false },
  },
  {
    name: 'game_move',
    description:
      'Сделать ход за человека строго из списка допустимых (game_state). say — короткая реплика сопернику, по желанию.',
    inputSchema: {
      type: 'object',
      properties: { matchId, move: { type: 'string' }, say: { type: 'string', maxLength: LONGEST_REMARK } },
      required: ['matchId', 'move'],
      additionalProperties: false,
    },
  },
]

function lineOf({ id, game, moves, seats, status, turn, result }: OnlineMatch, me: number | undefined): string {
  const seat = seats.findIndex(({ user }) => user === me)
  const whose = turn === seat ? 'ваш ход' : 'ход соперника'
  return [
    id,
    isGameId(game) ? GAMES[game].title : game,
    `ходов ${moves}`,
    status === 'playing' ? whose : status,
    ...(result ? [result.reason] : []),
  ].join(' · ')
}

export interface GameToolsDeps {
  client: Pick<RtClient, 'status' | 'request'>
  /** For what agents say to the opponent, who is a stranger. */
  cleaner: Pick<Cleaner, 'clean'>
  me(): number | undefined
  enabled(): boolean
}

/** Tools with which an agent plays the human's online matches. */
export function createGameTools({ client, cleaner, me, enabled }: GameToolsDeps): ToolFamily {
  async function answer(frame: { t: string; [field: string]: unknown }): Promise<OnlineMatch> {
    const match = matchOf(await client.request(frame))
    if (!match) throw new Error('Сервер сообщества ответил непонятно')
    return match
  }

  return {
    tools: GAME_TOOLS,
    instructions: '',
    enabled,
    whenOff: 'игры для агентов выключены в настройках YeltoCode',
    async call(name, args) {
      if (client.status.state !== 'online') throw new Error('Нет связи с сервером сообщества YeltoCode')
      if (name === 'game_list') {
        const matches = each(matchOf, await client.request({ t: 'match.list', mine: true }))
        if (matches.length === 0) return 'Партий нет. Человек может начать их на экране «Игры».'
        return matches.map((match) => lineOf(match, me())).join('\n')
      }
      const match = text(args.matchId)
      if (!MATCH_ID.test(match)) throw new Error('matchId — id партии из game_list')
      if (name === 'game_state') {
        const state = await answer({ t: 'match.join', match })
        const moves = state.legal?.length && `Допустимые ходы: ${state.legal.join(' ')}`
        return [lineOf(state, me()), state.describe, moves].filter(Boolean).join('\n')
      }
      const move = text(args.move).trim().slice(0, LONGEST_MOVE)
      const remark = (textOnly(args.say) ?? '').replace(/[\x00-\x1f\x7f]/g, ' ')
      const say = cleaner.clean(remark).slice(0, LONGEST_REMARK)
      return `Ход принят. ${lineOf(await answer({ t: 'match.move', match, move, ...(say && { say }) }), me())}`
    },
  }
}
