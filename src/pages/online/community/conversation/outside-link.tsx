import type { MouseEvent, ReactNode } from 'react'

/** Strangers name these addresses: they open in the system's browser, and the page stays. */
export function OutsideLink({ href, children }: { href: string | undefined; children: ReactNode }) {
  function open(event: MouseEvent) {
    event.preventDefault()
    if (href && event.button < 2) void yelto.openExternal(href)
  }
  return (
    <a href={href} target="_blank" rel="noreferrer noopener" draggable={false} onClick={open} onAuxClick={open}>
      {children}
    </a>
  )
}
