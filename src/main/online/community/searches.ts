import type { AppPage } from '#desktop'
import { matchOf, type RtFrame } from '#shared/online/community'
import type { RtClient } from './client.ts'

type Page = Pick<AppPage, 'isDestroyed' | 'on'>

/** The user's searches for an opponent. Each ends with its page: whoever came later would sit alone at the board. */
export function createSearches({ request }: Pick<RtClient, 'request'>) {
  /** By match: the page that shows the search. */
  const waiting = new Map<string, Page>()
  const followed = new WeakSet<Page>()
  /** The match of which was last heard that it is no search any more. */
  let over: string | undefined

  function end(id: string) {
    if (!waiting.delete(id)) return
    // One that does not get there stands among the user's matches, and can be ended there.
    request({ t: 'match.resign', match: id }).catch(() => {})
  }

  return {
    /** `answer`: what the service said to the page's wish for an opponent. */
    follow(page: Page, answer: unknown) {
      const match = matchOf(answer)
      // It may have begun by the time that the answer is read.
      if (match?.status !== 'waiting' || match.id === over) return
      waiting.set(match.id, page)
      const leave = () => {
        for (const [id, shownBy] of waiting) if (shownBy === page) end(id)
      }
      if (page.isDestroyed()) return leave()
      if (followed.has(page)) return
      followed.add(page)
      page.on('destroyed', leave)
      page.on('gone', leave)
      page.on('navigated', ({ sameDocument }) => sameDocument || leave())
    },
    /** A match that has begun, or was given up, is no search any more. */
    read({ t, match: given }: RtFrame) {
      const match = t === 'match' ? matchOf(given) : null
      if (!match || match.status === 'waiting') return
      waiting.delete(match.id)
      over = match.id
    },
    endAll: () => [...waiting.keys()].forEach(end),
  }
}
