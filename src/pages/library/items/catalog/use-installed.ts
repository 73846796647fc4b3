import { useCallback, useEffect, useRef, useState } from 'react'
import { onReturn } from '#pages/kit/ui'
import { useShownWorkspace } from '#pages/model/workspaces'
import type { InstalledSnapshot } from '#shared/library/items'

const EMPTY_INSTALLED: InstalledSnapshot = {
  ids: [],
  mcpNames: [],
  pluginIds: [],
  skillSlugs: [],
  skillStates: {},
  degraded: false,
  checkedAt: 0,
}

/** What is installed for the user and for the active workspace's folder. */
export function useInstalled() {
  const [installed, setInstalled] = useState(EMPTY_INSTALLED)
  const root = useShownWorkspace()?.root
  const questions = useRef(0)

  const refresh = useCallback(
    async (force = true) => {
      const question = ++questions.current
      try {
        const answer = await yelto.libraryInstalled(root || undefined, force)
        if (answer && question === questions.current) setInstalled(answer)
      } catch (error) {
        // The cards keep the marks of the last answer.
        console.error('[library] установленное не прочитано:', error)
      }
    },
    [root],
  )
  useEffect(() => {
    const read = () => void refresh(false)
    read()
    return onReturn(read)
  }, [refresh])

  return { installed, root, refresh }
}
