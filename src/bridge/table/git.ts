import { list } from '../arguments.ts'
import { event, request } from '../members.ts'

export const git = {
  parallelList: request('parallel:list'),
  onParallelState: event('parallel:state'),
  onParallelPaneCwd: event('parallel:paneCwd'),

  gitInfo: request('git:info', list('root')),
  gitListWorktrees: request('git:listWorktrees', list('root')),
  gitCreateWorktrees: request('git:createWorktrees', list('root', 'opts')),
  gitRemoveWorktree: request('git:removeWorktree', list('root', 'opts')),
  gitAction: request('git:action', list('request')),
  gitStatus: request('git:status', list('root')),
  gitDiff: request('git:diff', list('root', 'path', 'opts')),
  gitLog: request('git:log', list('root', 'limit')),

  reviewList: request('review:list', list('root', 'path')),
  reviewAdd: request('review:add', list('root', 'input')),
  reviewResolve: request('review:resolve', list('root', 'id', 'resolved')),
  reviewFeedback: request('review:feedback', list('root', 'ids')),

  configList: request('config:list', list('root')),
}
