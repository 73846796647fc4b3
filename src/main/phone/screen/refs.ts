import type { PhoneNode, PhoneScreen } from '../driver.ts'
import { findAgain } from './same.ts'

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
    const same = findAgain(this.prev, nodes)
    const named = nodes.map((node, at) => {
      const ref = same[at]?.ref
      if (ref) return { ...node, ref }
      this.next += 1
      return { ...node, ref: `e${this.next - 1}` }
    })
    this.prev = named
    this.prevApp = app
    return named
  }

  find(ref: string): PhoneNode | undefined {
    const name = ref.trim().replace(/^ref=/, '')
    const wanted = /^\d+$/.test(name) ? `e${name}` : name
    return this.prev.find((node) => node.ref === wanted)
  }
}
