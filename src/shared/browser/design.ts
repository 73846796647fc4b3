/** What the human wants changed at an element of the web application that his project builds. */
export interface DesignNote {
  id: string
  text: string
  /** Of the page with the element. */
  url: string
  selector: string
  role: string
  name: string
  component?: string
  /** Of the repository when the note was taken. */
  revision: string
  /** The component's file in the project. */
  source?: { path: string; line: number; sha256: string }
  /** As the page named it, where no file of the project answers to it. */
  sourceHint?: string
  createdAt: number
  /** Names of picture files. */
  before: string
  after?: { image: string; revision: string; at: number }
  resolvedAt?: number
  /** The repository or the component's file has changed since. */
  stale: boolean
}

export interface DesignInput {
  root: string
  paneId: string
  tabId: string
  pickId: string
  /** Made by the page, so that a repeated call adds nothing. */
  id: string
  text: string
}
