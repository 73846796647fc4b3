import { execFile } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { GIT_SAFE_ARGS, gitBin } from '#main/base/git'

const LIMITS = { timeout: 60_000, maxBuffer: 8 * 1024 * 1024 }
const NO_CONFIGURATION = {
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '/dev/null',
  GIT_TERMINAL_PROMPT: '0',
  GIT_OPTIONAL_LOCKS: '0',
  LC_ALL: 'C',
}

const environment = () => ({
  ...Object.fromEntries(Object.entries(process.env).filter(([name]) => !/^GIT_/i.test(name))),
  ...NO_CONFIGURATION,
})

/** Git without the configuration of user and system, so that no hook, filter or template of theirs takes part. */
export function git(folder: string, args: readonly string[], input: string | Buffer = ''): Promise<string> {
  return new Promise((resolve, reject) => {
    const options = { ...LIMITS, cwd: folder, env: environment(), windowsHide: true }
    const child = execFile(gitBin(), [...GIT_SAFE_ARGS, '--literal-pathspecs', ...args], options, (error, stdout) =>
      error
        ? reject(new Error('Git не завершил операцию. Файлы проекта не удалялись.', { cause: error }))
        : resolve(stdout),
    )
    child.stdin?.on('error', () => {}) // git ended before it had read all
    child.stdin?.end(input)
  })
}

/** Git had more to say than an answer may hold. */
export const isTooLong = ({ cause }: Error): boolean =>
  (cause as NodeJS.ErrnoException | undefined)?.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'

export const gitId = async (...call: Parameters<typeof git>): Promise<string> => (await git(...call)).trim()

/** A repository of its own, which is gone once the work has ended. */
export async function inTemporaryRepository<T>(work: (repository: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'yelto-initial-git-'))
  try {
    await git(folder, ['init', '--quiet', '--template='])
    // Git before 2.28 can't name the first branch at once.
    await git(folder, ['symbolic-ref', 'HEAD', 'refs/heads/main'])
    return await work(folder)
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 })
  }
}
