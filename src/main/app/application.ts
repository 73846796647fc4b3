import { clearInstanceMark } from '#main/platform'
import { errorText } from '#main/shell'
import { messageOf } from '#shared/unknown'
import { type ApplicationPlace, createCore } from './core.ts'
import { runQuit } from './quit.ts'
import { quitPlan } from './quit-plan.ts'
import { runStart } from './start.ts'
import { startPlan } from './start-plan.ts'

/** Everything that runs in the first process of a profile. `onExit` is the very last thing that it does. */
export function startApplication(place: ApplicationPlace, onExit: () => void) {
  let quitting = false
  let left = false
  const life = { quitting: () => quitting, quit, leave }
  const core = createCore(place, life)
  const { crashLog } = core
  process.on('uncaughtException', (error) => crashLog.log('main-uncaught', errorText(error)))
  process.on('unhandledRejection', (error) => crashLog.log('main-unhandled-rejection', errorText(error)))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit)

  function leave(code = 0) {
    if (left) return
    left = true
    onExit()
    process.exit(code)
  }

  function quit() {
    if (quitting) return
    quitting = true
    // Turns that are cut off from here on are to go on after the next start.
    core.panes.control.turns.close()
    void runQuit(quitPlan(core))
  }

  async function start() {
    const failures: unknown[] = []
    const results = await runStart(startPlan(core), (step, error) => {
      failures.push(error)
      crashLog.log('main-startup', `${step}: ${errorText(error)}`)
    })
    if (quitting || results.get('window') === 'done') return
    const message = failures.map(messageOf).join('\n')
    console.error('[startup] окно не создано:', message)
    await core.desktop?.dialogs
      .message({ type: 'error', title: 'YeltoCode не запустился', message, buttons: ['Закрыть'] })
      .catch(() => {})
    clearInstanceMark()
    leave(1)
  }
  void start()

  return {
    quit,
    quitting: life.quitting,
    raise: () => core.shell?.windows.raiseMain(),
  }
}

export type Application = ReturnType<typeof startApplication>
