import type { AppPage } from '#desktop'
import { matchOf, type RtFrame } from '#shared/online/community'
import type { RtClient } from './client.ts'

type Page = Pick<AppPage, 'isDestroyed' | 'on'>

/** The user's searches for an opponent. Each ends with its page: whoever came later would sit alone at the board. */
export function createSearches({ request }: Pick<RtClient, 'request'>) {
  const waiting = new Set<string>()

  function end(id: string) {
    if (!waiting.delete(id)) return
    // One that does not get there stands among the user's matches, and can be ended there.
    request({ t: 'match.resign', match: id }).catch(() => {})
  }

  return {
    /** `answer`: what the service said to the page's wish for an opponent. */
    follow(page: Page, answer: unknown) {
      const match = matchOf(answer)
      if (match?.status !== 'waiting') return
      waiting.add(match.id)
      const leave = () => end(match.id)
      if (page.isDestroyed()) return leave()
      page.on('destroyed', leave)
      page.on('gone', leave)
      page.on('navigated', ({ sameDocument }) => sameDocument || leave())
    },
    /** A match that has begun, or was given up, is no search any more. */
    read({ t, match: given }: RtFrame) {
      const match = t === 'match' ? matchOf(given) : null
      if (match && match.status !== 'waiting') waiting.delete(match.id)
    },
    endAll: () => [...waiting].forEach(end),
  }
}
