import type { SubmitButtons } from './buttons.in-page.ts'
import type { LoginFields } from './fields.in-page.ts'
import type { AutofillMessage, CaptureKind } from './messages.ts'

/** Reports the logins that the human sends. Runs in a web page: it must not refer to anything outside itself. */
export function watchLogins(fields: LoginFields, buttons: SubmitButtons, post: (message: AutofillMessage) => void) {
  let lastPair = ''
  let lastStep = ''

  const isPlausiblePassword = ({ length }: string) => length >= 2 && length <= 512

  function report(field: HTMLInputElement, kind: CaptureKind) {
    const [username, password] = [fields.usernameFor(field), field.value]
    const pair = `${username}\0${password}`
    if (pair === lastPair || !isPlausiblePassword(password) || (username && !fields.isPlausibleName(username))) return
    lastPair = pair
    post({ type: 'captured', username, password, kind })
  }

  function reportFirstStep() {
    const username = fields.usernameField()?.value.trim() ?? ''
    if (username === lastStep || !fields.isPlausibleName(username)) return
    lastStep = username
    post({ type: 'username', username })
  }

  function grab() {
    const { login, blocked, fresh, current } = fields.passwords()
    const [first] = fresh
    const agree = fresh.length <= 2 && current.length <= 1 && fresh.every(({ value }) => value === first?.value)
    if (first && agree && isPlausiblePassword(first.value)) report(first, current.length > 0 ? 'change' : 'new')
    else if (login) report(login, 'login')
    else if (!blocked) reportFirstStep()
  }

  const isEnterInField = (event: Event) =>
    (event as KeyboardEvent).key === 'Enter' && (event.target as Element).matches('input, textarea')

  function grabOn(type: string, isSending: (event: Event) => boolean = () => true) {
    const listener = (event: Event) => {
      try {
        if (isSending(event)) grab()
      } catch {
        // A failure here must never break a page.
      }
    }
    window.addEventListener(type, listener, true)
  }

  grabOn('submit')
  grabOn('click', ({ target }) => buttons.isInSubmitButton(target))
  grabOn('keydown', isEnterInField)
  grabOn('pagehide')
  // A page with this listener must be asked before every navigation, so only one that was typed into gets it.
  window.addEventListener('input', () => grabOn('beforeunload'), { capture: true, once: true })
}
