import type { FsEntry } from '#shared/files'
import { numberOr, path, text, textOrEmpty } from '#shared/forms'
import type { SavedPrompt } from '#shared/library'
import { list, optional, passedOn, record, recordIfGiven } from '../arguments.ts'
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

  fsTree: request('fs:tree', list({ root: path('root') }, { dir: textOrEmpty })).answers<FsEntry[]>(),
  fsRead: request('fs:read', list('path')),
  fsWrite: request('fs:write', list('path', 'text', 'expectedMtime')),
  fsStat: request('fs:stat', list('path')),
  fsMkdir: request('fs:mkdir', list({ path: path('path') })).answers<void>(),
  fsRename: request('fs:rename', list('from', 'to')),
  fsDelete: request('fs:delete', list('path')),
  fsWatch: request('fs:watch', list('root')),
  fsUnwatch: request('fs:unwatch', list('root')),
  onFsChanged: event('fs:changed'),
  fsSearch: request('fs:search', list('root', 'query', 'opts')),
  fsFindFiles: request('fs:find-files', list('root', 'query', 'limit')),

  promptsList: request('prompts:list').answers<SavedPrompt[]>(),
  promptsSave: request('prompts:save', list('prompt')),
  promptsDelete: request('prompts:delete', list('id')),
}
