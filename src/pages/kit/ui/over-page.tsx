import type { ReactNode } from 'react'
import { createRoot } from 'react-dom/client'

/** Shows something above the page that no view owns: a menu of the output, a viewer. Returns what closes it. */
export function showOverPage(draw: (close: () => void) => ReactNode): () => void {
  const root = createRoot(document.createElement('div'))
  let open = true
  const close = (): void => {
    if (!open) return
    open = false
    root.unmount()
  }
  root.render(draw(close))
  return close
}
