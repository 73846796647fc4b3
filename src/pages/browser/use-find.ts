import { useEffect, useState } from 'react'

/** The text outlives the bar, and is searched for again when that opens. */
export function useFind(paneId: string) {
  const [text, setText] = useState('')
  /** How often the bar was asked for since it opened; 0 while it is closed. */
  const [asked, setAsked] = useState(0)

  function runFind(wanted: string, findNext: boolean, forward = true) {
    if (wanted) yelto.browserFind(paneId, wanted, { forward, findNext })
    else yelto.browserStopFind(paneId, false)
  }
  useEffect(() => () => yelto.browserStopFind(paneId, true), [paneId])

  return {
    text,
    asked,
    step: (forward: boolean) => runFind(text, true, forward),
    type(next: string) {
      setText(next)
      runFind(next, false)
    },
    openFind() {
      if (!asked && text) runFind(text, false)
      setAsked(asked + 1)
    },
    closeFind() {
      setAsked(0)
      yelto.browserStopFind(paneId, true)
      yelto.browserFocusPage(paneId)
    },
  }
}
