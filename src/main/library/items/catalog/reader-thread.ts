import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { CatalogPart } from './parts.ts'
import type { ReaderOutcome, readCatalog } from './reader.ts'

type Message = { part: CatalogPart; outcome?: undefined } | { outcome: ReaderOutcome; part?: undefined }

/** Lives for one reading: an idle application keeps no thread. */
export const readInThread =
  (dist: string): typeof readCatalog =>
  (job, take) =>
    new Promise((resolve, reject) => {
      const worker = new Worker(join(dist, 'catalog-reader.js'), { workerData: job })
      worker.on('message', ({ part, outcome }: Message) => (part ? take(part) : resolve(outcome as ReaderOutcome)))
      worker.on('error', reject)
      worker.on('exit', () => reject(new Error('чтение каталога прервано')))
    })
