import { once } from 'node:events'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { BotQuestion } from '#shared/online/games'

/** Lives for one move: an idle application keeps no thread. `dist`: the folder of the built programs. */
export const botInThread =
  (dist: string) =>
  async (question: BotQuestion): Promise<string> =>
    (await once(new Worker(join(dist, 'game-bot.js'), { workerData: question }), 'message'))[0]
