import { useLayoutEffect, useRef, useState } from 'react'
import { arrowKeys, itemsOf } from './list-keys.ts'
import { Popover, type PopoverProps } from './popover.tsx'

const moveFocus = arrowKeys({ wrap: true })

/** A popover of rows: the arrow keys go round them. Opened by keyboard, it starts on the first. */
export function ListPopover({ className = '', onKeyDown, children, ...popover }: PopoverProps) {
  const rows = useRef<HTMLDivElement>(null)
  const [byKeyboard] = useState(() => document.activeElement?.matches(':focus-visible'))

  useLayoutEffect(() => {
    if (byKeyboard && rows.current) itemsOf(rows.current)[0]?.focus()
  }, [byKeyboard])

  return (
    <Popover
      {...popover}
      className={`ui-menu ${className}`}
      onKeyDown={(event) => {
        onKeyDown?.(event)
        moveFocus(event)
      }}
    >
      <div ref={rows}>{children}</div>
    </Popover>
  )
}
