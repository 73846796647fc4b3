import {
  bytes,
  fields,
  numberOnly,
  oneOf,
  pathText,
  type Result,
  text,
  textOnly,
  textOrEmpty,
  texts,
  wholeNumber,
} from '#shared/base'
import type { ProgramCheck } from '#shared/programs/engines'
import type { AppSettings, SettingsChange } from '#shared/programs/settings'
import type { BackgroundItem, PictureAnswer, SoundItem } from '#shared/project/media'
import type {
  NewProfile,
  ProfileCopy,
  ProfileCopyOrder,
  ProfileRename,
  ProfilesSnapshot,
} from '#shared/window/profiles'
import type { PageScale } from '#shared/window/shell'
import { LASTING_VALUES, type LoadedState, type SavedState } from '#shared/window/state'
import { list, missingAs, objectOf, optional, passedOn } from '../arguments.ts'
import { ask, event, local, request, signal, value } from '../members.ts'

const lastingName = oneOf(LASTING_VALUES, LASTING_VALUES[0])
const textOrNull = (value: unknown) => textOnly(value) ?? null
const newProfile = fields<NewProfile>({ name: text, emoji: textOrEmpty, copyFrom: textOnly, categories: texts })
const profileRename = fields<ProfileRename>({ id: text, name: text, emoji: textOnly })
const copyOrder = fields<ProfileCopyOrder>({
  from: text,
  to: text,
  categories: texts,
  collisions: (value) => (value === 'replace' || value === 'keep' ? value : undefined),
})

export const stored = {
  loadState: request('state:load').answers<LoadedState>(),
  /**
   * `takenUp`: the revision of the last state that came from another window since this one saved. Answers the revision
   * that the save has made, with the state when that holds changes of other windows too.
   */
  saveState: request('state:save', list({ state: passedOn<SavedState>() }, { takenUp: optional(numberOnly) })).answers<
    { revision: number; state?: LoadedState } | undefined
  >(),
  retryStateSave: request('state:retrySave').answers<void>(),
  /** What to tell the user, or null once the latest state is on disk. */
  onStateSaveResult: event('state:save-result', { kept: true, skipsAuxiliary: true }).carries<string | null>(),
  onStateChanged: event('state:changed', { skipsAuxiliary: true, values: 2 }).carries<
    [state: LoadedState, revision: number]
  >(),

  /** Each as the page kept it. */
  commonRead: request('common:read', list({ name: lastingName })).answers<string[]>(),
  /** `null` takes the value away. */
  commonKeep: request('common:keep', list({ name: lastingName }, { key: text }, { value: textOrNull })).answers<void>(),

  settingsLoad: request('settings:load').answers<AppSettings>(),
  settingsSave: request('settings:save', list({ change: objectOf<SettingsChange>() })).answers<AppSettings>(),
  onSettingsChanged: event('settings:changed').carries<AppSettings>(),

  profilesList: request('profiles:list').answers<ProfilesSnapshot>(),
  profilesSize: request('profiles:size', list({ id: pathText })).answers<number>(),
  profilesCreate: request('profiles:create', list({ newProfile })).answers<{
    ok: true
    id: string
    snapshot: ProfilesSnapshot
    copy: ProfileCopy
  }>(),
  profilesRename: request('profiles:rename', list({ profileRename })).answers<ProfilesSnapshot>(),
  profilesDelete: request('profiles:delete', list({ id: pathText })).answers<Result<{ snapshot: ProfilesSnapshot }>>(),
  profilesCopy: request('profiles:copy', list({ copyOrder })).answers<{ ok: boolean } & ProfileCopy>(),
  profilesReveal: request('profiles:reveal', list({ id: pathText })).answers<boolean>(),
  profilesSwitch: request('profiles:switch', list({ id: pathText })).answers<
    Result<{ current?: true; running?: true }>
  >(),

  platform: value<string>(),
  windowsBuild: value<number>(),
  uiScale: request('ui:scale:get').answers<PageScale>(),
  uiScaleInitial: ask('ui:scale:sync').answers<PageScale>(),
  onUiScale: event('ui:scale').carries<PageScale>(),
  pathForFile: local<(file: File) => string>(),

  soundsList: request('sounds:list').answers<SoundItem[]>(),
  soundsImport: request('sounds:import').answers<Result<{ sound: SoundItem }> | null>(),
  soundsData: request('sounds:data', list({ id: text })).answers<string | null>(),
  soundsDelete: request('sounds:delete', list({ id: text })).answers<void>(),
  onSoundsChanged: signal('sounds:changed'),

  backgroundsList: request('backgrounds:list').answers<BackgroundItem[]>(),
  backgroundsImport: request('backgrounds:import').answers<Result<{ background: BackgroundItem }> | null>(),
  backgroundsData: request('backgrounds:data', list({ id: text })).answers<string | null>(),
  backgroundsThumb: request('backgrounds:thumb', list({ id: text })).answers<string | null>(),
  backgroundsDelete: request('backgrounds:delete', list({ id: text })).answers<void>(),
  onBackgroundsChanged: signal('backgrounds:changed'),

  depsCheck: request('deps:check').answers<ProgramCheck[]>(),

  imageRead: request('image:read', list({ path: text }, { maxPx: missingAs(0, wholeNumber) })).answers<PictureAnswer>(),
  saveImageBytes: request('image:saveBytes', list({ bytes }, { mime: text })).answers<string | null>(),
  saveImageFromUrl: request('image:saveFromUrl', list({ url: text })).answers<string | null>(),
}
