import type { Subsystem } from '#main/base/subsystem'
import type { Network } from '#main/programs/network'
import { runEngine } from '#main/programs/one-shot'
import { gameAiMove } from './ai-move.ts'
import { botInThread } from './bot-thread.ts'

export interface GamesDeps {
  /** The folder of the built programs. */
  dist: string
  userData: string
  network: Pick<Network, 'envForProvider'>
}

/** Asks agent programs for their moves. All else of the games happens in the pages. */
export function createGames({ dist, userData, network }: GamesDeps) {
  return {
    requests: {
      'game:ai-move': (request, page) =>
        gameAiMove(request, {
          cwd: userData,
          // Games in other windows go on.
          slot: `game ${page.id}`,
          env: network.envForProvider,
          runEngine,
          botMove: botInThread(dist),
        }),
    },
  } satisfies Subsystem
}
