import { useState } from 'react'
import type { Filter } from '../catalog/search.ts'

export type LibraryTab = Filter['type'] | 'mine'

/** How many cards are drawn until the user asks for more. */
const PAGE = 120

const START = { tab: 'all' as LibraryTab, agent: 'all', category: '', query: '', limit: PAGE }

export type LibraryFilter = typeof START

export function useFilter() {
  const [filter, setFilter] = useState(START)
  return {
    filter,
    /** Another list begins with its first cards. */
    change: (change: Partial<LibraryFilter>) => setFilter((now) => ({ ...now, limit: PAGE, ...change })),
    showMore: () => setFilter((now) => ({ ...now, limit: now.limit + PAGE })),
  }
}
