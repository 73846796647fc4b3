import { setTimeout as sleep } from 'node:timers/promises'
import { connectNotifications, type OpenDesktop } from '#desktop'
import { clearInstanceMark } from '#main/base/platform'
import { messageOf, stackOf } from '#shared/base'
import { runQuit } from './quit.ts'
import { abandonPlan, quitPlan } from './quit-plan.ts'
import { runStart } from './start.ts'
import { startPlan } from './start-plan.ts'
import { type ApplicationPlace, createSubsystems } from './subsystems.ts'

/** A notice is handed over by then. */
const NOTICE_MS = 200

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

  shell.on('windowsLost', () => {
    if (quitting) return
    quitting = true
    void runQuit(abandonPlan(subsystems, life))
  })

  async function start() {
    const failures = new Map<string, unknown>()
    const results = await runStart(startPlan(subsystems, place, openDesktop), (step, error) => {
      failures.set(step, error)
      crashLog.log('main-startup', `${step}: ${stackOf(error)}`)
    })
    if (quitting || results.get('window') === 'done') return
    // Others fail because of these.
    const message = messageOf(failures.get('desktop') ?? failures.get('window'))
    const title = 'YeltoCode не запустился'
    if (shell.isOpen()) {
      const { dialogs } = shell.ui().desktop
      await dialogs.message({ type: 'error', title, message, buttons: ['Закрыть'] }).catch(() => {}) // the log has it too
    } else {
      // Who started it from a menu sees no terminal.
      const notifications = await connectNotifications()
      notifications.show({ title, body: message, silent: true })
      await sleep(NOTICE_MS)
    }
    clearInstanceMark()
    console.error(`${title}. ${message}`)
    leave(1)
  }
  void start()

  let telling = false
  /** What was updated on the disk shows only after a restart. */
  async function tellOfOtherBuild() {
    if (telling) return
    telling = true
    const detail =
      'Вы запустили обновлённую сборку, но окно принадлежит прежней: она работает как раньше. Чтобы перейти на новую, закройте YeltoCode и запустите его снова.'
    const box = { type: 'info', title: 'YeltoCode', message: 'Открыта прежняя версия YeltoCode', detail } as const
    await shell
      .ui()
      .desktop.dialogs.message({ ...box, buttons: ['Понятно'] })
      .catch(() => {}) // the application is quitting
    telling = false
  }

  return {
    quit,
    quitting: life.quitting,
    /** The application was started once more: to come to the front, or for a screenshot of what is there now. */
    secondStart(commandLine: string[]) {
      if (!shell.isOpen() || handleShotArgv(commandLine, false)) return
      shell.ui().windows.raiseMain()
      if (commandLine[1] !== process.argv[1]) void tellOfOtherBuild()
    },
  }
}

export type Application = ReturnType<typeof startApplication>
