/** Finds the fields of login forms. Runs in a web page: it must not refer to anything outside itself. */
export function loginFields() {
  const NEVER_USERNAME = `search поиск query q= captcha капча coupon promo промокод discount скидк otp sms смс onetime
    one-time verification verify подтвержд card карт cvv cvc expiry iban account-number comment коммент message сообщени
    subject тема firstname lastname first_name last_name first-name last-name surname фамили birth дата`.split(/\s+/)
  const FORM_WORDS = /address|адрес|имя|city|город|street|улиц|zip|postal|индекс/
  const STRONG_USERNAME = /e-?mail|почт|логин|login|user[_-]?name|user_?id|пользовател/
  const NEW_PASSWORD = /new[_-]?password|confirm|repeat|retype|again|повтор|подтвер|ещ[её] раз|придумай/
  /** A code that holds once, or that of a card: sites hide them as they hide passwords. */
  const CODE =
    /one-?time|cc-csc|sms|смс|security.?code|код (?:подтв|безоп)|(?:^|[^a-z]|card)(?:t?otp|cv[vc]2?|csc)(?:code|(?![a-z]))/
  const USERNAME_HINTS: [weight: number, ...words: string[]][] = [
    [6, 'username', 'user_name', 'user-name', 'login', 'логин'],
    [5, 'email', 'e-mail', 'почт', 'userid', 'user_id', 'identifier'],
    [4, 'nickname'],
    [3, 'ник', 'phone', 'телефон', 'user'],
    [2, 'acct', 'account', 'аккаунт'],
  ]
  const TYPE_SCORES: Record<string, number> = { text: 0, number: 0, tel: 2, email: 5 }
  const LEAST_SCORE = 3
  const LABEL_LENGTH = 120

  type Input = HTMLInputElement

  function isVisible(element: Element): boolean {
    const { visibility, display, opacity } = getComputedStyle(element)
    const { width, height } = element.getBoundingClientRect()
    return visibility !== 'hidden' && display !== 'none' && opacity !== '0' && width > 8 && height > 4
  }
  const isUsable = (input: Input) => !input.disabled && !input.readOnly && isVisible(input)
  const isBefore = (first: Node, second: Node) =>
    (first.compareDocumentPosition(second) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0
  const inputsBeside = (input?: Input) => [...(input?.form ?? document).querySelectorAll('input')]

  /** Of equal ones the first. */
  function best<Item>(items: Item[], rank: (item: Item) => number): Item | undefined {
    const ranks = items.map(rank)
    return items[ranks.indexOf(Math.max(...ranks))]
  }

  function labelOf(input: Input): string {
    const naming = (input.getAttribute('aria-labelledby') ?? '').split(/\s+/)
    const named = naming.map((id) => document.getElementById(id)?.textContent ?? '').join(' ')
    const label = input.labels?.[0] ?? input.closest('label')
    return (input.getAttribute('aria-label') || named.trim() || label?.textContent || '').slice(0, LABEL_LENGTH)
  }

  function describe(input: Input) {
    const autocomplete = (input.getAttribute('autocomplete') ?? '').toLowerCase()
    const ownWords = [input.name, input.id, input.placeholder, labelOf(input)].join(' ').toLowerCase()
    const haystack = `${ownWords} ${autocomplete} ${input.className.toLowerCase()}`
    return { tokens: autocomplete.split(/\s+/), ownWords, haystack }
  }

  function usernameScore(input: Input): number {
    const { tokens, ownWords, haystack } = describe(input)
    const has = (word: string) => haystack.includes(word)
    const forType = TYPE_SCORES[input.type]
    if (forType === undefined || NEVER_USERNAME.some(has)) return 0
    const declared = ['username', 'email', 'tel'].some((token) => tokens.includes(token))
    const strong = declared || input.type === 'email' || STRONG_USERNAME.test(ownWords)
    if (!strong && FORM_WORDS.test(haystack)) return 0
    const forHints = USERNAME_HINTS.reduce((sum, [weight, ...words]) => sum + weight * words.filter(has).length, 0)
    return (declared ? 8 : 0) + forType + forHints
  }

  function isNewPassword(input: Input): boolean {
    const { tokens, haystack } = describe(input)
    return tokens.includes('new-password') || (!tokens.includes('current-password') && NEW_PASSWORD.test(haystack))
  }

  function isPassword(input: Input): boolean {
    if (input.type !== 'password' || !isUsable(input)) return false
    const { tokens, haystack } = describe(input)
    return tokens.includes('current-password') || !CODE.test(haystack)
  }

  const isPlausibleName = (name: string) => name.length >= 2 && name.length <= 256 && /[^\s*•·]/.test(name)

  const usernameField = (password?: Input) =>
    best(
      inputsBeside(password).filter((input) => usernameScore(input) >= LEAST_SCORE && isUsable(input)),
      (input) => usernameScore(input) + (password && isBefore(input, password) ? 2 : 0),
    )

  /** The second step of a login often carries the name of the first out of sight. */
  function hiddenUsername(password: Input): string | undefined {
    const holdsName = (input: Input) =>
      ['text', 'email', 'hidden'].includes(input.type) &&
      (describe(input).tokens.includes('username') || (input.type === 'email' && input.form))
    const values = inputsBeside(password).flatMap((input) => (holdsName(input) ? input.value.trim() : []))
    return values.find(isPlausibleName)
  }

  function passwords() {
    const all = inputsBeside().filter(isPassword)
    const fresh = all.filter(isNewPassword)
    const current = all.filter((input) => !fresh.includes(input))
    const login = current.length === 1 ? current[0] : undefined
    const repeated = fresh.length === 0 && all.length === 2 && all[0]!.value !== '' && all[0]!.value === all[1]!.value
    return {
      login,
      /** A registration, a change of password, or a form that cannot be understood. */
      blocked: all.length > 0 && !login,
      fresh: repeated ? all : fresh,
      current: repeated ? [] : current,
    }
  }

  return {
    isVisible,
    isBefore,
    best,
    isPlausibleName,
    passwords,
    usernameField,
    usernameFor: (password: Input) => usernameField(password)?.value.trim() || hiddenUsername(password) || '',
  }
}

export type LoginFields = ReturnType<typeof loginFields>
