import { messageOf } from '#shared/base'
import {
  type BotLevel,
  type GameId,
  type GameResult,
  type GameState,
  gameDef,
  otherSeat,
  PERSONAS,
  type Seat,
} from '#shared/online/games'
import { askBot } from '../bots/index.ts'
import { botTakesDraw } from './draw-answer.ts'
import { drive, isDriven } from './drive.ts'
import { lastGame, noteGame } from './last-game.ts'
import {
  DRAWABLE,
  type GameEngine,
  type LocalGame,
  mySeat,
  newGame,
  type PlayerSide,
  played,
  resultOf,
  type Sides,
  sideName,
  takenBack,
  UNDOABLE,
} from './local-game.ts'
import type { GamesAccess } from './state.ts'

const ME: PlayerSide = { kind: 'me' }
const DRAW: GameResult = { winner: null, draw: true, reason: 'Ничья по соглашению' }
/** After a refusal: the user's move and its answer. */
const MOVES_BETWEEN_OFFERS = 2

function agent(engine: GameEngine, character: string): PlayerSide {
  const { text } = PERSONAS.find(({ id }) => id === character) ?? PERSONAS[0]
  return { kind: 'ai', engine, persona: text }
}

/** The game that the page runs itself. */
export function createLocalPlay({ get, set }: GamesAccess) {
  /** Grows with each game, so that views can tell one from the next, also one from another window. */
  let epoch = 0
  /** The position for which a hint is on its way. */
  let hinted: GameState | undefined

  function begin(game: GameId, sides: Sides, start?: GameState) {
    epoch = Math.max(epoch + 1, Date.now())
    set({ local: newGame(epoch, game, sides, start), remoteId: null, error: '', tab: 'play' })
    void drive({ get, set })
  }

  /** The user's game while it can still be played, and the user's seat. */
  function open(): { local: LocalGame; seat: Seat } | undefined {
    const { local } = get()
    const seat = local ? mySeat(local) : -1
    return !local || seat === -1 || resultOf(local) ? undefined : { local, seat }
  }

  /** As `open`, but only while it is the user's turn. */
  function onTurn() {
    const mine = open()
    const { local, seat } = mine ?? {}
    return local && !local.thinking && gameDef(local.game).turn(local.state) === seat ? mine : undefined
  }

  const play = {
    start() {
      const { game, mode, level, engine, persona } = get()
      if (mode === 'aivai') return begin(game, [agent('claude', 'cocky'), agent('codex', 'cocky')])
      const opponent: PlayerSide = mode === 'ai' ? agent(engine, persona) : { kind: 'bot', level }
      begin(game, Math.random() < 0.5 ? [ME, opponent] : [opponent, ME])
    },
    /** The user plays on against the bot, with the seat that has to move. */
    startFrom(game: GameId, state: GameState, level: BotLevel = get().level) {
      const seat = gameDef(game).turn(state)
      if (seat === null) return
      const bot: PlayerSide = { kind: 'bot', level }
      set({ game })
      begin(game, seat === 0 ? [ME, bot] : [bot, ME], state)
    },
    /** One more place of this window shows the game; answers what tells that it no longer does. */
    watch() {
      set({ views: get().views + 1 })
      return () => set({ views: get().views - 1 })
    },
    /** Goes on with the game that is under way in another window, unless this one has its own. */
    resume() {
      const { local, remoteId } = get()
      const last = lastGame()
      if (!last || remoteId) return
      if (local?.id !== last.id && (resultOf(last) || (local && !resultOf(local)))) return
      if (last === local && (!last.thinking || isDriven(last))) return
      // The other window may have gone before its program moved.
      const taken = { ...last, thinking: false }
      noteGame(taken)
      set({ local: taken })
      void drive({ get, set })
    },
    /** The same game once more; the user plays the other seat. */
    rematch() {
      const { local } = get()
      if (!local) return play.start()
      const [first, second] = local.sides
      begin(local.game, mySeat(local) === -1 ? local.sides : [second, first])
    },
    localMove(move: string) {
      const mine = onTurn()
      if (!mine) return
      const { local, seat } = mine
      try {
        set({ local: played(local, seat, move) })
      } catch (error) {
        set({ error: messageOf(error) })
        return
      }
      void drive({ get, set })
    },
    /** Gives the user's game up, or stops a game between two programs. */
    resign() {
      const { local } = get()
      if (!local || resultOf(local)) return
      const seat = mySeat(local)
      const end: GameResult =
        seat === -1
          ? { winner: null, draw: false, reason: 'Партия остановлена' }
          : { winner: otherSeat(seat), draw: false, reason: 'Вы сдались' }
      set({ local: { ...local, thinking: false, hint: undefined, end } })
    },
    async offerDraw() {
      const mine = open()
      if (!mine || mine.local.thinking || !DRAWABLE.has(mine.local.game)) return
      const { local, seat } = mine
      const moves = local.log.length
      if (moves < (local.drawAt ?? Number.NEGATIVE_INFINITY) + MOVES_BETWEEN_OFFERS) {
        set({ local: { ...local, note: 'Снова предложить ничью можно после хода соперника' } })
        return
      }
      const opponent = otherSeat(seat)
      const refusal = { drawAt: moves, note: `${sideName(local.sides[opponent])} отказывается от ничьей` }
      // A program that can't judge the position plays on.
      const takes = await botTakesDraw(local, opponent).catch(() => false)
      const answer = takes ? { end: DRAW, note: undefined, hint: undefined } : refusal
      const { local: now } = get()
      // A hint may have come meanwhile; a move makes the answer void.
      if (now?.state === local.state && !now.end) set({ local: { ...now, ...answer } })
    },
    takeback() {
      const { local } = open() ?? {}
      const before = local && UNDOABLE.has(local.game) && takenBack(local)
      if (before) set({ local: before })
    },
    async hint() {
      const mine = onTurn()
      if (mine?.local.game !== 'chess' || hinted === mine.local.state) return
      const { local: asked, seat } = mine
      hinted = asked.state
      try {
        const hint = await askBot('chess', asked.state, seat, 3, Date.now() % 2 ** 16)
        const { local } = get()
        if (local?.state === asked.state && !local.end) set({ local: { ...local, hint, hints: local.hints + 1 } })
      } catch (error) {
        set({ error: messageOf(error) })
      } finally {
        hinted = undefined
      }
    },
  }
  return play
}
