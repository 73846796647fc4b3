import { join } from 'node:path'
import { untilYes } from '#main/base/timing'
import { messageOf, objectOnly, objectOrEmpty, text } from '#shared/base'
import type { OcrBlock, OcrResult, OcrWord } from '#shared/screenshots'
import { failed, msSince, run } from '../result.ts'
import { PROBE_SCRIPT, RECOGNIZE_SCRIPT } from './scripts.ts'

/** What PowerShell's `-EncodedCommand` takes. */
export const encodeCommand = (script: string): string => Buffer.from(script, 'utf16le').toString('base64')

const runScript = (script: string, options: { signal?: AbortSignal; env?: NodeJS.ProcessEnv }) => {
  const system = process.env.SystemRoot || 'C:\\Windows'
  const program = join(system, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
  return run(program, ['-NoProfile', '-NonInteractive', '-EncodedCommand', encodeCommand(script)], options)
}

/** PowerShell may write a list of one as that one. */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : objectOnly(value) ? [value] : [])

interface ToldBlock extends Omit<OcrBlock, 'words'> {
  words?: unknown
}

/** The script tells the texts of the words: here they get their places in that of the line. */
function blockOf({ words: told, ...line }: ToldBlock): OcrBlock {
  const words: OcrWord[] = []
  let end = 0
  for (const word of listOf(told) as { text: string; x: number; w: number }[]) {
    const start = line.text.indexOf(word.text, end)
    if (start < 0) return line
    end = start + word.text.length
    words.push({ start, end, x: word.x, w: word.w })
  }
  return words.length > 0 ? { ...line, words } : line
}

export function parseWindowsOcrOutput(stdout: string): OcrResult {
  let answer: Record<string, unknown>
  try {
    answer = objectOrEmpty(JSON.parse(stdout.trim()))
  } catch (error) {
    return failed(`не разобрал ответ: ${messageOf(error)}`)
  }
  if (!answer.ok) return failed(text(answer.error))
  return { ok: true, lang: text(answer.lang), blocks: (listOf(answer.blocks) as ToldBlock[]).map(blockOf), ms: 0 }
}

export async function recognize(path: string, signal?: AbortSignal): Promise<OcrResult> {
  const started = performance.now()
  try {
    const output = await runScript(RECOGNIZE_SCRIPT, { signal, env: { ...process.env, YELTO_OCR_PATH: path } })
    return { ...parseWindowsOcrOutput(output), ms: msSince(started) }
  } catch (error) {
    return failed(messageOf(error), msSince(started))
  }
}

export const available = untilYes(() =>
  runScript(PROBE_SCRIPT, {})
    .then((output) => objectOrEmpty(JSON.parse(output.trim())).ok === true)
    .catch(() => false),
)
