import { AIMED_CLICKS_ONLY, Button } from '#pages/kit/ui'
import { signed } from '../panel/index.ts'
import type { LiveGame, Outcome } from './live-game.ts'
import { playAgain } from './panel-props.ts'
import { outcomeTitle } from './words.ts'

const FACE: Readonly<Record<Outcome, string>> = { win: '🏆', lose: '😮‍💨', draw: '🤝', end: '🏁' }
const CONFETTI = Array.from({ length: 18 }, (_, piece) => piece)

interface Props {
  live: LiveGame
  outcome: Outcome
  rating?: { elo?: number; delta?: number }
  onClose(): void
}

/** Lies over the board when a game has ended. */
export function ResultCard({ live, outcome, rating, onClose }: Props) {
  const { elo, delta } = rating ?? {}
  const opponent = live.match?.seats[1 - live.seat]?.user
  return (
    <div className="result-cover">
      {outcome === 'win' && (
        <div className="confetti" aria-hidden>
          {CONFETTI.map((piece) => (
            <i key={piece} />
          ))}
        </div>
      )}
      <div className="result-card" role="status">
        <span className="result-face">{FACE[outcome]}</span>
        <h2>{outcomeTitle(live)}</h2>
        <p>{live.result?.reason}</p>
        {delta !== undefined && (
          <p>
            {elo}
            <b data-rise={delta >= 0}>{` (${signed(delta)})`}</b>
          </p>
        )}
        {/* They come where the user was about to move. */}
        <div className="result-buttons" {...AIMED_CLICKS_ONLY}>
          <Button kind="primary" onClick={() => playAgain(live)}>
            {opponent ? 'Реванш' : 'Ещё партия'}
          </Button>
          <Button onClick={onClose}>Смотреть доску</Button>
        </div>
      </div>
    </div>
  )
}
