import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from '../testing.ts'
import { AUTOFILL_WORLD } from './autofill.ts'
import type { AutofillMessage, LoginFormProbe } from './messages.ts'

const SITE = 'https://shop.example'
const LOGIN = { profileId: 'main', origin: SITE, username: 'anna', password: 'Secr3t-é' }
const FORM: LoginFormProbe = { stage: 'password', newPassword: 'none' }
const NO_FORM: LoginFormProbe = { stage: 'none', newPassword: 'none' }

let folder: string
let browser: Awaited<ReturnType<typeof createTestBrowser>>
let shown: ReturnType<typeof browser.show>
let probe: () => LoginFormProbe | Promise<never>
/** The calls other than probes that the page got. */
let fills: string[]

const view = () => browser.views[0]!
const logins = () => browser.manager.logins
const frameAt = (url: string) => ({
  isMain: true,
  origin: new URL(url).origin,
  async evaluate(call: string) {
    return call.endsWith('scan()') ? probe() : fills.push(call) && { ok: true }
  },
})

const post = (message: AutofillMessage, from = SITE, world = AUTOFILL_WORLD) =>
  view().emit('message', world, JSON.stringify(message), frameAt(from))
const send = (changes?: Partial<AutofillMessage & { type: 'captured' }>, ...sender: [string?, string?]) =>
  post({ type: 'captured', kind: 'login', username: 'anna', password: LOGIN.password, ...changes }, ...sender)

function arrive(url: string, found: LoginFormProbe) {
  view().emit('loadStart')
  view().state.url = url
  probe = () => found
  view().emit('navigated', { sameDocument: false })
  view().emit('loadStop')
}

async function offerAfter(ms = 60_000) {
  await vi.advanceTimersByTimeAsync(ms)
  return shown.pane.savePrompt
}

function logIn(...login: Parameters<typeof send>) {
  send(...login)
  arrive(`${SITE}/home`, NO_FORM)
  return offerAfter()
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'logins-'))
  browser = await createTestBrowser(folder)
  vi.useFakeTimers()
  shown = browser.show('b', SITE)
  view().mainFrame.mockImplementation(() => frameAt(view().state.url))
  probe = () => FORM
  fills = []
})

afterEach(async () => {
  vi.useRealTimers()
  await browser.manager.dispose()
  await rm(folder, { recursive: true, force: true })
})

/** The number of the offer that the human sees. */
const offered = () => shown.pane.savePrompt?.id ?? 0

test('an accepted login is offered without its password, saved, counted, and not offered again', async () => {
  await logIn()
  expect(shown.sent('browser:state').at(-1)).toMatchObject({ savePrompt: { username: 'anna', update: false } })
  await logins().saveLoginPrompt(shown.pane, offered())
  expect(await logIn()).toBeUndefined()
  expect(logins().loginsForPane(shown.pane)).toMatchObject([{ timesUsed: 1 }])
  expect(shown.sent('browser:state').at(-1)).toMatchObject({ logins: 1 })
  expect(JSON.stringify(shown.sent('browser:state'))).not.toContain(LOGIN.password)

  expect(await logIn({ kind: 'change', username: '', password: 'new' })).toMatchObject({
    username: 'anna',
    update: true,
  })
})

test('an answer to the offer before is none to the one that has taken its place', async () => {
  await logIn()
  const first = offered()
  await logIn({ username: 'boris' })
  expect(await logins().saveLoginPrompt(shown.pane, first)).toBeNull()
  await logins().dismissLoginPrompt(shown.pane, first, true)
  expect([shown.pane.savePrompt?.username, logins().credentials.listCredentials()]).toEqual(['boris', []])
})

test.each([
  ['the disk is full', () => Promise.reject(new Error('диск полон')), /диск полон/],
  ['the store has no room', async () => null, /хранилище заполнено/],
])('a password that could not be saved is offered again: %s', async (_, refuse, reason) => {
  await logIn()
  vi.spyOn(logins().credentials, 'upsertCredential').mockImplementationOnce(refuse)
  await logins()
    .saveLoginPrompt(shown.pane, offered())
    .catch(() => {})
  await vi.advanceTimersByTimeAsync(200)
  expect(shown.sent('browser:state').at(-1)).toMatchObject({
    savePrompt: { username: 'anna' },
    notice: expect.stringMatching(reason),
  })
  await logins().saveLoginPrompt(shown.pane, offered())
  expect([shown.pane.savePrompt, logins().loginsForPane(shown.pane)]).toMatchObject([undefined, [{ username: 'anna' }]])
})

