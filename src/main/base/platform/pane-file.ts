import { join } from 'node:path'
import { paneId as asPaneId } from '#shared/base'

/**
 * The only way from a pane id to a path. Ids also come from the saved state, the daemon and the control service, so
 * one that could lead out of the folder has no file.
 */
export const paneFile = (folder: string, paneId: string, extension: string): string | undefined =>
  asPaneId(paneId) ? join(folder, paneId + extension) : undefined
