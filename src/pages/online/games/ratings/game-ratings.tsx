import { useEffect, useMemo, useState } from 'react'
import { EmptyState, tip } from '#pages/kit/ui'
import { rt, useCommunity } from '#pages/model/community'
import { ratingCardOf } from '#shared/online/community'
import { GameGlyph } from '../boards/index.ts'
import { OutcomeBar } from '../controls/outcome-bar.tsx'
import { OUTCOME_WORDS } from '../controls/outcome-words.ts'
import { useGameHistory } from '../history/index.ts'
import { signed } from '../panel/index.ts'
import { tint } from '../tint.ts'
import { ArenaRows, useArena } from './arena.tsx'
import { ladder, lastChange, type RatingLine, ratingLines, speedLabel } from './lines.ts'
import { RatingChart } from './rating-chart.tsx'
import './ratings.css'

/** Below that the rating still moves in leaps. */
const SURE_AFTER = 10
const LEADERS = 20

/** The user's card comes from the service anew with each connection. */
function useOnlineCard(online: boolean, caps: readonly string[]) {
  useEffect(() => {
    if (!online || !caps.includes('games.v2')) return
    rt({ t: 'rating.get' }).then(
      (card) => useGameHistory.getState().setOnline(ratingCardOf(card)),
      // The last card stays.
      () => {},
    )
  }, [online, caps])
}

/** The "Рейтинг" section: every rating that the user has. */
export function GameRatings() {
  const online = useCommunity(({ status }) => status.state === 'online')
  const caps = useCommunity((community) => community.caps)
  const ratings = useGameHistory((history) => history.ratings)
  const card = useGameHistory((history) => history.online)
  const [chosen, choose] = useState('')
  useOnlineCard(online, caps)
  const lines = useMemo(() => ratingLines(ratings, card), [ratings, card])
  const line = lines.find(({ key }) => key === chosen) ?? lines[0]
  const oldServer = online && !caps.includes('games.v2')

  if (!line) return <NoRatings oldServer={oldServer} />
  return (
    <div className="ratings">
      <div className="rating-cards" role="tablist" aria-label="Рейтинги">
        {lines.map((each) => (
          <RatingCard key={each.key} line={each} selected={each === line} onSelect={() => choose(each.key)} />
        ))}
        {oldServer && (
          <div className="rating-card" data-faded>
            <span className="rating-name">
              <b>С людьми</b>
              <small>появится после обновления сервера</small>
            </span>
          </div>
        )}
      </div>
      <div className="rating-boxes">
        <Rating line={line} />
        {line.online ? <Leaders line={line} online={online} /> : <Ladder elo={line.elo} />}
      </div>
    </div>
  )
}

const NoRatings = ({ oldServer }: { oldServer: boolean }) => (
  <EmptyState
    picture={<GameGlyph id="chess" />}
    title="Рейтинга пока нет"
    actions={oldServer && <small>Рейтинг с людьми включится после обновления сервера.</small>}
  >
    Сыграйте партию с ботом без подсказок — появится рейтинг против ботов. Партии с людьми считаются отдельно.
  </EmptyState>
)

function RatingCard({ line, selected, onSelect }: { line: RatingLine; selected: boolean; onSelect(): void }) {
  const change = lastChange(line)
  return (
    <button
      type="button"
      className="rating-card"
      role="tab"
      aria-selected={selected}
      style={tint(line.game)}
      onClick={onSelect}
    >
      <GameGlyph id={line.game} />
      <span className="rating-name">
        <b>{line.title}</b>
        <small>{line.sub}</small>
      </span>
      <span className="rating-number">
        <b>{line.elo}</b>
        {change !== 0 && <small data-rise={change > 0}>{signed(change)}</small>}
      </span>
    </button>
  )
}

const COUNTS = ['wins', 'draws', 'losses'] as const

function Rating({ line }: { line: RatingLine }) {
  const { title, sub, elo, games, best, points } = line
  const share = (count: number) => (games ? Math.round((count / games) * 100) : 0)
  return (
    <section className="ui-card games-box">
      <h2 className="games-label">{`${title} · ${sub}`}</h2>
      <div className="rating-head">
        <strong>{elo}</strong>
        {games < SURE_AFTER && <span {...tip('Меньше 10 партий — рейтинг ещё уточняется')}>?</span>}
        <span className="rating-best">
          <small>лучший</small>
          <b>{best}</b>
        </span>
      </div>
      <RatingChart points={points} />
      {games > 0 && <OutcomeBar wins={line.wins} draws={line.draws} losses={line.losses} />}
      <p className="rating-counts">
        {COUNTS.map((of) => (
          <span key={of}>
            <b>{line[of]}</b>
            {` ${OUTCOME_WORDS[of](line[of])} · ${share(line[of])}%`}
          </span>
        ))}
        <span>
          <b>{games}</b>
          {' всего'}
        </span>
      </p>
    </section>
  )
}

const Ladder = ({ elo }: { elo: number }) => (
  <section className="ui-card games-box">
    <h2 className="games-label">Лестница ботов</h2>
    <ul className="bot-ladder">
      {ladder(elo).map((step) => (
        <li key={step.name} data-me={step.me || undefined}>
          <span>{step.name}</span>
          <span>{step.elo}</span>
        </li>
      ))}
    </ul>
    <small>Рейтинг против ботов виден только вам. Партии с подсказкой или возвратом хода в него не идут.</small>
  </section>
)

function Leaders({ line, online }: { line: RatingLine; online: boolean }) {
  const { value, loading, error } = useArena(online, line.game, line.key)
  const speed = speedLabel(line.game, line.key)
  return (
    <section className="ui-card games-box">
      <h2 className="games-label">{['Лидеры', line.title, speed].filter(Boolean).join(' · ')}</h2>
      {error ? (
        <p>{error}</p>
      ) : loading || !value ? (
        <p>Загружаю…</p>
      ) : value.length === 0 ? (
        <p>Пока никого.</p>
      ) : (
        <ArenaRows entries={value.slice(0, LEADERS)} />
      )}
    </section>
  )
}
