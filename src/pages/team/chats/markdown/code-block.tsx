import { useEffect, useState } from 'react'
import { Button, tip } from '#pages/kit/ui'
import { inWrittenOrder } from '#shared/base'
import { inPieces } from './long-text.tsx'

const COPIED_MS = 1200

export function CodeBlock({ lang, text }: { lang: string; text: string }) {
  const [copied, setCopied] = useState(false)

  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(setCopied, COPIED_MS, false)
    return () => clearTimeout(timer)
  }, [copied])

  const copy = () =>
    yelto.clipboardWrite(text).then(
      () => setCopied(true),
      // The button keeps its name: nothing was copied.
      () => {},
    )

  return (
    <figure className="md-code">
      <figcaption>
        <span>{lang || 'код'}</span>
        <Button kind="quiet" size="small" onClick={copy} {...tip('Скопировать')}>
          {copied ? 'Скопировано' : 'Копировать'}
        </Button>
      </figcaption>
      <pre>{inPieces(inWrittenOrder(text))}</pre>
    </figure>
  )
}
