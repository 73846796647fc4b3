import { createContext } from 'react'
import { showCodeScreen } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'

/** Leads to the match that the user joins from a message. Only the main window has a screen for it. */
export const ShowGames = createContext(() => {
  showCodeScreen()
  useStore.getState().openGames()
})
