import { foldSpaces, objectOrEmpty, recordsOfLines, textOnly, textOrEmpty } from '#shared/base'
import type { Provider } from './run.ts'

// What a one-shot run of an agent program has printed. It may print anything, and lines that are not JSON.

const DETAIL_LENGTH = 300
const ACCESS_DISABLED = 'your organization has disabled claude subscription access for claude code'

function claudeAnswer(stdout: string): string {
  let result = ''
  const texts: string[] = []
  for (const line of recordsOfLines(stdout)) {
    if (line.type === 'result') result = textOnly(line.result) ?? result
    const { content } = objectOrEmpty(line.type === 'assistant' && line.message)
    if (!Array.isArray(content)) continue
    for (const { type, text } of content.map(objectOrEmpty)) if (type === 'text') texts.push(textOrEmpty(text))
  }
  return result || texts.join('\n')
}

function codexAnswer(stdout: string): string {
  return recordsOfLines(stdout)
    .map((line) => ('item' in line ? objectOrEmpty(line.item) : line))
    .filter(({ type, item_type }) => ['agent_message', 'assistant_message'].includes(textOrEmpty(type || item_type)))
    .map(({ text, message, content }) => textOrEmpty(text || message || content))
    .filter((text) => text.trim())
    .join('\n')
}

export const ANSWER_IN: Readonly<Record<Provider, (stdout: string) => string>> = {
  claude: claudeAnswer,
  codex: codexAnswer,
}

/** An older program does not know all options of today. */
export const optionRejected = ({ stdout, stderr }: { stdout: string; stderr: string }): boolean =>
  !stdout.trim() && /unknown option|unrecognized|invalid option|error: option|unexpected argument/i.test(stderr)

export const detailOf = (stderr: string): string | undefined => foldSpaces(stderr).slice(0, DETAIL_LENGTH) || undefined

/** Whether Claude Code says that the user's organisation lets nobody in by subscription. */
export const claudeAccessDisabled = (text: string): boolean =>
  foldSpaces(text.replace(/\x1b\[[0-?]*[ -/]*[@-~]/g, ''))
    .toLowerCase()
    .includes(ACCESS_DISABLED)
