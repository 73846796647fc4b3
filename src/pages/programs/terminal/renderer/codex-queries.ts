import type { Terminal } from '@xterm/xterm'
import type { Ended } from '../support/types.ts'

/** On Windows the answers to these questions end up in Codex's input box. */
export function guardCodexColorQueries(term: Terminal, enabled: boolean): Ended {
  if (!enabled) return { dispose() {} }
  const isQuestion = (data: string): boolean => /^\?(?:;\?)*$/.test(data)
  const isPlain = (params: (number | number[])[]): boolean => params.length <= 1 && (params[0] ?? 0) === 0
  const hooks = [
    term.parser.registerOscHandler(10, isQuestion),
    term.parser.registerOscHandler(11, isQuestion),
    term.parser.registerCsiHandler({ final: 'c' }, isPlain),
    term.parser.registerCsiHandler({ prefix: '>', final: 'c' }, isPlain),
  ]
  return {
    dispose() {
      for (const hook of hooks) hook.dispose()
    },
  }
}