test('a form that comes back, or never goes, leads to no offer', async () => {
  send()
  arrive(`${SITE}/login?wrong`, FORM)
  await offerAfter(600)
  arrive(`${SITE}/about`, NO_FORM)
  expect(await offerAfter()).toBeUndefined()

  probe = () => FORM
  send()
  await offerAfter(13_000)
  arrive(`${SITE}/about`, NO_FORM)
  expect(await offerAfter()).toBeUndefined()
})

test('what an agent types is not offered to the human', async () => {
  const [tab] = shown.pane.tabs
  tab!.driving = true
  expect(await logIn()).toBeUndefined()
  tab!.driving = false
  expect(await logIn()).toMatchObject({ username: 'anna' })
})

test('an agent replaces no saved password unless the human agrees', async () => {
  const page = { view: view(), url: SITE, profileId: 'main', holder: shown.pane.tabs[0]! }
  const save = (password: string) => logins().saveAgentLogin(shown.pane, page, { username: 'anna', password })
  const stored = () => logins().credentials.credentialForFill('main', SITE, 'anna')?.password
  expect(await save(LOGIN.password)).toMatchObject({ ok: true, update: false })
  expect(await save('guess')).toMatchObject({ ok: true, isAsked: true })
  expect([stored(), shown.pane.savePrompt?.update]).toEqual([LOGIN.password, true])
  expect(await save('another guess')).toMatchObject({ ok: false })
  await logins().saveLoginPrompt(shown.pane, offered())
  expect(stored()).toBe('guess')
})

test('an agent stores no password of a site for which the human has chosen "never"', async () => {
  const page = { view: view(), url: SITE, profileId: 'main', holder: shown.pane.tabs[0]! }
  await logIn()
  await logins().dismissLoginPrompt(shown.pane, offered(), true)
  const saved = await logins().saveAgentLogin(shown.pane, page, { username: 'anna', password: LOGIN.password })
  expect(saved).toMatchObject({ ok: false, error: expect.stringContaining('запретил') })
  expect(logins().credentials.listCredentials()).toEqual([])
})

test('a page that leaves while it is asked has not accepted anything', async () => {
  send()
  arrive(`${SITE}/checking`, NO_FORM)
  probe = () => {
    view().emit('loadStart')
    return Promise.reject(new Error('gone'))
  }
  await offerAfter(1000)
  arrive(`${SITE}/login?wrong`, FORM)
  expect(await offerAfter()).toBeUndefined()
})

test('a page that stays is asked until its form is gone', async () => {
  send()
  expect(await offerAfter(6000)).toBeUndefined()
  probe = () => NO_FORM
  expect(await offerAfter(2500)).toMatchObject(LOGIN)
})

test.each([
  ['https://id.shop.example', 0, 'anna'],
  ['https://id.shop.example', 601_000, ''],
  ['https://other.example', 0, ''],
])('the name of a first step on %s, %i ms ago, gives "%s"', async (origin, ago, username) => {
  post({ type: 'username', username: 'anna' }, origin)
  await offerAfter(ago)
  expect(await logIn({ username: '' })).toMatchObject({ username })
})

test('the origin is that of the frame, and only our own world is heard', async () => {
  expect(await logIn({}, SITE, 'another-world')).toBeUndefined()
  expect(await logIn({}, 'data:text/html,')).toBeUndefined()
  expect(await logIn({}, 'https://ads.example')).toMatchObject({ origin: 'https://ads.example' })
})

test('nothing is offered after "never", or for a tab in the background', async () => {
  await logIn()
  await logins().dismissLoginPrompt(shown.pane, offered(), true)
  expect(await logIn()).toBeUndefined()
  await logins().credentials.allowSaveFor('main', SITE)
  browser.manager.tabs.openTab(shown.pane, SITE)
  expect(await logIn()).toBeUndefined()
})

