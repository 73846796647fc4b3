import { serialQueue } from '#shared/base'
import type { ChessState, GameId, GameState, Seat } from '#shared/online/games'
import type { Thought } from './thinking.ts'
// Inline: the thread needs nothing from the window layer, which serves the page's own requests only.
import BotThread from './worker.ts?worker&inline'

/** A busy machine needs half a second to start a thread, so it stays for the next moves. */
const REST_MS = 60_000

const thoughts = serialQueue()
let thread: Worker | undefined
let rest: ReturnType<typeof setTimeout> | undefined

function endThread() {
  thread?.terminate()
  thread = undefined
}

const thinkAside = <Answer>(thought: Thought): Promise<Answer> =>
  thoughts.run(async () => {
    clearTimeout(rest)
    thread ??= new BotThread()
    const bots = thread
    try {
      return await new Promise<Answer>((resolve, reject) => {
        bots.onmessage = ({ data }: MessageEvent<Answer>) => resolve(data)
        bots.onerror = ({ message }) => {
          endThread() // a thread that could not start would never answer
          reject(new Error(message || 'Бот не смог сходить'))
        }
        bots.postMessage(thought)
      })
    } finally {
      rest = setTimeout(endThread, REST_MS)
    }
  })

/** The move of the built-in bot for the whole state of a game. */
export const askBot = (game: GameId, state: GameState, seat: Seat, level: number, seed: number): Promise<string> =>
  thinkAside({ ask: 'move', question: { game, state, seat, level, seed } })

/** `chessScore` of the rules. */
export const askChessScore = (state: ChessState, depth: number, nodes: number): Promise<number> =>
  thinkAside({ ask: 'score', state, depth, nodes })
