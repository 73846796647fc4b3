// A thread that parses one session file for each message.

import { parentPort } from 'node:worker_threads'
import { type ParseJob, parseFile } from './parse-file.ts'

parentPort?.on('message', (job: ParseJob) => {
  try {
    parentPort?.postMessage(parseFile(job))
  } catch {
    // Gone or unreadable: what is known of the file stays.
    parentPort?.postMessage(null)
  }
})
