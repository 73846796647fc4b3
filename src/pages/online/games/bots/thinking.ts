import { type BotQuestion, botMove, type ChessState, chessScore } from '#shared/online/games'

/** A question for the thread of the bots. */
export type Thought =
  { ask: 'move'; question: BotQuestion } | { ask: 'score'; state: ChessState; depth: number; nodes: number }

export const think = (thought: Thought): string | number =>
  thought.ask === 'move' ? botMove(thought.question) : chessScore(thought.state, thought.depth, thought.nodes)
