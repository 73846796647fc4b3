import type {
  BrowserHumanRequest,
  BrowserPaneState,
  BrowserPress,
  BrowserPreview,
  BrowserProfiles,
  BrowserTabs,
  FillLoginResult,
  LoginInput,
  LoginsStatus,
  NeverSaved,
  SavedLoginView,
} from '#shared/browser'
import {
  fields,
  flag,
  idOrNothing,
  numberOr,
  objectOnly,
  oneOf,
  onlyTexts,
  paneId,
  text,
  textOnly,
  textOrEmpty,
  unlessFalse,
  wholeNumber,
} from '#shared/forms'
import type { BrowserTab } from '#shared/state'
import {
  absentAs,
  emptyAsAbsent,
  exactlyTrue,
  list,
  missingAs,
  optional,
  record,
  recordWithOptions,
  untyped,
} from '../arguments.ts'
import { event, message, request, signal } from '../members.ts'

const pixels = numberOr(0)
const edges = fields({ x: pixels, y: pixels, width: pixels, height: pixels })
const rect = (value: unknown) => objectOnly(value) && edges(value)

const savedTab = fields<Pick<BrowserTab, 'url' | 'title'>>({ url: textOrEmpty, title: textOnly })
const savedTabs = {
  profileId: idOrNothing,
  tabs: (value: unknown) => (Array.isArray(value) ? value.map(savedTab) : []),
  activeIndex: wholeNumber,
}

const textIfGiven = (value: unknown) => (value === undefined ? undefined : text(value))
const login = fields<LoginInput>({
  id: idOrNothing,
  profileId: text,
  origin: text,
  username: text,
  password: textIfGiven,
  note: textIfGiven,
})
const fillWish = fields<{ username?: string; submit: boolean }>({ username: textIfGiven, submit: flag })

