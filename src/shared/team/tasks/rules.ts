import { TASK_MODES } from './modes.ts'

const FRAME = /\n\n(YeltoCode task [0-9a-f-]{36}\. .*)$/s

/** Parts a turn of a task into what the agent was asked for and the rules that the task adds to every turn. */
export function withoutRules(prompt: string): { text: string; rules: string } {
  const frame = FRAME.exec(prompt)
  if (!frame) return { text: prompt, rules: '' }
  const text = prompt.slice(0, frame.index)
  const mode = Object.values(TASK_MODES).find(({ instruction }) => text.startsWith(`${instruction}\n\n`))?.instruction
  return { text: mode ? text.slice(mode.length + 2) : text, rules: [mode, frame[1]].filter(Boolean).join('\n\n') }
}
