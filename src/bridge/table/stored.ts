import { list, missingAs } from '../arguments.ts'
import { ask, event, local, message, request, value } from '../members.ts'

export const stored = {
  loadState: request('state:load'),
  saveState: message('state:save', list('state')),
  retryStateSave: request('state:retrySave'),
  onStateSaveResult: event('state:save-result'),
  onStateChanged: event('state:changed'),

  settingsLoad: request('settings:load'),
  settingsSave: request('settings:save', list('partial')),
  onSettingsChanged: event('settings:changed'),

  profilesList: request('profiles:list'),
  profilesSize: request('profiles:size', list('id')),
  profilesCreate: request('profiles:create', list('opts')),
  profilesRename: request('profiles:rename', list('opts')),
  profilesDelete: request('profiles:delete', list('id')),
  profilesCopy: request('profiles:copy', list('opts')),
  profilesReveal: request('profiles:reveal', list('id')),
  profilesSwitch: request('profiles:switch', list('id')),

  platform: value,
  windowsBuild: value,
  uiScale: request('ui:scale:get'),
  uiScaleInitial: ask('ui:scale:sync'),
  onUiScale: event('ui:scale'),
  pathForFile: local,

  soundsList: request('sounds:list'),
  soundsImport: request('sounds:import'),
  soundsData: request('sounds:data', list('id')),
  soundsDelete: request('sounds:delete', list('id')),
  onSoundsChanged: event('sounds:changed', 0),

  backgroundsList: request('backgrounds:list'),
  backgroundsImport: request('backgrounds:import'),
  backgroundsData: request('backgrounds:data', list('id')),
  backgroundsThumb: request('backgrounds:thumb', list('id')),
  backgroundsDelete: request('backgrounds:delete', list('id')),
  onBackgroundsChanged: event('backgrounds:changed', 0),

  depsCheck: request('deps:check'),

  imageRead: request('image:read', list('path', missingAs('maxPx', 0))),
  saveImageBytes: request('image:saveBytes', list('bytes', 'mime')),
  saveImageFromUrl: request('image:saveFromUrl', list('url')),
}
