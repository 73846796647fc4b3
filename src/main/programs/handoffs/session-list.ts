import { existsSync } from 'node:fs'
import { listWorktrees, originOf } from '#main/base/git'
import { type Conversations, mergeSessionLists } from '#main/programs/conversations'
import type { Network } from '#main/programs/network'
import type { SessionList } from '#shared/programs/conversations'
import { isTaskWorktree } from '#shared/project/git'

const EXTRA_ROOTS_MAX = 12

export type CodexAccounts = Pick<Network, 'listAccountsSync' | 'codexHomeFor'>

interface ListRequest {
  root: string
  all: boolean
  background?: boolean
  /** the folders of the project's panes */
  extraRoots?: string[]
}

/**
 * The first of them are listed, and the list says when there are more. In the copies of tasks, of which there may be hundreds,
 * is nothing that a pane could go on with, and those of open panes are among the extra ones already.
 */
async function projectRoots({ root, background, extraRoots = [] }: ListRequest): Promise<string[]> {
  const worktrees = await listWorktrees(root)
  const paths = (worktrees.ok ? worktrees.items : [])
    .filter(({ path, branch }) => background || !isTaskWorktree(path, branch))
    .map(({ path }) => path)
  const isOfPane = (path: string) => originOf(path) !== path
  const ownFirst = [...paths.filter((path) => !isOfPane(path)), ...paths.filter(isOfPane)]
  return [root, ...extraRoots.slice(0, EXTRA_ROOTS_MAX), ...ownFirst]
}

const markAccount = (list: SessionList, accountId: string): SessionList => ({
  ...list,
  sessions: list.sessions.map((row) => (row.provider === 'codex' ? { ...row, accountId } : row)),
})

/** The conversations of a project or of all projects. Each further Codex account keeps its own store. */
export async function listForPage(lists: Conversations['lists'], accounts: CodexAccounts, request: ListRequest) {
  const { root, all, background } = request
  const roots = all ? [] : await projectRoots(request)
  const list = (env?: Record<string, string>) =>
    all ? lists.listAllSessions(root, true, { background, env }) : lists.listSessionsInRoots(roots, { background, env })

  const ofAccounts = accounts
    .listAccountsSync()
    .filter(({ id, provider, builtin }) => provider === 'codex' && !builtin && existsSync(accounts.codexHomeFor(id)))
    .map(({ id }) =>
      list({ CODEX_HOME: accounts.codexHomeFor(id) }).then(
        (listed) => markAccount(listed, id),
        () => undefined, // the other stores are still worth showing
      ),
    )
  return ofAccounts.length === 0 ? list() : mergeSessionLists(await Promise.all([list(), ...ofAccounts]))
}
