// A thread for one reading of the catalog: tens of megabytes of JSON would stop every terminal while they are parsed.

import { parentPort, workerData } from 'node:worker_threads'
import { readCatalog } from './reader.ts'

const outcome = await readCatalog(workerData, (part) =>
  parentPort?.postMessage({ part }, [part.json.buffer as ArrayBuffer]),
)
parentPort?.postMessage({ outcome })
