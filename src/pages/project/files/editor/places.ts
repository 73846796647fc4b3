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
