import { useEffect, useRef } from 'react'
import { arrowKeys } from '#pages/kit/ui'
import { PieceSvg } from './chess-piece.tsx'
import { cellXY } from './squares.ts'
import './chess-promotion.css'

/** From the target square towards the middle. */
const PROMO = ['q', 'n', 'r', 'b']

interface PromotionProps {
  to: number
  side: string
  turned: boolean
  onChoose(piece: string): void
  onClose(): void
}

/** The choice of a piece, over the squares at which the pawn arrives. */
export function Promotion({ to, side, turned, onChoose, onClose }: PromotionProps) {
  const choices = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const before = document.activeElement
    choices.current?.querySelector<HTMLElement>('[data-piece="q"]')?.focus()
    return () => (before instanceof HTMLElement ? before.focus() : undefined)
  }, [])

  const { x, y } = cellXY(to, turned)
  const opensDown = y === 0
  const top = opensDown ? 0 : y - 3
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the choices closes them, as Escape does
    <div
      className="chess-promotion"
      onClick={onClose}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        event.stopPropagation()
        event.preventDefault()
        onClose()
      }}
    >
      {/* biome-ignore lint/a11y/useSemanticElements: a column of buttons, not a form */}
      <div
        ref={choices}
        role="group"
        aria-label="Превратить пешку в"
        style={{ left: `${x * 12.5}%`, top: `${top * 12.5}%` }}
        onKeyDown={arrowKeys()}
      >
        {(opensDown ? PROMO : PROMO.toReversed()).map((piece) => (
          <button
            key={piece}
            type="button"
            data-piece={piece}
            aria-label={`превратить в ${piece}`}
            onClick={(event) => {
              event.stopPropagation()
              onChoose(piece)
            }}
          >
            <PieceSvg code={side + piece.toUpperCase()} />
          </button>
        ))}
      </div>
    </div>
  )
}
