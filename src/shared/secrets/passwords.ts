// Passwords that people think up have no form of their own: they are known by the name before them. Code that only deals
// with passwords has the same names, so the value must also look like none of its words.

/** "Compass" and "bypass" name none, "PASS: TestLogin" tells of a test, and «Проверка пароля: …» of what deals with one. */
const WORD = [
  String.raw`(?<!by|com|mini)[Pp]ass(?![a-z])|[Pp]ass(?:w|phrase)|(?<=[A-Z\d][_ ]?)PASS(?![A-Z_])|PASS(?:W|PHRASE)`,
  '[Pp]wd|PWD|[Ss]ecret|SECRET|[Пп]арол(?!я|ей)',
].join('|')
/** Not where the word is chosen, as a field's type is: `? 'password' : 'text'`. */
const NAME = String.raw`(?<!\? ?["'][\w-]{0,20})(?:${WORD})[\p{L}\d_-]{0,40}["']? {0,9}(?::=?|=>?) {0,9}`
/** A variable that is given to a command: `API_KEY=… npm start`. Texts that were read from a picture lack the "_". */
const VARIABLE = String.raw`(?:PASS|PWD|SECRET|TOKEN|KEY|CRED)(?:[A-Z\d_ ]{0,40}[A-Z\d_])?=`
const NAMED = new RegExp(`${NAME}|${VARIABLE}`, 'gu')

/** Whose password it is. Other words tell what becomes of one: «Пароль хранится в виде: sha256». */
const OWNER = [
  String.raw`(?:от|для|к|на|[\w.@-]{1,40}|\p{L}{1,40}(?:[аыия]|[ео]го|[ео]й|ов)(?<!ся))`,
  String.raw`(?: [\p{L}\d_.@-]{1,40}){0,3}`,
].join('')
const OF_OWNER = String.raw`[Пп]ароль(?: ${OWNER})?|[Pp]ass(?:word|phrase)(?: (?:for|of|to)(?: [\w.@-]{1,40}){1,3})?`
/** As people write it down: «Пароль от базы: …», "**Password for admin:** …", «Логин и пароль: admin / …». */
const DESCRIBED = new RegExp(
  String.raw`(?<![\p{L}\d_])(?:${OF_OWNER})(?:\*\*:|:\*\*|:) {1,9}(?:[\w.@-]{1,40} / )?`,
  'gu',
)
/**
 * As a command gets it: `--db-password …`, `--token …`, `curl -u anna:…`, `sshpass -p …`. Not where it asks for it, or
 * `docker build --secret id=…` names one.
 */
const OPTION = new RegExp(
  [
    String.raw`(?<![\w-])--(?:[a-z\d]{1,20}-){0,4}(?:pass(?:word|wd|phrase)?|pwd|token|secret|(?:api|auth|access|secret)-?key)[ =](?!-|id=)`,
    String.raw`(?<=\s)(?:-u|--user)[ =]["']?(?!git@)[\w.@+-]{1,64}:`,
    String.raw`\bsshpass -p ?`,
  ].join('|'),
  'g',
)
const MAIL = /@[\w-]+\.\p{L}/u

