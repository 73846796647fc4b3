import type { ReactNode } from 'react'
import { Hint } from '#pages/kit/ui'

interface OfferProps {
  label: string
  /** The question. */
  children: ReactNode
  hintText: string
  answers: ReactNode
}

/** A question in the flow of the pane that may wait as long as the user likes. */
export const Offer = ({ label, children, hintText, answers }: OfferProps) => (
  <div className="browser-strip browser-offer" role="dialog" aria-label={label}>
    <div className="browser-offer-text">
      <p>{children}</p>
      <Hint>{hintText}</Hint>
    </div>
    <div className="browser-offer-answers">{answers}</div>
  </div>
)
