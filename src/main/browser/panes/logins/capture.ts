// A login that the human has sent counts only once the site has accepted it.

import type { WebView } from '#desktop'
import { fields, oneOf, text } from '#shared/base'
import { AUTOFILL_WORLD, probeForms } from './autofill.ts'
import { USERNAME_LENGTH } from './credentials.ts'
import type { CaptureKind, LoginFormProbe } from './messages.ts'
import { hostOf, originOf, siteOf } from './sites.ts'

const FIRST_CHECK_MS = 2500
const RECHECK_MS = 2500
/** A page that has just loaded may still be drawing its form. */
const LOAD_SETTLE_MS = 600
const IN_PAGE_DEADLINE_MS = 12_000
const NAV_DEADLINE_MS = 30_000
/** How long the name of a login's first step waits for the password. */
const STEP_TTL_MS = 10 * 60_000
const PASSWORD_LENGTH = 512

export interface CapturedLogin {
  origin: string
  username: string
  password: string
  kind: CaptureKind
}

const message = fields({
  type: text,
  username: (value) => text(value).trim().slice(0, USERNAME_LENGTH),
  password: (value) => text(value).slice(0, PASSWORD_LENGTH),
  kind: oneOf(['new', 'change'], 'login'),
})

const siteAt = (url: string) => siteOf(hostOf(url))

/** A site has accepted a login when its form is gone. */
function judgeCapture(
  kind: CaptureKind,
  probe: LoginFormProbe | null,
  { sameOrigin, navigated }: { sameOrigin: boolean; navigated: boolean },
): 'ok' | 'wait' | 'fail' {
  if (!probe) return navigated ? 'ok' : 'wait'
  const asksForNew = navigated ? probe.newPassword !== 'none' : probe.newPassword === 'typed'
  const formStays = kind === 'login' ? probe.stage === 'password' : asksForNew
  if (!sameOrigin || !formStays) return 'ok'
  return navigated ? 'fail' : 'wait'
}

interface Captures {
  /** An agent types into the page: what it sends is no login of the human's. */
  isDriven(): boolean
  onCaptured(login: CapturedLogin): void
}

export function bindAutofill(view: WebView, { isDriven, onCaptured }: Captures): void {
  let pending: { login: CapturedLogin; at: number; navigated: boolean } | undefined
  let step: { site: string; username: string; at: number } | undefined
  let timer: NodeJS.Timeout | undefined
  let loading = false

  function judgeIn(ms: number) {
    clearTimeout(timer)
    if (pending)
      timer = setTimeout(() => judge().catch((error) => console.error('[browser/autofill]', error)), ms).unref()
  }

  function drop() {
    pending = undefined
    clearTimeout(timer)
  }

  async function judge() {
    const judged = pending
    if (!judged) return
    const { login, at, navigated } = judged
    if (Date.now() - at > (navigated ? NAV_DEADLINE_MS : IN_PAGE_DEADLINE_MS)) return drop()
    if (loading) return judgeIn(RECHECK_MS)
    const probe = await probeForms(view)
    if (pending !== judged) return
    // A page that went away during the question has not answered it: that says nothing of the login.
    if (loading || judged.navigated !== navigated) return judgeIn(RECHECK_MS)
    const verdict = judgeCapture(login.kind, probe, { sameOrigin: originOf(view.url()) === login.origin, navigated })
    if (verdict === 'wait' && Date.now() - at < IN_PAGE_DEADLINE_MS) return judgeIn(RECHECK_MS)
    drop()
    if (verdict === 'ok') onCaptured(login)
  }

  function capture(login: CapturedLogin) {
    if (step?.site === siteAt(login.origin) && Date.now() - step.at <= STEP_TTL_MS) login.username ||= step.username
    const isPending = (['origin', 'username', 'password'] as const).every(
      (name) => pending?.login[name] === login[name],
    )
    if (isPending) return
    pending = { login, at: Date.now(), navigated: false }
    judgeIn(FIRST_CHECK_MS)
  }

  view.on('message', (world, sent, frame) => {
    const origin = originOf(frame.origin)
    if (world !== AUTOFILL_WORLD || !origin || isDriven()) return
    const { type, username, password, kind } = message(JSON.parse(sent))
    if (type === 'username' && username) step = { site: siteAt(origin), username, at: Date.now() }
    if (type === 'captured' && password) capture({ origin, username, password, kind })
  })
  view.on('navigated', ({ sameDocument }) => {
    if (sameDocument) return judgeIn(LOAD_SETTLE_MS)
    if (pending) pending.navigated = true
    if (step?.site !== siteAt(view.url())) step = undefined
  })
  view.on('loadStart', () => {
    loading = true
  })
  view.on('loadStop', () => {
    loading = false
    judgeIn(LOAD_SETTLE_MS)
  })
  view.on('closed', drop)
}
