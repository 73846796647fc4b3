import { randomUUID } from 'node:crypto'
import type { GameResult, GameState, Seat } from '#shared/online/games'
import { type GameDef, gameDef } from '#shared/online/games'

interface Control {
  base: number
  inc: number
}

interface Game {
  id: string
  def: GameDef
  states: GameState[]
  users: [number, number | 0]
  invited?: number
  status: 'waiting' | 'playing' | 'finished' | 'aborted'
  result: GameResult | null
  history: string[]
  offer: { kind: string; by: Seat } | null
  tc: Control | null
  left: [number, number]
  /** When the clock of the seat to move was started. */
  since: number
  elo: [number, number]
  delta?: [number, number]
  startedAt: number
  finishedAt?: number
}

const START_ELO = 1000

const speedOf = ({ base, inc }: Control) => {
  const seconds = base + 40 * inc
  if (seconds < 180) return 'bullet'
  return seconds < 480 ? 'blitz' : seconds < 1500 ? 'rapid' : 'classical'
}

export class Refusal extends Error {
  readonly code: string
  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

/** Online matches, judged by the rules that the application has too. */
export class Matches {
  private readonly games = new Map<string, Game>()
  private readonly elos = new Map<string, number>()
  private readonly log: { user: number; key: string; at: number; elo: number; delta: number; won: number }[] = []

  /** `changed`: a match that both its players must hear of. */
  constructor(
    private readonly changed: (users: number[], matchFor: (user: number) => unknown, more?: object) => void,
    private readonly now: () => number = Date.now,
  ) {}

  create(user: number, game: string, tc: Control | null, opponent?: number) {
    const def = gameDef(game)
    const made: Game = {
      id: randomUUID(),
      def,
      states: [def.init(this.now() % 2 ** 31)],
      users: [user, 0],
      invited: opponent,
      status: 'waiting',
      result: null,
      history: [],
      offer: null,
      tc: tc && tc.base > 0 ? tc : null,
      left: [(tc?.base ?? 0) * 1000, (tc?.base ?? 0) * 1000],
      since: 0,
      elo: [START_ELO, START_ELO],
      startedAt: this.now(),
    }
    this.games.set(made.id, made)
    return this.tell(made, user)
  }

  quick(user: number, game: string, tc: Control | null) {
    const open = [...this.games.values()].find(
      (other) => other.status === 'waiting' && !other.invited && other.def.id === game && other.users[0] !== user,
    )
    return open ? this.join(user, open.id) : this.create(user, game, tc)
  }

  join(user: number, id: string) {
    const game = this.find(id)
    const mayJoin = game.status === 'waiting' && game.users[0] !== user && (!game.invited || game.invited === user)
    if (mayJoin) {
      game.users[1] = user
      game.status = 'playing'
      game.since = this.now()
      game.elo = [this.eloOf(game, game.users[0]), this.eloOf(game, user)]
    }
    return this.tell(game, user)
  }

  move(user: number, id: string, move: string, say?: string) {
    const game = this.find(id)
    const seat = this.seatOf(game, user)
    this.flag(user, id)
    if (game.status !== 'playing') throw new Refusal('over', 'Партия окончена')
    const state = game.states.at(-1)!
    try {
      game.states.push(game.def.apply(state, seat, move))
    } catch (error) {
      throw new Refusal('illegal', (error as Error).message)
    }
    if (game.tc) game.left[seat] += game.tc.inc * 1000 - (this.now() - game.since)
    game.since = this.now()
    game.history.push(move)
    game.offer = null
    const result = game.def.result(game.states.at(-1)!)
    if (result) this.finish(game, result)
    return this.tell(game, user, say ? { say: { text: say } } : undefined)
  }

  resign(user: number, id: string) {
    const game = this.find(id)
    const seat = this.seatOf(game, user)
    if (game.status === 'waiting') game.status = 'aborted'
    else if (game.status === 'playing') {
      this.finish(game, { winner: seat === 0 ? 1 : 0, draw: false, reason: 'Соперник сдался' })
    }
    return this.tell(game, user)
  }

  offer(user: number, id: string, kind: string) {
    const game = this.find(id)
    game.offer = { kind, by: this.seatOf(game, user) }
    return this.tell(game, user)
  }

  answer(user: number, id: string, kind: string, accept: boolean) {
    const game = this.find(id)
    const { offer } = game
    if (!offer || offer.kind !== kind || offer.by === this.seatOf(game, user))
      throw new Refusal('gone', 'Нет предложения')
    game.offer = null
    if (accept && kind === 'draw') this.finish(game, { winner: null, draw: true, reason: 'Ничья по соглашению' })
    else if (accept) {
      do {
        game.states.pop()
        game.history.pop()
      } while (game.states.length > 1 && game.def.turn(game.states.at(-1)!) !== offer.by)
    }
    return this.tell(game, user, accept ? undefined : { note: 'Соперник отказался' })
  }

