import type { KeyboardEvent } from 'react'

/** Letters typed in a row look for one label. */
const TYPE_AHEAD_MS = 700

/** For one list: the index of the label that a typed letter leads to from `here`; undefined for other keys. */
export function createTypeAhead() {
  let typed = { text: '', at: Number.NEGATIVE_INFINITY }
  return ({ key, timeStamp, ctrlKey, altKey, metaKey }: KeyboardEvent, labels: readonly string[], here: number) => {
    if (key.length !== 1 || key === ' ' || ctrlKey || altKey || metaKey) return undefined
    const goesOn = timeStamp - typed.at < TYPE_AHEAD_MS
    typed = { text: (goesOn ? typed.text : '') + key.toLowerCase(), at: timeStamp }
    const start = goesOn ? Math.max(0, here) : here + 1
    const indexes = [...labels.keys()]
    return [...indexes.slice(start), ...indexes.slice(0, start)].find((index) =>
      labels[index]?.toLowerCase().startsWith(typed.text),
    )
  }
}
