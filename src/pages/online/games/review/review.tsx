import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react'
import { Button } from '#pages/kit/ui'
import { type ChessState, type GameState, gameDef, toFen } from '#shared/online/games'
import { Board } from '../boards/index.ts'
import type { GameRecord } from '../history/index.ts'
import { openingName, pgn } from '../notation/index.ts'
import { GameHead, GamePanel, PlayerCard, resultCode } from '../panel/index.ts'
import { useGames } from '../play/index.ts'
import { isWide, Table, useColumns } from '../table/index.ts'
import { firstSeat, lineOf } from './line-of.ts'
import { fmtWhen, OUT, type Profiles, playerName, SOURCE } from './texts.ts'

const FACE = { bot: '🤖', ai: '✨', me: '🙂', human: '🙂' } as const

const toList = () => useGames.getState().set({ reviewId: null })

const noMoves: readonly string[] = []
const noMove = () => {}

interface Props {
  record: GameRecord
  profiles: Profiles
}

/** Steps through one finished game. */
export function Review({ record, profiles }: Props) {
  const { game, moves, seat, source, tc, at, outcome, reason, elo, helped } = record
  const stage = useRef<HTMLDivElement>(null)
  const columns = useColumns(stage)
  const [ply, setPly] = useState(moves.length)
  const [flip, setFlip] = useState(false)
  const line = useMemo(() => lineOf(record), [record])
  const def = gameDef(game)
  const state = line?.states[ply]
  const players = record.players.map((player, index) => ({
    name: playerName(player, profiles),
    me: index === seat,
    avatar: player.avatar ?? FACE[player.kind],
    sub: [player.elo, index === 0 ? 'первый ход' : 'второй ход'].filter(Boolean).join(' · '),
    extra: index === record.winner && <span className="review-won">победа</span>,
  }))
  const top = flip ? seat : 1 - seat

  useEffect(() => stage.current?.focus({ preventScroll: true }), [])

  const show = (next: number) => setPly(Math.min(Math.max(0, next), moves.length))

  function onKeyDown(event: KeyboardEvent) {
    if (event.defaultPrevented) return
    const { key } = event
    const next = { ArrowLeft: ply - 1, ArrowRight: ply + 1, Home: 0, End: moves.length }[key]
    if (key === 'Escape') toList()
    else if (next !== undefined) show(next)
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  const canPlayOn = state && !def.hidden && def.turn(state) !== null
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex lint/a11y/noStaticElementInteractions: its keys lead through the game
    <div ref={stage} className="game-review" data-columns={columns} tabIndex={0} onKeyDown={onKeyDown}>
      <div className="games-stage">
        <div className="review-bar">
          <Button kind="quiet" onClick={toList}>
            ← Все партии
          </Button>
          <small>{fmtWhen(at)}</small>
        </div>
        <Table
          wide={isWide(game)}
          top={<PlayerCard pos="top" p={players[top]!} />}
          bottom={<PlayerCard pos="bottom" p={players[1 - top]!} />}
        >
          {state ? (
            <Board
              game={game}
              view={def.hidden ? def.view(state, seat) : state}
              seat={seat}
              legal={noMoves}
              myTurn={false}
              onMove={noMove}
              last={moves[ply - 1]}
              flip={flip}
            />
          ) : (
            <p className="review-hidden">Ходы этой партии не сохранились: в ней скрытые карты.</p>
          )}
        </Table>
      </div>
      <GamePanel
        game={game}
        moves={moves}
        first={firstSeat(record)}
        san={line?.san}
        opening={line?.san && !record.start ? openingName(line.san) : undefined}
        ply={ply}
        onPly={show}
        onFlip={game === 'chess' || game === 'checkers' ? () => setFlip(!flip) : undefined}
        head={<GameHead game={game} line={[SOURCE[source], tc].filter(Boolean).join(' · ')} />}
        actions={[]}
        note={helped ? 'Была подсказка или возврат хода — без рейтинга' : undefined}
        over={{
          title: OUT[outcome],
          reason,
          tone: outcome,
          ...(elo && { elo: elo.after, delta: elo.after - elo.before }),
          buttons: [
            ...(canPlayOn
              ? [
                  {
                    label: 'Сыграть отсюда с ботом',
                    onClick: () => useGames.getState().startFrom(game, state),
                    primary: true,
                  },
                ]
              : []),
            { label: 'К списку', onClick: toList },
          ],
        }}
        copy={line?.san && copyOf(record, line.san, players, state)}
      />
    </div>
  )
}

function copyOf(
  { winner, outcome, startedAt, reason, start }: GameRecord,
  san: readonly string[],
  players: readonly { name: string }[],
  state: GameState | undefined,
) {
  return [
    {
      label: 'Копировать PGN',
      text: () =>
        pgn(san, {
          white: players[0]!.name,
          black: players[1]!.name,
          result: resultCode({ winner, draw: outcome === 'draw' }),
          date: startedAt,
          termination: reason,
          fen: start && toFen(start as ChessState),
        }),
    },
    ...(state ? [{ label: 'Копировать FEN', text: () => toFen(state as ChessState) }] : []),
  ]
}
