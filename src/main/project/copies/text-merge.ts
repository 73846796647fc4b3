import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runGit, runGitBytes, type Version } from '#main/base/git'

/** Notebooks and data under git may be larger than any other answer of git. */
export const WHOLE = { outputLimit: Number.POSITIVE_INFINITY }

export const idOf = (version: Version = ''): string => version.slice(version.indexOf(' ') + 1)

/** `own` without what leads from `base` to `other`, or with it: both changes of a text joined. Nothing when they meet. */
export async function joined(dir: string, other: Version, base: Version, own: Version): Promise<Version | undefined> {
  const versions = [other, base, own]
  if (!versions.every((version) => version.startsWith('100'))) return undefined
  const folder = await mkdtemp(join(tmpdir(), 'yelto-merge-'))
  try {
    const files = versions.map((_, at) => join(folder, String(at)))
    for (const [at, file] of files.entries()) {
      await writeFile(file, await runGitBytes(dir, ['cat-file', 'blob', idOf(versions[at])], WHOLE))
    }
    // Fails for a conflict and for what is no text.
    const input = await runGitBytes(dir, ['merge-file', '-p', '-q', ...files], WHOLE).catch(() => undefined)
    if (!input) return undefined
    const id = await runGit(dir, ['hash-object', '-w', '--stdin'], { input })
    return `${own.slice(0, own.indexOf(' '))} ${id.trim()}`
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
