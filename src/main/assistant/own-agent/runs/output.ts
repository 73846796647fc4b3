import { type Provider, saidIn } from '#main/programs/one-shot'
import { textOrEmpty } from '#shared/base'
import type { AgentRunStep } from '../agent-run.ts'
import { toolStep } from './describe-call.ts'

/** What one line of a program's output says. */
interface ParsedLine {
  steps: AgentRunStep[]
  /** The final answer, as far as the program has told. */
  result?: string
  /** The program itself calls its run a failure. */
  failed: boolean
}

export const NO_TURNS_LEFT = 'агент использовал все ходы — их число задано в настройках YeltoAgent'

/** For the lines of one run, in their order. */
export function lineParser(engine: Provider) {
  /** Codex tells of a call when it begins and again when it has ended. */
  const told = new Set<string>()

  return (line: string): ParsedLine => {
    const { parts, result, failure } = saidIn(engine, line)
    const steps = parts.flatMap((part): AgentRunStep[] => {
      if ('text' in part) return part.text.trim() ? [{ kind: 'text', text: part.text.trim() }] : []
      const id = textOrEmpty(part.call.id)
      if (id && told.has(id)) return []
      told.add(id)
      return [toolStep(part.tool, part.call)]
    })
    return { steps, result: failure === 'error_max_turns' ? NO_TURNS_LEFT : result, failed: failure !== undefined }
  }
}
