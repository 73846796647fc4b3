import { lazyView } from '#pages/kit/ui'

// The chat is there from the start; the games load when somebody wants to play.

export const GamesView = lazyView<{ compact?: boolean }>(
  async () => (await import('./screen/games-view.tsx')).GamesView,
)

/** Opens the match of an invitation. */
export async function joinMatch(id: string): Promise<void> {
  const { useGames } = await import('./play/index.ts')
  await useGames.getState().join(id)
}
