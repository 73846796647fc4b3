import type { ReactNode } from 'react'
import './chess-piece.css'

/** The line below the games that names where the drawings come from. */
export const PIECE_CREDIT = 'Шахматные фигуры нарисованы для YeltoCode'

export const PIECE_NAMES: Readonly<Record<string, string>> = {
  wP: 'белая пешка',
  wN: 'белый конь',
  wB: 'белый слон',
  wR: 'белая ладья',
  wQ: 'белый ферзь',
  wK: 'белый король',
  bP: 'чёрная пешка',
  bN: 'чёрный конь',
  bB: 'чёрный слон',
  bR: 'чёрная ладья',
  bQ: 'чёрный ферзь',
  bK: 'чёрный король',
}

const FOOT = <path d="M10.5 40v-1.8c0-1.9 1.3-3.2 3.2-3.2h17.6c1.9 0 3.2 1.3 3.2 3.2V40z" />

/** On a canvas of 45 units. Parts with `data-line` are drawn without a fill. */
const DRAWINGS: Readonly<Record<string, ReactNode>> = {
  P: (
    <>
      <path d="M18.6 21.5c-.3 5.4-2.2 9.8-5.8 13.500h19.400c-3.6-3.7-5.5-8.1-5.8-13.500z" />
      {FOOT}
      <path d="M16.4 23.400c0-1.3 1-2.2 2.3-2.200h7.600c1.3 0 2.3.9 2.3 2.200z" />
      <circle cx="22.5" cy="15.2" r="6" />
    </>
  ),
  N: (
    <>
      <path d="M13.8 35c.4-5.4 6.8-7.4 7.9-11.8-2 1.5-4.3 1.7-6.2 3.1-1.4 1-2.3 2.5-4 2.3-2.3-.2-3.6-2.3-2.7-4.4 1.1-2.6 3.2-4.3 4.2-7.4 1.1-3.4 3.3-5.7 6.7-6.900l1.9-4.3 3.3 3.900c7.6 4 9.6 14.3 7.4 25.500z" />
      <path data-line d="M25.3 12.800c4.3 3.8 5.5 10.4 4.6 18.7" />
      <circle data-dot cx="17.6" cy="16.4" r="1.2" />
      <circle data-dot cx="11.6" cy="25.2" r=".8" />
      {FOOT}
    </>
  ),
  B: (
    <>
      <path d="M18 28.500c-.2 2.9-1.8 4.9-4.2 6.500h17.400c-2.4-1.6-4-3.6-4.2-6.500z" />
      {FOOT}
      <path d="M22.5 9.200c-5 3.5-8 7.7-8 12 0 2.9 1.2 5.2 3.2 6.900h9.600c2-1.7 3.2-4 3.2-6.9 0-4.3-3-8.5-8-12z" />
      <path data-line d="M22.5 15v8M18.7 18.700h7.6" />
      <path d="M16 30c0-1.2.9-2 2-2h9c1.1 0 2 .8 2 2z" />
      <circle cx="22.5" cy="7.3" r="2.3" />
    </>
  ),
  R: (
    <>
      <path d="M16.5 18.5 15 35h15l-1.5-16.500z" />
      {FOOT}
      <path d="M12.5 9.500h4.300v3.200h3.500V9.500h4.400v3.200h3.500V9.500h4.300v6.300l-3.3 3.200H15.800l-3.3-3.200z" />
      <path data-line d="M16 24.500h13" />
    </>
  ),
  Q: (
    <>
      <path d="M12.6 27.500c1.5 2.7 1.7 5 .8 7.500h18.200c-.9-2.5-.7-4.8.8-7.500z" />
      {FOOT}
      <path d="M11.8 28.3 8.3 14.800l6.5 6.3.9-10.4 5 9.3 1.8-11 1.8 11 5-9.3.9 10.4 6.5-6.3-3.5 13.500c-6.4-1.9-15-1.9-21.4 0z" />
      <circle cx="8.2" cy="13.4" r="2" />
      <circle cx="15.6" cy="9.6" r="2" />
      <circle cx="22.5" cy="7.8" r="2" />
      <circle cx="29.4" cy="9.6" r="2" />
      <circle cx="36.8" cy="13.4" r="2" />
      <path data-line d="M13.9 31.500c5.4-1.2 11.8-1.2 17.2 0" />
    </>
  ),
  K: (
    <>
      <path d="M12.6 27.500c1.5 2.7 1.7 5 .8 7.500h18.200c-.9-2.5-.7-4.8.8-7.500z" />
      {FOOT}
      <path d="M22.5 12.500c-2.3 1.5-3.3 3.3-3.3 5.5 0 3.6 1.7 6.5 3.3 9.5 1.6-3 3.3-5.9 3.3-9.5 0-2.2-1-4-3.3-5.500z" />
      <path d="M12 28.500c-4.3-3.3-5.6-7.4-3.9-10.4 2.6-4.5 11-3.5 14.4 3.9 3.4-7.4 11.8-8.4 14.4-3.9 1.7 3 .4 7.1-3.9 10.4-6.3-2-14.7-2-21 0z" />
      <path data-cross d="M22.5 5v7.500M19.3 8.200h6.4" />
      <path data-line d="M13.9 31.500c5.4-1.2 11.8-1.2 17.2 0" />
    </>
  ),
}

interface PieceSvgProps {
  /** Colour and piece, such as "wN". */
  code: string
  className?: string
}

export function PieceSvg({ code, className = '' }: PieceSvgProps) {
  const drawing = DRAWINGS[code[1]!]
  if (!drawing) return null
  return (
    <svg viewBox="0 0 45 45" className={`chess-piece ${className}`} data-side={code[0]} aria-hidden="true">
      {drawing}
    </svg>
  )
}
