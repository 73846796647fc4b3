import { gotoPane, useStore } from '#pages/model/workspaces'
import type { MediaItem } from '#shared/window/state'
import { mergeMedia, readMedia } from './media-list.ts'
import { isInUse, used } from './player/positions.ts'

interface ShowOptions {
  /** Takes the user to the pane. Without it the keyboard stays where it is, and so does a film that plays there. */
  focus?: boolean
  /** The pane beside which a new media pane is placed. */
  nextTo?: string
}

/** Puts files into the workspace's media pane, which is added when there is none; answers that pane's id. */
export function showMedia(
  workspaceId: string,
  items: readonly MediaItem[],
  { focus = false, nextTo }: ShowOptions = {},
): string | undefined {
  const { workspaces, addPane, setPaneMedia } = useStore.getState()
  const workspace = workspaces.find(({ id }) => id === workspaceId)
  if (!workspace || items.length === 0) return
  const pane = workspace.panes.find(({ agent }) => agent === 'media')
  const paneId =
    pane?.id ?? addPane(workspaceId, 'media', 'row', undefined, undefined, undefined, { nextTo, activate: focus })
  if (!paneId) return
  const { items: present, index } = readMedia(pane?.media)
  const kept = focus ? [] : present.slice(index, index + 1).filter(({ path }) => isInUse(path))
  setPaneMedia(workspaceId, paneId, mergeMedia(pane?.media, [...kept, ...items]))
  if (focus) {
    used.set(items[0]!.path, Date.now())
    gotoPane(workspaceId, paneId)
  }
  return paneId
}
