import { parseCodexLine } from '#main/assistant/own-agent'
import { startProgram } from '#main/programs/chats'
import { messageOf } from '#shared/base'
import { type BrainAnswer, briefly, TURN_TIMEOUT_MS } from './answer.ts'

export interface CodexTurn {
  bin: string
  cwd: string
  model: string
  effort: string
  env: Record<string, string>
  prompt: string
  /** Gets what kills the turn, as soon as it runs. */
  onChild?(kill: () => void): void
  timeoutMs?: number
}

function codexTurnArgs({ model, effort }: Pick<CodexTurn, 'model' | 'effort'>): string[] {
  const known = effort === 'xhigh' || effort === 'max' ? 'high' : effort
  return [
    ...['exec', '--json', '--skip-git-repo-check', '-s', 'read-only', '-c', 'approval_policy="never"'],
    ...(model ? ['-m', model] : []),
    ...(known ? ['-c', `model_reasoning_effort="${known}"`] : []),
    '-',
  ]
}

/** One message to Codex, in a process of its own. */
export async function codexTurn(turn: CodexTurn): Promise<BrainAnswer> {
  const { bin, cwd, env, prompt, onChild, timeoutMs = TURN_TIMEOUT_MS } = turn
  let stopped = false
  let answer: string | undefined
  try {
    const program = startProgram(bin, codexTurnArgs(turn), { cwd, env })
    const kill = () => {
      stopped = true
      program.kill()
    }
    const timer = setTimeout(kill, timeoutMs)
    program.onMessage((record) => {
      answer = parseCodexLine(JSON.stringify(record)).result ?? answer
    })
    onChild?.(kill)
    program.closeInput(prompt)
    const { code, stderr } = await program.exited
    clearTimeout(timer)
    if (stopped) return { ok: false, error: 'остановлено', stopped }
    if (answer !== undefined) return { ok: true, text: answer }
    return { ok: false, error: briefly(stderr) || `Codex завершился с кодом ${code}` }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}
