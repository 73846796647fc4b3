import { list, record } from '../arguments.ts'
import { event, message, request } from '../members.ts'

export const desktop = {
  popoutWorkspace: request('window:popout', list('workspaceId')),
  dockWorkspace: request('window:dock', list('workspaceId')),
  listPopouts: request('window:popouts'),
  toggleFullscreen: request('window:toggleFullscreen'),
  setFullscreen: request('window:setFullscreen', list('on')),
  onWindowFullscreenChanged: event('window:fullscreenChanged'),
  windowSetTitleBarOverlay: request('window:titleBarOverlay', list('opts')),
  onWindowReturned: event('window:returned'),

  onPopoutsChanged: event('popouts:changed'),

  pickFolder: request('dialog:pickFolder'),

  openExternal: request('shell:openExternal', list('url')),
  openPath: request('shell:openPath', list('dirPath')),
  showItemInFolder: request('shell:showItemInFolder', list('itemPath')),
  pathInfo: request('shell:pathInfo', list('path')),
  pathResolve: request('shell:pathResolve', record('text', 'cwd')),
  openDoc: request('shell:openDoc', list('path')),

  clipboardRead: request('clipboard:read'),
  clipboardWrite: request('clipboard:write', list('text')),
  clipboardReadImage: request('clipboard:readImage'),

  crashReport: message('crash:report', list('info')),

  onMenuAction: event('menu:action'),

  notifyShow: message('notify:show', list('notice')),
  notifyResize: message('notify:resize', list('height', 'width')),
  notifyReply: message('notify:reply', record('paneId', 'text')),
  notifyInteractive: message('notify:interactive', list('on')),
  notifyActivate: message('notify:activate', list('paneId')),
  onNotifyAdd: event('notify:add'),
  onNotifyGoto: event('notify:goto'),
  onNotifyGotoTarget: event('notify:gotoTarget'),
  notifyOpenLink: message('notify:link', record('paneId', 'url')),

  onOpenLink: event('link:open'),

  appVersion: request('app:version'),
}
