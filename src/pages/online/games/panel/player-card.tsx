import type { ReactNode } from 'react'
import { Icon } from '#pages/kit/icons'
import { tip } from '#pages/kit/ui'
import type { PlayerSide } from '../play/index.ts'
import { BotFace } from './icons.tsx'
import './player-card.css'

export interface PlayerView {
  name: string
  sub?: string
  avatar: ReactNode
  /** Beside the name: captured pieces. */
  extra?: ReactNode
  clock?: ReactNode
  thinking?: boolean
  turn?: boolean
  me?: boolean
  /** A remark. */
  say?: string
}

const Thinking = () => (
  <span className="player-thinking" role="img" aria-label="думает">
    <i />
    <i />
    <i />
  </span>
)

/** A player, above or below the board. */
export function PlayerCard({ pos, p }: { pos: 'top' | 'bottom'; p: PlayerView }) {
  const turn = p.turn && (p.me ? 'Ваш ход' : 'Ходит')
  return (
    <div className="player-card" data-pos={pos} data-turn={p.turn || undefined} data-me={p.me || undefined}>
      <span className="player-avatar">{p.avatar}</span>
      <div className="player-name">
        <b>{p.name}</b>
        {p.sub && <small>{p.sub}</small>}
      </div>
      <div className="player-middle">
        <div className="player-extra">{p.extra}</div>
        {p.say && (
          <p key={p.say} className="player-say" role="status" {...tip(p.say)}>
            {p.say}
          </p>
        )}
      </div>
      <div className="player-state">{p.clock ?? (p.thinking ? <Thinking /> : turn)}</div>
    </div>
  )
}

/** Who sits there, in a local game; the avatar is the user's own. */
export function sideAvatar(side: PlayerSide, avatar?: string): ReactNode {
  if (side.kind === 'bot') return <BotFace />
  if (side.kind === 'me') return avatar || <Icon name="user" size={15} />
  return (
    <span className="player-engine" data-engine={side.engine}>
      <Icon name={side.engine} size={16} />
    </span>
  )
}
