// Passwords that people think up have no form of their own: they are known by the name before them. Code that only deals
// with passwords has the same names, so the value must also look like none of its words.

/** "Compass" and "bypass" name none, and "PASS: TestLogin" tells of a test. */
const WORD = [
  String.raw`(?<!by|com|mini)[Pp]ass(?![a-z])|[Pp]ass(?:w|phrase)|(?<=[A-Z\d][_ ]?)PASS(?![A-Z_])|PASS(?:W|PHRASE)`,
  '[Pp]wd|PWD|[Ss]ecret|SECRET|[Пп]арол',
].join('|')
/** Not where the word is chosen, as a field's type is: `? 'password' : 'text'`. */
const NAME = String.raw`(?<!\? ?["'][\w-]{0,20})(?:${WORD})[\p{L}\d_-]{0,40}["']? {0,9}(?::=?|=>?) {0,9}`
/** A variable that is given to a command: `API_KEY=… npm start`. Texts that were read from a picture lack the "_". */
const VARIABLE = String.raw`(?:PASS|PWD|SECRET|TOKEN|KEY|CRED)(?:[A-Z\d_ ]{0,40}[A-Z\d_])?=`
const NAMED = new RegExp(`${NAME}|${VARIABLE}`, 'gu')
/** It tells where the password lies. */
const ELSEWHERE = /(?:name|ref|file|path|ur[il])["']?\s*[:=]/i
/** Only here a number is a password: `passwordTimeout` has one too. */
const BARE_NAME = /(?:pass|word|phrase|pwd|secret|пароль)["']?\s*[:=]/i

/** As much of a value as tells what it is: in a long line without blanks, whole ones would take a search hours. */
const BEGINNING = /\S{6,99}/y
const WHOLE = /\S*/y
const AROUND = /^["']|["'`,:;)\]}]+$/g

const CODE = [
  // Brackets, templates, folders, addresses and variables.
  /^[([{<`/]|^(?:~|\.{1,2})\/|^[A-Za-z]:\\|^0x|:\/\//,
  /^\$(?:[{(]|[A-Za-z_]+(?!\w))/,
  /^(?:[a-z\d-]+\/){2}/,
  // Calls, members and names of several words.
  /^[\w$.?]+[([{<]/,
  /^[A-Za-z_$][\w$]*(?:\??\.[A-Za-z_$][\w$]*)+$/,
  /^[a-z]+\d?(?:_[a-z]+\d?|_\d)+$/,
  /^[A-Za-z]+\d{0,3}(?:[A-Z][a-z]+)+$/,
]
const PLAIN_WORD = /^(?!.*(?:pass|secret)|(?:string|number|boolean|unknown|undefined)$)[a-z]+$/

function isPassword(name: string, value: string, endsLine: boolean): boolean {
  const bare = value.replace(AROUND, '')
  if (bare.length < 6 || ELSEWHERE.test(name) || CODE.some((form) => form.test(bare))) return false
  if (/^\d+$/.test(bare)) return BARE_NAME.test(name)
  if (/\d/.test(bare) ? /\p{L}/u.test(bare) : /\p{L}[!@#$%^*]+\p{L}/u.test(bare)) return true
  // A word is one where code would not have it: in quotes, in a line of settings.
  const isGiven = /^(["']).*\1/.test(value) || /\S=$/.test(name) || (endsLine && /[A-Z]["']?:\s*$/.test(name))
  return isGiven && PLAIN_WORD.test(bare)
}

export function findPasswords(text: string) {
  const found: { id: string; title: string; start: number; end: number; value: string }[] = []
  for (const { 0: name, index } of text.matchAll(NAMED)) {
    const start = index + name.length
    if (start < (found.at(-1)?.end ?? 0)) continue
    BEGINNING.lastIndex = start
    const beginning = BEGINNING.exec(text)?.[0] ?? ''
    const next = text[start + beginning.length]
    if (!isPassword(name, beginning, next === undefined || next === '\n')) continue
    WHOLE.lastIndex = start
    const value = WHOLE.exec(text)?.[0] ?? ''
    found.push({ id: 'password', title: 'пароль', start, end: start + value.length, value })
  }
  return found
}
