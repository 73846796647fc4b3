import { useVirtualizer } from '@tanstack/react-virtual'
import { type ComponentProps, type ReactNode, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { ListHeading } from '#pages/kit/ui'
import type { SessionListRow } from '#shared/programs/conversations'
import { rowKey } from '../rows.ts'
import { GROUP_H, heightOf, layOut, ROW_H1, TITLE_INSET, type TitleBox } from './layout.ts'

/** Drawn beyond both edges, so that quick scrolling shows no gap. */
const OVERSCAN_PX = 480
const MIN_TITLE_WIDTH = 120

interface SessionListProps extends Omit<ComponentProps<'div'>, 'children'> {
  rows: readonly SessionListRow[]
  /** The row that is kept in view; -1 for none. */
  cursor: number
  children(row: SessionListRow, index: number, two: boolean): ReactNode
}

/** Rows under the headings of their groups; only those in view are drawn. */
export function SessionList({ rows, cursor, children, ...rest }: SessionListProps) {
  const box = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const [titleBox, setTitleBox] = useState<TitleBox>()

  useLayoutEffect(() => {
    const element = content.current!
    function measure() {
      const { fontSize, fontFamily } = getComputedStyle(element)
      const width = Math.max(MIN_TITLE_WIDTH, element.clientWidth - TITLE_INSET)
      setTitleBox((last) => (last?.width === width ? last : { width, font: `500 ${fontSize} ${fontFamily}` }))
    }
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])

  const today = new Date().setHours(0, 0, 0, 0)
  const items = useMemo(() => (titleBox ? layOut(rows, titleBox, today) : []), [rows, titleBox, today])
  const list = useVirtualizer({
    count: items.length,
    getScrollElement: () => box.current,
    estimateSize: (index) => heightOf(items[index]!),
    // Another function here is what makes it take the heights anew.
    getItemKey: useCallback((index: number) => rowKey(items[index]!.row), [items]),
    overscan: Math.ceil(OVERSCAN_PX / ROW_H1),
  })

  useLayoutEffect(() => {
    if (cursor >= 0) list.scrollToIndex(cursor)
  }, [list, cursor])

  return (
    <div ref={box} className="sessions-list" {...rest}>
      <div ref={content} style={{ height: list.getTotalSize() }}>
        {list.getVirtualItems().map(({ key, index, start, size }) => {
          const { row, two, group } = items[index]!
          return (
            <div key={key} style={{ top: start, height: size }}>
              {group && (
                <ListHeading style={{ height: GROUP_H }}>
                  {group.label} <span>{group.count}</span>
                </ListHeading>
              )}
              {children(row, index, two)}
            </div>
          )
        })}
      </div>
    </div>
  )
}
