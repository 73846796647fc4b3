import { createRequire } from 'node:module'
import { isPid } from './environment.ts'
import type { JobHandle, NativeProcessApi } from './types.ts'

const SWEEP_MS = 60_000

const JOB_OPERATIONS = ['jobCreate', 'jobAssign', 'jobTerminate', 'jobClose', 'jobActive'] as const
const OPERATIONS = [...JOB_OPERATIONS, 'paneHasJob', 'killTree'] as const

const loadConsoleModule = (): unknown =>
  createRequire(import.meta.url)('node-pty/lib/utils.js').loadNativeModule('conpty').module

/** The process operations that our build of the pseudo-terminal's native module adds; null when they aren't there. */
export function nativeProcessApiLoader(load: () => unknown = loadConsoleModule): () => NativeProcessApi | null {
  let answer: NativeProcessApi | null | undefined

  const tryOnce = (): NativeProcessApi | null => {
    try {
      const found = load() as NativeProcessApi & { yeltoJobs?: unknown }
      if (found.yeltoJobs === 1 && OPERATIONS.every((name) => typeof found[name] === 'function')) return found
      console.error('[platform] conpty без Job Object, запасной путь taskkill: пересоберите модуль')
    } catch (error) {
      console.error('[platform] conpty не загружен, без контейнеров процессов, запасной путь taskkill:', error)
    }
    return null
  }

  return () => {
    if (answer === undefined) answer = tryOnce()
    return answer
  }
}

export interface JobContainers {
  contain(pid: number): boolean
  /** False when the system's own tree kill must do it. */
  kill(pid: number): boolean
  killAll(): void
  paneContained(pid: number): boolean
}

/** One job object for each child that was contained, until it is killed or found empty. */
export function createJobContainers(native: () => NativeProcessApi | null): JobContainers {
  const jobs = new Map<number, JobHandle>()
  /** Jobs whose process id was given to a newer child while something in them may still run. */
  const strays = new Set<JobHandle>()
  let sweeper: NodeJS.Timeout | undefined

  const stopWhenEmpty = () => {
    if (jobs.size + strays.size > 0) return
    clearInterval(sweeper)
    sweeper = undefined
  }

  const sweep = (api: NativeProcessApi) => {
    const isEmpty = (job: JobHandle) => !(api.jobActive(job) > 0)
    for (const [pid, job] of jobs) {
      if (!isEmpty(job)) continue
      jobs.delete(pid)
      api.jobClose(job)
    }
    for (const job of strays) {
      if (!isEmpty(job)) continue
      strays.delete(job)
      api.jobClose(job)
    }
    stopWhenEmpty()
  }

  return {
    contain(pid) {
      const api = isPid(pid) ? native() : null
      if (!api) return false
      try {
        const job = api.jobCreate()
        if (!job) return false
        if (!api.jobAssign(job, pid)) {
          api.jobClose(job)
          return false
        }
        if (jobs.has(pid)) strays.add(jobs.get(pid))
        jobs.set(pid, job)
        sweeper ??= setInterval(sweep, SWEEP_MS, api).unref()
        return true
      } catch {
        return false
      }
    },

    kill(pid) {
      const api = native()
      if (!api) return false
      try {
        if (!jobs.has(pid)) {
          api.killTree(pid)
          return true
        }
        const job = jobs.get(pid)
        jobs.delete(pid)
        api.jobTerminate(job)
        api.jobClose(job)
        return true
      } catch {
        return false
      }
    },

    killAll() {
      const api = native()
      if (!api) return
      for (const job of [...jobs.values(), ...strays]) {
        try {
          api.jobTerminate(job)
          api.jobClose(job)
        } catch {} // the others must still end
      }
      jobs.clear()
      strays.clear()
      stopWhenEmpty()
    },

    paneContained(pid) {
      try {
        return isPid(pid) && native()?.paneHasJob(pid) === true
      } catch {
        return false
      }
    },
  }
}
