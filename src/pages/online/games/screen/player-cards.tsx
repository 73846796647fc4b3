import type { ReactNode } from 'react'
import { Icon } from '#pages/kit/icons'
import { displayName } from '#pages/model/community'
import type { OnlineMatch } from '#shared/online/community'
import { type ChessState, gameDef, type Seat } from '#shared/online/games'
import { chessCaptured, PieceSvg } from '../boards/index.ts'
import { BOT_ELO, START_ELO } from '../history/index.ts'
import { Clock, type PlayerView, SEAT, sideAvatar } from '../panel/index.ts'
import { LEVELS, type LocalGame, type PlayerSide, sideName, useGames } from '../play/index.ts'
import type { Around } from './around.ts'
import type { LiveGame } from './live-game.ts'
import { joined } from './words.ts'

const SAID_MS = 15_000

const seatName = (game: LiveGame['game'], seat: Seat) => SEAT[game]?.[seat]

function describeSide(side: PlayerSide, local: LocalGame, { ratings }: Around): string | number | false {
  if (side.kind === 'bot') return `${LEVELS[side.level].toLowerCase()} · ${BOT_ELO[side.level]}`
  if (side.kind === 'ai') return 'ИИ по вашей подписке'
  const againstBot = local.sides.some(({ kind }) => kind === 'bot')
  return againstBot && (ratings[`bot:${local.game}`]?.elo ?? START_ELO)
}

function localPlayer(local: LocalGame, seat: Seat, around: Around): PlayerView {
  const { game, state, sides, end, thinking, say, sayBy } = local
  const side = sides[seat]
  const turn = !end && gameDef(game).turn(state) === seat
  return {
    name: sideName(side),
    sub: joined(describeSide(side, local, around), seatName(game, seat)),
    avatar: sideAvatar(side, around.me?.avatar),
    turn,
    thinking: turn && thinking,
    me: side.kind === 'me',
    say: sayBy === seat ? say : undefined,
  }
}

function onlinePlayer({ game }: LiveGame, match: OnlineMatch, seat: Seat, around: Around): PlayerView {
  const { profiles, matchAt, says } = around
  const { user, agent } = match.seats[seat] ?? {}
  const { clock, elo, status } = match
  const profile = profiles[user ?? 0]
  const me = user === around.me?.id
  const playing = status === 'playing'
  const turn = playing && match.turn === seat
  const said = says[match.id]
  return {
    name: user ? (me ? 'Вы' : displayName(profile, user)) : 'Ждём соперника',
    sub: joined(elo?.[seat], agent && `агент ${agent.name}`, seatName(game, seat)),
    avatar: profile?.avatar ?? <Icon name="user" />,
    turn,
    thinking: turn && !me,
    me,
    say: !me && said && Date.now() - said.at < SAID_MS ? said.text : undefined,
    clock: clock && user && (
      <Clock
        ms={clock.left[seat]}
        running={playing && clock.running === seat}
        at={matchAt[match.id] ?? Date.now()}
        onZero={() => void useGames.getState().flag()}
        mine={me}
      />
    ),
  }
}

/** What a seat has taken, and by how much it is ahead. */
function captured({ board }: ChessState, seat: Seat): ReactNode {
  const { w, b, diff } = chessCaptured(board)
  const lead = seat === 0 ? diff : -diff
  return (
    <span className="captured">
      {(seat === 0 ? w : b).map((code, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: several pieces are alike
        <PieceSvg key={index} code={code} />
      ))}
      {lead > 0 && `+${lead}`}
    </span>
  )
}

/** The cards of seat 0 and seat 1, beside the position of this half-move. */
export function playersOf(live: LiveGame, ply: number, around: Around): [PlayerView, PlayerView] {
  const card = (seat: Seat): PlayerView => ({
    ...(live.local ? localPlayer(live.local, seat, around) : onlinePlayer(live, live.match!, seat, around)),
    extra: live.game === 'chess' && captured((live.line?.states[ply] ?? live.view) as ChessState, seat),
  })
  return [card(0), card(1)]
}
