/**
 * Runs in a worker before its own script. A socket to an address that fits the expression goes to `nowhere` instead, and
 * fails there as any other does. Answers what takes another expression. The worker's script could replace every function
 * of the language, so what is needed later is taken now. `base`: the worker's address, which it does not know yet.
 */
export function guardSockets(base: string, nowhere: string, refused: string) {
  const scope = globalThis as unknown as Record<string, (new (...args: unknown[]) => object) | undefined>
  const { apply, construct } = Reflect
  const { exec } = RegExp.prototype
  const readHref = Object.getOwnPropertyDescriptor(URL.prototype, 'href')!.get!
  const [Address, Expression] = [URL, RegExp]
  let expression = new Expression(refused)

  for (const name of ['WebSocket', 'WebSocketStream']) {
    const original = scope[name]
    if (!original) continue
    const guarded = new Proxy(original, {
      // Without this the worker could add traps to Object.prototype, which would be given the original.
      __proto__: null,
      construct(target: typeof original, args: unknown[], newTarget: typeof original) {
        if (args.length > 0) {
          const href = apply(readHref, new Address(args[0] as string, base), [])
          args[0] = apply(exec, expression, [href]) ? nowhere + href : href
        }
        return construct(target, args, newTarget)
      },
    } as ProxyHandler<typeof original>)
    original.prototype.constructor = guarded
    scope[name] = guarded
  }
  return (source: string) => {
    expression = new Expression(source)
  }
}
