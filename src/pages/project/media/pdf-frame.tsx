import { useEffect, useEffectEvent, useRef } from 'react'
import { baseName } from '#pages/kit/format'
import { LOCAL_FILE_MOST_BYTES } from '#shared/base'

/** The browser's own viewer. It tells the page nothing: neither of a failure nor of a click. */
export function PdfFrame({ src, path, onError }: { src: string; path: string; onError(): void }) {
  const frame = useRef<HTMLIFrameElement>(null)
  const fail = useEffectEvent(onError)

  useEffect(() => {
    let shown = true
    void yelto.fsStat(path).then((facts) => {
      if (shown && (!facts.exists || (facts.size ?? 0) > LOCAL_FILE_MOST_BYTES)) fail()
    })
    return () => {
      shown = false
    }
  }, [path])

  useEffect(() => {
    // A press in the frame shows as the page losing the focus to it, and must activate the pane like any other.
    const passOnPress = () => {
      if (document.activeElement !== frame.current) return
      frame.current?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    }
    addEventListener('blur', passOnPress)
    return () => removeEventListener('blur', passOnPress)
  }, [])

  return (
    <iframe
      ref={frame}
      // A program writes the file while the user types elsewhere: of a damaged one the viewer tells in a dialog.
      allow="focus-without-user-activation 'none'"
      src={`${src}#navpanes=0`}
      title={baseName(path)}
    />
  )
}
