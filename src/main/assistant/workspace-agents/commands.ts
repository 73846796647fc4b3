import { escapeRegExp } from '#shared/programs/settings'

/** Signs that nobody sees don't reach the input line, so the next letter is its first. */
const UNSEEN_START = /^[\s\p{Cc}\p{Cf}\p{DI}]+/u

/** What a shell gets of the text. Agent programs hand it what follows a "!", past their model and its permissions. */
export function shellCommand(text: string, agent = ''): string | undefined {
  if (agent === 'shell') return text
  const typed = text.replace(UNSEEN_START, '')
  return typed.startsWith('!') ? typed.slice(1) : undefined
}

/** No argument may be cut short: who asks for `rm -rf /tmp/a` has not asked for `rm -rf /`. */
const namesCommand = (words: string, command: string): boolean =>
  new RegExp(String.raw`(?<![^\s;&|:!("'«\x60])${escapeRegExp(command)}(?=[.,:!?)"'»\x60]*(?:$|[\s;&|]))`).test(words)

/** Whether all that a shell would get of the text stands in what the human has said. */
export function areSaid(text: string, agent: string, said: readonly string[]): boolean {
  const commands = (shellCommand(text, agent) ?? '').split(/&&|[;\n]/).flatMap((command) => command.trim() || [])
  return commands.every((command) => said.some((words) => namesCommand(words, command)))
}
