import type { Outcome, Spot, Trouble } from './messages.ts'
import type { AccessibleNames } from './names.in-page.ts'
import type { ComposedTree } from './tree.in-page.ts'

/** Finds where an element can be clicked, and whether a click really met it. It must not refer to anything outside. */
export function reaching(tree: ComposedTree, names: AccessibleNames) {
  const MOUSE = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'dblclick', 'contextmenu']
  const ALIGNMENTS = ['center', 'end', 'start'] as const
  /** Where to try, as shares of the size: a badge may lie over the middle. */
  const PLACES = [
    [0.5, 0.5],
    [0.2, 0.5],
    [0.8, 0.5],
    [0.5, 0.2],
    [0.5, 0.8],
  ] as const
  /** A page that is not painted gets no animation frames. */
  const FRAME_MS = 40
  /** On a busy machine a frame may take longer. */
  const ANIMATED_FRAME_MS = 500

  let disarm = () => {}
  let verdict: Outcome['click'] = 'none'
  let leaving = false
  let armed: Element | undefined

  function isAnimated(element: Element): boolean {
    for (let each: Element | null = element; each; each = tree.parentOf(each))
      if (each.getAnimations().some(({ playState }) => playState === 'running')) return true
    return false
  }

  /** Without a new frame even an element that is on its way seems to stand still, and an animation begins with the first. */
  const nextFrame = (element: Element) =>
    new Promise<void>((resolve) => {
      const animated = isAnimated(element)
      requestAnimationFrame(() => (animated ? requestAnimationFrame(() => resolve()) : resolve()))
      setTimeout(resolve, animated ? ANIMATED_FRAME_MS : FRAME_MS)
    })

  /** A field may be drawn by its label alone. */
  function drawn(element: Element): Element {
    const { width, height } = element.getBoundingClientRect()
    const label = (element as HTMLInputElement).labels?.[0]
    return label && (width < 2 || height < 2 || getComputedStyle(element).opacity === '0') ? label : element
  }

  const largestBox = (element: Element) =>
    [...element.getClientRects()].sort((a, b) => b.width * b.height - a.width * a.height)[0] ??
    element.getBoundingClientRect()

  const meets = (hit: Element | null, element: Element) =>
    tree.isWithin(hit, element) || (hit?.closest('label') as HTMLLabelElement | null)?.control === element

  function tell(element: Element): string {
    const name = names.nameOf(element) || names.textOf(element, 60)
    const role = names.roleOf(element) || element.localName
    return `${role}${name && ` «${names.cut(name, 60)}»`}`
  }
  /** What covers: not the innermost part, but the piece that was laid over the element. */
  function coverOf(hit: Element, element: Element): Element {
    let cover = hit
    for (let next = tree.parentOf(hit); next && !tree.isWithin(element, next); next = tree.parentOf(next)) cover = next
    return cover
  }

  function look(element: Element): Spot | Trouble {
    if (element.matches(':disabled') || element.ariaDisabled === 'true') return { trouble: 'disabled' }
    const shown = drawn(element)
    const { x, y, width, height } = largestBox(shown)
    if (!shown.checkVisibility({ visibilityProperty: true }) || width === 0 || height === 0)
      return { trouble: 'hidden' }
    let cover: Element | null = null
    let around: Spot | undefined
    for (const [across, down] of PLACES) {
      const spot = { x: x + width * across, y: y + height * down }
      if (spot.x < 0 || spot.y < 0 || spot.x >= innerWidth || spot.y >= innerHeight) continue
      const hit = tree.elementAt(spot.x, spot.y)
      if (meets(hit, element) || meets(hit, shown)) return spot
      if (hit && tree.isWithin(element, hit)) around ??= spot
      else cover ??= hit
    }
    if (around && !cover) return { trouble: 'asleep', at: around }
    return cover ? { trouble: 'covered', by: tell(coverOf(cover, shown)) } : { trouble: 'hidden' }
  }

  /** Where the document of a frame begins. */
  function insideOf(frame: HTMLElement) {
    const box = frame.getBoundingClientRect()
    const { paddingLeft, paddingTop } = getComputedStyle(frame)
    const scale = frame.offsetWidth ? box.width / frame.offsetWidth : 1
    return {
      x: box.x + (frame.clientLeft + Number.parseFloat(paddingLeft)) * scale,
      y: box.y + (frame.clientTop + Number.parseFloat(paddingTop)) * scale,
      scale,
    }
  }

  const isInView = (element: Element) => {
    const { top, left, bottom, right } = largestBox(element)
    return top >= 0 && left >= 0 && bottom <= innerHeight && right <= innerWidth
  }

  // Newer than the types of the DOM.
  const { navigation } = globalThis as unknown as { navigation: EventTarget }
  interface Navigation extends Event {
    destination: { sameDocument: boolean }
    downloadRequest: string | null
  }
  /** From now on it is noted when the document is left. */
  function watchLeaving(): () => void {
    leaving = false
    const note = (event: Event) => {
      const { destination, downloadRequest } = event as Navigation
      leaving ||= !destination.sameDocument && downloadRequest === null
    }
    navigation.addEventListener('navigate', note)
    return () => navigation.removeEventListener('navigate', note)
  }

  /** From now on a click that would meet something else is kept from the page. Without an element none is. */
  function arm(number?: number) {
    disarm()
    verdict = 'none'
    const element = number ? tree.element(number) : undefined
    armed = element
    function judge(event: Event) {
      if (!event.isTrusted || !element) return
      const { clientX, clientY } = event as MouseEvent
      const hit = tree.elementAt(clientX, clientY)
      if (verdict === 'none') verdict = meets(hit, element) || meets(hit, drawn(element)) ? 'hit' : 'missed'
      if (verdict !== 'missed') return
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    for (const type of MOUSE) addEventListener(type, judge, { capture: true })
    const stop = watchLeaving()
    disarm = () => {
      stop()
      for (const type of MOUSE) removeEventListener(type, judge, { capture: true })
    }
  }

  return {
    look(number: number): Spot | Trouble {
      const element = tree.element(number)
      return element ? look(element) : { trouble: 'stale' }
    },
    isThere: (number: number) => tree.element(number) !== undefined,
    isShown: (number: number) =>
      tree.element(number)?.checkVisibility({ visibilityProperty: true, opacityProperty: true }) ?? false,

    /** Waits at most `ms` until the element can be reached and stands still. `forClick`: and arms it. */
    async reach(number: number, ms: number, forClick: boolean): Promise<Spot | Trouble> {
      const end = performance.now() + ms
      for (let turn = 0; ; turn++) {
        const element = tree.element(number)
        if (!element) return { trouble: 'stale' }
        const shown = drawn(element)
        const [block] = ALIGNMENTS.slice(turn % ALIGNMENTS.length)
        if (turn > 0 || !isInView(shown)) shown.scrollIntoView({ block, inline: 'center', behavior: 'instant' })
        const before = largestBox(shown)
        await nextFrame(shown)
        const after = largestBox(shown)
        const found = look(element)
        const stands = Math.abs(before.x - after.x) < 1 && Math.abs(before.y - after.y) < 1
        if ('x' in found && stands) {
          if (forClick) arm(number)
          return found
        }
        const isAsleep = 'trouble' in found && found.trouble === 'asleep'
        if (performance.now() > end || isAsleep) return 'x' in found ? { trouble: 'hidden' } : found
      }
    },

    /** For the element in which a frame lies: whether a point of the frame is free, and where it is in this document. */
    throughFrame(number: number, inner: Spot): Spot | Trouble {
      const frame = tree.element(number) as HTMLElement | undefined
      if (!frame) return { trouble: 'stale' }
      const { x, y, scale } = insideOf(frame)
      const spot = { x: x + inner.x * scale, y: y + inner.y * scale }
      const hit = tree.elementAt(spot.x, spot.y)
      if (hit === frame) return spot
      return hit ? { trouble: 'covered', by: tell(coverOf(hit, frame)) } : { trouble: 'hidden' }
    },
    /** The element at a point; `inner`: where the point is in the frame that the element is. */
    at(spot: Spot): { number: number; inner?: Spot } | undefined {
      const hit = tree.elementAt(spot.x, spot.y)
      if (!hit) return undefined
      const number = tree.numberOf(hit)
      if (!/^i?frame$/.test(hit.localName)) return { number }
      const { x, y, scale } = insideOf(hit as HTMLElement)
      return { number, inner: { x: (spot.x - x) / scale, y: (spot.y - y) / scale } }
    },

    arm,
    /** After the page has had the time to answer. */
    async outcome(): Promise<Outcome> {
      await new Promise((resolve) => setTimeout(resolve))
      disarm()
      // A page may keep all events from later listeners such as ours.
      if (verdict === 'none' && armed && parent === window && 'x' in look(armed)) verdict = 'hit'
      return { click: verdict, leaving, title: document.title }
    },

    /** By so many pixels, in the innermost part that can scroll there. Answers whether anything moved. */
    scroll(x: number, y: number, number?: number): boolean {
      const middle = () => tree.elementAt(innerWidth / 2, innerHeight / 2)
      const start = number ? tree.element(number) : (middle() ?? document.body)
      for (let each = start ?? null; each; each = tree.parentOf(each)) {
        const { overflowX, overflowY } = getComputedStyle(each)
        const isPage = each === document.scrollingElement
        if (!isPage && !/auto|scroll/.test(x ? overflowX : overflowY)) continue
        const { scrollLeft, scrollTop } = each
        each.scrollBy({ left: x, top: y, behavior: 'instant' })
        if (each.scrollLeft !== scrollLeft || each.scrollTop !== scrollTop) return true
      }
      return false
    },
  }
}

export type Reaching = ReturnType<typeof reaching>
