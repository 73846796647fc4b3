import { type KeyboardEvent, type ReactNode, type RefObject, useLayoutEffect, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { createTypeAhead, nextIndex } from '#pages/kit/ui'
import type { FolderEntry } from '#shared/window/dialogs'

const ROW_HEIGHT = 28
/** Only the rows in view are drawn, and this many on either side, so that a fast scroll shows no gap. */
const SPARE_ROWS = 30

interface EntryListProps {
  ref: RefObject<HTMLDivElement | null>
  label: string
  entries: FolderEntry[]
  /** -1: none. */
  selected: number
  onSelect(entry: FolderEntry | undefined): void
  /** Enter or a double click. */
  onOpen(entry: FolderEntry | undefined): void
  onUp(): void
  /** Stands in the place of the rows while there are none. */
  children: ReactNode
}

export function EntryList({ ref, label, entries, selected, onSelect, onOpen, onUp, children }: EntryListProps) {
  const [topRow, setTopRow] = useState(0)
  const [typeAhead] = useState(createTypeAhead)

  useLayoutEffect(() => {
    const list = ref.current
    if (!list || !entries[selected]) return
    const top = selected * ROW_HEIGHT
    list.scrollTop = Math.min(top, Math.max(list.scrollTop, top + ROW_HEIGHT - list.clientHeight))
  }, [ref, entries, selected])

  function indexAfter(event: KeyboardEvent): number | undefined {
    const page = Math.floor(event.currentTarget.clientHeight / ROW_HEIGHT)
    if (event.key === 'PageDown') return Math.min(entries.length - 1, selected + page)
    if (event.key === 'PageUp') return Math.max(0, selected - page)
    const names = entries.map(({ name }) => name)
    return nextIndex(event.key, selected, entries.length) ?? typeAhead(event, names, selected)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Enter') onOpen(entries[selected])
    else if (event.key === 'Backspace' || (event.altKey && event.key === 'ArrowUp')) onUp()
    else {
      const next = indexAfter(event)
      if (next === undefined) return
      onSelect(entries[next])
    }
    event.preventDefault()
  }

  const first = Math.max(0, topRow - SPARE_ROWS)
  const last = topRow + Math.ceil(screen.height / ROW_HEIGHT) + SPARE_ROWS
  return (
    <div
      ref={ref}
      className="chooser-list"
      role="listbox"
      tabIndex={0}
      aria-label={label}
      aria-activedescendant={selected < 0 ? undefined : `entry-${selected}`}
      onKeyDown={onKeyDown}
      onScroll={({ currentTarget }) => setTopRow(Math.floor(currentTarget.scrollTop / ROW_HEIGHT))}
      onClick={({ target, currentTarget }) => target === currentTarget && onSelect(undefined)}
    >
      {entries.length === 0 && children}
      <div style={{ height: entries.length * ROW_HEIGHT, paddingTop: Math.min(first, entries.length) * ROW_HEIGHT }}>
        {entries.slice(first, last).map((entry, at) => (
          // biome-ignore lint/a11y/useFocusableInteractive: the list keeps the focus and names its active row
          <div
            key={entry.path}
            id={`entry-${first + at}`}
            role="option"
            aria-selected={first + at === selected}
            aria-posinset={first + at + 1}
            aria-setsize={entries.length}
            style={{ height: ROW_HEIGHT }}
            onMouseDown={() => onSelect(entry)}
            onDoubleClick={() => onOpen(entry)}
          >
            <Icon name={entry.folder ? 'folder' : 'file'} size={16} />
            <span title={entry.name}>{entry.name}</span>
          </div>
        ))}
      </div>
    </div>
  )
}
