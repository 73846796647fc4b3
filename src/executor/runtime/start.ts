import { ExecutionCoordinator, ExecutionServer, ExecutionStore } from '#executor/operations'
import { recallHomes, yeltoPath } from '#main/base/platform'
import { renewTimeZone } from '#main/base/timing'
import { stackOf } from '#shared/base'
import { leaveProgramUnit } from '#shared/platform'
import { EXECUTOR_FOLDER } from '#shared/team/executor'
import { HeadlessTaskRuntime } from './runtime.ts'

/** Short, because whoever asks the executor to end waits for it. */
const STOP_DEADLINE_MS = 1500
const WATCH_MS = 10_000
/** Long enough for the application to start again after a crash. */
const DESKTOP_GONE_MS = 5 * 60 * 1000

async function start(): Promise<void> {
  await leaveProgramUnit() // before a task's first program starts
  recallHomes()
  const store = new ExecutionStore(yeltoPath(EXECUTOR_FOLDER))
  const runtime = new HeadlessTaskRuntime(store)
  const coordinator = new ExecutionCoordinator(store, runtime.handlers())
  const server = new ExecutionServer(coordinator, (method, params) => runtime.read(method, params))
  const close = async () => {
    await runtime.close()
    await server.close()
  }
  try {
    await runtime.init()
    await coordinator.reconcileAll()
    await server.listen()
  } catch (error) {
    await close()
    throw error
  }

  let stopping = false
  const stop = () => {
    if (stopping) return
    stopping = true
    setTimeout(() => process.exit(0), STOP_DEADLINE_MS).unref()
    close().then(
      () => process.exit(0),
      () => process.exit(1),
    )
  }
  runtime.onShutdown = stop
  process.once('SIGTERM', stop)
  process.once('SIGINT', stop)

  setInterval(() => {
    // Programs name the end of a limit by the clock on the wall.
    renewTimeZone()
    const { grants } = runtime
    if (server.connections > 0) grants.desktopSeenAt = Date.now()
    else if (server.lastAttemptAt > grants.desktopSeenAt) grants.desktopSeenAt = server.lastAttemptAt
    else if (Date.now() - grants.desktopSeenAt > DESKTOP_GONE_MS) stop()
  }, WATCH_MS).unref()
}

/** Runs the executor of this process's profile. */
export async function startExecutor(): Promise<void> {
  process.on('uncaughtException', (error) => console.error(`Task executor uncaught: ${stackOf(error)}`))
  process.on('unhandledRejection', (reason) => console.error(`Task executor unhandled rejection: ${stackOf(reason)}`))
  try {
    await start()
  } catch (error) {
    console.error('Task executor failed to start; inspect its local journals.')
    console.error(stackOf(error))
    process.exit(1)
  }
}
