// What passes between the three sides of a surface: the window's page, the main process, and the frames of the web page.

import type { KeyPress, Rect } from '../../types.ts'
import type { WebHit, WebMenuItem } from '../../web-types.ts'

/** In pixels of the window's page, from the surface's corner. */
export interface Point {
  x: number
  y: number
}

export interface KeyInput extends KeyPress {
  type: 'down' | 'up'
  keyCode: number
  location: number
  /** What the key types. */
  text: string
}

export interface MouseInput extends Point {
  type: 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel'
  /** As in MouseEvent. */
  button: number
  buttons: number
  clickCount: number
  modifiers: number
  deltaX?: number
  deltaY?: number
}

/** From the window's page. */
export type HumanInput =
  | { mouse: MouseInput }
  | { key: KeyInput }
  | { insert: string }
  | { compose: string }
  | { focused: boolean }
  | { drop: Point & { text: string; files: number } }

export interface PickerOption {
  label: string
  group: string
  disabled: boolean
}

/** A control whose pop-up the picture lacks. The window opens one of its own kind in its place. */
export type Picker = { place: Rect; value: string } & (
  | { type: 'select'; options: PickerOption[] }
  | { type: 'date' | 'time' | 'datetime-local' | 'month' | 'week' | 'color'; min: string; max: string }
)

/** From a frame of the web page. Its places count from the pointer unless they are the main frame's. */
export type FrameReport =
  | { hover: { cursor: string; title: string } }
  | { menu: Omit<WebHit, 'x' | 'y'> }
  | { picker: Picker }
  | { go: 'goBack' | 'goForward' }
  /** When a key was sent that has reached it: a frame that has gone can't be asked for its `ReadKeys`. */
  | { read: number }

/** What the main process may call in the window's page, for one surface. */
export interface Display {
  /** Without a place it is hidden. */
  place(place: Rect | undefined): void
  remove(): void
  focus(on: boolean): void
  hover(cursor: string, title: string): void
  menu(items: readonly WebMenuItem[], at: Point): Promise<number | undefined>
  /** The chosen value; for a list, the option's index. */
  pick(picker: Picker): Promise<string | undefined>
  /** How many files were chosen; they stand in `files`, as dropped ones do. */
  chooseFiles(multiple: boolean, accept: string): Promise<number>
  /** How many levels the first file lies below the folder's place; 0 without one. All its files stand in `files`. */
  chooseFolder(): Promise<number>
  files: File[]
}

/** Times in milliseconds since 1970. */
export interface ReadKeys {
  /** Of the frame's document. */
  since: number
  /** When the last keys that reached it were sent. */
  times: number[]
  /** The last key that stands for nothing. */
  mark: { number: number; at: number }
}

/** What the main process may call in a frame of the web page. */
export interface FrameTools {
  readKeys(): ReadKeys
  /** The focus is in a text of this frame. */
  isWriting(): boolean
  picked(value: string): void
  /** The element that was last clicked with the right button. */
  clicked(): unknown
  /** Of the image that was last clicked with the right button, in base64; empty when the page may not read it. */
  imagePng(): string
}

export interface FrameFinder {
  /** Marks all matches and answers their number. */
  search(text: string): number
  /** −1 for none. */
  choose(index: number): void
  stop(keepSelection: boolean): void
}
