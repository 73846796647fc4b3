import { type KeyboardEvent, useRef, useState } from 'react'
import { Button, nextIndex, tip } from '#pages/kit/ui'
import { type DurakView, SUIT_RU } from '#shared/online/games'
import { Card, CardBack, fan } from './card.tsx'
import { moveOfCard, stateLine } from './durak-play.ts'
import type { BoardProps } from './props.ts'
import { isRed, SuitSign } from './suit.tsx'
import './durak-table.css'

/** The outer cards of a large hand would sink below the table: its arc is flatter. */
const MOST_SUNK_PX = 24

const numbers = (count: number) => Array.from({ length: count }, (_, i) => i)

interface HandProps {
  cards: readonly string[]
  moveOf(card: string): string | undefined
  onMove(move: string): void
}

/** One stop for Tab; the arrow keys walk over the cards. */
function Hand({ cards, moveOf, onMove }: HandProps) {
  const hand = useRef<HTMLDivElement>(null)
  const [visited, setVisited] = useState(-1)
  const playable = cards.findIndex(moveOf)
  const stop = Math.min(visited >= 0 ? visited : Math.max(0, playable), cards.length - 1)
  const focusCard = (index: number) => hand.current?.querySelectorAll('button')[index]?.focus()

  function onKeyDown(event: KeyboardEvent) {
    const next = nextIndex(event.key, stop, cards.length, { columns: cards.length })
    if (next === undefined || event.altKey || event.ctrlKey || event.metaKey) return
    event.preventDefault()
    focusCard(next)
  }

  function play(index: number, move: string) {
    // The last card's button goes, and would take the keyboard with it.
    if (index === cards.length - 1) focusCard(index - 1)
    onMove(move)
  }

  const edge = (cards.length - 1) / 2
  const step = Math.min(3.2, (MOST_SUNK_PX * 3) / edge ** 2)
  return (
    // biome-ignore lint/a11y/useSemanticElements: cards, not a form
    <div ref={hand} className="durak-hand" role="group" aria-label="Ваши карты" onKeyDown={onKeyDown}>
      {cards.map((card, index) => {
        const move = moveOf(card)
        return (
          // By place, so that the keyboard stays in the hand when a card leaves it.
          // biome-ignore lint/suspicious/noArrayIndexKey: as said above
          <div key={index}>
            <Card
              c={card}
              hot={!!move}
              tabIndex={index === stop ? 0 : -1}
              onFocus={() => setVisited(index)}
              style={fan(index, cards.length, step)}
              onClick={move ? () => play(index, move) : undefined}
            />
          </div>
        )
      })}
    </div>
  )
}

export function DurakTable({ view, seat, legal, myTurn, onMove }: BoardProps<DurakView>) {
  const { deck, trump, trumpCard, table, attacker, taking, result } = view
  const me = seat === 1 ? 1 : 0
  const hand = view.hands[me]
  const theirs = view.hands[me === 0 ? 1 : 0]
  const theirCount = typeof theirs === 'number' ? theirs : theirs.length
  const attacks = attacker === me
  const [chosen, choose] = useState<string>()
  /** The card on the table that the user wants to beat. */
  const selected = table.some(({ attack, defense }) => attack === chosen && !defense) ? chosen : undefined

  function play(move: string) {
    choose(undefined)
    onMove(move)
  }

  return (
    <div className="durak">
      <div>
        <div className="durak-hand" data-theirs="true" role="img" aria-label={`Карт у соперника: ${theirCount}`}>
          {numbers(theirCount).map((index) => (
            <div key={index}>
              <CardBack style={fan(index, theirCount, Math.min(2, 8 / theirCount))} />
            </div>
          ))}
        </div>

        <div className="durak-middle">
          <div className="durak-stock" {...tip('Карт в колоде')}>
            {deck > 0 && trumpCard && <Card c={trumpCard} tabIndex={-1} />}
            {deck > 1 && <CardBack />}
            <span>{deck}</span>
          </div>
          <div className="durak-pairs">
            {table.map(({ attack, defense }) => {
              const canSelect =
                myTurn && !attacks && !defense && legal.some((move) => move.startsWith(`defend:${attack}`))
              return (
                <div key={attack}>
                  <Card
                    c={attack}
                    sel={canSelect ? attack === selected : undefined}
                    onClick={canSelect ? () => choose(attack === selected ? undefined : attack) : undefined}
                    tabIndex={canSelect ? 0 : -1}
                  />
                  {defense && <Card c={defense} tabIndex={-1} />}
                </div>
              )
            })}
            {table.length === 0 && !result && <p>{attacks ? 'Ваш заход — нажмите на карту' : 'Соперник заходит…'}</p>}
          </div>
        </div>

        <div className="durak-bar">
          <span className="durak-trump" role="img" aria-label={`Козырь ${SUIT_RU[trump]}`}>
            Козырь{' '}
            <b data-red={isRed(trump) || undefined}>
              <SuitSign suit={trump} />
            </b>
          </span>
          <span role="status">{stateLine({ isOver: !!result, attacks, taking, myTurn })}</span>
          {legal.includes('take') && <Button onClick={() => play('take')}>Беру</Button>}
          {legal.includes('done') && <Button onClick={() => play('done')}>{taking ? 'Пусть берёт' : 'Бито'}</Button>}
        </div>

        <Hand
          cards={typeof hand === 'number' ? [] : hand}
          moveOf={(card) => (myTurn ? moveOfCard(legal, card, selected) : undefined)}
          onMove={play}
        />
      </div>
    </div>
  )
}
