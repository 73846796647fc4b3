import type { OpenDesktop } from '#desktop'
import { clearInstanceMark } from '#main/base/platform'
import { messageOf, stackOf } from '#shared/base'
import { runQuit } from './quit.ts'
import { quitPlan } from './quit-plan.ts'
import { runStart } from './start.ts'
import { startPlan } from './start-plan.ts'
import { type ApplicationPlace, createSubsystems } from './subsystems.ts'

/** Everything that runs in the first process of a profile. `onExit` is the very last thing that it does. */
export function startApplication(place: ApplicationPlace, openDesktop: OpenDesktop, onExit: () => void) {
  let quitting = false
  let left = false
  const life = { quitting: () => quitting, quit, leave }
  const subsystems = createSubsystems(place, life)
  const { shell, handleShotArgv } = subsystems
  const { crashLog } = shell
  process.on('uncaughtException', (error) => crashLog.log('main-uncaught', stackOf(error)))
  process.on('unhandledRejection', (error) => crashLog.log('main-unhandled-rejection', stackOf(error)))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit)

  function leave(code = 0) {
    if (left) return
    left = true
    try {
      onExit()
    } finally {
      process.exit(code)
    }
  }

  function quit() {
    if (quitting) return
    quitting = true
    void runQuit(quitPlan(subsystems, life))
  }

  async function start() {
    const failures: unknown[] = []
    const results = await runStart(startPlan(subsystems, place, openDesktop), (step, error) => {
      failures.push(error)
      crashLog.log('main-startup', `${step}: ${stackOf(error)}`)
    })
    if (quitting || results.get('window') === 'done') return
    const message = failures.map(messageOf).join('\n')
    console.error('[startup] окно не создано:', message)
    if (shell.isOpen()) {
      const { dialogs } = shell.ui().desktop
      // The log has the reason already.
      await dialogs
        .message({ type: 'error', title: 'YeltoCode не запустился', message, buttons: ['Закрыть'] })
        .catch(() => {})
    }
    clearInstanceMark()
    leave(1)
  }
  void start()

  return {
    quit,
    quitting: life.quitting,
    /** The application was started once more: to come to the front, or for a screenshot of what is there now. */
    secondStart(commandLine: string[]) {
      if (shell.isOpen() && !handleShotArgv(commandLine, false)) shell.ui().windows.raiseMain()
    },
  }
}

export type Application = ReturnType<typeof startApplication>
