import {
  copyOf,
  drawn,
  type GameDef,
  type GameState,
  IllegalMove,
  otherSeat,
  type Random,
  type Seat,
  won,
} from './contract.ts'
import { pick, rng, shuffle } from './random.ts'

const RANKS = ['6', '7', '8', '9', '10', 'J', 'Q', 'K', 'A']
const SUITS = ['S', 'C', 'D', 'H'] as const

export type Suit = (typeof SUITS)[number]

export const SUIT_RU: Readonly<Record<Suit, string>> = { S: '♠', C: '♣', D: '♦', H: '♥' }

const HAND = 6

export interface DurakPair {
  attack: string
  /** Null while unbeaten. */
  defense: string | null
}

interface Common extends GameState {
  trump: Suit
  table: DurakPair[]
  attacker: Seat
  /** The defender has said that it takes. */
  taking: boolean
  /** The most attacking cards that this bout may hold. */
  limit: number
  /** How many cards have been beaten off. */
  discard: number
}

export interface DurakState extends Common {
  /** Top first; the trump card lies last. */
  deck: string[]
  hands: [string[], string[]]
}

export interface DurakView extends Common {
  deck: number
  trumpCard: string | null
  /** A hand that the seat may not see is its number of cards. */
  hands: [string[] | number, string[] | number]
}

export const cardSuit = (card: string) => card.at(-1) as Suit
const rank = (card: string) => RANKS.indexOf(card.slice(0, -1))

/** For the user: 10♥. */
export const cardText = (card: string) => card.slice(0, -1) + SUIT_RU[cardSuit(card)]

const count = (hand: string[] | number) => (typeof hand === 'number' ? hand : hand.length)
const open = (table: DurakPair[]) => table.filter(({ defense }) => defense === null)

function beats(own: string, attack: string, trump: Suit): boolean {
  if (cardSuit(own) === cardSuit(attack)) return rank(own) > rank(attack)
  return cardSuit(own) === trump
}

function actor({ result, taking, table, attacker }: DurakState | DurakView): Seat | null {
  if (result) return null
  return !taking && open(table).length > 0 ? otherSeat(attacker) : attacker
}

/** Works on a seat's own view too. */
function durakMoves(state: DurakState | DurakView, seat: Seat): string[] {
  const hand = state.hands[seat]
  if (actor(state) !== seat || typeof hand === 'number') return []
  const { table, trump, attacker, taking, limit } = state
  const unbeaten = open(table)
  if (seat !== attacker) {
    const defences = unbeaten.flatMap(({ attack }) =>
      hand.filter((card) => beats(card, attack, trump)).map((card) => `defend:${attack}:${card}`),
    )
    return [...defences, 'take']
  }
  const hasRoom = table.length < limit && (taking || unbeaten.length < count(state.hands[otherSeat(seat)]))
  const ranks = new Set(
    table.flatMap(({ attack, defense }) => (defense ? [rank(attack), rank(defense)] : [rank(attack)])),
  )
  const cards = hasRoom ? hand.filter((card) => table.length === 0 || ranks.has(rank(card))) : []
  return [...cards.map((card) => `attack:${card}`), ...(table.length > 0 ? ['done'] : [])]
}

function judge(state: DurakState) {
  if (state.deck.length > 0) return
  const [first, second] = state.hands.map((hand) => hand.length === 0)
  if (first && second) state.result = drawn('Оба вышли одновременно')
  else if ((first || second) && state.table.length === 0) state.result = won(first ? 0 : 1, 'Карты кончились')
}

function newRound(state: DurakState, attacker: Seat) {
  state.table = []
  state.taking = false
  state.attacker = attacker
  for (const seat of [attacker, otherSeat(attacker)]) {
    const hand = state.hands[seat]
    hand.push(...state.deck.splice(0, Math.max(0, HAND - hand.length)))
  }
  state.limit = Math.min(HAND, state.hands[otherSeat(attacker)].length)
  judge(state)
}

function lay(hand: string[], card: string) {
  hand.splice(hand.indexOf(card), 1)
  return card
}

