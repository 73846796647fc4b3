import type { PageCommand } from '#bridge'
import { useStore } from '#pages/model/workspaces'
import { messageOf } from '#shared/base'
import { commands } from './commands.ts'

/** For a main process of an older version, which does not tell how long it waits. */
const WAIT_MS = 15_000

/** Settles when the workspaces are there, or when waiting longer is of no use. */
function waitLoaded(until: number): Promise<void> {
  if (useStore.getState().loaded) return Promise.resolve()
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      unsubscribe()
      resolve()
    }
    const timer = setTimeout(end, until - Date.now())
    const unsubscribe = useStore.subscribe(({ loaded }) => loaded && end())
  })
}

const isCommand = (name: string): name is PageCommand => Object.hasOwn(commands, name)

/** Runs one command as if the user had done the same; fails with what to tell its sender. */
export async function handle(name: string, payload: unknown): Promise<object> {
  if (!isCommand(name)) throw new Error(`неизвестная команда: ${name}`)
  const run: (payload: never) => object | Promise<object> = commands[name]
  return run((payload ?? {}) as never)
}

/** Lets the main process read and change the workspaces; for the main window only. */
export function installControlBridge(): void {
  yelto.onControlInvoke(async ({ id, cmd, payload, until = Date.now() + WAIT_MS }) => {
    try {
      await waitLoaded(until)
      // Its sender was told that it failed, and may have tried again.
      if (!useStore.getState().loaded || Date.now() >= until) throw new Error('Окно не успело выполнить команду')
      yelto.controlRespond(id, await handle(cmd, payload))
    } catch (error) {
      yelto.controlRespond(id, null, messageOf(error))
    }
  })
}
