import './outcome-bar.css'

const OUTCOMES = ['wins', 'draws', 'losses'] as const

type Counts = Readonly<Record<(typeof OUTCOMES)[number], number>>

/** How often the user won, drew and lost, for the eye only: the numbers stand beside it. */
export const OutcomeBar = (counts: Counts) => (
  <div className="outcome-bar" aria-hidden>
    {OUTCOMES.map(
      (outcome) => counts[outcome] > 0 && <i key={outcome} data-of={outcome} style={{ flexGrow: counts[outcome] }} />,
    )}
  </div>
)
