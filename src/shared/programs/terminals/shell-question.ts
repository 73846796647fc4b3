/**
 * What a start script asks before its shell reads commands: oh-my-zsh whether to update itself, zsh about folders that others
 * may write to, a new zsh and its themes for their settings, ssh about a new server. Behind it stands what the user has typed
 * so far, perhaps in a row of its own.
 */
const CHOICE =
  /(?:[[(]y(?:es)?\/no?(?:\/\S{1,20})?[\])]|\[[yn]\]\?|\bchoice \[\w+\]|keys in parentheses ---)[?:]?[ \t]*(?:\r?\n)?[\p{L}\b ]{0,20}$/iu

/**
 * What loads keys, fetches a repository or starts a service wants to know. Only sudo speaks the user's language. A prompt may
 * name a folder such as "~/password-store".
 */
const SECRET = /(?:(?<![/.-])(?:\bpass(?:word|phrase)\b|парол)(?![/.-])|\benter pin\b|\busername for\b).*:[*\b\s]*$/iu

/** Most shells and agent programs ask for pastes in a frame whenever they read a line. */
export const READS_LINE = '\x1b[?2004h'

/** Whether the start script of a shell asks something in this row: what is typed now would answer it. */
export const shellAsks = (row: string): boolean => CHOICE.test(row) || SECRET.test(row)
