import { useState } from 'react'
import { baseName } from '#pages/kit/format'
import { pickFolder, record } from '#pages/kit/system'
import { showCodeScreen } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import { openAgentPane } from '#pages/programs/harness'
import type { ProgramCheck } from '#shared/programs/engines'
import { programsWith } from '#shared/programs/harness'

/** An installed agent program. Without one the project begins at its launch screen, which helps to install it. */
export const firstAgent = (programs: readonly ProgramCheck[] = []) =>
  programsWith('inMenus').find((program) => programs.some(({ name, found }) => found && name === program))

export interface FirstProject {
  /** The folder chooser is open, or the workspace is being made. */
  picking: boolean
  error: string
  start(): void
}

export function useFirstProject(programs: readonly ProgramCheck[] | undefined, onDone: () => void): FirstProject {
  const [picking, setPicking] = useState(false)
  const [error, setError] = useState('')

  async function start() {
    if (picking) return
    setPicking(true)
    setError('')
    try {
      const folder = await pickFolder()
      if (!folder) return
      // The onboarding can be reopened from the settings, which would cover the project.
      showCodeScreen()
      const id = useStore.getState().createWorkspace({ name: baseName(folder), root: folder, panes: [] })
      const workspace = useStore.getState().workspaces.find((each) => each.id === id)
      const program = firstAgent(programs)
      if (workspace && program) openAgentPane(workspace, program)
      record('onboarding_workspace_created')
      onDone()
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || 'Не удалось открыть папку')
    } finally {
      setPicking(false)
    }
  }

  return { picking, error, start }
}
