import { type RefObject, useLayoutEffect, useState } from 'react'

/** Three columns, two or one. */
export type Columns = 3 | 2 | 1

const columnsIn = (width: number): Columns => (width > 1100 ? 3 : width > 760 ? 2 : 1)

/** How many columns an element has room for. The community's dock may take a part of the window. */
export function useColumns(area: RefObject<HTMLElement | null>): Columns {
  const [columns, setColumns] = useState<Columns>(3)
  useLayoutEffect(() => {
    const element = area.current
    if (!element) return
    const measure = () => element.offsetWidth > 0 && setColumns(columnsIn(element.offsetWidth))
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [area])
  return columns
}
