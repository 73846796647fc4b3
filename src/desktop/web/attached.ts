import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '#shared/base'

const REFUSED_MS = 2000
const AGAIN_MS = 10

/** For a moment, while a new document takes the place of the last one, the engine refuses what is asked of the page. */
export async function whenAttached<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  for (const end = Date.now() + REFUSED_MS; ; await pause(AGAIN_MS)) {
    try {
      return await ask()
    } catch (error) {
      if (!/not attached/i.test(messageOf(error)) || Date.now() > end) throw error
    }
  }
}
