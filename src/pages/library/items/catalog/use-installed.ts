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
  /** For which folder the question was answered, or has failed. */
  const [asked, setAsked] = useState<{ root: string | undefined }>()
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
      if (question === questions.current) setAsked({ root })
    },
    [root],
  )
  useEffect(() => {
    const read = () => void refresh(false)
    read()
    return onReturn(read)
  }, [refresh])

  /** Nothing while that is being looked up: Claude Code takes seconds to answer. */
  const isInstalled = (id: string): boolean | undefined =>
    asked && asked.root === root ? installed.ids.includes(id) : undefined

  return { installed, isInstalled, root, refresh }
}