test('a deleted profile takes its logins and its offer along', async () => {
  await logins().credentials.upsertCredential({ ...LOGIN, username: 'boris' })
  await browser.manager.profiles.createProfile('Работа')
  await logIn()
  await browser.manager.upkeep.deleteProfile('main', shown.window)
  expect([shown.pane.savePrompt, shown.pane.logins, logins().credentials.listCredentials()]).toEqual([
    undefined,
    undefined,
    [],
  ])
})

test('the login without a name is filled in as itself, not as the account beside it', async () => {
  await logins().credentials.upsertCredential(LOGIN)
  await logins().credentials.upsertCredential({ ...LOGIN, username: '', password: 'door-code' })
  probe = () => FORM
  await logins().fillActive(shown.pane, { username: '', submit: true })
  expect(fills).toEqual([expect.stringContaining('door-code')])
})

test('the password reaches neither a first step nor a page that changed meanwhile', async () => {
  await logins().credentials.upsertCredential(LOGIN)
  const fill = () => logins().fillActive(shown.pane, { submit: true })
  probe = () => ({ ...FORM, stage: 'username' })
  expect(await fill()).toMatchObject({ ok: true, stage: 'username', username: 'anna' })
  probe = () => {
    view().state.url = 'https://evil.example/'
    return FORM
  }
  expect(await fill()).toMatchObject({ ok: false, error: expect.stringContaining('страница сменилась') })
  expect(fills).toEqual([expect.not.stringContaining(LOGIN.password)])
})

test('an agent signs in once the human has finished in the page: what he types there is not replaced', async () => {
  await logins().credentials.upsertCredential(LOGIN)
  const { forTools } = browser.manager.agents
  const tabId = shown.pane.activeTabId
  vi.spyOn(forTools.driverForTab('b', tabId)!, 'guardSecret').mockResolvedValue(undefined)
  view().human('gesture', true)
  const filled = forTools.fillLogin('b', { tabId, submit: true })
  await vi.advanceTimersByTimeAsync(2000)
  expect(fills).toEqual([])
  await vi.waitFor(() => expect(fills).toHaveLength(1))
  expect(await filled).toMatchObject({ ok: true, username: 'anna' })
})

test('a page that is loaded anew for a saved password does not send its form once more', async () => {
  await logins().credentials.upsertCredential(LOGIN)
  const guardSecret = vi.fn().mockRejectedValueOnce(new Error('scripted')).mockResolvedValue(undefined)
  Object.assign(shown.pane.tabs[0]!, { driver: { guardSecret, refreshViewport() {}, dispose() {} } })
  view().isPosted.mockReturnValue(true)
  view().load.mockClear()
  const filled = logins().fillActive(shown.pane, { submit: true })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await filled).toMatchObject({ ok: true })
  expect([view().load.mock.calls.length, view().reload.mock.calls.length]).toEqual([1, 0])
})

test('the saved login for an HTTP question goes to its own site alone, and an answer only to its own question', async () => {
  await logins().credentials.upsertCredential(LOGIN)
  const ask = (url: string, isProxy = false, realm = '') => {
    const question = { url, isProxy, host: 'shop.example', realm }
    const answer = view().handlers.login(question, new AbortController().signal)
    return { ...shown.pane.tabs[0]!.auth!, answer }
  }
  expect([ask('http://shop.example').savedUser, ask(SITE, true).savedUser]).toEqual([undefined, undefined])

  const [replaced, present] = [ask(SITE, false, 'Прежнее'), ask(SITE)]
  expect(present.savedUser).toBe('anna')
  logins().answerAuth(shown.pane, replaced.id, { username: 'anna', password: 'for another', useSaved: false })
  expect([await replaced.answer, shown.pane.tabs[0]?.auth?.id]).toEqual([undefined, present.id])
  logins().answerAuth(shown.pane, present.id, { username: '', password: '', useSaved: true })
  expect(await present.answer).toEqual({ username: 'anna', password: LOGIN.password })
})
