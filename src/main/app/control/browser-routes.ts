import type { BrowserCommands, BrowserErrorCode } from '#main/browser/automation'
import { messageOf, textOrEmpty } from '#shared/base'
import { type Answer, type Call, fault, ok } from './types.ts'

type Body = Call['body']
type Command = (driver: BrowserCommands, body: Body) => Promise<unknown>

const NO_PANE = 'no_tab'

/** Scripts know these numbers. What came later than they is told by its code alone. */
const STATUS_OF_CODE: Readonly<Record<BrowserErrorCode, number>> = {
  bad_ref: 400,
  stale_ref: 400,
  bad_key: 400,
  bad_url: 400,
  eval_failed: 400,
  no_tab: 404,
  human_took_over: 409,
  cancelled: 409,
  closed: 409,
  not_visible: 409,
  view_hidden: 409,
  screenshot_unavailable: 409,
  navigate_failed: 502,
  timeout: 504,
  wait_timeout: 504,
  bad_request: 500,
  human_pending: 500,
  dialog_open: 500,
  pick_gone: 500,
  denied: 500,
  disabled: 500,
}

const hasStatus = (code: string): code is BrowserErrorCode => Object.hasOwn(STATUS_OF_CODE, code)

/** The named fields that the body gives in the right kind. */
const given = (body: Body, kinds: Readonly<Record<string, 'string' | 'number'>>) =>
  Object.fromEntries(
    Object.entries(kinds).flatMap(([key, kind]) => (typeof body[key] === kind ? [[key, body[key]]] : [])),
  )

const COMMANDS: Readonly<Record<string, Command>> = {
  '/browser/navigate': (driver, { url }) => driver.navigate(textOrEmpty(url)),
  '/browser/snapshot': (driver) => driver.snapshot(),
  '/browser/click': (driver, { ref }) => driver.click(textOrEmpty(ref)),
  '/browser/type': (driver, body) =>
    driver.type(textOrEmpty(body.ref), textOrEmpty(body.text), {
      slowly: body.slowly === true,
      clear: body.clear === true,
      submit: body.submit === true,
    }),
  '/browser/fill': (driver, { fields, submitRef }) =>
    driver.fillForm(Array.isArray(fields) ? fields : [], textOrEmpty(submitRef) || undefined),
  '/browser/press': (driver, { key, modifiers }) => driver.pressKey(textOrEmpty(key), Number(modifiers) || 0),
  '/browser/scroll': (driver, body) =>
    driver.scroll(given(body, { ref: 'string', direction: 'string', amount: 'number' })),
  '/browser/wait': (driver, body) =>
    driver.waitFor(given(body, { text: 'string', refGone: 'string', urlMatches: 'string', ms: 'number' })),
  '/browser/eval': (driver, { expr }) => driver.evaluate(textOrEmpty(expr)),
  '/browser/screenshot': (driver) => driver.screenshot(),
}

async function answered(run: () => Promise<unknown>): Promise<Answer> {
  try {
    return ok(await run())
  } catch (error) {
    const code = textOrEmpty((error as { code?: unknown } | null)?.code)
    return fault(hasStatus(code) ? STATUS_OF_CODE[code] : 500, messageOf(error), code || 'internal')
  }
}

/** Drives the built-in browser, one command at a time. */
export async function browserRoute({ deps: { browser }, path, body, callerWorkspace }: Call): Promise<Answer> {
  const paneId = textOrEmpty(body.paneId).trim()
  if (path === '/browser/ensure') {
    const workspaceId = textOrEmpty(body.workspaceId) || callerWorkspace
    return answered(() => browser.ensureBrowserPane({ workspaceId, ...(paneId && { paneId }) }))
  }
  if (path === '/browser/takeover') {
    return (await browser.agents()).takeOver(paneId) ? ok({ ok: true }) : fault(404, 'панель не найдена', NO_PANE)
  }
  if (!paneId) return fault(400, 'нужен paneId (см. POST /browser/ensure)', 'bad_request')
  const tabs = await browser.agents()
  const driver = tabs.driverFor(paneId)
  if (!driver) return fault(404, `браузер-панель не найдена: ${paneId}`, NO_PANE)
  const command = Object.hasOwn(COMMANDS, path) ? COMMANDS[path] : undefined
  if (!command) return fault(404, `не найдено: POST ${path}`, 'no_route')
  return answered(async () => {
    const leaves = path === '/browser/navigate'
    return command((leaves && tabs.driverForVisit(paneId)) || driver, body)
  })
}
