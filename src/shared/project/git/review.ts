export interface ReviewAnchor {
  path: string
  /** on the index's diff, not on the working file's */
  staged: boolean
  side: 'old' | 'new'
  line: number
  revision: string
  fileRevision: string
  diffRevision: string
}

export interface ReviewInput {
  /** Chosen by the page, so that a request sent twice is stored once. */
  id: string
  anchor: ReviewAnchor
  text: string
  /** The line as the user saw it. It counts where the file has no diff any more, as after a commit. */
  quote?: string
}

export interface ReviewComment extends ReviewInput {
  /** the commented line, without its sign */
  quote: string
  /**
   * The lines by which it is known among others like it, the quote with them; `above`: how many of these stand before it. None
   * where it could be any of them.
   */
  known?: { lines: string[]; above: number }
  createdAt: number
  resolvedAt?: number
}

export interface ListedComment extends ReviewComment {
  /** The commented line is no longer there. */
  stale: boolean
}
