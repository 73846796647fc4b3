const SECRET_WORDS = /authorization|token|secret|password|api[-_ ]?(?:key|ключ)|ключ[а-я]* (?:api|доступа)|парол|токен/i

/** Whether a header, a variable or a field of a form that is named like this carries a key. */
export const namesSecret = (name: string): boolean => SECRET_WORDS.test(name)
