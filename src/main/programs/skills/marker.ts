import { join } from 'node:path'
import { readOptional } from '#main/base/platform'
import { isRecord } from '#shared/base'

/** Lies in every skill folder that the library installed, and names the catalog's item. */
export const INSTALL_MARKER = '.yelto-install.json'

/** Nothing for the user's own skill. */
export async function readMarkerItemId(folder: string): Promise<string | undefined> {
  try {
    const marker: unknown = JSON.parse((await readOptional(join(folder, INSTALL_MARKER))) ?? '')
    return isRecord(marker) && typeof marker.itemId === 'string' ? marker.itemId : undefined
  } catch {
    return undefined
  }
}
