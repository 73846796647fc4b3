import { objectOrEmpty } from '#shared/base'
import { blocksTextStart, type CanonMessage } from '#shared/programs/canon'

const SUMMARY_START = 'This session is being continued from a previous conversation'
/** Enough of a message to tell its kind. */
const START_CHARS = 200

/** Codex adds these as messages of the user. */
export const CODEX_INJECTED =
  /^\s*(?:# AGENTS\.md instructions|<environment_context>|<user_instructions>|<INSTRUCTIONS>|<permissions|<skills|<turn_aborted>)/
/** Claude Code records its own commands, such as the one that ends it, as messages of the user. */
const COMMAND_ECHO = /^\s*<(?:command-name|command-message|local-command-\w+)>/

export const firstRawRecord = ({ origin }: CanonMessage) => objectOrEmpty(origin.raw?.[0])

/** What Claude Code puts in the place of a history that it has compacted. */
export function isCompactSummary(message: CanonMessage | undefined): boolean {
  if (message?.role !== 'user') return false
  const first = message.blocks.find((block) => block.type === 'text')
  return !!firstRawRecord(message).isCompactSummary || !!first?.text.trimStart().startsWith(SUMMARY_START)
}

/** A part of the conversation itself, and not what a program notes when it is merely opened and closed. */
export function isRealMessage(message: CanonMessage): boolean {
  const { role, blocks } = message
  if (role !== 'user') return role !== 'system'
  if (isCompactSummary(message)) return false
  const start = blocksTextStart(blocks, START_CHARS)
  return !CODEX_INJECTED.test(start) && !COMMAND_ECHO.test(start)
}
