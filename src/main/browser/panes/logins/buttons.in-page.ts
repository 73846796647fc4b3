import type { LoginFields } from './fields.in-page.ts'

/** Finds what sends a login form. Runs in a web page: it must not refer to anything outside itself. */
export function submitButtons({ isVisible, isBefore, best }: LoginFields) {
  const BUTTONS = 'button, input[type=submit], input[type=button], [role=button]'
  const SUBMIT_WORDS =
    /вход|войти|войду|логин|авторизац|продолжить|далее|submit|sign ?in|log ?in|continue|next|enter|go|отправить|подтвердить/i
  /** Words on buttons that sign in with another service. */
  const SSO_WORDS =
    /google|apple|facebook|microsoft|github|vk id|vk\.com|mail\.ru|вконтакте|яндекс|yandex|одноклассник|госуслуг|сбер|sber|t-id|тинькофф|telegram|телеграм|passkey|ключ(?:ом)? доступа|qr/i
  const ANCESTORS = 6

  function submits(element: Element): boolean {
    const button = element as HTMLButtonElement
    const label = String(button.textContent?.trim() || button.value || button.getAttribute('aria-label') || '')
    const type = button.form ? button.type : button.getAttribute('type')
    return !SSO_WORDS.test(label.slice(0, 80)) && (type === 'submit' || SUBMIT_WORDS.test(label.trim().slice(0, 60)))
  }

  const bestIn = (scope: ParentNode, anchor: Element) =>
    best(
      [...scope.querySelectorAll<HTMLElement>(`${BUTTONS}, a[href="#"]`)].filter(submits).filter(isVisible),
      (button) => (isBefore(anchor, button) ? 2 : 0) + (button.getAttribute('type') === 'submit' ? 1 : 0),
    )

  function buttonFor(anchor: HTMLInputElement): HTMLElement | undefined {
    if (anchor.form) return bestIn(anchor.form, anchor)
    let scope = anchor.parentElement
    for (let level = 0; scope && level < ANCESTORS; level++, scope = scope.parentElement) {
      const button = bestIn(scope, anchor)
      if (button) return button
    }
    return bestIn(document, anchor)
  }

  return {
    isInSubmitButton(target: EventTarget | null): boolean {
      const button = target instanceof Element && target.closest(BUTTONS)
      return !!button && submits(button)
    },

    /** Sends the form of this field, and tells how. */
    send(anchor: HTMLInputElement): 'button' | 'form' | 'enter' {
      const button = buttonFor(anchor)
      if (button) {
        button.click()
        return 'button'
      }
      if (anchor.form) {
        anchor.form.requestSubmit()
        return 'form'
      }
      const enter = { key: 'Enter', code: 'Enter', keyCode: 13, which: 13, bubbles: true, cancelable: true }
      for (const type of ['keydown', 'keypress', 'keyup']) anchor.dispatchEvent(new KeyboardEvent(type, enter))
      return 'enter'
    },
  }
}

export type SubmitButtons = ReturnType<typeof submitButtons>
