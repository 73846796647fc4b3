import { stat } from 'node:fs/promises'
import { objectOrEmpty, recordsOfLines, textOrEmpty } from '#shared/base'
import { readTailText } from '../scan.ts'

const TAIL_BYTES = 262_144

/** As "claude-opus-5-6" or "claude-3-5-sonnet-20241022". */
const MODEL = /^claude-(?:\d+-)*([a-z]+)/

/**
 * The family of the model that last answered in a conversation of Claude Code, which its program takes as a name; nothing
 * while none has. The model itself may have been retired since.
 */
export async function servedClaudeModel(transcript: string): Promise<string | undefined> {
  const tail = await stat(transcript)
    .then(({ size }) => readTailText(transcript, size, TAIL_BYTES))
    .catch(() => undefined)
  const records = recordsOfLines(tail?.text ?? '')
  // What Claude Code says itself, as at a limit, is "<synthetic>"; what came from another program names that one's model.
  const answers = records.filter(({ type, isSidechain }) => type === 'assistant' && isSidechain !== true)
  return answers.flatMap(({ message }) => MODEL.exec(textOrEmpty(objectOrEmpty(message).model))?.[1] ?? []).at(-1)
}