function play(state: DurakState, seat: Seat, move: string) {
  const [what, card, own] = move.split(':')
  const hand = state.hands[seat]
  if (what === 'attack') state.table.push({ attack: lay(hand, card!), defense: null })
  else if (what === 'defend') open(state.table).find(({ attack }) => attack === card)!.defense = lay(hand, own!)
  else if (what === 'take') state.taking = true
  else if (state.taking) {
    const taken = state.table.flatMap(({ attack, defense }) => (defense ? [attack, defense] : [attack]))
    state.hands[otherSeat(state.attacker)].push(...taken)
    newRound(state, state.attacker)
  } else {
    state.discard += state.table.length * 2
    newRound(state, otherSeat(state.attacker))
  }
}

/** The lowest trump's rank; a hand without trumps comes after all others. */
const lowestTrump = (hand: string[], trump: Suit) =>
  Math.min(...hand.filter((card) => cardSuit(card) === trump).map(rank), RANKS.length)

const byCost = (cost: (card: string) => number, moves: string[]) =>
  moves
    .map((move) => ({ move, cost: cost(move.slice(move.lastIndexOf(':') + 1)) }))
    .sort((one, other) => one.cost - other.cost)

function choose(state: DurakState, seat: Seat, level: number, rnd: Random): string {
  const moves = durakMoves(state, seat)
  if (level <= 1) return pick(moves, rnd)
  const cost = (card: string) => rank(card) + (cardSuit(card) === state.trump ? 10 : 0)
  const { table, deck, taking } = state
  if (seat === state.attacker) {
    const attacks = byCost(
      cost,
      moves.filter((move) => move !== 'done'),
    )
    if (table.length === 0) return attacks[0]!.move
    const cheap = attacks.find((attack) => deck.length <= 6 || attack.cost < 6)
    return cheap && (taking || level >= 3 || rnd() < 0.7) ? cheap.move : 'done'
  }
  const [defence] = byCost(
    cost,
    moves.filter((move) => move !== 'take'),
  )
  // A good trump is worth more than two low cards in the hand, as long as the stock is full.
  const isDear = level >= 3 && deck.length > 10 && table.length <= 1 && defence && defence.cost >= 14
  return defence && !isDear ? defence.move : 'take'
}

export const durak: GameDef<DurakState, DurakView> = {
  id: 'durak',
  title: 'Дурак',
  players: 2,
  hidden: true,
  init(seed) {
    const cards = shuffle(
      RANKS.flatMap((name) => SUITS.map((suit) => name + suit)),
      rng(seed),
    )
    const hands: DurakState['hands'] = [cards.splice(0, HAND), cards.splice(0, HAND)]
    const trumpCard = cards.shift()!
    const trump = cardSuit(trumpCard)
    const attacker = lowestTrump(hands[1], trump) < lowestTrump(hands[0], trump) ? 1 : 0
    const deck = [...cards, trumpCard]
    return { deck, trump, hands, table: [], attacker, taking: false, limit: HAND, discard: 0, result: null }
  },
  turn: actor,
  legalMoves: durakMoves,
  apply(state, seat, move) {
    if (!durakMoves(state, seat).includes(move)) throw new IllegalMove()
    const after = copyOf(state)
    play(after, seat, move)
    if (!after.result) judge(after)
    return after
  },
  result: ({ result }) => result,
  view(state, seat) {
    const [first, second] = state.hands
    return {
      ...state,
      deck: state.deck.length,
      trumpCard: state.deck.at(-1) ?? null,
      hands: [seat === 0 ? first : first.length, seat === 1 ? second : second.length],
    }
  },
  describe({ trump, deck, discard, hands, attacker, taking, table }, seat) {
    const pairs = table.map(
      ({ attack, defense }) => cardText(attack) + (defense ? `/${cardText(defense)}` : ' (не покрыта)'),
    )
    return [
      `«Дурак» подкидной на двоих. Козырь: ${SUIT_RU[trump]} (${trump}). В колоде: ${deck.length}, в отбое: ${discard}.`,
      `Ваши карты: ${hands[seat].join(' ')}. У соперника карт: ${hands[otherSeat(seat)].length}.`,
      `Вы ${seat === attacker ? 'нападаете' : 'защищаетесь'}${taking ? ', защищающийся берёт' : ''}. Стол: ${pairs.join(', ') || 'пусто'}.`,
      'Ходы: attack:<карта>, defend:<атакующая>:<своя>, take, done.',
    ].join('\n')
  },
  bot: choose,
}
