import { useGames } from '../play/index.ts'

/** Starts the game that the lobby describes, or the search for a person to play it with. */
export function begin() {
  const { mode, quick, start } = useGames.getState()
  if (mode === 'people') void quick()
  else start()
}
