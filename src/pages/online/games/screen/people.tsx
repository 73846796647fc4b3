import type { ReactNode } from 'react'
import { ListRest } from '#pages/kit/ui'
import { displayName, useCommunity } from '#pages/model/community'
import { objectOrEmpty, text } from '#shared/base'
import type { OnlineMatch } from '#shared/online/community'
import { GAMES, type GameId, isGameId } from '#shared/online/games'
import { GameGlyph } from '../boards/index.ts'
import { useGames } from '../play/index.ts'
import { tcLabel } from '../time-controls.ts'
import { matchNews } from './words.ts'

const MOST_PEOPLE = 30

interface Props {
  /** The user has chosen a game. */
  onDone(): void
}

interface RowProps {
  mark: ReactNode
  name: string
  sub: string
  aside?: string
  current?: boolean
  onClick(): void
}

const Row = ({ mark, name, sub, aside, current, onClick }: RowProps) => (
  <button type="button" className="ui-item" aria-current={current} onClick={onClick}>
    <span className="lobby-mark">{mark}</span>
    <span className="ui-item-text">
      <b>{name}</b>
      <small>{sub}</small>
    </span>
    {aside && <span className="ui-item-aside">{aside}</span>}
  </button>
)

const titleOf = ({ game }: OnlineMatch) => GAMES[game as GameId].title

const holdsSeat = ({ seats }: OnlineMatch, user: number | undefined) =>
  user !== undefined && seats.some((seat) => seat.user === user)

/** Without those of games that this version does not know: nobody could play them here. */
function useMatches(status: string, own: boolean): OnlineMatch[] {
  const matches = useCommunity((community) => community.matches)
  const me = useCommunity((community) => community.me?.id)
  return Object.values(matches).filter(
    (match) => match.status === status && holdsSeat(match, me) === own && isGameId(match.game),
  )
}

export function PeopleOnline({ onDone }: Props) {
  const presence = useCommunity((community) => community.presence)
  const profiles = useCommunity((community) => community.profiles)
  const me = useCommunity((community) => community.me?.id)
  const others = Object.entries(presence).filter(([user]) => Number(user) !== me)
  if (others.length === 0) return null
  return (
    <section className="lobby-list">
      <h2 className="games-label">Сейчас в сети — позвать</h2>
      {others.slice(0, MOST_PEOPLE).map(([id, { status, work }]) => {
        const user = Number(id)
        return (
          <Row
            key={id}
            mark={profiles[user]?.avatar ?? '🙂'}
            name={displayName(profiles[user], user)}
            sub={text(objectOrEmpty(work).project) || (status === 'busy' ? 'агент работает' : 'в сети')}
            aside="Позвать"
            onClick={() => {
              onDone()
              void useGames.getState().invite(user)
            }}
          />
        )
      })}
      <ListRest count={others.length - MOST_PEOPLE} />
    </section>
  )
}

export function Invitations({ onDone }: Props) {
  const matches = useMatches('waiting', false)
  const profiles = useCommunity((community) => community.profiles)
  if (matches.length === 0) return null
  return (
    <section className="lobby-list">
      <h2 className="games-label">Вас зовут сыграть</h2>
      {matches.map((match) => (
        <Row
          key={match.id}
          mark={<GameGlyph id={match.game} />}
          name={match.tc ? `${titleOf(match)} · ${tcLabel(match.tc)}` : titleOf(match)}
          sub={displayName(profiles[match.seats[0]?.user ?? 0], match.seats[0]?.user)}
          aside="Принять"
          onClick={() => {
            onDone()
            void useGames.getState().join(match.id)
          }}
        />
      ))}
    </section>
  )
}

/** Such as a search that another window has begun. */
export function OwnSearches() {
  const openId = useGames((games) => games.remoteId)
  const matches = useMatches('waiting', true).filter(({ id }) => id !== openId)
  if (matches.length === 0) return null
  return (
    <section className="lobby-list">
      <h2 className="games-label">Вы ждёте соперника</h2>
      {matches.map((match) => (
        <Row
          key={match.id}
          mark={<GameGlyph id={match.game} />}
          name={titleOf(match)}
          sub={match.tc ? tcLabel(match.tc) : 'без часов'}
          aside="Отменить поиск"
          onClick={() => void useGames.getState().cancel(match.id)}
        />
      ))}
    </section>
  )
}

export function OwnMatches({ onDone }: Props) {
  const matches = useMatches('playing', true)
  const me = useCommunity((community) => community.me?.id)
  const openId = useGames((games) => games.remoteId)
  if (matches.length === 0) return null
  return (
    <section className="lobby-list">
      <h2 className="games-label">Ваши партии</h2>
      {matches.map((match) => (
        <Row
          key={match.id}
          mark={<GameGlyph id={match.game} />}
          name={titleOf(match)}
          sub={matchNews(match, me)}
          current={match.id === openId}
          onClick={() => {
            onDone()
            useGames.getState().openRemote(match.id)
          }}
        />
      ))}
    </section>
  )
}
