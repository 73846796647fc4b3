/** What we write for a message of which nothing can be carried, such as another program's instructions. */
export const EMPTY_USER_TEXT = '(пустое сообщение)'

/** "/compact", "/model" and the like are settled by the program itself, which records them with their output. */
const LOCAL_COMMAND = /^\s*<(?:command-name|local-command-(?:stdout|stderr|caveat))>/
/** A command that stands for a prompt, whose text follows in a record of its own. */
const PROMPT_COMMAND =
  /^\s*<command-message>.*?<command-name>(.*?)<\/command-name>(?:\s*<command-args>(.*?)<\/command-args>)?/s

/** Whether a recorded user text is none that anybody said to the model. */
export const isLocalCommand = (recorded: unknown): boolean =>
  typeof recorded === 'string' && LOCAL_COMMAND.test(recorded)

/** The command as the user typed it; other contents as they are. */
export function typedCommand(recorded: unknown): unknown {
  const [, name, args = ''] = (typeof recorded === 'string' && PROMPT_COMMAND.exec(recorded)) || []
  return name ? `${name} ${args}`.trim() : recorded
}

/** A longer paste, with the line breaks that belong to its tags. */
const PASTE = /<pasted_content\b[^>]*>\n?([\s\S]*?)\n?<\/pasted_content\b[^>]*>/g

/** A text with its pastes as they were pasted. */
export const unwrapped = (recorded: string): string => recorded.replace(PASTE, '$1')

/** What a task in the background has to tell the model is recorded in the user's name. */
export const isNotification = (recorded: string): boolean => /^\s*<task-notification>/.test(recorded)

/** Claude Code notes so that the user has stopped a turn. */
export const isInterruption = (recorded: string): boolean => recorded.startsWith('[Request interrupted')

const OWN_RECORD =
  /^\s*<(?:(?:command|local-command|bash)-[a-z]+|ide_[a-z_]+|system-reminder|task-notification|(?:agent|teammate|cross-session)-message)[\s>]/

/** Whether Claude Code says this in the user's name. His own words may begin with a tag too, as of the page he builds. */
export const isClaudeRecord = (recorded: string): boolean => OWN_RECORD.test(recorded) || isInterruption(recorded)
