import { fields, flag, idOrNothing, numberOr, oneOf, paneId, text, trimmed } from '#shared/base'
import type { FinishNotice, NoticeSound, NoticeTarget } from '#shared/programs/notices'
import type { PathInfo } from '#shared/project/files'
import type { Absence, ChromeColors } from '#shared/window/shell'
import { list, objectOf, optional, passedOn, record } from '../arguments.ts'
import { event, message, request } from '../members.ts'

const chatTarget = fields<NoticeTarget>({
  kind: oneOf(['chat', 'routine'], 'chat'),
  id: text,
  agentId: idOrNothing,
  workspaceId: idOrNothing,
})
const target = (value: unknown) => (value ? chatTarget(value) : undefined)

const notice = fields<FinishNotice>({
  id: text,
  paneId,
  title: text,
  workspace: text,
  text,
  reason: oneOf(['idle', 'exit', 'waiting', 'permission', 'question', 'error', 'done'], 'done'),
  sticky: flag,
  ts: numberOr(0),
  force: flag,
  target,
})

export const desktop = {
  popoutWorkspace: request('window:popout', list({ workspaceId: text })).answers<true>(),
  /** Brings up the window that shows the workspace: its own or, once that has closed, the main one. */
  raiseWorkspace: message('window:raise', list({ workspaceId: text })),
  /** Brings this window before the application's other ones, but not before other programs. */
  comeForward: message('window:comeForward'),
  dockWorkspace: request('window:dock', list({ workspaceId: text })).answers<boolean>(),
  listPopouts: request('window:popouts').answers<string[]>(),
  toggleFullscreen: request('window:toggleFullscreen').answers<boolean>(),
  setFullscreen: request('window:setFullscreen', list({ on: flag })).answers<boolean>(),
  onWindowFullscreenChanged: event('window:fullscreenChanged').carries<boolean>(),
  windowSetTitleBarOverlay: request(
    'window:titleBarOverlay',
    list({ colors: objectOf<ChromeColors>() }),
  ).answers<void>(),
  onWindowReturned: event('window:returned').carries<Absence>(),

  /** Carries the ids of the workspaces that have windows of their own. */
  onPopoutsChanged: event('popouts:changed').carries<string[]>(),

  pickFolder: request('dialog:pickFolder').answers<string | null>(),

  openExternal: request('shell:openExternal', list({ url: text })).answers<void>(),
  /** Empty when it opened, else the reason. */
  openPath: request('shell:openPath', list({ path: text })).answers<string>(),
  showItemInFolder: request('shell:showItemInFolder', list({ path: text })).answers<void>(),
  pathInfo: request('shell:pathInfo', list({ path: text })).answers<PathInfo>(),
  /** `toOpen`: answers the project's own file for one in an agent's copy, unless that has newer work. */
  pathResolve: request('shell:pathResolve', record({ text }, { cwd: text }, { toOpen: optional(flag) })).answers<
    PathInfo & { path: string }
  >(),
  /** Empty when it opened, else the reason. */
  openDoc: request('shell:openDoc', list({ path: text })).answers<string>(),

  clipboardRead: request('clipboard:read').answers<string>(),
  clipboardWrite: request('clipboard:write', list({ text })).answers<void>(),
  clipboardReadImage: request('clipboard:readImage').answers<string | null>(),

  crashReport: message('crash:report', list({ report: passedOn<string>() })),

  onMenuAction: event('menu:action').carries<'settings' | 'select-all'>(),

  notifyShow: message('notify:show', list({ notice })),
  /** The pane or chat that the user sees in this window while it has the focus; empty for anything else. */
  reportInView: message('notify:inView', list({ id: text })),
  onNotifySound: event('notify:sound').carries<NoticeSound>(),
  notifyResize: message('notify:resize', list({ height: numberOr(0) }, { width: numberOr(0) })),
  notifyReply: message('notify:reply', record({ paneId }, { text })),
  notifyInteractive: message('notify:interactive', list({ on: flag })),
  notifyActivate: message('notify:activate', list({ paneId }, { target: optional(target) })),
  onNotifyAdd: event('notify:add', { kept: true }).carries<FinishNotice>(),
  /** Carries the id of a card that nobody needs any more. */
  onNotifyDrop: event('notify:drop', { kept: true }).carries<string>(),
  /** Carries the pane's id. */
  onNotifyGoto: event('notify:goto').carries<string>(),
  onNotifyGotoTarget: event('notify:gotoTarget').carries<NoticeTarget>(),
  notifyOpenLink: message('notify:link', record({ paneId }, { url: trimmed })),

  onOpenLink: event('link:open').carries<{ paneId: string; url: string }>(),

  appVersion: request('app:version').answers<string>(),
  /** Whether chats, tasks or publications would stop with the application. */
  onAtWork: event('app:atWork', { kept: true, skipsAuxiliary: true }).carries<boolean>(),
}
