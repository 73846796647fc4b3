/** The elements of a document as they are drawn, shadow roots included. It must not refer to anything outside itself. */
export function composedTree(first: number) {
  const HOSTS = /^(?:article|aside|blockquote|body|div|footer|h[1-6]|header|main|nav|p|section|span)$/
  /** Shadow roots that scripts cannot see: the driver hands them in. */
  const closed = new WeakMap<Element, ShadowRoot>()
  const asked = new WeakSet<Element>()
  const suspects: Element[] = []
  const elements = new Map<number, WeakRef<Element>>()
  const numbers = new WeakMap<Element, number>()
  let last = first

  const rootOf = (element: Element) => element.shadowRoot ?? closed.get(element)

  /** An element that has a size though nothing is in it may hold a closed shadow root, and so may any custom one. */
  function suspect(element: Element) {
    if (asked.has(element)) return
    const isCustom = element.localName.includes('-')
    if (!isCustom && (element.firstChild || !HOSTS.test(element.localName))) return
    if (!isCustom && !(element as HTMLElement).offsetHeight) return
    suspects.push(element)
  }

  function childrenOf(element: Element): Iterable<Node> {
    const root = rootOf(element)
    if (root) return root.childNodes
    const assigned = element.localName === 'slot' ? (element as HTMLSlotElement).assignedNodes() : []
    return assigned.length > 0 ? assigned : element.childNodes
  }

  function slotOf(node: Element): Element | null {
    const root = node.parentElement && closed.get(node.parentElement)
    const slots = root ? [...root.querySelectorAll('slot')] : []
    return node.assignedSlot ?? slots.find((slot) => slot.assignedNodes().includes(node)) ?? null
  }
  const parentOf = (node: Element): Element | null =>
    slotOf(node) ?? node.parentElement ?? (node.getRootNode() as Partial<ShadowRoot>).host ?? null

  function isWithin(element: Element | null, outer: Element): boolean {
    for (let each = element; each; each = parentOf(each)) if (each === outer) return true
    return false
  }

  function elementAt(x: number, y: number): Element | null {
    let found = document.elementFromPoint(x, y)
    for (let root = found && rootOf(found); root; root = found && rootOf(found)) {
      const inner = root.elementFromPoint(x, y)
      if (!inner || inner === found || inner.getRootNode() !== root) break
      found = inner
    }
    return found
  }

  /** What the driver itself has put into fields. */
  const given = new WeakMap<Element, string>()

  return {
    given,
    rootOf,
    parentOf,
    childrenOf,
    isWithin,
    elementAt,
    suspect,
    numberOf(element: Element): number {
      const known = numbers.get(element)
      if (known) return known
      numbers.set(element, ++last)
      elements.set(last, new WeakRef(element))
      return last
    },
    /** Nothing once it has left the page. */
    element(number: number): Element | undefined {
      const element = elements.get(number)?.deref()
      return element?.isConnected ? element : undefined
    },
    last: () => last,
    suspects: () => suspects.length,
    takeSuspects(most: number): Element[] {
      const taken = suspects.splice(0).slice(0, most)
      for (const element of taken) asked.add(element)
      return taken
    },
    addRoot: (host: Element, root: ShadowRoot) => void closed.set(host, root),
  }
}

export type ComposedTree = ReturnType<typeof composedTree>
