import { Fragment, useLayoutEffect, useRef } from 'react'
import { reduceMotion } from '#pages/kit/ui'
import type { Seat } from '#shared/online/games'
import { PieceSvg } from '../boards/index.ts'
import { fmtMove } from './texts.ts'

export interface MoveListProps {
  game: string
  /** In the game's notation. */
  moves: readonly string[]
  /** What chess players write for each move. */
  san?: readonly string[]
  /** The position shown: how many moves led to it. */
  ply: number
  onPly(ply: number): void
  /** Who made the first move: in a game that was played on from somewhere it may be Black. */
  first?: Seat
  /** One line in place of a table. */
  compact?: boolean
}

/** A move as chess players write it, with a picture in place of the piece's letter. */
function SanText({ san, white }: { san: string; white: boolean }) {
  if (!/^[KQRBN]/.test(san)) return san
  return (
    <>
      <PieceSvg code={`${white ? 'w' : 'b'}${san[0]}`} />
      {san.slice(1)}
    </>
  )
}

export function MoveList({ game, moves, san, ply, onPly, first = 0, compact }: MoveListProps) {
  const list = useRef<HTMLDivElement>(null)

  const shown = useRef('')

  useLayoutEffect(() => {
    const box = list.current
    const selected = box?.querySelector<HTMLElement>('[aria-current]')
    if (!box || !selected) return
    // A note or an offer below makes the list lower.
    const place = [ply, moves.length, box.clientHeight].join()
    if (shown.current === place) return
    shown.current = place
    if (box.contains(document.activeElement)) selected.focus({ preventScroll: true })
    const { offsetTop, offsetLeft, offsetHeight, offsetWidth } = selected
    box.scrollTo({
      top: Math.max(0, offsetTop - (box.clientHeight - offsetHeight) / 2),
      left: Math.max(0, offsetLeft - (box.clientWidth - offsetWidth) / 2),
      behavior: reduceMotion() ? 'auto' : 'smooth',
    })
  })

  const isFirst = (index: number) => (index + first) % 2 === 0
  if (compact && moves.length === 0) return null
  return (
    // biome-ignore lint/a11y/useSemanticElements: moves are no form
    <div ref={list} className="game-moves" role="group" aria-label="Запись ходов" data-compact={compact || undefined}>
      {moves.length === 0 && <p>Ходов пока нет</p>}
      {moves.map((move, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a move is known by its place
        <Fragment key={index}>
          {(index === 0 || isFirst(index)) && <span>{Math.floor((index + first) / 2) + 1}.</span>}
          {index === 0 && first === 1 && <i>…</i>}
          <button
            type="button"
            aria-current={ply === index + 1 ? 'step' : undefined}
            // One stop for Tab: the arrow keys of the screen lead through the moves.
            tabIndex={index === Math.max(0, ply - 1) ? 0 : -1}
            onClick={() => onPly(index + 1)}
          >
            {san?.[index] ? <SanText san={san[index]} white={isFirst(index)} /> : fmtMove(game, move)}
          </button>
        </Fragment>
      ))}
    </div>
  )
}
