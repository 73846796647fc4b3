/**
 * What became of a text that was given to a pane. The reason is in words for the user. `typed`: it may stand in the input
 * line, and must not come again by itself.
 */
export type Delivered = { ok: true } | { ok: false; reason: string; typed?: true }

/** What was typed into a pane whose program can't take it yet. */
export interface TypedState {
  draft: string
  /** How much of the draft stands behind the cursor. */
  behind?: number
  /** Lines sent with Enter, oldest first. */
  submitted: string[]
  /** Some of it was typed for an agent: a shell would run it as commands. */
  forAgent?: boolean
}

/** The same without a view that holds it. All windows know it, and it outlives them. */
export interface LeftInput {
  typed: TypedState
  /** When its last line was sent. */
  at: number
  /** It comes behind what a view of the pane holds. Left out, a view has left it, and it goes first. */
  isLater?: boolean
}

/** What the user has typed into a pane's agent program and not sent. */
export interface PaneDraft {
  /** As far as his keys tell. */
  text: string
  /** He has recalled or rearranged it: how it reads now, only the screen tells. */
  onScreen: boolean
}
