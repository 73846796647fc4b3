/** What became of a text that was given to a pane. The reason is in words for the user. */
export type Delivered = { ok: true } | { ok: false; reason: string }
