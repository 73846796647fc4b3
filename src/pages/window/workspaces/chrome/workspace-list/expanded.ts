import { useState } from 'react'
import { ofWindow } from '#pages/kit/system'
import { useStore } from '#pages/model/workspaces'
import { onlyTexts } from '#shared/base'

/** The workspaces whose panes the sidebar shows; outlives restarts. */
export function useExpanded() {
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(
    () => new Set(onlyTexts(ofWindow.readJson('yelto.wsExpanded'))),
  )
  return {
    expanded,
    toggleExpanded(id: string) {
      const known = new Set(useStore.getState().workspaces.map((workspace) => workspace.id))
      const next = new Set([...expanded].filter((one) => one !== id && known.has(one)))
      if (!expanded.has(id)) next.add(id)
      ofWindow.write('yelto.wsExpanded', JSON.stringify([...next]))
      setExpanded(next)
    },
  }
}
