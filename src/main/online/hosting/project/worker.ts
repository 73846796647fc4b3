import { Readable } from 'node:stream'
import { parentPort, workerData } from 'node:worker_threads'
import { fileFailure } from '#shared/platform'
import { packProject } from './archive.ts'
import { collectProject } from './collect.ts'
import { keysOfProject } from './keys.ts'
import { localAddressesOfProject } from './local-addresses.ts'
import type { ProjectAnswer, ProjectPlace, ProjectQuestion } from './thread.ts'

// Collects a project, and packs it when it is asked to.

const answer = (said: ProjectAnswer, transfer: [] | [ReadableStream] = []) =>
  parentPort?.postMessage(said, transfer as never)

try {
  const { folder, origin, syncEnv }: ProjectPlace = workerData
  const bundle = await collectProject(folder, origin, syncEnv)
  // Listening also keeps the thread alive until the archive has been read.
  parentPort?.on('message', (question: ProjectQuestion) => {
    if (question === 'keys') return answer({ found: keysOfProject(bundle) })
    if (question === 'localAddresses') return answer({ found: localAddressesOfProject(bundle) })
    const archive = Readable.toWeb(packProject(bundle)) as unknown as ReadableStream
    answer({ archive }, [archive])
  })
  const { linked, secret, ...summary } = bundle
  answer({ summary: { ...summary, files: bundle.files.length } })
} catch (error) {
  const { path } = error as NodeJS.ErrnoException
  answer({ error: fileFailure(error) + (path ? `: ${path}` : '') })
}
