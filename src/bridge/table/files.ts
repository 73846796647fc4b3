import { fields, flag, numberOr, onlyTexts, path, text, textOnly, textOrEmpty } from '#shared/base'
import type { PromptChange, SavedPrompt } from '#shared/library/items'
import type { Delivered } from '#shared/programs/terminals'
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
} from '#shared/project/files'
import {
  type ShotArm,
  type ShotClose,
  type ShotCrop,
  type ShotCursor,
  type ShotFile,
  type ShotFrame,
  type ShotHotkey,
  type ShotSel,
  type ShotTargets,
  type ShotText,
  shotDragging,
  shotDrawn,
  shotMode,
  shotOrder,
  shotPeek,
  shotPrompt,
  shotRegion,
  shotSelection,
  shotSession,
} from '#shared/screenshots'
import { list, objectOf, optional, record, recordIfGiven } from '../arguments.ts'
import { event, message, request } from '../members.ts'

export const files = {
  shotStart: request('shot:start', list({ mode: optional(shotMode) })).answers<boolean>(),
  shotCancel: request('shot:cancel').answers<boolean>(),
  shotSetSel: request('shot:setSel', list({ req: shotSelection })).answers<boolean>(),
  shotSetDragging: request('shot:setDragging', list({ req: shotDragging })).answers<boolean>(),
  shotTouch: request('shot:touch', list({ req: shotSession })).answers<boolean>(),
  /** The overlay of this display has drawn the frozen screen, and can be shown. */
  shotDrawn: message('shot:drawn', list({ req: shotDrawn })),
  /** The neighbourhood of one pixel of a frozen display. */
  shotPeek: request('shot:peek', list({ req: shotPeek })).answers<(ShotCrop & { hex: string }) | null>(),
  shotCommit: request('shot:commit', list({ req: shotOrder })).answers<ShotFile | null>(),
  shotCrop: request('shot:crop', list({ req: shotRegion })).answers<ShotCrop | null>(),
  shotTargets: request('shot:targets').answers<ShotTargets>(),
  shotOcr: request('shot:ocr', list({ req: shotRegion })).answers<ShotText | null>(),
  shotSubmitToPane: request('shot:submitToPane', list({ req: shotPrompt })).answers<Delivered>(),
  /** Without accelerators it registers the saved ones. */
  shotHotkeys: request('shot:hotkeys', recordIfGiven({ accels: optional(onlyTexts) })).answers<ShotHotkey[]>(),
  shotVerifyHotkey: request(
    'shot:verifyHotkey',
    record({ accel: text }, { timeoutMs: optional(numberOr(5000)) }),
  ).answers<boolean>(),
  shotCopyFile: request('shot:copyFile', record({ path: text }, { text: optional(textOnly) })).answers<boolean>(),
  shotShowInFolder: request('shot:showInFolder', list({ path: textOrEmpty })).answers<boolean>(),
  onShotArm: event('shot:arm', { kept: true }).carries<ShotArm>(),
  onShotFrame: event('shot:frame', { kept: true }).carries<ShotFrame>(),
  onShotSel: event('shot:sel').carries<ShotSel>(),
  onShotCursor: event('shot:cursor').carries<ShotCursor>(),
  onShotClose: event('shot:close').carries<ShotClose>(),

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
  /** `isProject`: the user begins a project of his own there, and the folder must be new. */
  fsMkdir: request('fs:mkdir', list({ path: path('path') }, { isProject: optional(flag) })).answers<void>(),
  /** Leaves a folder alone that has anything in it. */
  fsRemoveEmpty: request('fs:remove-empty', list({ path: path('path') })).answers<void>(),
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