/** It tells where the password lies. */
const ELSEWHERE = /(?:name|ref|file|path|ur[il])["']?\s*[:=]/i
/** Only here a number is a password: `passwordTimeout` has one too. */
const BARE_NAME = /(?:pass|word|phrase|pwd|secret|пароль)["']?\s*[:=]/i

/** As much of a value as tells what it is: in a long line without blanks, whole ones would take a search hours. */
const BEGINNING = /\S{6,99}/y
const WHOLE = /\S*/y
/** Mail services give passwords for programs out so: four groups of four letters. */
const GROUPS = /(["'`]|\*\*|)[a-z]{4}(?:[ \u00a0][a-z]{4}){3}(?![ \u00a0]?[\w-])\1/y
/** Only a variable's value may have blanks: elsewhere such texts are labels. */
const QUOTED = /(["'])(?:(?!\1)[^\n\\]){6,99}\1/y
const AROUND = /^["'`]|["'`,:;)\]}]+$/g

const TEMPLATE = /^`.*\$\{/
/** Brackets, folders, addresses, variables, constants, lines of files, versions, and what a form asks of a field. */
const ELSEWHERE_VALUE = [
  /^[([{</]|^(?:~|\.{1,2})\/|^[A-Za-z]:\\|^0x|:\/\//,
  /^\$(?:[{(]|[A-Za-z_]+(?!\w))/,
  /^(?:[a-z\d-]+\/){2}/,
  /^[A-Z]+(?:_[A-Z]+)+$/,
  /^[\w./-]+\.[a-z]+(?::\d+)+$/,
  /^[~^]?v?\d+(?:\.\d+)+(?:-[a-z\d.]+)?$/,
  /^[a-z]+(?::\d+)?(?:\|[a-z]+(?::\d+)?)+$/,
]
const CALL = /^[\w$.?]+[([{<]/
const NAME_OF_WORDS = /^[A-Za-z]+\d{0,3}(?:[A-Z][a-z]+)+$/
/** Members and names of several words. */
const CODE = [NAME_OF_WORDS, /^[A-Za-z_$][\w$]*(?:\??\.[A-Za-z_$][\w$]*)+$/, /^[a-z]+\d?(?:_[a-z]+\d?|_\d)+$/]
/** Not in a row of the same letters: so the dots of a hidden password are read from a picture. */
const WORDS = /^(?!.*(\p{L})\1{3})[!@#%^*]*\p{L}+(?:[-_!@#$%^*+]+\p{L}+)*[!@#$%^*]*$/u
/** What stands there in a type, a label, a message or a workflow. */
const NO_PASSWORD =
  /^(?:pass\p{L}*|secrets?|\p{Script=Cyrillic}+|string!?|number|boolean|buffer|unknown|undefined|inherit|required|optional|hashed|encrypted|credentials?)$/iu

/** A sentence, or a text about passwords: `WRONG_PASSWORD = 'Try it again'`. */
const LABEL = /^\p{Lu}\p{Ll}* \p{Ll}|[Pp]ass|[Пп]арол|[Ss]ecret|[Сс]екрет/u

/** Where a line of settings has its name: behind a frame, a line's number or the mark of a list at most. */
const LINE_BEGINNING = /(?:^|\n)[^\p{L}\n"'$@(]*(?!this\b|self\b)[\w.-]*["']?$/u
/** Behind its value there is a remark at most, or the frame. Code closes its brackets in the next line. */
const LINE_END = /^[ \t]*(?:#|[│┃║]|\|?[ \t]*(?:\n(?!\s*[}\])])|$))/
const AROUND_LINE = 99

/** `isSetting`: its line has nothing else. */
function isPassword(name: string, value: string, isSetting: boolean): boolean {
  const bare = value.replace(AROUND, '')
  if (bare.length < 6 || ELSEWHERE.test(name) || TEMPLATE.test(value)) return false
  if (ELSEWHERE_VALUE.some((form) => form.test(bare))) return false
  const isBare = BARE_NAME.test(name)
  const isQuoted = /^(["'`]).*\1/.test(value)
  const isVariable = /[A-Z]=$/.test(name)
  // Code has no names of its own there, but types stand alone in a line too: `password: SecretStr`.
  const isLiteral =
    isQuoted || isVariable || (isSetting && (/\S=$/.test(name) || (/:\s*$/.test(name) && !NAME_OF_WORDS.test(bare))))
  if (WORDS.test(bare)) {
    if (NO_PASSWORD.test(bare)) return false
    if (isBare && isLiteral) return true
  }
  const code = [...(isBare && isLiteral ? [] : CODE), ...(isSetting || (isBare && isQuoted) ? [] : [CALL])]
  if (code.some((form) => form.test(bare))) return false
  if (/^\d+$/.test(bare)) return isBare
  if (/\d/.test(bare) ? /\p{L}/u.test(bare) : /\p{L}[!@#$%^*]+\p{L}/u.test(bare)) return true
  // `password = word` is also code.
  return (isLiteral || /\S=$/.test(name) || (isSetting && isBare)) && /^[a-z]+(?:-[a-z]+)*$/.test(bare)
}

const readAt = (form: RegExp, text: string, start: number): string => {
  form.lastIndex = start
  return form.exec(text)?.[0] ?? ''
}

/** A password that has blanks. */
function readPhrase(name: string, text: string, start: number): string {
  if (ELSEWHERE.test(name)) return ''
  const groups = readAt(GROUPS, text, start)
  if (groups || !BARE_NAME.test(name) || !/^\P{Ll}*= ?$/u.test(name)) return groups
  const quoted = readAt(QUOTED, text, start)
  const bare = quoted.slice(1, -1)
  if (!/\S \S/.test(bare) || ELSEWHERE_VALUE.some((form) => form.test(bare))) return ''
  return name.endsWith(' ') && LABEL.test(bare) ? '' : quoted
}

/** In no order, and some twice: `mergeMatches` puts them right. */
export function findPasswords(text: string) {
  const found: { id: string; title: string; start: number; end: number; value: string }[] = []
  for (const names of [NAMED, DESCRIBED, OPTION]) {
    let searched = 0
    for (const { 0: name, index } of text.matchAll(names)) {
      const start = index + name.length
      if (start < searched) continue
      const beginning = readAt(BEGINNING, text, start)
      const end = start + beginning.length
      const isSetting =
        names === NAMED &&
        !/[,;()[\]{}]$/.test(beginning) &&
        LINE_BEGINNING.test(text.slice(Math.max(0, index - AROUND_LINE), index)) &&
        LINE_END.test(text.slice(end, end + AROUND_LINE))
      // A sentence goes on with other words too.
      const isLikely = names === NAMED || (/\d/.test(beginning) && !MAIL.test(beginning))
      const value =
        readPhrase(name, text, start) ||
        (isLikely && isPassword(name, beginning, isSetting) ? readAt(WHOLE, text, start) : '')
      if (!value) continue
      searched = start + value.length
      found.push({ id: 'password', title: 'пароль', start, end: searched, value })
    }
  }
  return found
}
