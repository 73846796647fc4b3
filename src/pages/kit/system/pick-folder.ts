import { record } from './statistics.ts'

/** Lets the user choose a folder; nothing when he chose none. */
export async function pickFolder(): Promise<string | null | undefined> {
  const folder = await yelto.pickFolder()
  record('folder_picked', { cancelled: !folder })
  return folder
}
