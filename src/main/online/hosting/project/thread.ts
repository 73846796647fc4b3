import { once } from 'node:events'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { Worker } from 'node:worker_threads'
import { originOf } from '#main/base/git'
import type { ProjectSummary } from './collect.ts'
import type { FoundText } from './keys.ts'

export interface ProjectPlace {
  folder: string
  /** The project itself, where `folder` is an agent's copy of it. */
  origin: string
  syncEnv: boolean
}

export type ProjectQuestion = 'pack' | 'keys' | 'localAddresses'
export type ProjectAnswer =
  { summary: ProjectSummary } | { archive: ReadableStream } | { found: FoundText[] } | { error: string }

/** A collected project, ready to be packed once. */
export interface Project {
  summary: ProjectSummary
  pack(): Promise<Readable>
  keys(): Promise<FoundText[]>
  localAddresses(): Promise<FoundText[]>
  /** Ends what packs it. */
  close(): void
}

/**
 * Reading and packing twenty thousand files would hold up every key that the user presses, so a thread does it. `dist`
 * is the folder of the built programs.
 */
export const createProjectReader =
  (dist: string) =>
  async (folder: string, syncEnv: boolean): Promise<Project> => {
    const worker = new Worker(join(dist, 'project-packer.js'), {
      workerData: { folder, origin: originOf(folder), syncEnv } satisfies ProjectPlace,
    })
    let archive: Readable | undefined
    // What fails there ends the upload, and not the application.
    worker.on('error', (error) => archive?.destroy(error as Error))
    const ended = new AbortController()
    worker.on('exit', () => {
      ended.abort()
      archive?.destroy(new Error('чтение папки прервано'))
    })
    const heard = async (): Promise<ProjectAnswer> => (await once(worker, 'message', { signal: ended.signal }))[0]
    const ask = (question: ProjectQuestion) => {
      const next = heard()
      worker.postMessage(question)
      return next
    }
    const find = async (question: ProjectQuestion) => {
      const answer = await ask(question)
      return 'found' in answer ? answer.found : []
    }
    const close = () => {
      archive = undefined
      void worker.terminate()
    }
    const first = await heard()
    if (!('summary' in first)) {
      close()
      throw new Error('error' in first ? first.error : 'Папка проекта не прочитана')
    }
    return {
      summary: first.summary,
      async pack() {
        const answer = await ask('pack')
        if (!('archive' in answer)) throw new Error('Архив не собран')
        archive = Readable.fromWeb(answer.archive as never)
        return archive
      },
      keys: () => find('keys'),
      localAddresses: () => find('localAddresses'),
      close,
    }
  }
