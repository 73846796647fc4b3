import { join } from 'node:path'
import { SHARE_ENV, Worker } from 'node:worker_threads'
import { connectThreads } from '#main/base/timing'
import { GitError, type GitOptions, runHere, startGitBy } from './process.ts'
import type { GitOwner, GitThread } from './worker.ts'

/** An idle application keeps no thread. */
const REST_MS = 60_000

const asBuffer = ({ buffer, byteOffset, byteLength }: Uint8Array) => Buffer.from(buffer, byteOffset, byteLength)

/**
 * Whoever starts a program waits until the system has made its process: 5 to 100 ms, as long as a key that the user
 * presses meanwhile. Git is started hundreds of times an hour, so a thread waits for that. `dist` is the folder of the
 * built programs.
 */
export function startGitInThread(dist: string): void {
  const takers = new Map<number, NonNullable<GitOptions['onOutput']>>()
  const owner: GitOwner = { take: (run, piece) => takers.get(run)?.(asBuffer(piece)) }
  let running: { worker: Worker; call: ReturnType<typeof connectThreads<GitThread>>['call'] } | undefined
  let last = 0
  let atWork = 0
  let rest: NodeJS.Timeout | undefined

  function start() {
    const worker = new Worker(join(dist, 'git-starter.js'), { env: SHARE_ENV })
    const { call, lose } = connectThreads<GitThread>(worker, { ...owner })
    const started = { worker, call }
    worker.on('error', (error) => {
      console.error('[git] поток упал, дальше git запускает главный процесс:', error)
      startGitBy(runHere)
    })
    worker.on('exit', () => {
      if (running === started) running = undefined
      lose(new Error('Поток git завершился без ответа'))
    })
    return started
  }

  const runInThread: typeof runHere = async (root, args, { onOutput, ...options } = {}, guard) => {
    clearTimeout(rest)
    running ??= start()
    const { worker, call } = running
    worker.ref()
    atWork++
    const id = ++last
    if (onOutput) takers.set(id, onOutput)
    try {
      const outcome = await call('run', { root, args, options, guard, piecesOf: onOutput && id })
      if ('output' in outcome) return asBuffer(outcome.output)
      throw new GitError(outcome.message, outcome.stderr)
    } finally {
      takers.delete(id)
      if (--atWork === 0) {
        worker.unref()
        rest = setTimeout(() => {
          running = undefined
          void worker.terminate()
        }, REST_MS).unref()
      }
    }
  }
  startGitBy(runInThread)
}
