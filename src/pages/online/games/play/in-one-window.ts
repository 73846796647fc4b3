/** Until every window has heard of the same thing, and less than it takes to make the same move again. */
const HELD_MS = 2_000

/** All windows hear of an online match, and one may show it twice; only the first that names the news acts on it. */
export function inOneWindow(news: string, act: () => void): void {
  void navigator.locks.request(`yelto-games ${news}`, { ifAvailable: true }, async (lock) => {
    if (!lock) return
    act()
    await new Promise((resolve) => setTimeout(resolve, HELD_MS))
  })
}
