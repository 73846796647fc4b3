// What the window layer and the page of a dialog window tell each other.

/** The page posts `[name, ...arguments]` as JSON here; the answer is the call's result. */
export const DIALOG_CALL_PATH = '/.dialog'

/** Longer than the pause between the clicks of somebody who clicks quickly, or the keys of somebody who types. */
export const REST_MS = 1000

export interface BoxView {
  kind: 'box'
  type: 'info' | 'warning' | 'error' | 'question'
  title: string
  message: string
  detail?: string
  buttons: string[]
  defaultButton: number
  cancelButton: number
  /** No button has the focus, and all wait until keys and mouse have rested. */
  careful?: true
  /** A careful one that has the keyboard at once. */
  follows?: true
  /** A field for one line of text, with what stands in it at first. */
  input?: string
}

export interface ChooserView {
  kind: 'chooser'
  title: string
  /** A folder is chosen, not a file. */
  folders: boolean
  /** Names the kinds of files that are shown. */
  filterName: string
  places: Place[]
  first: Listing
  /** A file is saved into the chosen folder, at first under this name. */
  saveName?: string
  /** It opens by itself and leaves the keyboard where it is. */
  careful?: true
}

export interface Place {
  kind: 'home' | 'folder' | 'disk'
  name: string
  path: string
}

export interface FolderEntry {
  name: string
  path: string
  folder: boolean
}

/** What a folder holds: folders first, each kind by name, hidden entries included. */
export interface Listing {
  folder: string
  parent?: string
  entries: FolderEntry[]
  /** Why the folder could not be read. */
  error?: string
}

export interface DialogResult {
  button?: number
  /** What was typed into the field, or the path that was chosen. */
  text?: string
  /** Of the file that is saved into the chosen folder. */
  name?: string
}

export interface ChooserCalls {
  /** `path` as it was typed, relative to the folder `from`. A file comes back where files are chosen. */
  open(from: string, path: string): Listing | { file: string }
  create(from: string, name: string): { path: string } | { error: string }
}

export interface DialogCalls extends ChooserCalls {
  view(): BoxView | ChooserView
  /** The page stands. With a height, the window is made to fit it. */
  ready(look: { background: string; height?: number }): void
  /** An empty result is "cancelled". */
  close(result: DialogResult): void
}

/** Calls as the main process serves them. */
export type Served<Calls> = {
  [Name in keyof Calls]: Calls[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Result | Promise<Result>
    : never
}
