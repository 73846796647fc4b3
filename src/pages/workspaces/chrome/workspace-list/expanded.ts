import { useState } from 'react'
import { useStore } from '#pages/model/workspaces'
import { readList, writeList } from '../kept-list.ts'

const KEY = 'yelto.wsExpanded'

/** The workspaces whose panes the sidebar shows; outlives restarts. */
export function useExpanded() {
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => new Set(readList(KEY)))
  return {
    expanded,
    toggleExpanded(id: string) {
      const known = new Set(useStore.getState().workspaces.map((workspace) => workspace.id))
      const next = new Set([...expanded].filter((one) => one !== id && known.has(one)))
      if (!expanded.has(id)) next.add(id)
      writeList(KEY, [...next])
      setExpanded(next)
    },
  }
}
