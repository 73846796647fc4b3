import type { CommandAnswer } from '#bridge'

/** What a command may refer to. */
export type Snapshot = CommandAnswer<'list'>
