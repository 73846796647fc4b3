// A thread for what takes long in the folders of a copy.

import { answerCall, callsInThread } from '#main/base/timing'
import { copyFiles } from './plain-files.ts'
import { treeCalls } from './tree-calls.ts'
import { bringTrees, type TreesJob } from './trees.ts'

const inThread = callsInThread<{ copyFiles: typeof copyFiles }>(import.meta.filename, ['copyFiles'])

await answerCall({
  ...treeCalls,
  copyFiles,
  bringInParts: (job: TreesJob) => bringTrees(job, inThread.copyFiles),
})
