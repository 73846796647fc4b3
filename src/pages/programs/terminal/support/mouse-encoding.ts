import type { Terminal } from '@xterm/xterm'
import type { Ended } from './types.ts'

/** The private mode in which a program gets mouse reports with decimal numbers. */
const SGR_MOUSE = 1006

/** Follows which form of mouse reports the program asked for; the widget doesn't tell. */
export function trackTerminalMouseEncoding(term: Terminal): Ended & { readonly sgr: boolean } {
  let sgr = false
  const follow = (params: (number | number[])[], on: boolean): boolean => {
    if (params.includes(SGR_MOUSE)) sgr = on
    return false
  }
  const hooks = [
    term.parser.registerCsiHandler({ prefix: '?', final: 'h' }, (params) => follow(params, true)),
    term.parser.registerCsiHandler({ prefix: '?', final: 'l' }, (params) => follow(params, false)),
    term.parser.registerEscHandler({ final: 'c' }, () => {
      sgr = false
      return false
    }),
  ]
  return {
    get sgr() {
      return sgr
    },
    dispose() {
      for (const hook of hooks) hook.dispose()
    },
  }
}
