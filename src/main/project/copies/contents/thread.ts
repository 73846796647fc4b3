import { join } from 'node:path'
import { callsInThread, type InThread } from '#main/base/timing'
import type { treeCalls } from './tree-calls.ts'

export type TreeCalls = InThread<typeof treeCalls>

/** What the thread's program answers. `bringInParts` does the same as `bringTrees`, with more threads for many files. */
export type ThreadCalls = typeof treeCalls & { bringInParts: typeof treeCalls.bringTrees }

const CALLS: (keyof ThreadCalls)[] = ['bringInParts', 'bringTrees', 'changedPackages', 'installedIn', 'onlyInCopy']

/** `dist`: the folder of the built programs. */
export function treesInThread(dist: string): TreeCalls {
  const { bringInParts, ...calls } = callsInThread<ThreadCalls>(join(dist, 'copy-contents.js'), CALLS)
  let isInParts = false
  return {
    ...calls,
    /** Copies that are filled at the same time keep the disk busy anyway. More threads for each would hold up all else. */
    async bringTrees(job) {
      if (isInParts) return calls.bringTrees(job)
      isInParts = true
      try {
        return await bringInParts(job)
      } finally {
        isInParts = false
      }
    },
  }
}
