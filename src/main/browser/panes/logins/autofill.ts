// The script that runs in every frame of every web page, in a world that the page's own scripts cannot reach.

import type { WebScript, WebView } from '#desktop'
import { withDeadline } from '#shared/base'
import { submitButtons } from './buttons.in-page.ts'
import { watchLogins } from './capture.in-page.ts'
import { loginFields } from './fields.in-page.ts'
import { answerRequests } from './fill.in-page.ts'
import type { LoginFillReply, LoginFillRequest, LoginFormProbe } from './messages.ts'

export const AUTOFILL_WORLD = 'yelto-autofill'
const REPLY_TIMEOUT_MS = 4000

export const autofillScript: WebScript = {
  world: AUTOFILL_WORLD,
  source: `try {
    if (/^https?:$/.test(location.protocol)) {
      const fields = (${loginFields})()
      const buttons = (${submitButtons})(fields)
      window.yeltoAutofill = (${answerRequests})(fields, buttons)
      ;(${watchLogins})(fields, buttons, (message) => yeltoPost(JSON.stringify(message)))
    }
  } catch (error) {
    console.debug('[yelto] автозаполнение не поднялось:', error)
  }`,
}

/** Null when the page is gone, has no script or does not answer. Only the present document can get the call. */
async function ask<Reply>(view: WebView | undefined, call: string): Promise<Reply | null> {
  const reply = view?.mainFrame(AUTOFILL_WORLD)?.evaluate(`yeltoAutofill.${call}`)
  return ((await withDeadline(reply, REPLY_TIMEOUT_MS, () => null).catch(() => null)) as Reply) ?? null
}

export const probeForms = (view: WebView | undefined) => ask<LoginFormProbe>(view, 'scan()')

export async function fillForm(view: WebView, request: LoginFillRequest): Promise<LoginFillReply | null> {
  if (view.mainFrame(AUTOFILL_WORLD)?.origin === request.origin) return ask(view, `fill(${JSON.stringify(request)})`)
  const error = 'страница сменилась — пароль от другого сайта сюда не подставляю'
  return { ok: false, filled: [], submitted: false, error }
}