  abort(user: number, id: string) {
    const game = this.find(id)
    this.seatOf(game, user)
    if (game.history.length > 1) throw new Refusal('late', 'Партия уже началась')
    game.status = 'aborted'
    return this.tell(game, user)
  }

  flag(user: number, id: string) {
    const game = this.find(id)
    const turn = game.def.turn(game.states.at(-1)!)
    if (game.status === 'playing' && game.tc && turn !== null && game.left[turn] - (this.now() - game.since) <= 0) {
      game.left[turn] = 0
      this.finish(game, { winner: turn === 0 ? 1 : 0, draw: false, reason: 'Время вышло' })
      return this.tell(game, user)
    }
    return this.seenBy(game, user)
  }

  list = (user: number, finished: boolean) =>
    [...this.games.values()]
      .filter(({ users, status }) => users.includes(user) && (status === 'finished') === finished)
      .map((game) => this.seenBy(game, user))

  ratings(user: number) {
    const keys = [...new Set(this.log.filter((entry) => entry.user === user).map(({ key }) => key))]
    return {
      ratings: keys.map((key) => {
        const entries = this.log.filter((entry) => entry.user === user && entry.key === key)
        const count = (won: number) => entries.filter((entry) => entry.won === won).length
        const elo = entries.at(-1)!.elo
        const best = Math.max(...entries.map((entry) => entry.elo))
        return { key, elo, games: entries.length, wins: count(1), draws: count(0.5), losses: count(0), best }
      }),
      log: this.log.filter((entry) => entry.user === user).map(({ key, at, elo, delta }) => ({ key, at, elo, delta })),
    }
  }

  arena = (game: string, key?: string) =>
    [...this.elos]
      .map(([name, elo]) => ({ user: Number(name.split(' ')[0]), key: name.split(' ')[1]!, elo }))
      .filter((entry) => (key ? entry.key === key : entry.key.startsWith(`${game}:`)))
      .sort((one, other) => other.elo - one.elo)
      .map(({ user, elo }) => ({ user, elo, avatar: '🐝' }))

  private find(id: string): Game {
    const game = this.games.get(id)
    if (!game) throw new Refusal('not_found', 'Партия не найдена')
    return game
  }

  private seatOf({ users }: Game, user: number): Seat {
    const seat = users.indexOf(user)
    if (seat !== 0 && seat !== 1) throw new Refusal('forbidden', 'Это не ваша партия')
    return seat
  }

  private keyOf = ({ def, tc }: Game) => `${def.id}:${tc ? speedOf(tc) : 'free'}`
  private eloOf = (game: Game, user: number) => this.elos.get(`${user} ${this.keyOf(game)}`) ?? START_ELO

  private finish(game: Game, result: GameResult) {
    game.status = 'finished'
    game.result = result
    game.finishedAt = this.now()
    const [first, second] = game.elo
    const won = result.draw ? 0.5 : result.winner === 0 ? 1 : 0
    const change = Math.round(32 * (won - 1 / (1 + 10 ** ((second - first) / 400))))
    game.delta = [change, -change]
    for (const seat of [0, 1] as const) {
      const user = game.users[seat]
      const elo = game.elo[seat] + game.delta[seat]
      this.elos.set(`${user} ${this.keyOf(game)}`, elo)
      const outcome = seat === 0 ? won : 1 - won
      this.log.push({ user, key: this.keyOf(game), at: this.now(), elo, delta: game.delta[seat], won: outcome })
    }
  }

  private seenBy(game: Game, user: number) {
    const state = game.states.at(-1)!
    const seat = game.users.indexOf(user)
    const turn = game.status === 'playing' ? game.def.turn(state) : null
    const left = [...game.left]
    if (turn !== null && game.tc) left[turn]! -= this.now() - game.since
    const isTurn = turn !== null && turn === seat
    return {
      id: game.id,
      game: game.def.id,
      seats: game.users.filter(Boolean).map((player) => ({ user: player })),
      status: game.status,
      turn,
      moves: game.history.length,
      view: game.def.view(state, seat),
      ...(isTurn && { legal: game.def.legalMoves(state, turn), describe: game.def.describe(state, turn) }),
      last: game.history.at(-1),
      history: game.history,
      result: game.result,
      offer: game.offer,
      tc: game.tc,
      clock: game.tc && { left, running: turn },
      elo: game.elo,
      delta: game.delta,
      rated: true,
      ratingKey: this.keyOf(game),
      startedAt: game.startedAt,
      updatedAt: this.now(),
      finishedAt: game.finishedAt,
    }
  }

  private tell(game: Game, user: number, more?: object) {
    const guest = game.status === 'waiting' && game.invited ? [game.invited] : []
    this.changed([...game.users.filter(Boolean), ...guest], (player) => this.seenBy(game, player), more)
    return this.seenBy(game, user)
  }
}
