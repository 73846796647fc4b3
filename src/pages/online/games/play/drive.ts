import { messageOf } from '#shared/base'
import { gameDef, type Seat } from '#shared/online/games'
import { askBot } from '../bots/index.ts'
import { type LocalGame, mySeat, type PlayerSide, played } from './local-game.ts'
import type { GamesAccess } from './state.ts'

/** A bot that answers at once feels like a wall: it takes from 350 to 850 ms before it even starts to think. */
const PAUSE_MS = 350
const PAUSE_MORE_MS = 500

type Program = Exclude<PlayerSide, { kind: 'me' }>

interface Answer {
  move: string
  say?: string
  note?: string
}

/** In which a program's move is computed by this window. */
const underWay = new WeakSet<LocalGame>()
export const isDriven = (game: LocalGame): boolean => underWay.has(game)

const pause = () => new Promise<void>((resolve) => setTimeout(resolve, PAUSE_MS + Math.random() * PAUSE_MORE_MS))

async function askAgent({ game, state }: LocalGame, seat: Seat, side: Program & { kind: 'ai' }): Promise<Answer> {
  const { engine, persona } = side
  let note: string | undefined
  try {
    const answer = await yelto.gameAiMove({ game, state, seat, engine, persona, level: 3 })
    if (answer) return answer
  } catch (error) {
    note = messageOf(error)
  }
  return { move: await askBot(game, state, seat, 2, Date.now() % 2 ** 16), note }
}

/** The program that has to move now. */
function programToMove({ game, state, sides, thinking, end }: LocalGame): [Seat, Program] | undefined {
  const { turn, result } = gameDef(game)
  const seat = thinking || end || result(state) ? null : turn(state)
  const side = seat === null ? undefined : sides[seat]
  return seat === null || !side || side.kind === 'me' ? undefined : [seat, side]
}

/** Makes the moves of programs until it is the user's turn. */
export async function drive({ get, set }: GamesAccess): Promise<void> {
  for (;;) {
    const { local, views } = get()
    const program = local && programToMove(local)
    if (!program) return
    // Each of their moves is a paid request, made for the user to watch.
    if (views === 0 && mySeat(local) === -1) return set({ local: { ...local, unwatched: true } })
    const [seat, side] = program
    const asked: LocalGame = { ...local, thinking: true, unwatched: false }
    underWay.add(asked)
    set({ local: asked })
    // A game that was resigned, taken back or replaced meanwhile is another record.
    const isCurrent = () => get().local === asked
    try {
      if (side.kind === 'bot') await pause()
      if (!isCurrent()) return
      const { move, say, note }: Answer =
        side.kind === 'bot'
          ? { move: await askBot(asked.game, asked.state, seat, side.level, Date.now() % 2 ** 32) }
          : await askAgent(asked, seat, side)
      if (!isCurrent()) return
      set({ local: { ...played(asked, seat, move), say, sayBy: say ? seat : undefined, note } })
    } catch (error) {
      if (isCurrent()) set({ local: { ...asked, thinking: false }, error: messageOf(error) })
      return
    }
  }
}
