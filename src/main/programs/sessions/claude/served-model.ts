import { stat } from 'node:fs/promises'
import { objectOrEmpty, recordsOfLines, textOrEmpty } from '#shared/base'
import { readTailText } from '../scan.ts'

const TAIL_BYTES = 262_144

/** The model that last answered in a conversation of Claude Code; nothing while none has. */
export async function servedClaudeModel(transcript: string): Promise<string | undefined> {
  const tail = await stat(transcript)
    .then(({ size }) => readTailText(transcript, size, TAIL_BYTES))
    .catch(() => undefined)
  const records = recordsOfLines(tail?.text ?? '')
  // What Claude Code says itself, as at a limit, is "<synthetic>"; what came from another program names that one's model.
  const answers = records.filter(({ type, isSidechain }) => type === 'assistant' && isSidechain !== true)
  const models = answers.map(({ message }) => textOrEmpty(objectOrEmpty(message).model))
  return models.findLast((model) => /^claude-[\w.-]+$/.test(model))
}
