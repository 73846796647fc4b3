import type { MouseEvent, ReactNode } from 'react'
import { tip } from '#pages/kit/ui'
import { openLink } from '#pages/model/browser'

/** Browsers skip spaces and control characters within a scheme. */
const IGNORED = /[\x00-\x20\x7f-\x9f]/g

/** The address, unless following it would run something. */
const safeHref = (href: string): string | undefined =>
  /^(?:javascript|vbscript|data):/i.test(href.replace(IGNORED, '')) ? undefined : href

const stay = (event: MouseEvent) => event.preventDefault()

/** A link that an agent wrote. However it is pressed, the page stays; web addresses open where the settings say. */
export function Link({ href, children }: { href: string; children: ReactNode }) {
  function open(event: MouseEvent) {
    stay(event)
    if (/^https?:\/\//i.test(href)) openLink(href, { invert: event.ctrlKey || event.metaKey })
  }
  return (
    <a href={safeHref(href)} draggable={false} onClick={open} onAuxClick={stay} {...tip(href)}>
      {children}
    </a>
  )
}
