// Files under git that tools write anew by themselves, each time with another folder in them. Nobody has made such a change.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { runGit } from './runner.ts'

const WRITTEN: readonly { file: RegExp; mark: string; differing: RegExp }[] = [
  {
    // Prisma's client, up to version 6: where it and its schema lie.
    file: /(?:^|\/)(?:index|edge|wasm)\.js$/,
    mark: '"value": "prisma-client-js"',
    differing: /(?<="(?:value|sourceFilePath)": ")(?:\/|[A-Z]:)[^"]*/gi,
  },
  {
    // Next.js: `next dev` has its types in a folder of its own, and `next build` takes that back.
    file: /(?:^|\/)next-env\.d\.ts$/,
    mark: '/// <reference types="next" />',
    differing: /(?<=^import "\.\/.*)dev\/(?=types\/)/gm,
  },
]

/** Those of the files that say the same as git's version of them. */
export async function rewrittenIn(dir: string, paths: readonly string[]): Promise<string[]> {
  const same: string[] = []
  for (const path of paths) {
    const kind = WRITTEN.find(({ file }) => file.test(path))
    if (!kind) continue
    const own = await readFile(join(dir, path), 'utf8')
    if (!own.includes(kind.mark)) continue
    const known = await runGit(dir, ['cat-file', '--filters', `:${path}`])
    const [one, other] = [own, known].map((text) => text.replace(kind.differing, ''))
    if (one === other) same.push(path)
  }
  return same
}
