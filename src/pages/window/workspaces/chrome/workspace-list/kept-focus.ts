import { type FocusEvent, useLayoutEffect, useRef } from 'react'

export const ROW = '.ws-row, .pane-row'
const OPENERS = '.ws-open, .pane-row-open'

/** When a row goes with the focus in it, closed, archived or deleted, the one that takes its place gets the focus. */
export function useKeptFocus() {
  const list = useRef<HTMLDivElement>(null)
  const last = useRef<{ element: Element; index: number }>(undefined)

  useLayoutEffect(() => {
    if (!last.current || last.current.element.isConnected) return
    const { index } = last.current
    last.current = undefined
    if (document.activeElement !== document.body) return
    const rows = list.current?.querySelectorAll<HTMLElement>(OPENERS) ?? []
    rows[Math.min(index, rows.length - 1)]?.focus()
  })

  return {
    ref: list,
    onFocus({ target, currentTarget }: FocusEvent) {
      const row = target.closest(ROW)
      const index = row ? [...currentTarget.querySelectorAll(ROW)].indexOf(row) : -1
      last.current = index < 0 ? undefined : { element: target, index }
    },
  }
}
