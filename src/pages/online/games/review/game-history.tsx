import { useEffect, useMemo, useState } from 'react'
import { EmptyState, VirtualList } from '#pages/kit/ui'
import { ensureProfiles, rt, useCommunity } from '#pages/model/community'
import { plural } from '#shared/base'
import { each, matchOf } from '#shared/online/community'
import { GAMES, type GameDef, type GameId } from '#shared/online/games'
import { GameGlyph } from '../boards/index.ts'
import { OutcomeBar } from '../controls/outcome-bar.tsx'
import { OUTCOME_WORDS } from '../controls/outcome-words.ts'
import { Radios } from '../controls/radios.tsx'
import { allRecords, type GameRecord, matchRecord, statsOf, useGameHistory } from '../history/index.ts'
import { signed } from '../panel/index.ts'
import { useGames } from '../play/index.ts'
import { tint } from '../tint.ts'
import { openingOf } from './opening-of.ts'
import { Review } from './review.tsx'
import { fmtWhen, movesWord, OUT, type Profiles, playerName, SOURCE } from './texts.ts'
import './history.css'

const ROW_HEIGHT = 60

type Outcome = 'all' | 'win' | 'loss' | 'draw'

const OUTCOMES: readonly { value: Outcome; children: string }[] = [
  { value: 'all', children: 'Все' },
  { value: 'win', children: 'Победы' },
  { value: 'loss', children: 'Поражения' },
  { value: 'draw', children: 'Ничьи' },
]

/** What the service still knows of the user's matches joins the records that this computer keeps. */
function useServerHistory() {
  const me = useCommunity((community) => community.me?.id)
  const caps = useCommunity((community) => community.caps)
  const online = useCommunity(({ status }) => status.state === 'online')
  useEffect(() => {
    if (!online || !caps.includes('games.v2')) return
    async function load() {
      const matches = each(matchOf, await rt({ t: 'match.history', limit: 50 }))
      ensureProfiles(matches.flatMap(({ seats }) => seats.map(({ user }) => user)))
      const { profiles } = useCommunity.getState()
      useGameHistory.getState().setRemote(matches.flatMap((match) => matchRecord(match, me ?? 0, profiles) ?? []))
    }
    // Without an answer the local records have to do.
    load().catch(() => {})
  }, [online, caps, me])
}

/** The "История" section: every finished game, and the replay of the one that is open. */
export function GameHistory() {
  const records = useGameHistory((history) => history.records)
  const remote = useGameHistory((history) => history.remote)
  const unsaved = useGameHistory((history) => history.unsaved)
  const reviewId = useGames((games) => games.reviewId)
  const profiles = useCommunity((community) => community.profiles)
  const [game, setGame] = useState<GameId | 'all'>('all')
  const [outcome, setOutcome] = useState<Outcome>('all')
  useServerHistory()
  const all = useMemo(() => allRecords({ records, remote }), [records, remote])
  const ofGame = useMemo(() => all.filter((record) => game === 'all' || record.game === game), [all, game])
  const listed = useMemo(
    () => ofGame.filter((record) => outcome === 'all' || record.outcome === outcome),
    [ofGame, outcome],
  )
  const open = all.find(({ id }) => id === reviewId)
  const games = Object.values(GAMES).filter(({ id }) => id === game || all.some((record) => record.game === id))

  if (open) return <Review key={open.id} record={open} profiles={profiles} />
  return (
    <div className="game-history">
      <aside className="history-side">
        <h2 className="games-label">Игра</h2>
        <Radios
          className="history-chips"
          label="Игра"
          value={game}
          options={[{ value: 'all', children: 'Все' }, ...games.map(chipOf)]}
          onChange={(chosen) => setGame(chosen)}
        />
        <h2 className="games-label">Итог</h2>
        <Radios
          className="history-chips"
          label="Итог"
          value={outcome}
          options={OUTCOMES}
          onChange={(chosen) => setOutcome(chosen)}
        />
        <Statistics records={ofGame} />
        {unsaved && (
          <p className="games-note" role="alert">
            Последние партии не сохранились и пропадут после перезапуска: на диске нет места. Освободите его и сыграйте
            ещё одну.
          </p>
        )}
      </aside>
      {listed.length > 0 ? (
        <VirtualList items={listed} keyOf={({ id }) => id} rowHeight={ROW_HEIGHT}>
          {(record) => <Row record={record} profiles={profiles} />}
        </VirtualList>
      ) : (
        <EmptyState picture={<GameGlyph id={game === 'all' ? 'chess' : game} />} title="Пока пусто">
          {all.length > 0
            ? 'Под этот фильтр партий нет.'
            : 'Сыгранные партии появятся здесь: с ботом, своим ИИ и людьми.'}
        </EmptyState>
      )}
      <aside className="history-hint">
        <h2 className="games-label">Разбор</h2>
        <p>
          Откройте партию — её можно пройти ход за ходом стрелками ← →, скопировать PGN для любой шахматной программы и
          продолжить с любой позиции против бота.
        </p>
      </aside>
    </div>
  )
}

const chipOf = ({ id, title }: GameDef) => ({
  value: id,
  style: tint(id),
  children: (
    <>
      <GameGlyph id={id} />
      {title}
    </>
  ),
})

const COUNTED = {
  win: (count: number) => `${count} ${OUTCOME_WORDS.wins(count)}`,
  loss: (count: number) => `${count} ${OUTCOME_WORDS.losses(count)}`,
  draw: (count: number) => `${count} ${OUTCOME_WORDS.draws(count)}`,
  none: String,
}

function Statistics({ records }: { records: readonly GameRecord[] }) {
  const { games, wins, losses, draws, streak, streakKind } = statsOf(records)
  return (
    <section className="ui-card games-box history-stats">
      <strong>{games}</strong>
      <small>{plural(games, 'партия', 'партии', 'партий')}</small>
      {games > 0 && <OutcomeBar wins={wins} draws={draws} losses={losses} />}
      <span>{COUNTED.win(wins) + (games ? ` · ${Math.round((wins / games) * 100)}%` : '')}</span>
      <span>{COUNTED.draw(draws)}</span>
      <span>{COUNTED.loss(losses)}</span>
      {streak > 1 && <span>{`Серия: ${COUNTED[streakKind](streak)} подряд`}</span>}
    </section>
  )
}

function Row({ record, profiles }: { record: GameRecord; profiles: Profiles }) {
  const { id, game, source, players, seat, outcome, reason, elo, helped, at, moves, tc } = record
  const opponent = players[1 - seat]
  const names = players.map((player) => playerName(player, profiles))
  return (
    <button
      type="button"
      className="history-row"
      data-outcome={outcome}
      style={tint(game)}
      onClick={() => useGames.getState().set({ reviewId: id })}
    >
      <GameGlyph id={game} />
      <span className="history-what">
        <b>
          {source === 'aivai' ? names.join(' — ') : names[1 - seat]}
          {source !== 'aivai' && opponent?.elo && <small>{opponent.elo}</small>}
        </b>
        <small>{[GAMES[game].title, SOURCE[source], tc, openingOf(record)].filter(Boolean).join(' · ')}</small>
      </span>
      <span className="history-result">
        <i>{OUT[outcome]}</i>
        <small>{reason}</small>
      </span>
      <span className="history-elo" data-rise={elo && elo.after >= elo.before}>
        {elo ? signed(elo.after - elo.before) : helped && 'без рейтинга'}
      </span>
      <span className="history-when">
        <b>{fmtWhen(at)}</b>
        {moves.length > 0 && <small>{movesWord(moves.length)}</small>}
      </span>
    </button>
  )
}
