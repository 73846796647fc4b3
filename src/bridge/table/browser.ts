import {
  fields,
  flag,
  idOrNothing,
  number,
  numberOr,
  objectOnly,
  objectOrEmpty,
  oneOf,
  onlyTexts,
  paneId,
  pathText,
  text,
  textOnly,
  textOrEmpty,
  unlessFalse,
  wholeNumber,
} from '#shared/base'
import type {
  BrowserCheckRun,
  BrowserCheckStart,
  BrowserChecks,
  BrowserHumanRequest,
  BrowserPaneState,
  BrowserPress,
  BrowserPreview,
  BrowserProfiles,
  BrowserRunConfig,
  BrowserRunConfigInput,
  BrowserRunRecord,
  BrowserRunRequest,
  BrowserScenario,
  BrowserTabs,
  CheckTarget,
  DesignInput,
  DesignNote,
  FillLoginResult,
  LocalModelState,
  LoginInput,
  LoginsStatus,
  NeverSaved,
  PickRecord,
  SavedBrowserScenario,
  SavedLoginView,
} from '#shared/browser'
import type { BrowserTab } from '#shared/window/state'
import {
  absentAs,
  emptyAsAbsent,
  exactlyTrue,
  list,
  missingAs,
  objectOf,
  optional,
  passedOn,
  record,
  recordWithOptions,
} from '../arguments.ts'
import { event, message, request, signal } from '../members.ts'

const pixels = numberOr(0)
const edges = fields({ x: pixels, y: pixels, width: pixels, height: pixels })
const rect = (value: unknown) => objectOnly(value) && edges(value)

const agentOfTab = (value: unknown) => {
  const agent = paneId(objectOnly(value)?.paneId)
  return agent ? { paneId: agent } : undefined
}
const trueOrNothing = (value: unknown) => (value === true ? true : undefined)
const savedTab = fields<BrowserTab>({ url: textOrEmpty, title: textOnly, agent: agentOfTab, own: trueOrNothing })
const savedTabs = {
  profileId: idOrNothing,
  tabs: (value: unknown) => (Array.isArray(value) ? value.map(savedTab) : []),
  activeIndex: wholeNumber,
}

const textsByName = (value: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(objectOrEmpty(value)).flatMap(([name, given]) =>
      textOnly(given) === undefined ? [] : [[name, text(given)]],
    ),
  )
const checkStart = fields<BrowserCheckStart>({
  id: text,
  scenarioId: text,
  digest: text,
  confirmed: flag,
  inputs: textsByName,
  uploads: textsByName,
})

