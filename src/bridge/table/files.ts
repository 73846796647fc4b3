import {
  type FsChange,
  type FsEntry,
  type FsReadResult,
  type FsSearchResult,
  type FsStatResult,
  type FsWriteResult,
  fileText,
  fileVersion,
  SEARCH_DEFAULT_LIMIT,
} from '#shared/files'
import { fields, flag, numberOr, path, text, textOrEmpty } from '#shared/forms'
import type { PromptChange, SavedPrompt } from '#shared/library'
import { list, objectOf, optional, passedOn, record, recordIfGiven } from '../arguments.ts'
import { event, request } from '../members.ts'

export const files = {
  shotStart: request('shot:start', list('mode')),
  shotCancel: request('shot:cancel'),
  shotSetSel: request('shot:setSel', list('req')),
  shotSetDragging: request('shot:setDragging', list('req')),
  shotTouch: request('shot:touch', list('req')),
  shotPeek: request('shot:peek', list('req')),
  shotCommit: request('shot:commit', list('req')),
  shotCrop: request('shot:crop', list('req')),
  shotTargets: request('shot:targets'),
  shotOcr: request('shot:ocr', list('req')),
  shotSubmitToPane: request('shot:submitToPane', list('req')),
  /** Without accelerators it registers the saved ones. */
  shotHotkeys: request('shot:hotkeys', recordIfGiven({ accels: passedOn<string[] | undefined>() })).answers<
    { registered: boolean }[]
  >(),
  shotVerifyHotkey: request(
    'shot:verifyHotkey',
    record({ accel: text }, { timeoutMs: optional(numberOr(5000)) }),
  ).answers<boolean>(),
  shotCopyFile: request('shot:copyFile', record('path', 'text')),
  shotShowInFolder: request('shot:showInFolder', list('path')),
  onShotArm: event('shot:arm'),
  onShotFrame: event('shot:frame'),
  onShotSel: event('shot:sel'),
  onShotCursor: event('shot:cursor'),
  onShotClose: event('shot:close'),

  /** `namesOnly`: without the sizes and times of files, which take most of the time in a long folder. */
  fsTree: request('fs:tree', list({ root: path('root') }, { dir: textOrEmpty }, { namesOnly: optional(flag) })).answers<
    FsEntry[]
  >(),
  fsRead: request('fs:read', list({ path: path('path') })).answers<FsReadResult>(),
  /** With `expectedMtime`, only over the version that was read. */
  fsWrite: request(
    'fs:write',
    list({ path: path('path') }, { text: fileText }, { expectedMtime: optional(fileVersion) }),
  ).answers<FsWriteResult>(),
  fsStat: request('fs:stat', list({ path: path('path') })).answers<FsStatResult>(),
  fsMkdir: request('fs:mkdir', list({ path: path('path') })).answers<void>(),
  fsRename: request('fs:rename', list({ from: path('from') }, { to: path('to') })).answers<void>(),
  fsDelete: request('fs:delete', list({ path: path('path') })).answers<void>(),
  /** Answers once changes are being noticed. */
  fsWatch: request('fs:watch', list({ root: path('root') })).answers<void>(),
  fsUnwatch: request('fs:unwatch', list({ root: path('root') })).answers<void>(),
  onFsChanged: event('fs:changed').carries<FsChange>(),
  fsSearch: request(
    'fs:search',
    list(
      { root: path('root') },
      { query: text },
      { opts: optional(fields({ limit: numberOr(SEARCH_DEFAULT_LIMIT) })) },
    ),
  ).answers<FsSearchResult>(),
  /** Absolute paths, the best match first. */
  fsFindFiles: request(
    'fs:find-files',
    list({ root: path('root') }, { query: text }, { limit: optional(numberOr(50)) }),
  ).answers<string[]>(),

  promptsList: request('prompts:list').answers<SavedPrompt[]>(),
  promptsSave: request('prompts:save', list({ prompt: objectOf<PromptChange>() })).answers<SavedPrompt>(),
  promptsDelete: request('prompts:delete', list({ id: textOrEmpty })).answers<void>(),
}
