import { useState } from 'react'
import { FindBar } from '#pages/kit/ui'
import type { Found, Search, SearchStep } from './search.ts'

export function SearchBar({ asked, search }: { asked: number; search(): Search | undefined }) {
  const [text, setText] = useState('')
  const [found, setFound] = useState<Found>()
  const find = (wanted: string, step: SearchStep) => setFound(search()?.find(wanted, step))
  return (
    <FindBar
      className="terminal-search"
      label="Найти в выводе"
      text={text}
      asked={asked}
      result={found}
      nothing={found?.onlyScreen ? 'нет на экране' : undefined}
      upwards
      onType={(next) => {
        setText(next)
        find(next, 'here')
      }}
      onStep={(forward) => find(text, forward ? 'down' : 'up')}
      onClose={() => search()?.close()}
    />
  )
}
