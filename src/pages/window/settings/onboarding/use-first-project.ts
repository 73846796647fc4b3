import { useState } from 'react'
import { baseName } from '#pages/kit/format'
import { pickFolder, record } from '#pages/kit/system'
import { showCodeScreen } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import type { ProgramCheck } from '#shared/programs/engines'
import { programCan, programsWith } from '#shared/programs/harness'
import type { PaneKind } from '#shared/window/state'

const FIRST_AGENTS = programsWith('inMenus').map((program): { program: string; agent: PaneKind; command?: string } =>
  programCan(program, 'ownKind') ? { program, agent: program } : { program, agent: 'custom', command: program },
)

/** An installed agent program; Claude Code when there is none, whose pane then tells how to install it. */
export const firstAgent = (programs: readonly ProgramCheck[] = []) =>
  FIRST_AGENTS.find(({ program }) => programs.some(({ name, found }) => found && name === program)) ?? FIRST_AGENTS[0]!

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
      const { agent, command } = firstAgent(programs)
      // The onboarding can be reopened from the settings, which would cover the project.
      showCodeScreen()
      useStore.getState().addWorkspace(baseName(folder), folder, agent, command)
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
