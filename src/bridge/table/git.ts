import { fields, flag, idOrNothing, numberOr, onlyTexts, pathText, type Result, text, textOnly } from '#shared/base'
import type {
  AgentConfigFile,
  CommitRange,
  CommittedChanges,
  CreatedWorktrees,
  GitActionRequest,
  GitActionResult,
  GitDiffRecord,
  GitLogEntry,
  GitStatusSnapshot,
  ListedComment,
  ParallelPaneView,
  PlaceToGoOn,
  RemovalCheck,
  ReviewInput,
  UnreleasedWork,
  WorkspaceGitInfo,
  WorktreeList,
  WorktreeOrder,
  WorktreeRemoval,
} from '#shared/project/git'
import { list, optional, passedOn } from '../arguments.ts'
import { event, request } from '../members.ts'

const root = { root: pathText }
const order = fields<WorktreeOrder>({ count: numberOr(0), prefix: textOnly })
const removal = fields<WorktreeRemoval>({ path: text, branch: textOnly, deleteBranch: Boolean, force: Boolean })
const range = fields<CommitRange>({ from: idOrNothing, to: text })
const side = optional(fields<{ staged: boolean }>({ staged: flag }))

export const git = {
  parallelList: request('parallel:list').answers<ParallelPaneView[]>(),
  /** Why no pane of this folder can get a copy of its own; empty when they can. */
  parallelObstacle: request('parallel:obstacle', list(root)).answers<string>(),
  /** Those of the panes whose work would be out of sight without them. */
  parallelUnreleased: request('parallel:unreleased', list({ paneIds: onlyTexts })).answers<UnreleasedWork[]>(),
  /** What the pane's program has to be told before it can release, unless it was told at its start. */
  parallelInstructions: request('parallel:instructions', list({ paneId: text })).answers<string>(),
  parallelPlaceToGoOn: request('parallel:placeToGoOn', list({ folder: pathText })).answers<PlaceToGoOn>(),
  onParallelState: event('parallel:state').carries<ParallelPaneView[]>(),
  /** The pane works in this folder from now on. */
  onParallelPaneCwd: event('parallel:paneCwd').carries<{ paneId: string; cwd: string }>(),

  gitInfo: request('git:info', list(root)).answers<WorkspaceGitInfo>(),
  gitListWorktrees: request('git:listWorktrees', list(root)).answers<WorktreeList>(),
  gitCreateWorktrees: request('git:createWorktrees', list(root, { order })).answers<CreatedWorktrees>(),
  /** Skills, servers and instructions that a worktree alone has as they are, and that are no changes to git. */
  gitHiddenWork: request('git:hiddenWork', list({ path: text })).answers<string[]>(),
  /** What stands against a removal, or goes with it unseen: to be asked before anything is closed for it. */
  gitCheckRemoval: request('git:checkRemoval', list(root, { removal })).answers<Result<RemovalCheck>>(),
  gitRemoveWorktree: request('git:removeWorktree', list(root, { removal })).answers<
    Result<{ branchDeleted: boolean }>
  >(),
  gitAction: request('git:action', list({ request: passedOn<GitActionRequest>() })).answers<GitActionResult>(),
  /** Asks the user whether he trusts the repository, also when he has refused before. */
  gitTrust: request('git:trust', list(root)).answers<boolean>(),
  gitStatus: request('git:status', list(root)).answers<GitStatusSnapshot>(),
  gitDiff: request('git:diff', list(root, { path: text }, { side })).answers<GitDiffRecord>(),
  /** What commits have changed, and in one file of them: its earlier name comes second. */
  gitCommitted: request('git:committed', list(root, { range })).answers<CommittedChanges>(),
  gitCommittedDiff: request('git:committedDiff', list(root, { range }, { paths: onlyTexts })).answers<GitDiffRecord>(),
  gitLog: request('git:log', list(root, { limit: optional(numberOr(30)) })).answers<GitLogEntry[]>(),

  reviewList: request('review:list', list(root, { path: optional(passedOn<string>()) })).answers<ListedComment[]>(),
  reviewAdd: request('review:add', list(root, { input: passedOn<ReviewInput>() })).answers<ListedComment>(),
  reviewResolve: request(
    'review:resolve',
    list(root, { id: passedOn<string>() }, { resolved: passedOn<boolean>() }),
  ).answers<void>(),
  /** Answers the text that asks an agent to mend what these comments say. */
  reviewFeedback: request('review:feedback', list(root, { ids: passedOn<string[]>() })).answers<string>(),

  configList: request('config:list', list(root)).answers<AgentConfigFile[]>(),
}
