// What commits say. No commit ever changes, so each question is asked once.

import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { inflate } from 'node:zlib'
import { isThere } from '#shared/platform'
import { Answers, stateOf } from './place.ts'
import { commonDirOf, headOf } from './repository.ts'
import { gitLine, gitList, runGitBytes } from './runner.ts'

const unpacked = promisify(inflate)
const MOST_BYTES = 1024 * 1024

/** With one of these in its folder, git may take a commit for another one or for one with other parents. */
const CHANGES_COMMITS = ['shallow', 'info/grafts', 'refs/replace', 'reftable']

/**
 * The commit as it lies in a file of its own, as each does when it was just made. A release asks for dozens of them, and each
 * answer of git is a process. Nothing where only git can tell.
 */
async function looseCommit(common: string, id: string): Promise<Buffer | undefined> {
  const file = join(common, 'objects', id.slice(0, 2), id.slice(2))
  const entry = await lstat(file).catch(() => undefined)
  if (!entry?.isFile() || entry.size > MOST_BYTES) return undefined
  const object = await readFile(file)
    .then((bytes) => unpacked(bytes, { maxOutputLength: MOST_BYTES }))
    .catch(() => undefined)
  if (object?.toString('latin1', 0, 7) !== 'commit ') return undefined
  const mayDiffer = await Promise.all(CHANGES_COMMITS.map((name) => isThere(join(common, name))))
  return mayDiffer.includes(true) ? undefined : object.subarray(object.indexOf(0) + 1)
}

/** The whole commit, as git stores it. */
export const contentOfCommit = async (repo: string, id: string): Promise<Buffer> =>
  (await looseCommit(await commonDirOf(repo), id)) ?? runGitBytes(repo, ['cat-file', 'commit', id])

interface Commit {
  tree: string
  parents: string[]
  subject: string
}

function readCommit(content: Buffer): Commit | undefined {
  const text = content.toString()
  const end = text.indexOf('\n\n')
  const header = text.slice(0, end)
  const tree = /^tree (\w+)$/m.exec(header)?.[1]
  if (!tree || /^encoding /m.test(header)) return undefined
  const [subject = ''] = text
    .slice(end)
    .trim()
    .split(/\n\s*\n/, 1)
  const parents = [...header.matchAll(/^parent (\w+)$/gm)].map(([, parent = '']) => parent)
  return { tree, parents, subject: subject.replaceAll('\n', ' ') }
}

const commits = new Answers<Commit>()

/** What a commit says, the last one unless another is named by its whole digest. Rejects when there is none. */
export async function commitAt(repo: string, commit?: string): Promise<Commit> {
  const id = commit ?? (await headOf(repo))
  const common = await commonDirOf(repo)
  const find = async () => {
    // Only with that file the parents of a commit may change.
    const files = [join(common, 'shallow')]
    const state = await stateOf(files)
    const loose = await looseCommit(common, id)
    const known = loose && readCommit(loose)
    if (known) return { value: known, files, state }
    const log = ['log', '--no-show-signature', '-n', '1', '--format=%T%n%P%n%s', id, '--']
    const [tree = '', parents = '', subject = ''] = (await gitLine(repo, log)).split('\n')
    return { value: { tree, parents: parents.split(' ').filter(Boolean), subject }, files, state }
  }
  return (await commits.get(`${common}\n${id}`, find))!
}

/** A file's mode and the digest of what it holds, as git lists them; empty when there is none. */
export type Version = string

/** By their paths the files that differ, with both versions. */
export type Differences = ReadonlyMap<string, readonly [from: Version, to: Version]>

/** `command`: one that lists differences in git's raw form. */
export async function differing(dir: string, command: string, ...what: string[]): Promise<Differences> {
  const fields = await gitList(dir, [command, '-z', '--no-renames', ...what])
  const found = new Map<string, [from: Version, to: Version]>()
  const version = (mode: string, id: string) => (/^0+$/.test(mode) ? '' : `${mode} ${id}`)
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [before = '', after = '', oldId = '', newId = ''] = fields[at]!.slice(1).split(' ')
    found.set(fields[at + 1]!, [version(before, oldId), version(after, newId)])
  }
  return found
}

const comparisons = new Answers<Differences>()
/** Between commits of different branches there may be a hundred thousand, which would fill the memory. */
const MOST_DIFFERENCES = 200

const DIGEST = /^[0-9a-f]{40,64}$/

/** Between two commits or trees. */
export async function differences(dir: string, from: string, to: string): Promise<Differences> {
  const compare = () => differing(dir, 'diff-tree', '-r', from, to)
  // Any other name may stand for something else soon.
  if (![from, to].every((name) => DIGEST.test(name))) return compare()
  const find = async () => {
    const value = await compare()
    return value.size > MOST_DIFFERENCES ? { value } : { value, files: [], state: '' }
  }
  return (await comparisons.get([await commonDirOf(dir), from, to].join('\n'), find))!
}
