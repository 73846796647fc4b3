// What commits say. No commit ever changes, so each question is asked once.

import { join } from 'node:path'
import { Answers, stateOf } from './place.ts'
import { commonDirOf, headOf } from './repository.ts'
import { gitLine, gitList, runGit, runGitBytes } from './runner.ts'
import { authorIn } from './working-tree.ts'

interface Commit {
  tree: string
  parents: string[]
  subject: string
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
    const log = ['log', '--no-show-signature', '-n', '1', '--format=%T%n%P%n%s', id, '--']
    const [tree = '', parents = '', subject = ''] = (await gitLine(repo, log)).split('\n')
    return { value: { tree, parents: parents.split(' ').filter(Boolean), subject }, files, state }
  }
  return (await commits.get(`${common}\n${id}`, find))!
}

/** The same commit by the same author, of another tree and on other parents. */
export async function remade(dir: string, commit: string, tree: string, parents: readonly string[]): Promise<string> {
  const content = await runGitBytes(dir, ['cat-file', 'commit', commit])
  const end = content.indexOf('\n\n') + 1
  const header = content.subarray(0, end).toString('latin1')
  const [, name = '', email = '', date = ''] = /^author (.*) <(.*)> (.*)$/m.exec(header) ?? []
  if (/^gpgsig/m.test(header)) {
    const author = Object.entries({ NAME: name, EMAIL: email, DATE: `@${date}` })
    const env = Object.fromEntries(
      author.map(([key, value]) => [`GIT_AUTHOR_${key}`, Buffer.from(value, 'latin1').toString()]),
    )
    const links = parents.flatMap((parent) => ['-p', parent])
    const args = [...(await authorIn(dir)).identity, 'commit-tree', '-S', tree, ...links, '-F', '-']
    return (await runGit(dir, args, { env, input: content.subarray(end + 1), long: true })).trim()
  }
  const rest = header.replace(/^(?:tree|parent) .*\n/gm, '')
  const first = [`tree ${tree}`, ...parents.map((parent) => `parent ${parent}`), ''].join('\n')
  const input = Buffer.concat([Buffer.from(first + rest, 'latin1'), content.subarray(end)])
  return (await runGit(dir, ['hash-object', '-t', 'commit', '-w', '--stdin'], { input })).trim()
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
  if (from === to) return new Map()
  const compare = () => differing(dir, 'diff-tree', '-r', from, to)
  // Any other name may stand for something else soon.
  if (![from, to].every((name) => DIGEST.test(name))) return compare()
  const find = async () => {
    const value = await compare()
    return value.size > MOST_DIFFERENCES ? { value } : { value, files: [], state: '' }
  }
  return (await comparisons.get([await commonDirOf(dir), from, to].join('\n'), find))!
}
