import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runGit, runGitBytes, type Version } from '#main/base/git'
import { isForLogin } from '#shared/secrets'
import { plainEnds, withEndsOf } from './contents/joined-changes.ts'

/** Notebooks and data under git may be larger than any other answer of git. */
export const WHOLE = { outputLimit: Number.POSITIVE_INFINITY }

export const idOf = (version: Version = ''): string => version.slice(version.indexOf(' ') + 1)

type Sides<T> = [other: T, base: T, own: T]

/** Both changes of a text joined. Nothing for what is no text, and when they meet, unless an option says which one holds. */
async function joinedTexts(dir: string, texts: Sides<Buffer>, ...options: string[]) {
  const folder = await mkdtemp(join(tmpdir(), 'yelto-merge-'))
  try {
    const files = texts.map((_, at) => join(folder, String(at)))
    for (const [at, file] of files.entries()) await writeFile(file, texts[at]!)
    return await runGitBytes(dir, ['merge-file', '-p', '-q', ...options, ...files], WHOLE).catch(() => undefined)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** A line behind each one, so that git also joins changes of neighbouring lines, which have nothing to do with each other. */
const BETWEEN = '\u001f\n'

/** As `joinedTexts`, line by line, and with the line ends of the last text. */
export async function joinedLines(dir: string, texts: Sides<Buffer>, ...options: string[]) {
  // One character for each byte, so that no encoding is harmed.
  const [other, base, own] = texts.map((text) => text.toString('latin1')) as Sides<string>
  const apart = (text: string) => Buffer.from(plainEnds(text).replaceAll('\n', `\n${BETWEEN}`), 'latin1')
  const both = await joinedTexts(dir, [apart(other), apart(base), apart(own)], ...options)
  return both && Buffer.from(withEndsOf(own, both.toString('latin1').replaceAll(BETWEEN, '')), 'latin1')
}

/** What these files of git hold. */
async function textsOf(dir: string, ...versions: Sides<Version>): Promise<Sides<Buffer>> {
  const input = versions.map((version) => `${idOf(version)}\n`).join('')
  const told = await runGitBytes(dir, ['cat-file', '--batch'], { ...WHOLE, input })
  let at = 0
  const textOf = (version: Version) => {
    const start = told.indexOf('\n', at) + 1
    const [, size = ''] = /^\w+ blob (\d+)$/.exec(told.toString('latin1', at, start - 1)) ?? []
    if (!size) throw new Error(`В git нет содержимого ${idOf(version)}`)
    at = start + Number(size) + 1
    return told.subarray(start, at - 1)
  }
  return versions.map(textOf) as Sides<Buffer>
}

const linesOf = (text: Buffer) => text.toString('latin1').split('\n')
const timesIn = (lines: readonly string[], line: string) => lines.filter((each) => each === line).length

/** As `joinedTexts`, but where the two changes meet, the lines of both stay. */
async function joinedAsLists(dir: string, texts: Sides<Buffer>): Promise<Buffer | undefined> {
  const both = await joinedTexts(dir, texts, '--union')
  if (!both) return undefined
  const lines = linesOf(both)
  const sides = texts.map(linesOf)
  // Git takes changes that lie close together for one, and then also gives twice what both sides have there.
  const isTwin = (line: string, at: number) =>
    timesIn(lines.slice(0, at), line) >= Math.max(...sides.map((side) => timesIn(side, line)))
  return Buffer.from(lines.filter((line, at) => !isTwin(line, at)).join('\n'), 'latin1')
}

const joinedBy =
  (joinerFor: (path: string) => typeof joinedAsLists) =>
  async (dir: string, path: string, ...versions: Sides<Version>): Promise<Version | undefined> => {
    const [, , own] = versions
    if (!versions.every((version) => version.startsWith('100'))) return undefined
    const input = await joinerFor(path)(dir, await textsOf(dir, ...versions))
    if (!input) return undefined
    const id = await runGit(dir, ['hash-object', '-w', '--stdin'], { input })
    return `${own.slice(0, own.indexOf(' '))} ${id.trim()}`
  }

/**
 * `own` without what leads from `base` to `other`, or with it. Nothing when the two changes meet: in a source for logins only on one
 * line. The user's password there must not be committed with what an agent has written below it.
 */
export const joined = joinedBy((path) => (isForLogin(path) ? joinedLines : joinedTexts))

/** As `joined`, for a list whose order means nothing. */
export const joinedLists = joinedBy(() => joinedAsLists)
