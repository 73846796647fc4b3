import { EmptyState, Spinner } from '#pages/kit/ui'
import { GAMES } from '#shared/online/games'
import { Board, GameGlyph } from '../boards/index.ts'
import { META, PlayerCard, type PlayerView } from '../panel/index.ts'
import { useGames } from '../play/index.ts'
import { isWide, Table } from '../table/index.ts'
import { tcLabel } from '../time-controls.ts'
import { begin } from './begin.ts'
import { type LiveGame, outcomeOf, seenFrom } from './live-game.ts'
import { PlayButton } from './lobby.tsx'
import { ResultCard } from './result-card.tsx'

const nothing: readonly string[] = []

/** Why the last action failed; a click anywhere on it puts it away. */
export function GameError() {
  const error = useGames((games) => games.error)
  if (!error) return null
  return (
    <div className="games-error" role="alert">
      <button type="button" onClick={() => useGames.getState().set({ error: '' })}>
        {error}
        <span aria-hidden>✕</span>
      </button>
    </div>
  )
}

/** Stands in the place of the board until there is a game. */
export function Hero() {
  const game = useGames((games) => games.game)
  return (
    <EmptyState
      picture={<GameGlyph id={game} />}
      title={GAMES[game].title}
      actions={
        <>
          <PlayButton onPlay={begin} />
          <small>Агенты работают — а вы пока сыграйте партию.</small>
        </>
      }
    >
      {META[game].blurb}
    </EmptyState>
  )
}

interface Props {
  live: LiveGame
  /** The half-move shown. */
  ply: number
  flip: boolean
  players: readonly [PlayerView, PlayerView]
  /** After the game, for the result. */
  rating?: { elo?: number; delta?: number }
  resultSeen: boolean
  onLatest(): void
  onResultSeen(): void
}

/** The board of a game and its players. */
export function GameTable({ live, ply, flip, players, rating, resultSeen, onLatest, onResultSeen }: Props) {
  const { game, seat, pov, moves, match, local } = live
  const past = ply < moves.length ? live.line?.states[ply] : undefined
  const top = flip ? seat : 1 - seat
  const outcome = outcomeOf(live)
  return (
    <Table
      wide={isWide(game)}
      top={<PlayerCard pos="top" p={players[top]!} />}
      bottom={<PlayerCard pos="bottom" p={players[1 - top]!} />}
    >
      <Board
        key={live.key}
        game={game}
        view={past ? seenFrom(game, past, pov) : live.view}
        seat={seat}
        legal={past ? nothing : live.legal}
        myTurn={!past && live.myTurn}
        onMove={live.onMove}
        last={past ? moves[ply - 1] : live.last}
        flip={flip}
        hint={past ? undefined : local?.hint}
      />
      {past && (
        <button type="button" className="ply-chip" onClick={onLatest}>
          {`Ход ${ply} из ${moves.length} · к текущей позиции`}
        </button>
      )}
      {match?.status === 'waiting' && (
        <div className="result-cover">
          <div className="result-card" role="status">
            <Spinner />
            <h2>Ждём соперника…</h2>
            <p>
              {match.tc && `${tcLabel(match.tc)} · `}
              Как только кто-то подключится, партия начнётся
            </p>
          </div>
        </div>
      )}
      {outcome && !past && !resultSeen && (
        <ResultCard live={live} outcome={outcome} rating={rating} onClose={onResultSeen} />
      )}
    </Table>
  )
}
