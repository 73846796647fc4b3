import type { Yelto } from './types.ts'

/** The members of the page's object that hold a value; all others are functions. */
const VALUES = ['platform', 'windowsBuild', 'uiScaleInitial']

function refuse(name: string): Promise<never> {
  const refusal = Promise.reject<never>(new Error(`The test serves no ${name}`))
  refusal.catch(() => {})
  return refusal
}

/** For tests: a page's object with only some members. What it lacks can be called, and refuses. */
export const quietBridge = (members: Partial<Yelto>): Yelto =>
  new Proxy(members, {
    get(_, name) {
      if (name in members || typeof name === 'symbol' || VALUES.includes(name)) return Reflect.get(members, name)
      return () => (/^on[A-Z]/.test(name) ? () => {} : refuse(name))
    },
  }) as Yelto
