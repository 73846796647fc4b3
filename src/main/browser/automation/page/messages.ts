// What the driver's script in a web page answers.

export interface Outline {
  lines: string[]
  /** How many more there are. */
  omitted: number
  /** Frames of the page: after which line, how deep, and which element. */
  frames: { after: number; depth: number; number: number }[]
  /** Elements that may hold a shadow root which scripts cannot see. */
  suspects: number
  /** The newest number of an element. */
  last: number
}

/** Why an element cannot be used. `by`: what lies over it. */
export type Trouble =
  | { trouble: 'stale' | 'hidden' | 'disabled' | 'covered' | 'readonly' | 'no-field'; by?: string }
  /** The mouse meets only what the element lies in: it may come alive there, as the buttons of a row do. */
  | { trouble: 'asleep'; at: Spot; by?: undefined }

/** In pixels of the frame. */
export type Spot = { x: number; y: number }

export interface Outcome {
  /** "none": the frame has not seen the click at all. */
  click: 'hit' | 'missed' | 'none'
  /** The document is being left for another one. */
  leaving: boolean
  title: string
}

export interface FieldValue {
  /** What stands in the field now; nothing for a secret. */
  value: string
  /** The page has taken nothing of it. */
  refused: boolean
}

/** An element with a text, and what is written around it. */
export interface FoundText {
  number: number
  around: string
}

export interface FoundTarget {
  role: string
  name: string
  number: number
}

export interface FoundTargets extends Omit<Outline, 'lines' | 'omitted' | 'frames'> {
  /** In the order of the page; frames stand among them. */
  found: (FoundTarget | { frame: number })[]
}