export const browser = {
  browserAttach: message('browser:attach', recordWithOptions(record({ paneId }), savedTabs)),
  browserDetach: message('browser:detach', list({ paneId })),
  browserSetBounds: message('browser:setBounds', record({ paneId }, { rect })),
  browserSetVisible: message('browser:setVisible', record({ paneId }, { visible: flag })),
  browserPreview: request('browser:preview', list({ paneId })).answers<BrowserPreview | null>(),
  browserNavigate: message('browser:navigate', record({ paneId }, { url: text })),
  browserBack: message('browser:back', list({ paneId })),
  browserForward: message('browser:forward', list({ paneId })),
  browserReload: message('browser:reload', list({ paneId })),
  browserStop: message('browser:stop', list({ paneId })),
  browserOpenTab: message('browser:openTab', record({ paneId }, { url: optional(idOrNothing) })),
  browserCloseTab: message('browser:closeTab', record({ paneId }, { tabId: text })),
  browserActivateTab: message('browser:activateTab', record({ paneId }, { tabId: text })),
  browserFocusPage: message('browser:focusPage', list({ paneId })),
  browserChromeFocus: message('browser:chromeFocus', list({ paneId })),
  setAppHotkeys: message('browser:setAppHotkeys', list({ combos: onlyTexts }, { ptt: missingAs('', text) })),
  browserAuthSubmit: message(
    'browser:authSubmit',
    recordWithOptions(record({ paneId }), { username: text, password: text, useSaved: flag }),
  ),
  browserAuthCancel: message('browser:authCancel', list({ paneId })),
  browserClosePane: message('browser:closePane', list({ paneId })),
  browserOpenDevTools: message('browser:openDevTools', list({ paneId })),
  browserZoom: message('browser:zoom', record({ paneId }, { action: oneOf(['in', 'out', 'reset'], undefined) })),
  browserOpenExternal: message('browser:openExternal', list({ paneId })),
  browserFind: message(
    'browser:find',
    recordWithOptions(record({ paneId }, { text }), { forward: unlessFalse, findNext: flag }),
  ),
  browserPick: message('browser:pick', list('paneId')),
  browserPickCancel: message('browser:pickCancel', list('paneId')),
  browserPickClear: message('browser:pickClear', record('paneId', { id: emptyAsAbsent(untyped) })),
  browserPickFlash: message('browser:pickFlash', record('paneId', 'id')),
  browserStopFind: message('browser:stopFind', record({ paneId }, { keep: absentAs(true, unlessFalse) })),
  browserHideAll: message('browser:hideAll'),
  browserTakeOver: request('browser:takeOver', list('paneId')),
  browserResolveHuman: request('browser:resolveHuman', list('paneId')),
  browserProfilesList: request('browser:profilesList').answers<BrowserProfiles>(),
  browserProfilesCreate: request('browser:profilesCreate', list({ name: text })).answers<BrowserProfiles>(),
  browserProfilesRename: request(
    'browser:profilesRename',
    list({ id: text }, { name: text }),
  ).answers<BrowserProfiles>(),
  browserProfilesDelete: request('browser:profilesDelete', list({ id: text })).answers<BrowserProfiles>(),
  browserClearCaches: request('browser:clearCaches', list({ id: optional(idOrNothing) })).answers<number>(),
  browserProfilesSetDefault: request('browser:profilesSetDefault', list({ id: text })).answers<BrowserProfiles>(),
  browserSetPaneProfile: request('browser:setPaneProfile', list({ paneId }, { profileId: text })).answers<boolean>(),
  browserLoginsList: request('browser:loginsList').answers<SavedLoginView[]>(),
  browserLoginsStatus: request('browser:loginsStatus').answers<LoginsStatus>(),
  browserLoginReveal: request('browser:loginReveal', list({ id: text })).answers<string | null>(),
  browserLoginSave: request('browser:loginSave', list({ input: login })).answers<SavedLoginView | null>(),
  browserLoginDelete: request('browser:loginDelete', list({ id: text })).answers<boolean>(),
  browserLoginsNever: request('browser:loginsNever').answers<NeverSaved[]>(),
  browserLoginsAllow: request('browser:loginsAllow', list({ profileId: text }, { origin: text })).answers<
    NeverSaved[]
  >(),
  browserSavePrompt: request('browser:savePrompt', list({ paneId })).answers<SavedLoginView | null>(),
  browserDismissPrompt: request(
    'browser:dismissPrompt',
    list({ paneId }, { never: exactlyTrue(flag) }),
  ).answers<boolean>(),
  browserPaneLogins: request('browser:paneLogins', list({ paneId })).answers<SavedLoginView[]>(),
  browserFillLogin: request(
    'browser:fillLogin',
    list({ paneId }, { opts: missingAs({}, fillWish) }),
  ).answers<FillLoginResult>(),
  onBrowserState: event('browser:state').carries<BrowserPaneState>(),
  onBrowserPersist: event('browser:persist').carries<BrowserTabs>(),
  onBrowserHumanRequest: event('browser:humanRequest').carries<BrowserHumanRequest>(),
  onBrowserPicked: event('browser:picked'),
  onBrowserFocusUrl: event('browser:focusUrl').carries<{ paneId: string }>(),
  onBrowserFocusFind: event('browser:focusFind').carries<{ paneId: string }>(),
  onBrowserFullscreenToggle: event('browser:fullscreenToggle').carries<{ paneId: string; on?: boolean }>(),
  onBrowserAppHotkey: event('browser:appHotkey').carries<BrowserPress>(),
  onBrowserEscape: event('browser:escape').carries<{ paneId: string }>(),

  browserRunList: request('browserRun:list', list('paneId')),
  browserRunConfig: request('browserRun:config'),
  browserRunSave: request('browserRun:save', list('input')),
  browserRunLocalStatus: request('browserRun:localStatus'),
  browserRunLocalRemove: request('browserRun:localRemove'),
  browserRunInstall: request('browserRun:install'),
  browserRunStart: request('browserRun:start', list('paneId', 'tabId', 'request')),
  browserRunStop: request('browserRun:stop', list('id')),
  browserRunDemo: request('browserRun:demo', list('paneId')),
  onBrowserRunChanged: signal('browserRun:changed'),

  browserChecksList: request('browserChecks:list'),
  browserChecksSave: request('browserChecks:save', list('scenario', 'digest')),
  browserChecksStart: request('browserChecks:start', list('input')),
  browserChecksStop: request('browserChecks:stop', list('id')),
  browserChecksScreenshot: request('browserChecks:screenshot', list('id', 'step')),
  browserChecksTargets: request('browserChecks:targets', list('paneId', 'tabId')),
  browserChecksPickUpload: request('browserChecks:pickUpload'),
  onBrowserChecksChanged: signal('browserChecks:changed'),

  designList: request('design:list', list('root')),
  designCapture: request('design:capture', list('input')),
  designCompare: request('design:compare', list('root', 'id', 'paneId', 'tabId')),
  designRemove: request('design:remove', list('root', 'ids')),
  designResolve: request('design:resolve', list('root', 'id', 'resolved')),
  designImage: request('design:image', list('root', 'id', 'after')),
  designFeedback: request('design:feedback', list('root', 'ids', 'reviewedStale')),
}
