import { parentPort, Worker, workerData } from 'node:worker_threads'
import { messageOf } from '#shared/base'

type Calls = Record<string, (...args: never[]) => unknown>
/** The same functions, each of which now answers later. */
export type InThread<T extends Calls> = {
  [name in keyof T]: (...args: Parameters<T[name]>) => Promise<Awaited<ReturnType<T[name]>>>
}

interface Call {
  name: string
  args: unknown[]
}

interface Outcome {
  value?: unknown
  error?: string
  /** of the system, such as that of a full disk */
  code?: string
}

interface ThreadLimits {
  mostMs: number
  /** what is told when it took longer */
  tooLong: string
}

/** Functions that a built program answers with `answerCall`. Each call has a thread, which lives no longer. */
export function callsInThread<T extends Calls>(
  program: string,
  names: readonly (keyof T & string)[],
  limits?: ThreadLimits,
): InThread<T> {
  const call = (name: string, args: unknown[]) =>
    new Promise((resolve, reject) => {
      const worker = new Worker(program, { workerData: { name, args } satisfies Call })
      const timer = limits && setTimeout(() => void worker.terminate(), limits.mostMs)
      worker.on('message', ({ value, error, code }: Outcome) => {
        if (error === undefined) resolve(value)
        else reject(Object.assign(new Error(error), { code }))
      })
      worker.on('error', reject)
      worker.on('exit', () => {
        clearTimeout(timer)
        reject(new Error(limits?.tooLong ?? 'Поток завершился без ответа'))
      })
    })
  return Object.fromEntries(
    names.map((name) => [name, (...args: unknown[]) => call(name, args)]),
  ) as unknown as InThread<T>
}

async function run(calls: Calls, { name, args }: Call): Promise<Outcome> {
  try {
    return { value: await calls[name]?.(...(args as never[])) }
  } catch (error) {
    return { error: messageOf(error), code: (error as NodeJS.ErrnoException).code }
  }
}

/** For the program itself: does what its thread was started for. */
export async function answerCall(calls: Calls): Promise<void> {
  parentPort?.postMessage(await run(calls, workerData))
}