const designInput = fields<DesignInput>({
  root: pathText,
  paneId,
  tabId: text,
  pickId: text,
  id: text,
  text: textOrEmpty,
})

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
  /** The page gets the keyboard, unless `focus` is false. */
  browserNavigate: message('browser:navigate', record({ paneId }, { url: text }, { focus: optional(unlessFalse) })),
  browserBack: message('browser:back', list({ paneId })),
  browserForward: message('browser:forward', list({ paneId })),
  browserReload: message('browser:reload', list({ paneId })),
  browserStop: message('browser:stop', list({ paneId })),
  /**
   * `background`: the user hasn't asked for the page, and keeps the one at which he is. `once`: a tab that has the address
   * already is shown.
   */
  browserOpenTab: message(
    'browser:openTab',
    recordWithOptions(record({ paneId }, { url: optional(idOrNothing) }), { background: flag, once: flag }),
  ),
  browserCloseTab: message('browser:closeTab', record({ paneId }, { tabId: text })),
  browserActivateTab: message('browser:activateTab', record({ paneId }, { tabId: text })),
  browserFocusPage: message('browser:focusPage', list({ paneId })),
  browserChromeFocus: message('browser:chromeFocus', list({ paneId })),
  setAppHotkeys: message('browser:setAppHotkeys', list({ combos: onlyTexts }, { ptt: missingAs('', text) })),
  /** `id` names the question: another one may have come meanwhile. */
  browserAuthSubmit: message(
    'browser:authSubmit',
    recordWithOptions(record({ paneId }, { id: wholeNumber }), { username: text, password: text, useSaved: flag }),
  ),
  browserAuthCancel: message('browser:authCancel', list({ paneId }, { id: wholeNumber })),
  /** To a site that wants to reach this machine or its network. */
  browserLocalAnswer: message(
    'browser:localAnswer',
    list({ paneId }, { site: text }, { answer: oneOf(['allow', 'never', 'later'], 'later') }),
  ),
  browserLocalForget: request(
    'browser:localForget',
    list({ profileId: text }, { origin: text }),
  ).answers<BrowserProfiles>(),
  /** Before the pane is closed: its web pages may ask the user first. False: he stays in one. */
  browserMayLeavePages: request(
    'browser:mayLeavePages',
    list({ paneId }, { byAgent: exactlyTrue(flag) }),
  ).answers<boolean>(),
  browserClosePane: message('browser:closePane', list({ paneId })),
  browserOpenDevTools: message('browser:openDevTools', list({ paneId })),
  browserZoom: message('browser:zoom', record({ paneId }, { action: oneOf(['in', 'out', 'reset'], undefined) })),
  browserOpenExternal: message('browser:openExternal', list({ paneId })),
  browserFind: message(
    'browser:find',
    recordWithOptions(record({ paneId }, { text }), { forward: unlessFalse, findNext: flag }),
  ),
  browserPick: message('browser:pick', list({ paneId })),
  browserPickCancel: message('browser:pickCancel', list({ paneId })),
  browserPickClear: message('browser:pickClear', record({ paneId }, { id: emptyAsAbsent(text) })),
  browserPickFlash: message('browser:pickFlash', record({ paneId }, { id: text })),
  browserStopFind: message('browser:stopFind', record({ paneId }, { keep: absentAs(true, unlessFalse) })),
  browserHideAll: message('browser:hideAll'),
  browserTakeOver: request('browser:takeOver', list({ paneId })).answers<boolean>(),
  browserResolveHuman: request('browser:resolveHuman', list({ paneId })).answers<boolean>(),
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
  /** To the offer with this id. */
  browserSavePrompt: request(
    'browser:savePrompt',
    list({ paneId }, { id: wholeNumber }),
  ).answers<SavedLoginView | null>(),
  browserDismissPrompt: request(
    'browser:dismissPrompt',
    list({ paneId }, { id: wholeNumber }, { never: exactlyTrue(flag) }),
  ).answers<boolean>(),
  browserPaneLogins: request('browser:paneLogins', list({ paneId })).answers<SavedLoginView[]>(),
  browserFillLogin: request(
    'browser:fillLogin',
    list({ paneId }, { opts: missingAs({}, fillWish) }),
  ).answers<FillLoginResult>(),
  onBrowserState: event('browser:state').carries<BrowserPaneState>(),
  onBrowserPersist: event('browser:persist').carries<BrowserTabs>(),
  onBrowserHumanRequest: event('browser:humanRequest').carries<BrowserHumanRequest>(),
  onBrowserPicked: event('browser:picked').carries<{ paneId: string; pick: PickRecord }>(),
  onBrowserFocusUrl: event('browser:focusUrl').carries<{ paneId: string }>(),
  onBrowserFocusFind: event('browser:focusFind').carries<{ paneId: string }>(),
  onBrowserFullscreenToggle: event('browser:fullscreenToggle').carries<{ paneId: string; on?: boolean }>(),
  onBrowserAppHotkey: event('browser:appHotkey').carries<BrowserPress>(),
  onBrowserEscape: event('browser:escape').carries<{ paneId: string }>(),

  browserRunList: request('browserRun:list', list({ paneId: text })).answers<BrowserRunRecord[]>(),
  browserRunConfig: request('browserRun:config').answers<BrowserRunConfig>(),
  browserRunSave: request(
    'browserRun:save',
    list({ input: objectOf<BrowserRunConfigInput>() }),
  ).answers<BrowserRunConfig>(),
  browserRunLocalStatus: request('browserRun:localStatus').answers<LocalModelState>(),
  browserRunLocalRemove: request('browserRun:localRemove').answers<LocalModelState>(),
  browserRunInstall: request('browserRun:install').answers<LocalModelState>(),
  browserRunStart: request(
    'browserRun:start',
    list({ paneId: text }, { tabId: text }, { request: objectOf<BrowserRunRequest>() }),
  ).answers<BrowserRunRecord>(),
  browserRunStop: request('browserRun:stop', list({ id: text })).answers<void>(),
  browserRunDemo: request('browserRun:demo', list({ paneId: text })).answers<BrowserRunRecord>(),
  onBrowserRunChanged: signal('browserRun:changed'),

  browserChecksList: request('browserChecks:list').answers<BrowserChecks>(),
  browserChecksSave: request(
    'browserChecks:save',
    list({ scenario: passedOn<BrowserScenario>() }, { digest: text }),
  ).answers<SavedBrowserScenario>(),
  browserChecksStart: request('browserChecks:start', list({ input: checkStart })).answers<BrowserCheckRun>(),
  browserChecksStop: request('browserChecks:stop', list({ id: text })).answers<void>(),
  browserChecksScreenshot: request('browserChecks:screenshot', list({ id: text }, { step: number })).answers<string>(),
  browserChecksTargets: request('browserChecks:targets', list({ paneId }, { tabId: text })).answers<CheckTarget[]>(),
  browserChecksPickUpload: request('browserChecks:pickUpload').answers<string | null>(),
  onBrowserChecksChanged: signal('browserChecks:changed'),

  designList: request('design:list', list({ root: pathText })).answers<DesignNote[]>(),
  designCapture: request('design:capture', list({ input: designInput })).answers<DesignNote>(),
  designCompare: request(
    'design:compare',
    list({ root: pathText }, { id: text }, { paneId }, { tabId: text }),
  ).answers<void>(),
  designRemove: request('design:remove', list({ root: pathText }, { ids: onlyTexts })).answers<number>(),
  designResolve: request('design:resolve', list({ root: pathText }, { id: text }, { resolved: flag })).answers<void>(),
  designImage: request('design:image', list({ root: pathText }, { id: text }, { after: flag })).answers<string>(),
  designFeedback: request(
    'design:feedback',
    list({ root: pathText }, { ids: onlyTexts }, { reviewedStale: flag }),
  ).answers<string>(),
}
