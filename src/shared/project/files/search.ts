export const SEARCH_DEFAULT_LIMIT = 200

export interface FsSearchHit {
  path: string
  /** Counted from 1. */
  line: number
  text: string
}

export interface FsSearchResult {
  ok: boolean
  hits: FsSearchHit[]
  /** There are more hits, or not every file was looked at. */
  truncated: boolean
  error?: string
}
