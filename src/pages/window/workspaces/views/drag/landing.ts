import { create } from 'zustand'
import type { DropPlace } from '#pages/model/layout'

/** Where a dragged pane would go if it were let go now. */
export interface Landing {
  workspaceId: string
  paneId: string
  target: string
  place: DropPlace
}

export const useLanding = create<{ landing?: Landing }>()(() => ({}))

export function showLanding(landing: Landing | undefined): void {
  const shown = useLanding.getState().landing
  if (shown?.target !== landing?.target || shown?.place !== landing?.place) useLanding.setState({ landing })
}
