import { create } from 'zustand'

const useGesture = create(() => false)

/**
 * While a divider or a window is dragged, browser panes measure their place on every frame. All of them do: the window
 * in the hand may be another pane's, and come to lie over a web page.
 */
export const setPanesInteracting = (active: boolean): void => useGesture.setState(active, true)

export const usePaneInteracting = (): boolean => useGesture()
