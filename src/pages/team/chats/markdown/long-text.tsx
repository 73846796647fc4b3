import { Fragment, type ReactNode } from 'react'

/** Several screens of prose without a blank line: no ordinary paragraph is ever cut. */
const PIECE_LENGTH = 4000

/** After a line feed, where the cut can't be seen; else after a space. */
function pieceEnd(text: string, start: number): number {
  const half = start + PIECE_LENGTH / 2
  const tail = text.slice(half, start + PIECE_LENGTH)
  const after = tail.lastIndexOf('\n') + 1 || tail.lastIndexOf(' ') + 1
  // Never between the halves of one character.
  return half + (after || tail.replace(/[\ud800-\udbff]$/, '').length)
}

/** The browser lays a paragraph out whole whenever it grows. Of a long text in pieces, it lays out the last only. */
export function inPieces(text: string): ReactNode {
  if (text.length <= PIECE_LENGTH) return text
  const pieces: ReactNode[] = []
  let start = 0
  while (text.length - start > PIECE_LENGTH) {
    const end = pieceEnd(text, start)
    pieces.push(
      <Fragment key={start}>
        {text.slice(start, end)}
        <span className="md-cut" />
      </Fragment>,
    )
    start = end
  }
  return [...pieces, <Fragment key={start}>{text.slice(start)}</Fragment>]
}
