import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { PackageChecks } from './checks.ts'

/** A schema can be written so that its check never ends. */
const MOST_MS = 30_000

export interface CheckJob {
  name: keyof PackageChecks
  args: unknown[]
}

export interface CheckOutcome {
  value?: unknown
  error?: string
}

/** Each check has a thread, which lives no longer. `dist`: the folder of the built programs. */
export function checksInThread(dist: string): PackageChecks {
  function run(name: CheckJob['name'], args: unknown[]): Promise<never> {
    return new Promise((resolve, reject) => {
      const worker = new Worker(join(dist, 'extension-checks.js'), { workerData: { name, args } satisfies CheckJob })
      const timer = setTimeout(() => void worker.terminate(), MOST_MS)
      worker.on('message', ({ value, error }: CheckOutcome) => {
        if (error === undefined) resolve(value as never)
        else reject(new Error(error))
      })
      worker.on('error', reject)
      worker.on('exit', () => {
        clearTimeout(timer)
        reject(new Error('Проверка расширения заняла слишком много времени'))
      })
    })
  }
  return {
    inspect: (...args) => run('inspect', args),
    digest: (...args) => run('digest', args),
    areManifests: (...args) => run('areManifests', args),
    validate: (...args) => run('validate', args),
  }
}
