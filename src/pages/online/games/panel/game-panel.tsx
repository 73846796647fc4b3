import type { ReactNode } from 'react'
import { AIMED_CLICKS_ONLY, Button, tip, useMoment } from '#pages/kit/ui'
import { Actions, type PanelAction } from './actions.tsx'
import { MoveList, type MoveListProps } from './move-list.tsx'
import { Navigation } from './navigation.tsx'
import { signed } from './texts.ts'
import './panel.css'

interface PanelOffer {
  text: string
  onAccept?(): void
  onDecline?(): void
  acceptLabel?: string
  declineLabel?: string
}

/** How the game ended. */
interface PanelOver {
  title: string
  reason: string
  tone: 'win' | 'loss' | 'draw' | 'none'
  /** The user's rating after the game. */
  elo?: number
  delta?: number
  buttons: readonly { label: string; onClick(): void; primary?: boolean }[]
}

interface PanelCopy {
  label: string
  text(): string
}

export interface GamePanelProps extends MoveListProps {
  /** Usually a `GameHead`. */
  head?: ReactNode
  onNew?(): void
  opening?: string
  onFlip?(): void
  offer?: PanelOffer
  note?: string
  over?: PanelOver
  actions: readonly PanelAction[]
  copy?: readonly PanelCopy[]
}

// The opponent's offer and the game's end come by themselves, where the user's own buttons were.

const Offer = ({ text, onAccept, onDecline, acceptLabel, declineLabel }: PanelOffer) => (
  <div className="game-offer" role="alert" {...AIMED_CLICKS_ONLY}>
    {text}
    {onAccept && (
      <Button kind="primary" size="small" onClick={onAccept}>
        {acceptLabel ?? 'Принять'}
      </Button>
    )}
    {onDecline && (
      <Button size="small" onClick={onDecline}>
        {declineLabel ?? 'Отклонить'}
      </Button>
    )}
  </div>
)

const Over = ({ title, reason, tone, elo, delta, buttons }: PanelOver) => (
  <section className="game-over" data-tone={tone} aria-label="Итог партии" {...AIMED_CLICKS_ONLY}>
    <strong>{title}</strong>
    <p>{reason}</p>
    {elo !== undefined && (
      <p>
        Рейтинг {elo} {delta !== undefined && <b data-down={delta < 0 || undefined}>{signed(delta)}</b>}
      </p>
    )}
    <div>
      {buttons.map(({ label, onClick, primary }) => (
        <Button key={label} kind={primary ? 'primary' : 'plain'} onClick={onClick}>
          {label}
        </Button>
      ))}
    </div>
  </section>
)

const COPIED_MS = 1600

function CopyLink({ label, text }: PanelCopy) {
  const [copied, setCopied] = useMoment<true>(COPIED_MS)
  const copy = () =>
    yelto.clipboardWrite(text()).then(
      () => setCopied(true),
      // The link keeps its name: nothing was copied.
      () => {},
    )
  return (
    <Button kind="link" onClick={copy}>
      {copied ? 'Скопировано' : label}
    </Button>
  )
}

/** What stands beside the board of a game, live or finished. */
export function GamePanel({
  head,
  onNew,
  opening,
  onFlip,
  offer,
  note,
  over,
  actions,
  copy = [],
  ...moves
}: GamePanelProps) {
  const count = moves.moves.length
  return (
    <section className="game-panel" aria-label="Партия">
      {head && (
        <header>
          {head}
          {onNew && (
            <Button size="small" icon="plus" onClick={onNew} {...tip('Выбрать другую игру или соперника')}>
              Новая
            </Button>
          )}
        </header>
      )}
      {opening && (
        <p className="game-opening" {...tip('Дебют')}>
          {opening}
        </p>
      )}
      <MoveList {...moves} />
      <Navigation ply={moves.ply} last={count} onPly={moves.onPly} onFlip={onFlip} />
      {offer && <Offer {...offer} />}
      {note && <p className="game-note">{note}</p>}
      {over ? <Over {...over} /> : actions.length > 0 && <Actions actions={actions} />}
      {count > 0 && !moves.compact && copy.length > 0 && (
        <footer>
          {copy.map((link) => (
            <CopyLink key={link.label} {...link} />
          ))}
        </footer>
      )}
    </section>
  )
}
