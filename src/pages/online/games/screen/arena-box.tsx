import { hasCommunity, useCommunity } from '#pages/model/community'
import { GAMES } from '#shared/online/games'
import { PIECE_CREDIT } from '../boards/index.ts'
import { useGames } from '../play/index.ts'
import { ArenaRows, useArena } from '../ratings/arena.tsx'

const MOST_ROWS = 15

/** The best players of the chosen game. */
export function ArenaBox() {
  const game = useGames((games) => games.game)
  const online = useCommunity(({ status }) => status.state === 'online') && hasCommunity()
  const { value: entries, error } = useArena(online, game)
  return (
    <section className="ui-card games-box">
      <h2 className="games-label">{`Арена · ${GAMES[game].title}`}</h2>
      {!online ? (
        <p>Рейтинг виден, когда есть связь с сервером.</p>
      ) : error ? (
        <p>{error}</p>
      ) : !entries ? (
        <p>Загружаю…</p>
      ) : entries.length === 0 ? (
        <p>Пока никто не сыграл рейтинговую партию. Будьте первым.</p>
      ) : (
        <ArenaRows entries={entries.slice(0, MOST_ROWS)} />
      )}
    </section>
  )
}

export const Credit = () => <small className="games-credit">{PIECE_CREDIT}</small>
