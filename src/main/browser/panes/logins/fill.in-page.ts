import type { SubmitButtons } from './buttons.in-page.ts'
import type { LoginFields } from './fields.in-page.ts'
import type { Autofill, LoginFillReply, LoginFillRequest, LoginFormProbe } from './messages.ts'

/** Answers the main process. Runs in a web page: it must not refer to anything outside itself. */
export function answerRequests(fields: LoginFields, buttons: SubmitButtons): Autofill {
  const refuse = (error: string): LoginFillReply => ({ ok: false, filled: [], submitted: false, error })
  const reasonOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

  function scan(): LoginFormProbe {
    const { login, blocked, fresh } = fields.passwords()
    const untyped = fresh.length > 0 || blocked ? 'empty' : 'none'
    const withoutPassword = !blocked && fields.usernameField() ? 'username' : 'none'
    return {
      stage: login ? 'password' : withoutPassword,
      newPassword: fresh.some(({ value }) => value) ? 'typed' : untyped,
    }
  }

  function setValue(input: HTMLInputElement, value: string) {
    input.focus()
    // This world sees the element's own setter, not the one that a framework puts over it: so it notices the change.
    input.value = value
    for (const type of ['input', 'change']) input.dispatchEvent(new Event(type, { bubbles: true }))
  }

  function send(anchor: HTMLInputElement) {
    try {
      return { submitted: true, submitVia: buttons.send(anchor) }
    } catch (error) {
      return { submitted: false, error: `не удалось отправить форму: ${reasonOf(error)}` }
    }
  }

  function fill(request: LoginFillRequest): LoginFillReply {
    if (request.origin !== location.origin)
      return refuse('страница сменилась — пароль от другого сайта сюда не подставляю')
    const { login, blocked } = fields.passwords()
    if (blocked)
      return refuse('это форма регистрации или смены пароля, а не входа — сохранённый пароль сюда не подставляю')
    const inputs = { username: fields.usernameField(login), password: login }
    const anchor = inputs.password ?? inputs.username
    if (!anchor) return refuse('на странице нет формы входа')

    const filled = (['username', 'password'] as const).filter((name) => inputs[name] && request[name])
    if (filled.length === 0) return refuse(login ? 'нечего подставлять' : 'поле пароля на странице ещё не показано')
    for (const name of filled) setValue(inputs[name]!, request[name])
    const sending = request.submit ? send(anchor) : { submitted: false }
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    return { ok: true, filled, ...sending }
  }

  return {
    scan() {
      try {
        return scan()
      } catch {
        return { stage: 'none', newPassword: 'none' }
      }
    },
    fill(request) {
      try {
        return fill(request)
      } catch (error) {
        return refuse(reasonOf(error))
      }
    },
  }
}
