import { useEffect, useRef, useState } from 'react'
import { IconButton } from '#pages/kit/ui'
import { useExtensions } from '#pages/model/extensions'
import { type ExtensionNotice, newestNotice } from './newest-notice.ts'
import './notices.css'

const SHOWN_MS = 6000

/** What extensions tell the user, one notice at a time. Those from before the page was there are old news. */
export function ExtensionNotices() {
  const extensions = useExtensions()
  const seenUntil = useRef(new Date().toISOString())
  const [notice, setNotice] = useState<ExtensionNotice>()

  useEffect(() => {
    const newest = newestNotice(extensions, seenUntil.current)
    if (!newest) return
    seenUntil.current = newest.time
    setNotice(newest)
  }, [extensions])

  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(setNotice, SHOWN_MS, undefined)
    return () => clearTimeout(timer)
  }, [notice])

  if (!notice) return null
  return (
    <div className="extension-notice" role="status">
      <div>
        <strong>{notice.title}</strong>
        <p>{notice.message}</p>
      </div>
      <IconButton icon="close" label="Закрыть уведомление расширения" onClick={() => setNotice(undefined)} />
    </div>
  )
}
