import { create } from 'zustand'

const MARK_MS = 1800

/** The pane to which the own agent has just handed work. */
export const useTouchedPane = create<{ paneId?: string }>(() => ({}))

let timer: ReturnType<typeof setTimeout> | undefined

export function touchPane(paneId: string): void {
  clearTimeout(timer)
  useTouchedPane.setState({ paneId })
  timer = setTimeout(() => useTouchedPane.setState({ paneId: undefined }), MARK_MS)
}
