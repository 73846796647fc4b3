export interface ClaudeSessionRow {
  id: string
  title: string
  mtime: number
  size: number
  gitBranch?: string
}

/** A session of any agent program. */
export interface SessionRow {
  provider: string
  id: string
  title?: string
  cwd?: string
  /** The same conversation in other agent programs. */
  links?: { provider: string; sessionId: string }[]
}

export interface SessionList<Row = SessionRow> {
  /** The folder has a place for sessions at all. */
  exists: boolean
  sessions: Row[]
}
