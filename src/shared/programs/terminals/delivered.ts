/**
 * What became of a text that was given to a pane. The reason is in words for the user. `typed`: it may stand in the input
 * line, and must not come again by itself.
 */
export type Delivered = { ok: true } | { ok: false; reason: string; typed?: true }
