import { commonTable } from '#pages/kit/system'

/** Where the user is in a file, in characters of the editor's text. */
export interface Place {
  anchor: number
  head: number
  /** The start of the topmost line on screen. */
  top: number
  /** When the user went there. */
  at: number
}

/** By path. All windows know them: who goes on typing in another one does so where he was. */
export const places = commonTable<Place>('file-places')

const PLACES_MAX = 500

/** Each move of the caret writes them all. */
export function dropOldPlaces(): void {
  const surplus = places.keys().length - PLACES_MAX
  if (surplus <= 0) return
  const at = (path: string) => places.get(path)?.at ?? 0
  for (const path of places
    .keys()
    .sort((one, other) => at(one) - at(other))
    .slice(0, surplus))
    places.set(path)
}
