import { useCommunity } from '#pages/model/community'

/** Follows the user's matches against people. The rules of the games are loaded with the first change of one. */
export function watchMatches(): () => void {
  return useCommunity.subscribe(({ matches, me }, before) => {
    if (!me || matches === before.matches) return
    for (const match of Object.values(matches)) {
      const previous = before.matches[match.id]
      if (match === previous || !match.seats.some(({ user }) => user === me.id)) continue
      void import('./match-news.ts').then(({ tellMatchNews }) => tellMatchNews(match, previous, me.id))
    }
  })
}
