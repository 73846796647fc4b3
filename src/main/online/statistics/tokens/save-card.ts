import { downloadsFolder } from '#desktop'
import { writeNewFile } from '#shared/platform'

/** Puts the picture among the user's downloads, beside earlier ones; answers its path. */
export const saveCard = async (png: Uint8Array): Promise<string> =>
  writeNewFile(await downloadsFolder(), 'yeltocode-usage', '.png', png)
