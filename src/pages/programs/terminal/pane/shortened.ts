import { showsShortened } from '#shared/programs/terminals'

/** What stands in an input box, by its screen and by the keys of the user; nothing when neither has all of it. */
export const wholeDraft = (shown: string, typed: string): string | undefined =>
  showsShortened(shown) ? typed || undefined : shown || typed
