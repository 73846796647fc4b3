import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { numberOnly, objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { readTailText } from '../scan.ts'

const TAIL_BYTES = 262_144

export interface CodexPrompt {
  sessionId: string
  text: string
  at: number
}

/** What was last asked in the sessions of a home, the latest at the end. Codex notes it at once, unless the user forbids that. */
export async function recentCodexPrompts(home: string): Promise<CodexPrompt[]> {
  const path = join(home, 'history.jsonl')
  const size = await stat(path).then(
    (file) => file.size,
    () => 0,
  )
  if (size === 0) return []
  const { text } = await readTailText(path, size, TAIL_BYTES)
  return text.split('\n').flatMap((line) => {
    const { session_id, ts, text } = objectOrEmpty(parsedOrNothing(line))
    const [sessionId, prompt, seconds] = [textOrEmpty(session_id), textOrEmpty(text), numberOnly(ts)]
    return sessionId && prompt && seconds ? { sessionId, text: prompt, at: seconds * 1000 } : []
  })
}
