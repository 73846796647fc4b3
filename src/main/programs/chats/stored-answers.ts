import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { profileEnv } from '#main/base/platform'
import { sessionRegistry } from '#main/programs/sessions'
import type { ChatMeta } from '#shared/programs/chats'

const PIECE_LENGTH = 500
/** Searched in one go: a few milliseconds of the process. */
const BLOCK = 128 * 1024
/** Of the file's end, where they nearly always are. */
const ENDS = [1024 * 1024, 16 * 1024 * 1024]

/** As the programs' files have it, which may have cut off blanks around it. */
const pieceOf = (text: string): string => JSON.stringify(text.trim()).slice(1, -1).slice(0, PIECE_LENGTH)

async function lacks(path: string, answers: readonly string[]): Promise<boolean> {
  const missing = new Set(answers.map(pieceOf))
  const { size } = await stat(path)
  for (const start of new Set([...ENDS.map((end) => Math.max(0, size - end)), 0])) {
    let before = ''
    for await (const block of createReadStream(path, { start, encoding: 'utf8', highWaterMark: BLOCK })) {
      const text = before + block
      for (const piece of missing) if (text.includes(piece)) missing.delete(piece)
      if (missing.size === 0) return false
      before = text.slice(-PIECE_LENGTH)
    }
  }
  return missing.size > 0
}

/**
 * Whether the program's session lacks any of these answers, so that the agent would not know of them after its next start. The
 * program says nothing when a full disk takes no more of them, when a power cut costs the last ones, or when its user has told it
 * to store none. OpenCode gives no answer that it can't store.
 */
export async function lacksAnswers(
  { engine, nativeSessionId: id, cwd }: Pick<ChatMeta, 'engine' | 'nativeSessionId' | 'cwd'>,
  answers: readonly string[],
  env: Readonly<Record<string, string>> = {},
): Promise<boolean> {
  if (!id || answers.length === 0) return false
  try {
    const path = await sessionRegistry.locateForPane(engine, id, { cwd, env: { ...profileEnv(), ...env } })
    return path !== undefined && (await lacks(path, answers))
  } catch {
    return false // what can't be read is for the program to complain of
  }
}
