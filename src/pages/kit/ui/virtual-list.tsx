import { defaultRangeExtractor, observeElementOffset, useVirtualizer } from '@tanstack/react-virtual'
import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { nextIndex } from './list-keys.ts'
import './list.css'

/** Rows drawn beyond both edges, so that quick scrolling shows no gap. */
const OVERSCAN = 10

/**
 * For the lists of panes, which are out of sight in another workspace. The library looks once more where the list is
 * when the scrolling has ended: in a list that went out of sight meanwhile that is 0, and it came back empty.
 */
export const observePlace: typeof observeElementOffset = (list, tell) =>
  observeElementOffset(list, (offset, isScrolling) => {
    const isSeen = isScrolling || list.scrollElement?.clientHeight
    tell(isSeen ? offset : (list.scrollOffset ?? offset), isScrolling)
  })

interface VirtualListProps<Item> extends Omit<ComponentProps<'div'>, 'children'> {
  items: readonly Item[]
  keyOf(item: Item): string
  /** What most rows measure, in pixels; each is measured when it is drawn. */
  rowHeight: number
  children(item: Item, index: number): ReactNode
}

/**
 * A list of any length that draws only the rows in view. It scrolls itself and needs a height from its place.
 * Arrows, Home and End move the focus from a row's button to that of another row.
 */
export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const { items, keyOf, rowHeight, children, className = '', ...rest } = props
  const box = useRef<HTMLDivElement>(null)
  /** Stays drawn when it is scrolled away: the focus would go with it. */
  const [focused, setFocused] = useState<string>()
  const focusMoves = useRef(false)
  const here = focused === undefined ? -1 : items.findIndex((item) => keyOf(item) === focused)

  // What was measured belongs to the row, and not to whichever comes to stand in its place. With a new function the library
  // would lay out all rows anew each time that the list scrolls.
  // biome-ignore lint/correctness/useExhaustiveDependencies: an item keeps its key
  const keyAt = useCallback((index: number) => keyOf(items[index]!), [items])
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => box.current,
    estimateSize: () => rowHeight,
    getItemKey: keyAt,
    observeElementOffset: observePlace,
    overscan: OVERSCAN,
    rangeExtractor(range) {
      const shown = defaultRangeExtractor(range)
      return here < 0 || shown.includes(here) ? shown : [...shown, here].sort((a, b) => a - b)
    },
    // A hidden list measures nothing.
    measureElement: (row) => (row as HTMLElement).offsetHeight || rowHeight,
  })

  useLayoutEffect(() => {
    if (focusMoves.current) box.current?.querySelector<HTMLElement>(`[data-index="${here}"] button`)?.focus()
    focusMoves.current = false
  }, [here])

  function onKeyDown(event: KeyboardEvent) {
    if (event.altKey || event.ctrlKey || event.metaKey || event.defaultPrevented) return
    if (!(event.target instanceof HTMLButtonElement)) return
    const next = nextIndex(event.key, here, items.length)
    if (next === undefined) return
    event.preventDefault()
    focusMoves.current = next !== here
    setFocused(keyOf(items[next]!))
  }

  return (
    <div ref={box} className={`ui-virtual ${className}`} {...rest}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only hears the keys of the buttons in it */}
      <div style={{ height: rows.getTotalSize() }} onKeyDown={onKeyDown}>
        {rows.getVirtualItems().map(({ index, start }) => {
          const item = items[index]!
          const key = keyOf(item)
          return (
            <div
              key={key}
              ref={rows.measureElement}
              data-index={index}
              style={{ top: start }}
              onFocusCapture={() => setFocused(key)}
            >
              {children(item, index)}
            </div>
          )
        })}
      </div>
    </div>
  )
}
