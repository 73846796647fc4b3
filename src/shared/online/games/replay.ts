import type { GameDef, GameState, Seat } from './contract.ts'

export interface Replay {
  /** The first state, and one for each move that was made. */
  states: GameState[]
  movers: Seat[]
  /** The first move that the rules refuse. */
  bad?: number
}

/** Rebuilds a stored game from its moves and its seed, or from the position where it began. */
export function replay(def: GameDef, seed: number, moves: readonly string[], start = def.init(seed)): Replay {
  const states = [start]
  const movers: Seat[] = []
  for (const [bad, move] of moves.entries()) {
    const state = states.at(-1)!
    const seat = def.turn(state)
    if (seat === null) return { states, movers, bad }
    try {
      states.push(def.apply(state, seat, move))
    } catch {
      return { states, movers, bad }
    }
    movers.push(seat)
  }
  return { states, movers }
}
