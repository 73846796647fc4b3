/** An agent often writes a function: its result is what he wants. It must not refer to anything outside itself. */
export async function readableValue(this: unknown): Promise<unknown> {
  const LENGTH = 50_000
  const value = await (typeof this === 'function' ? this() : this)
  const seen = new WeakSet<object>()
  function plain(_key: string, part: unknown) {
    if (typeof part === 'bigint') return String(part)
    if (typeof part !== 'object' || part === null) return part
    if (part instanceof Element) return part.outerHTML.slice(0, 500)
    if (part instanceof Node || part === window) return String(part)
    if (seen.has(part)) return '…'
    seen.add(part)
    if (part instanceof Map) return Object.fromEntries(part)
    if (part instanceof Set || part instanceof NodeList || part instanceof HTMLCollection) return [...part]
    if (part instanceof Error) return String(part)
    return part
  }
  const text = JSON.stringify(value, plain)
  if (text === undefined) return null
  return text.length > LENGTH ? `${text.slice(0, LENGTH)}… (всего ${text.length} знаков)` : JSON.parse(text)
}
