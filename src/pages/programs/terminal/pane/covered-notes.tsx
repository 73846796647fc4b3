import { useEffect, useState } from 'react'
import { AIMED_CLICKS_ONLY, Button } from '#pages/kit/ui'
import { asksUser, useAgentStatusStore } from '#pages/model/statuses'
import { ask } from './process.ts'

/** What the application has told in the pane, whose program has the whole screen. */
export function CoveredNotes({ paneId }: { paneId: string }) {
  const [notes, setNotes] = useState<readonly string[]>([])
  const asks = useAgentStatusStore(() => asksUser(paneId))
  useEffect(() => {
    let current = true
    const end = yelto.onPaneNotes((news) => {
      if (news.paneId !== paneId) return
      current = false
      setNotes(news.notes)
    })
    void ask(yelto.paneNotes(paneId)).then((known = []) => current && setNotes(known))
    return () => {
      current = false
      end?.()
    }
  }, [paneId])

  // They would lie on the program's question, and leave only its answers to be seen.
  if (notes.length === 0 || asks) return null
  return (
    <div className="terminal-notes" role="status" {...AIMED_CLICKS_ONLY}>
      <div>
        {notes.map((text) => (
          <p key={text}>{text}</p>
        ))}
      </div>
      <Button
        size="small"
        onClick={(event) => {
          event.stopPropagation()
          yelto.paneNotesRead(paneId)
        }}
      >
        Понятно
      </Button>
    </div>
  )
}
