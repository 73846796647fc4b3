import { join } from 'node:path'
import { callsInThread, type InThread } from '#main/base/timing'
import type { treeCalls } from './tree-calls.ts'

export type TreeCalls = InThread<typeof treeCalls>

const CALLS: (keyof typeof treeCalls)[] = ['bringTrees', 'changedPackages', 'installedIn', 'onlyInCopy']

/** `dist`: the folder of the built programs. */
export const treesInThread = (dist: string): TreeCalls =>
  callsInThread<typeof treeCalls>(join(dist, 'copy-contents.js'), CALLS)
