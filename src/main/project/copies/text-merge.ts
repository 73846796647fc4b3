import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runGit, runGitBytes, type Version } from '#main/base/git'

/** Notebooks and data under git may be larger than any other answer of git. */
export const WHOLE = { outputLimit: Number.POSITIVE_INFINITY }

export const idOf = (version: Version = ''): string => version.slice(version.indexOf(' ') + 1)

/** Both changes of a text joined. Nothing when they meet, and for what is no text. */
export async function joinedTexts(dir: string, ...texts: [other: Buffer, base: Buffer, own: Buffer]) {
  const folder = await mkdtemp(join(tmpdir(), 'yelto-merge-'))
  try {
    const files = texts.map((_, at) => join(folder, String(at)))
    for (const [at, file] of files.entries()) await writeFile(file, texts[at]!)
    return await runGitBytes(dir, ['merge-file', '-p', '-q', ...files], WHOLE).catch(() => undefined)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** `own` without what leads from `base` to `other`, or with it. Nothing when the two changes meet. */
export async function joined(dir: string, other: Version, base: Version, own: Version): Promise<Version | undefined> {
  if (![other, base, own].every((version) => version.startsWith('100'))) return undefined
  const textOf = (version: Version) => runGitBytes(dir, ['cat-file', 'blob', idOf(version)], WHOLE)
  const input = await joinedTexts(dir, await textOf(other), await textOf(base), await textOf(own))
  if (!input) return undefined
  const id = await runGit(dir, ['hash-object', '-w', '--stdin'], { input })
  return `${own.slice(0, own.indexOf(' '))} ${id.trim()}`
}
