import type { PhoneNode, PhoneScreen } from '../driver.ts'
import { center } from './nodes.ts'

/** An element that has moved less is taken for the same one, even without a name. */
const CELL = 24

const identityOf = ({ role, id = '', label }: PhoneNode) => [role, id, label].join('\0')

function placeOf(node: PhoneNode): string {
  const { x, y } = center(node)
  return [identityOf(node), Math.round(x / CELL), Math.round(y / CELL)].join('\0')
}

/** Gives elements the short names by which an agent speaks of them, and the same name again in the next snapshot. */
export class RefTable {
  private next = 1
  private prev: PhoneNode[] = []
  private prevApp = ''
  /** How often the names have begun anew: "e3" of one app is another element in the next. */
  series = 0

  assign({ app, nodes }: PhoneScreen): PhoneNode[] {
    if (app !== this.prevApp) {
      this.next = 1
      this.prev = []
      this.series += 1
    }
    const inPlace = new Map(this.prev.map((node) => [placeOf(node), node.ref]))
    const alike = new Map<string, string[]>()
    for (const node of this.prev) {
      const key = identityOf(node)
      const refs = alike.get(key)
      if (refs) refs.push(node.ref)
      else alike.set(key, [node.ref])
    }

    const taken = new Set<string>()
    const take = (ref = '') => {
      if (taken.has(ref)) return ''
      if (ref) taken.add(ref)
      return ref
    }
    // An element that has stayed in its place keeps its name before others may inherit it.
    const named = nodes.map((node) => ({ ...node, ref: take(inPlace.get(placeOf(node))) }))
    for (const node of named) {
      if (!node.ref && (node.label || node.id)) {
        node.ref = take(alike.get(identityOf(node))?.find((ref) => !taken.has(ref)))
      }
    }
    for (const node of named) {
      if (node.ref) continue
      node.ref = `e${this.next}`
      this.next += 1
    }
    this.prev = named
    this.prevApp = app
    return named
  }

  /** The elements of the last snapshot. */
  last(): readonly PhoneNode[] {
    return this.prev
  }

  find(ref: string): PhoneNode | undefined {
    const name = ref.trim().replace(/^ref=/, '')
    const wanted = /^\d+$/.test(name) ? `e${name}` : name
    return this.prev.find((node) => node.ref === wanted)
  }
}
