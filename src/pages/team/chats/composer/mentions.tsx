import { type KeyboardEvent, type MouseEvent, useEffect, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { ListItem } from '#pages/kit/ui'

/** Longer than the gap between two keys of a word. */
const REST_MS = 120
const MAX_HITS = 8

/** A press on a list above the input leaves the keyboard in the input. */
export const keepFocus = (event: MouseEvent) => event.preventDefault()

/** What stands between an "@" that begins a word and the caret. */
export function mentionQuery(text: string, caret: number): string | undefined {
  const at = text.lastIndexOf('@', caret - 1)
  const query = text.slice(at + 1, caret)
  const beginsWord = at >= 0 && at < caret && !/\S/.test(text.charAt(at - 1))
  return beginsWord && !/\s/.test(query) ? query : undefined
}

/** The project's files that match a query: their list, and its keys. */
export function useMentions(root: string | undefined, query: string | undefined, onPick: (path: string) => void) {
  const [paths, setPaths] = useState<readonly string[]>([])
  const [marked, setMarked] = useState(0)

  useEffect(() => {
    if (!root || query === undefined) return
    let current = true
    const timer = setTimeout(() => {
      yelto.fsFindFiles(root, query, MAX_HITS).then(
        (found) => current && setPaths(found),
        // Without a list the "@" is just text.
        () => {},
      )
    }, REST_MS)
    return () => {
      current = false
      clearTimeout(timer)
      setPaths([])
      setMarked(0)
    }
  }, [root, query])

  /** Answers whether the key was the list's. */
  function takeKey({ key, nativeEvent }: KeyboardEvent): boolean {
    const path = paths[marked]
    if (path === undefined) return false
    if (key === 'ArrowDown') setMarked((marked + 1) % paths.length)
    else if (key === 'ArrowUp') setMarked((marked + paths.length - 1) % paths.length)
    else if ((key === 'Enter' || key === 'Tab') && !nativeEvent.isComposing) onPick(path)
    else if (key === 'Escape') setPaths([])
    else return false
    return true
  }

  const list = paths.length > 0 && (
    <div className="composer-list" role="listbox" aria-label="Файлы проекта">
      {paths.map((path, index) => (
        <ListItem
          key={path}
          role="option"
          tabIndex={-1}
          aria-selected={index === marked}
          sign={<Icon name="file" size={14} />}
          label={root && path.startsWith(root) ? path.slice(root.length).replace(/^[\\/]/, '') : path}
          onMouseDown={keepFocus}
          onClick={() => onPick(path)}
        />
      ))}
    </div>
  )
  return { list, takeKey }
}
