import type { MouseEvent, ReactNode } from 'react'
import { findLinkSpans } from '#pages/kit/links'

interface Props {
  text: string
  paneId: string
}

/** A text whose web addresses can be clicked. The main window opens them: this one knows no browser pane. */
export function NoticeText({ text, paneId }: Props): ReactNode {
  const parts: ReactNode[] = []
  let shown = 0
  for (const { kind, text: url, start, end } of findLinkSpans(text)) {
    if (kind !== 'url') continue
    const open = (event: MouseEvent) => {
      event.preventDefault()
      event.stopPropagation()
      yelto.notifyOpenLink(paneId, url)
    }
    parts.push(
      text.slice(shown, start),
      <a key={start} href={url} title={`Открыть ${url}`} onClick={open} onAuxClick={open}>
        {url}
      </a>,
    )
    shown = end
  }
  return [...parts, text.slice(shown)]
}
