import type { Subsystem } from '#main/base/subsystem'
import type { Terminals } from '#main/programs/terminals'
import { ControlService } from './control-service.ts'
import { type PrepareUpdateDeps, prepareUpdate } from './prepare-update.ts'
import type { ControlDeps } from './types.ts'

export interface ControlSubsystemDeps
  extends Omit<ControlDeps, 'terminals' | 'prepareUpdate'>,
    Omit<PrepareUpdateDeps, 'terminals'> {
  terminals: Terminals
}

/** The way in to the agents for everything outside the windows: the HTTP service for hooks, tools and other agents. */
export function createControl(deps: ControlSubsystemDeps) {
  const service = new ControlService()

  async function startServer() {
    try {
      await service.startControlServer({ ...deps, prepareUpdate: () => prepareUpdate(deps) })
    } catch (error) {
      console.error('control-сервер не запустился:', error)
    }
  }

  function stopServer() {
    service.cleanupControlFile()
    service.stop()
  }

  return {
    start: [{ name: 'control', needs: ['window'], run: startServer }],
    quit: { finals: [{ name: 'controlFile', run: stopServer }] },
  } satisfies Subsystem
}
