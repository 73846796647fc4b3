const OUTDATED = 'В этой версии приложения такого действия нет. Обновите приложение.'

type Bridge = typeof yelto

function refuse(): Promise<never> {
  const refusal = Promise.reject<never>(new Error(OUTDATED))
  // A caller that doesn't wait for the answer must cause no "unhandled rejection".
  refusal.catch(() => {})
  return refusal
}

/** Whether the application has the member: a replacement page may be newer than the application. */
export const knows = (member: keyof Bridge): boolean => member in yelto

/** Gives the page's object what the application doesn't have: events that never come, and requests that are refused. */
export function completeBridge(): void {
  const missing = (name: string) => (/^on[A-Z]/.test(name) ? () => () => {} : refuse)
  globalThis.yelto = new Proxy(yelto, {
    get: (members, name) => (name in members || typeof name === 'symbol' ? Reflect.get(members, name) : missing(name)),
  })
}
