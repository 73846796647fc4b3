import { userMessage } from '#shared/platform'
import { type BrainAnswer, failedAnswer, LATE, STOPPED, TURN_TIMEOUT_MS } from './answer.ts'
import { CODEX_ASKS_NOBODY, codexArgs } from './arguments.ts'
import { type Said, saidIn } from './said.ts'
import { runToEnd, type Start } from './start.ts'

export interface CodexTurn extends Pick<Start, 'cwd' | 'env' | 'signal'> {
  bin: string
  model: string
  effort: string
  prompt: string
}

/** One message to Codex, in a process of its own. */
export async function codexTurn({ bin, model, effort, prompt, ...place }: CodexTurn): Promise<BrainAnswer> {
  let last: Said | undefined
  try {
    const exit = await runToEnd(bin, {
      ...place,
      engine: 'codex',
      args: codexArgs({ settings: [CODEX_ASKS_NOBODY], env: place.env, model, effort }),
      input: prompt,
      timeoutMs: TURN_TIMEOUT_MS,
      onLine(line) {
        const said = saidIn('codex', line)
        if (said.result !== undefined) last = said
      },
    })
    if (place.signal.aborted) return STOPPED
    if (exit.isLate) return LATE
    if (last?.result !== undefined && !last.failure) return { ok: true, text: last.result.trim() }
    return failedAnswer('codex', last?.result || exit.stderr, `Codex завершился с кодом ${exit.code}`)
  } catch (error) {
    return { ok: false, error: userMessage(error) }
  }
}
