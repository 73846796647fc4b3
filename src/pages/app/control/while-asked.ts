import { tellUser } from '#pages/kit/ui'
import { withDeadline } from '#shared/base'

/** The agent that has sent the command gives up after 15 s, of which a look at what runs may take five. */
const PATIENCE_MS = 8000

/**
 * The user may be asked before something closes, and be away: the agent hears that in time. What he agrees to later closes
 * all the same, and then it is he who is told what is `left`.
 */
export const whileAsked = <T extends { ok: true; left?: string }>(closing: Promise<T>): Promise<T> =>
  withDeadline(closing, PATIENCE_MS, () => {
    // After a failure all is still open.
    closing.then(({ left }) => void (left && tellUser(left))).catch(() => {})
    throw new Error(
      'ещё не закрыто: возможно, у человека спрашивают о несохранённом. Закроется, когда он согласится; не повторяй, а проверь позже',
    )
  })
