import type { ReactNode } from 'react'
import type { ChatStatus } from '#shared/programs/chats'
import type { AgentFace as Face, FaceEyes, FaceShape } from '#shared/team/teammates'
import './agent-face.css'

// The parts of a face are drawn on a square of 64 units.

const BODIES: Record<FaceShape, ReactNode> = {
  round: <circle cx={32} cy={32} r={27} />,
  square: <rect x={6} y={6} width={52} height={52} rx={14} />,
  blob: <path d="M32 5C45 5 59 14 59 29S49 59 32 59 5 47 5 31 19 5 32 5Z" />,
  diamond: <path d="M32 4 58 32 32 60 6 32Z" />,
  hex: <path d="M32 4 56 18v28L32 60 8 46V18Z" />,
  pill: <rect x={4} y={14} width={56} height={36} rx={18} />,
}

const pair = (y: number, r: number) => (
  <>
    <circle cx={24} cy={y} r={r} />
    <circle cx={40} cy={y} r={r} />
  </>
)

const EYES: Record<FaceEyes, ReactNode> = {
  dots: pair(31, 3),
  happy: <path d="M20 33Q24 27 28 33M36 33Q40 27 44 33" />,
  focus: (
    <>
      <path d="M19 30h10M35 30h10" />
      {pair(34, 2.2)}
    </>
  ),
  wide: pair(31, 4.5),
  wink: (
    <>
      <circle cx={24} cy={31} r={3} />
      <path d="M36 31h8" />
    </>
  ),
  sleepy: <path d="M19 31Q24 35 29 31M35 31Q40 35 45 31" />,
}

interface AgentFaceProps {
  face: Face
  size?: number
  /** Of the agent or a chat; a dot tells of all but idleness. */
  status?: ChatStatus
}

export const AgentFace = ({ face, size = 30, status = 'idle' }: AgentFaceProps) => (
  <span className="agent-face" style={{ width: size, height: size }} aria-hidden>
    <svg viewBox="0 0 64 64" aria-hidden>
      <g fill={face.color}>{BODIES[face.shape] ?? BODIES.round}</g>
      <g fill="none" stroke="#0a0a0a" strokeWidth={3.2} strokeLinecap="round">
        {EYES[face.eyes] ?? EYES.dots}
      </g>
    </svg>
    {status !== 'idle' && <i data-status={status} />}
  </span>
)
