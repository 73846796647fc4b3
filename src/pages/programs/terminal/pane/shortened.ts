/** What agent programs show in place of a long text: "[Pasted text #1 +20 lines]". */
const SHORTENED = /\[(?:Pasted|\.{3}Truncated)\s[^\]]+\]/i

/** What stands in an input box, by its screen and by the keys of the user; nothing when neither has all of it. */
export const wholeDraft = (shown: string, typed: string): string | undefined =>
  SHORTENED.test(shown) ? typed || undefined : shown || typed
