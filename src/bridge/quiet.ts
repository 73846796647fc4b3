import type { Yelto } from './types.ts'

/** The members of the page's object that hold a value; all others are functions. */
const VALUES = ['platform', 'windowsBuild', 'uiScaleInitial']

function refuse(name: string): Promise<never> {
  const refusal = Promise.reject<never>(new Error(`The test serves no ${name}`))
  refusal.catch(() => {})
  return refusal
}

/**
 * For tests: a page's object with only some members. What it lacks can be called, and refuses. Only terminals are at rest
 * unless a test says otherwise: where that can't be told, each end of a pane is preceded by a question.
 */
export function quietBridge(members: Partial<Yelto>): Yelto {
  const served: Partial<Yelto> = { ptyJob: async () => '', ...members }
  return new Proxy(served, {
    get(_, name) {
      if (name in served || typeof name === 'symbol' || VALUES.includes(name)) return Reflect.get(served, name)
      return () => (/^on[A-Z]/.test(name) ? () => {} : refuse(name))
    },
  }) as Yelto
}
