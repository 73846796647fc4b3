import { realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { gitLine, gitLineOrEmpty } from './runner.ts'

/** Rejects outside a working tree. */
export const topLevelOf = (root: string): Promise<string> => gitLine(root, ['rev-parse', '--show-toplevel'])

/** Where `root` lies inside its working tree, with forward slashes; empty at the top level. */
export const prefixOf = async (root: string): Promise<string> =>
  (await gitLine(root, ['rev-parse', '--show-prefix'])).replace(/\/$/, '')

/** The git folder that a repository shares with all its worktrees. */
export const commonDirOf = async (repo: string): Promise<string> =>
  realpath(resolve(repo, await gitLine(repo, ['rev-parse', '--git-common-dir'])))

/** Empty before the first commit. */
export const headOf = (repo: string): Promise<string> => gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', 'HEAD'])

/** Empty on a detached HEAD. Not git's short form, which changes when a tag has the same name. */
export const branchOf = async (repo: string): Promise<string> =>
  (await gitLineOrEmpty(repo, ['symbolic-ref', '-q', 'HEAD'])).replace(/^refs\/heads\//, '')

/** Beside the repository: the folder of the panes' copies and of all other worktrees that the application makes. */
export const worktreesDirOf = (repo: string): string => join(dirname(resolve(repo)), `${basename(repo)}-worktrees`)

/** Where files are kept that the application took away. Nothing there is ever removed. */
export const discardDirOf = async (repo: string): Promise<string> => join(await commonDirOf(repo), 'yelto-discard')
