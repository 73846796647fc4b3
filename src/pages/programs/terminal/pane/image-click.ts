import { terminalImageUrl } from '../images/install.ts'
import { openImageLightbox } from '../images/lightbox.tsx'
import type { PaneCore } from './core.ts'

const IMAGE_TITLE = 'Картинка из терминала'

/** A press on a picture in the output opens it. */
export function openImages(core: PaneCore): void {
  const { host, signal, widget } = core
  const { images, term } = widget

  const imageUnder = ({ clientX, clientY, target }: MouseEvent) =>
    target instanceof Node && host.contains(target) ? images.imageAt(clientX, clientY) : undefined

  addEventListener(
    'mousedown',
    (event) => {
      const { button, shiftKey, ctrlKey, altKey, metaKey } = event
      const hit = button === 0 && !shiftKey && !ctrlKey && !altKey && !metaKey ? imageUnder(event) : undefined
      if (!hit) return
      event.preventDefault()
      event.stopImmediatePropagation()
      terminalImageUrl(hit).then(
        (url) => url && openImageLightbox(IMAGE_TITLE, url),
        (error) => console.warn('[terminal] картинка не читается:', error),
      )
    },
    { capture: true, signal },
  )
  host.addEventListener(
    'mousemove',
    (event) => host.classList.toggle('terminal-image-hover', imageUnder(event) !== undefined),
    { signal },
  )
  host.addEventListener(
    'mousedown',
    ({ button, shiftKey }) => {
      // The press belongs to the program, so the widget leaves the selection standing.
      const tracked = term.modes.mouseTrackingMode !== 'none'
      if (button === 0 && !shiftKey && tracked && term.hasSelection()) term.clearSelection()
    },
    { capture: true, signal },
  )
}
