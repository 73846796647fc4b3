// The thread that starts git for the main process.

import { parentPort } from 'node:worker_threads'
import { connectThreads } from '#main/base/timing'
import { GitError, type GitGuard, type GitOptions, runHere } from './process.ts'

// Those who wait for other answers must not lose theirs.
process.on('uncaughtException', (error) => console.error('[git]', error))

interface GitRun {
  root: string
  args: readonly string[]
  options: GitOptions
  guard?: GitGuard
  /** Its output is told by this number as it comes. */
  piecesOf?: number
}

type GitOutcome = { output: Uint8Array } | { message: string; stderr: string }

const thread = {
  async run({ root, args, options, guard, piecesOf }: GitRun): Promise<GitOutcome> {
    const onOutput = piecesOf === undefined ? undefined : (piece: Buffer) => void call('take', piecesOf, piece)
    try {
      return { output: await runHere(root, args, { ...options, onOutput }, guard) }
    } catch (error) {
      if (error instanceof GitError) return { message: error.message, stderr: error.stderr }
      throw error
    }
  },
}

export type GitThread = typeof thread
export type GitOwner = { take(run: number, piece: Uint8Array): void }

const { call } = connectThreads<GitOwner>(parentPort!, thread)
