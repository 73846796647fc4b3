import { type KeyboardEvent, type PointerEvent, type ReactNode, type Ref, useRef, useState } from 'react'
import './cell-grid.css'

export interface Cell {
  /** The cell's name, for screen readers. */
  label: string
  /** What lies there, for screen readers. */
  holds?: string
  /** The user may play it now. */
  can?: boolean
  /** Words for the style, such as "last target". */
  marks?: string
  content?: ReactNode
}

interface CellGridProps {
  label: string
  columns: number
  cells: readonly Cell[]
  /** Where the keyboard begins; at the first cell that can be played unless given. */
  start?: number
  /** The user is to move. */
  live: boolean
  /** Also called for cells that can't be played. */
  onPick(index: number): void
  onPointerDown?(event: PointerEvent<HTMLElement>): void
  /** What lies over the cells. */
  children?: ReactNode
  ref?: Ref<HTMLDivElement>
}

const STEPS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
}

/** The cell to which an arrow key leads; the same one at the edge. */
function neighbour(here: number, [dx, dy]: readonly [number, number], columns: number, count: number): number {
  const x = (here % columns) + dx
  const next = here + dx + dy * columns
  return x >= 0 && x < columns && next >= 0 && next < count ? next : here
}

/**
 * The cells of a board: one stop for Tab, arrow keys walk over all of them. Those that can't be played are not
 * disabled for the browser: whoever does not see the board has to walk over the other pieces too.
 */
export function CellGrid({ label, columns, cells, start, live, onPick, onPointerDown, children, ref }: CellGridProps) {
  const [visited, setVisited] = useState(start)
  /** The mouse brought the focus here: its user leafs through the game with the arrows to the left and right. */
  const pointed = useRef(false)
  const stop =
    visited ??
    Math.max(
      0,
      cells.findIndex(({ can }) => can),
    )

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const step = STEPS[event.key]
    if (!step || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    if (pointed.current && step[1] === 0) return
    pointed.current = false
    event.preventDefault()
    const next = neighbour(stop, step, columns, cells.length)
    event.currentTarget.querySelectorAll<HTMLElement>('[role="gridcell"]')[next]?.focus()
  }

  const rows = Array.from({ length: Math.ceil(cells.length / columns) }, (_, row) => row * columns)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a board, not a table of data
    <div
      ref={ref}
      className="game-grid"
      role="grid"
      aria-label={label}
      data-live={live || undefined}
      style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => {
        pointed.current = true
        onPointerDown?.(event)
      }}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) pointed.current = false
      }}
      onDragStart={(event) => event.preventDefault()}
    >
      {rows.map((first) => (
        // biome-ignore lint/a11y/useSemanticElements: as above
        // biome-ignore lint/a11y/useFocusableInteractive: its cells take the focus
        <div key={first} role="row">
          {cells.slice(first, first + columns).map(({ label: name, holds, can, marks, content }, column) => (
            // biome-ignore lint/a11y/useSemanticElements: as above
            <button
              // By place, so that the keyboard stays on a square when its piece, and so its name, changes.
              // biome-ignore lint/suspicious/noArrayIndexKey: as said above
              key={first + column}
              type="button"
              role="gridcell"
              aria-label={name}
              aria-description={holds}
              aria-disabled={!can}
              data-marks={marks || undefined}
              tabIndex={first + column === stop ? 0 : -1}
              onFocus={() => setVisited(first + column)}
              onClick={() => onPick(first + column)}
            >
              {content}
            </button>
          ))}
        </div>
      ))}
      {children}
    </div>
  )
}
