import { knows } from '#pages/kit/system'
export interface PathInfo {
  exists: boolean
  isDir: boolean
  /** Absolute. */
  path: string
}

/** Files come and go while an agent works. */
const CACHE_TTL = 5000
const MISS: PathInfo = { exists: false, isDir: false, path: '' }

export interface PathCache {
  resolve(text: string, cwd: string): Promise<PathInfo>
}

async function ask(text: string, cwd: string): Promise<PathInfo> {
  const answer = knows('pathResolve') ? await yelto.pathResolve(text, cwd) : await yelto.pathInfo(text)
  if (!answer) return MISS
  const path = 'path' in answer && typeof answer.path === 'string' && answer.path ? answer.path : text
  return { exists: !!answer.exists, isDir: !!answer.isDir, path }
}

/** Asks the main process which paths exist; each question once while its answer is under way or fresh. */
export function makeCache(): PathCache {
  const known = new Map<string, { at: number; info: PathInfo }>()
  const asked = new Map<string, Promise<PathInfo>>()

  return {
    resolve(text, cwd) {
      const key = `${cwd}|${text}`
      const entry = known.get(key)
      if (entry && performance.now() - entry.at <= CACHE_TTL) return Promise.resolve(entry.info)
      known.delete(key)
      const running = asked.get(key)
      if (running) return running
      const question = ask(text, cwd)
        .then(
          (info) => {
            known.set(key, { at: performance.now(), info })
            return info
          },
          // Not remembered: the next look asks again.
          () => MISS,
        )
        .finally(() => asked.delete(key))
      asked.set(key, question)
      return question
    },
  }
}
