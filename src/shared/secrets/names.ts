const SECRET_WORDS =
  /authorization|token|secret|password|passphrase|(?:api|access)[-_ ]?key|api[- ]?ключ|ключ[а-я]* (?:api|доступа)|парол|токен|секретн/i

/** Whether a header, a variable or a field of a form that is named like this carries a key. */
export const namesSecret = (name: string): boolean => SECRET_WORDS.test(name)
