import { escapeRegExp } from '#shared/programs/settings'

/** Such as "/clear" or "/compact": the program answers few of them. */
export const PROGRAM_COMMAND = /^\/[\w:-]+(?=\s|$)/

/** What a shell gets of the text. Agent programs hand it what follows a "!", past their model and its permissions. */
export function shellCommand(text: string, agent = ''): string | undefined {
  if (agent === 'shell') return text
  return text.startsWith('!') ? text.slice(1) : undefined
}

/** What the text makes a pane do at once, without a model that thinks about it first. */
function commandsIn(text: string, agent: string): readonly string[] {
  const given = shellCommand(text, agent)
  // What follows the name is mostly a task for the program's model.
  if (given === undefined) return PROGRAM_COMMAND.exec(text) ?? []
  return given.split(/&&|[;\n]/).flatMap((command) => command.trim() || [])
}

/** No argument may be cut short: who asks for `rm -rf /tmp/a` has not asked for `rm -rf /`. */
const namesCommand = (words: string, command: string): boolean =>
  new RegExp(String.raw`(?<![^\s;&|:!("'«\x60])${escapeRegExp(command)}(?=[.,:!?)"'»\x60]*(?:$|[\s;&|]))`).test(words)

/** Whether all commands of the text stand in what the human has said. */
export const areSaid = (text: string, agent: string, said: readonly string[]): boolean =>
  commandsIn(text, agent).every((command) => said.some((words) => namesCommand(words, command)))
