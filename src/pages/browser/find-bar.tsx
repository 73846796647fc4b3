import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { IconButton, TextInput, tip } from '#pages/kit/ui'
import type { BrowserPaneState } from '#shared/browser'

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

export function FindBar({ find, result }: { find: ReturnType<typeof useFind>; result: BrowserPaneState['find'] }) {
  const { text, asked, step, closeFind } = find
  const input = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    if (!asked) return
    input.current?.focus()
    input.current?.select()
  }, [asked])

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') step(!event.shiftKey)
    else if (event.key === 'Escape') closeFind()
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  const count = result?.total ? `${result.active}/${result.total}` : 'нет совпадений'
  return (
    <search className="browser-strip browser-find">
      <Icon name="search" />
      <TextInput
        ref={input}
        value={text}
        label="Найти на странице"
        placeholder="Найти на странице"
        onChange={find.type}
        onKeyDown={onKeyDown}
      />
      <output className="browser-find-count">{text && count}</output>
      <IconButton
        icon="arrow-up"
        label="Предыдущее совпадение"
        {...tip('Предыдущее (Shift+Enter)')}
        disabled={!text}
        onClick={() => step(false)}
      />
      <IconButton
        icon="arrow-up"
        className="browser-find-next"
        label="Следующее совпадение"
        {...tip('Следующее (Enter)')}
        disabled={!text}
        onClick={() => step(true)}
      />
      <IconButton icon="close" label="Закрыть поиск" {...tip('Закрыть (Esc)')} onClick={closeFind} />
    </search>
  )
}
