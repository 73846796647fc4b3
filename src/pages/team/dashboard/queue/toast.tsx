import { useEffect } from 'react'
import { createPortal } from 'react-dom'
import { showOverPage } from '#pages/kit/ui'
import './toast.css'

const SHOWN_MS = 2600

function Toast({ text, onDone }: { text: string; onDone(): void }) {
  useEffect(() => {
    const timer = setTimeout(onDone, SHOWN_MS)
    return () => clearTimeout(timer)
  }, [onDone])
  return createPortal(
    <p className="queue-toast" role="status">
      {text}
    </p>,
    document.body,
  )
}

let close = () => {}

/** One line at the bottom of the window, in place of the last one. It stays when the panel gives way to a pane. */
export function say(text: string): void {
  close()
  close = showOverPage((done) => <Toast text={text} onDone={done} />)
}
