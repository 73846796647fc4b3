export interface SecretPattern {
  /** Stable: stored as the reason of a mask. */
  id: string
  title: string
  /** Searched unless the caller names the kinds. */
  on: boolean
  /** What its group `lead` found behind the match belongs to the match. */
  re: RegExp
  validate?(match: string): boolean
  /** Looked for in a match that `validate` refuses. */
  within?: RegExp
}

/** The check digit of payment cards. */
function luhn(text: string): boolean {
  const digits = text.replace(/\D/g, '')
  if (digits.length < 13 || digits.length > 19) return false
  let sum = 0
  for (let place = 0; place < digits.length; place++) {
    const value = Number(digits[digits.length - 1 - place]) * (place % 2 === 0 ? 1 : 2)
    sum += value > 9 ? value - 9 : value
  }
  return sum % 10 === 0
}

const row = (id: string, title: string, re: RegExp, more?: Partial<SecretPattern>): SecretPattern => ({
  id,
  title,
  on: true,
  re,
  ...more,
})

/** For a pattern whose second half is optional only for the sake of speed. */
const holding = (part: string) => ({ validate: (match: string) => match.includes(part) })

/** Normal on a user's own screen. */
const OFF = { on: false }

/** The usual shapes of a card's number: with the digits of its date or code behind it, it is refused as a whole. */
const CARD = /(?<!\d)(?:\d{4}([ -]?)\d{4}\1\d{4}\1\d{4}|\d{4}([ -]?)\d{6}\2\d{5})(?!\d)/g

const KEY_END = /-----END [A-Z ]*PRIVATE KEY-----$/

/**
 * Of two rows that find the same place, the earlier one names it.
 *
 * The texts come from anywhere and are searched in the main process, so every pattern takes linear time:
 * - One that reads far before it can fail would do so again from each next start. It matches what it has read instead,
 *   and `validate` drops that; or it begins at its rare middle and looks back.
 * - `\b` alone is no end of a key: some end with a hyphen.
 * - "At least n" is written `x{n}x*`: `x{n,}` overflows the engine's stack on a run of some millions.
 */
export const SECRET_PATTERNS: readonly SecretPattern[] = [
  row('pk-block', 'приватный ключ', /-----BEGIN [A-Z ]*PRIVATE KEY-----.*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/gs, {
    validate: (match) => KEY_END.test(match),
  }),
  row('anthropic', 'ключ Anthropic', /sk-ant-[\w-]{20}[\w-]*/g),
  row('openai', 'ключ OpenAI', /sk-(?:proj-)?[\w-]{20}[\w-]*/g),
  row('github', 'токен GitHub', /gh[pousr]_[A-Za-z\d]{36}[A-Za-z\d]*/g),
  row('aws-akid', 'AWS access key id', /\b(?:AKIA|ASIA)[A-Z\d]{16}\b/g),
  row('google', 'ключ Google', /\bAIza[\w-]{35}(?:\b|(?!\w))/g),
  row('slack', 'токен Slack', /\bxox[baprs]-[A-Za-z\d-]{10}[A-Za-z\d-]*/g),
  row('stripe', 'ключ Stripe', /\b[sr]k_(?:live|test)_[A-Za-z\d]{16}[A-Za-z\d]*/g),
  row('telegram', 'токен Telegram-бота', /\b\d{8,10}:AA[\w-]{33}(?:\b|(?!\w))/g),
  row('jwt', 'JWT', /\beyJ[\w-]{10}[\w-]*(?:\.[\w-]{10}[\w-]*\.[\w-]{5}[\w-]*)?/g, holding('.')),
  row('bearer', 'заголовок авторизации', /(?:authorization|bearer|token|api[_-]?key)\s*[:=]\s*\S{16}\S*/gi),
  row('router', 'ключ Router', /\b[a-z]{2}_(?:live|test)_[\w-]{8}[\w-]*/g),
  row(
    'auth-header',
    'заголовок авторизации',
    /\bauthorization["']?\s*[:=]\s*["']?(?:bearer|basic|token)\s+[\w.~+/=-]{8}[\w.~+/=-]*/gi,
  ),
  row('bearer-tok', 'Bearer-токен', /\bbearer\s+[\w.~+/=-]{16}[\w.~+/=-]*/gi),
  row(
    'json-secret',
    'секрет в JSON',
    /["'](?:api[_-]?key|(?:access|auth|refresh)[_-]?token|client[_-]?secret|token|secret|password|passwd)["']\s*:\s*["'][^"'\s]{8}[^"'\s]*["']/gi,
  ),
  row(
    'proxy-link',
    'ссылка прокси/VPN',
    /\b(?:vless|vmess|trojan|ss|hysteria2?|hy2|tuic|anytls|vpn):\/\/[^\s"'<>]{8}[^\s"'<>]*/gi,
  ),
  row('url-cred', 'URL с паролем', /:\/\/(?<=\b(?<lead>[a-z][a-z\d+.-]*):\/\/)[^\s:@/"']*:[^\s@/"']+@[^\s"'<>]+/gi),
  row('dotenv', 'строка .env', /^[A-Z][A-Z\d_]{2}[A-Z\d_]*\s*=\s*\S{8}\S*$/gm),
  row('card', 'номер карты', /\b(?:\d[ -]?){13,19}\b/g, { validate: luhn, within: CARD }),
  row('email', 'почта', /\b[\w.+-]+(?:@[\w-]+\.[\w.-]{2}[\w.-]*\b)?/g, { ...holding('@'), ...OFF }),
  row('ip', 'IP-адрес', /\b\d{1,3}(?:\.\d{1,3}){3}\b/g, OFF),
  row('path-user', 'имя пользователя в пути', /[A-Za-z]:\\Users\\[^\\\s]+/g, OFF),
  row('phone', 'телефон', /\+\d{10,15}\b/g, OFF),
]

/**
 * Tokens that their services begin in a way of their own. Where names in code begin so too, the rest has no "_", or more digits
 * than a name.
 */
const TOKEN_FORMS = [
  /github_pat_\w{22}\w*/,
  // GitLab's, for people, runners, clusters and so on. Addresses of news about a football club have "-glimt-" too.
  /gl(?:imt-\w{20}\w*|(?:pat|dt|rtr?|cbt|ptt|agent|ft|soat|oas)-[\w-]{20}[\w-]*)/,
  /(?:GOCSPX-|dckr_pat_|figd_|ya29\.|hvs\.|xapp-\d-|pypi-AgE)[\w-]{20}[\w-]*/,
  /(?:npm|hf|gsk|r8|ntn|lin_api|whsec|sbp|shpat|do[opr]_v1)_[A-Za-z\d]{30}[A-Za-z\d]*/,
  /(?:xai|pplx)-[A-Za-z\d]{40}[A-Za-z\d]*/,
  /sb_secret_[\w-]{22}_[\w-]{8}/,
  /SG\.[\w-]{22}\.[\w-]{43}/,
  /(?:AQVN[\w-]{35}|y[0-3]_[\w-]{50})[\w-]*/,
  /\d{8,10}:AA[\w-]{33}(?:\b|(?!\w))/,
  // Discord's begin with the bot's number in Base64, which no name in code looks like.
  /(?:[MNO][DTjz][AEIMQUYcgk][w-z\d]){5}[\w-]{3,6}\.[\w-]{6}\.[\w-]{27}[\w-]*/,
  // OpenRouter's, VseGPT's, DeepSeek's and Qwen's, but not those that somebody has made up, nor a built site's "sk-….js" in Slovak.
  /(?<!-)sk-(?![\w-]{0,72}(?:12345|a1b2c3|abcdef|deadbeef|(?<same>\w)\k<same>{5}))(?:or-v[1v]-[a-f\d]{32})?[a-f\d]{32}(?![\w-]|\.\w)/,
  // VK's, YooKassa's and T-Invest's.
  /vk1\.a\.(?=[\w-]{0,59}\d)[\w-]{60}[\w-]*/,
  /live_(?=[\w-]{0,42}\d)(?=[\w-]{0,42}[A-Z])[\w-]{43}(?![\w-])/,
  /t\.(?=(?:[A-Za-z_-]{0,85}\d){5})[\w-]{86}(?![\w-])/,
  // Gemini's newer ones.
  /AQ\.Ab8[\w-]{40}[\w-]*/,
  // GigaChat's: two UUIDs with a ":" between them, in Base64, where each third sign of a text can be told.
  /[MNOYZ][\w+/]{10}t[\w+/]{12}L[\w+/]{6}t[\w+/]{16}O[\w+/]{11}L[\w+/]{6}t[\w+/]{12}L[\w+/]{17}==/,
  // Wildberries', which are signed by a key that has a date for its name.
  /eyJhbGciOiJFUzI1NiIsImtpZCI6IjIwM\w{7}djEiLCJ0eXAiOiJKV1QifQ\.[\w-]{99,999}\.[\w-]{86}(?![\w-])/,
  // Ozon's: a UUID as many others, but for those of manuals and made-up ones.
  /(?=[a-f\d]{8}-)(?<=(?:[Cc]lient-I[Dd]\b[\s\S]{0,99}\b[Aa]pi-[Kk]ey|(?:OZON|[Oo]zon)\w{0,20}(?:KEY|[Kk]ey))["']?\s?(?:[:=,]|=>)\s?["']?)(?!0296d4f2|550e8400|[a-f\d-]{0,30}(?:12345|a1b2c3|abcdef))[a-f\d]{8}-[a-f\d]{4}-4[a-f\d]{3}-[89ab][a-f\d]{3}-[a-f\d]{12}/,
  // Bitrix24's, in the address of a webhook.
  /(?<=\/\/(?!your|xxx|example|(?:domain|portal|company|my)\.)[\w-]{1,63}\.bitrix24\.[a-z.]{2,6}\/rest\/\d{1,7}\/)(?=[a-z]{0,15}\d)(?![a-z\d]{0,12}(?:1234|abc|a1b2|xxx))[a-z\d]{16}(?![a-z\d])/,
  // Discord's and Slack's, in the same place.
  /(?<=discord(?:app)?\.com\/api\/(?:v\d{1,2}\/)?webhooks\/\d{17,20}\/)(?=[\w-]{0,67}\d)[\w-]{68}(?![\w-])/,
  /(?<=hooks\.slack\.com\/services\/T[A-Z\d]{8,12}\/B[A-Z\d]{8,12}\/)(?!X{9})[A-Za-z\d]{24}(?!\w)/,
  // Telethon's: whoever has it is signed in to the Telegram account. It begins with the number and the address of a server.
  /1[AB][\w-]{350}=/,
  // Supabase's for servers, by what it says of itself: that of the pages is public, and that for trials the same everywhere.
  /eyJpc3MiOiJzdXBhYmFzZSIsInJlZiI6[\w-]{40}InNlcnZpY2Vfcm9sZSIs[\w-]{20,99}\.[\w-]{43}/,
  // A private key in base64, as Kubernetes and Talos have it.
  /LS0tLS1CRUdJTiB(?:SU0EgUFJJ|QUklW|FQyBQ|FRDI1|PUEVO|FTkNS)[\w+/=]{20}[\w+/=]*/,
  // By it Tauri signs the updates of an application, mostly without a password.
  /dW50cnVzdGVkIGNvbW1lbnQ6IHJzaWduIGVuY3J5cHRlZCBzZWNyZXQga2V5[\w+/=]{20}[\w+/=]*/,
  // WireGuard's.
  /(?<=P(?:rivate|reshared)Key ?= ?)[A-Za-z\d+/]{43}=/,
  // In Azure's connection strings. The two that are left out are those of its emulators, which everybody knows.
  /(?:AccountKey|SharedAccessKey)=(?!Eby8vdM02xNO|C2y6yDjf5)[A-Za-z\d+/]{43}(?:[A-Za-z\d+/]{43}=)?=/,
]

/**
 * What the table lacks or misses. Found right behind a "\n" in JSON too, and behind the "bot" in the addresses to which a
 * Telegram bot sends its requests. WireGuard's keys may begin with a "/" or "+".
 */
export const ACCESS_TOKEN = row(
  'access-token',
  'токен доступа',
  new RegExp(String.raw`(?:\b|(?<=\\[nrt]|bot|Key ?= ?))(?:${TOKEN_FORMS.map(({ source }) => source).join('|')})`, 'g'),
)

const WORD = String.raw`[A-Za-z]*(?:\d{1,4}[A-Za-z]?)?`
/** Mere words, perhaps with versions, are what code calls something: `STORAGE_KEY = 'todo-list-v2'`, «ключ i18n.title». */
const NAME = `${WORD}(?:[._:/-]${WORD})*`

/**
 * Of any form, as most services give them, known by the name before it: in the settings of agents' servers, which people show
 * when they ask for help, and in code. Not the name of a variable or file that has the key. Private ones have forms of their own.
 */
export const NAMED_KEY = row(
  'named-key',
  'ключ',
  new RegExp(
    [
      '(?:(?<!PRIVATE_)KEY|TOKEN|SECRET|CREDENTIALS|[Tt]oken|(?:[Aa]pi|[Aa]ccess|[Ss]ecret)[_-]?[Kk]ey)',
      String.raw`(?:\\{0,3}["'])?\]?\s{0,9}(?:=>?|[:,])\s{0,9}\\{0,3}["'\x60]`,
      String.raw`(?![$%{<~./]|${NAME}["'\x60\\])(?=[^\s"'\x60\\]{0,99}\d)[^\s"'\x60\\]{16}[^\s"'\x60\\]*`,
    ].join(''),
    'g',
  ),
)

/** Where a password stands that `findPasswords` does not look for: in files, of which it is asked too, much is similar. */
const PASSWORD_PLACES = [
  // As databases are given one for a user.
  /\b(?:identified(?: with \S{1,40})? by|(?:with|login|encrypted|(?:user|role) \S{1,60}) password)\s{1,9}(["'])(?![$%{<:?])[^"'\n]{4,99}\1/gi,
  // In the settings of WordPress, the defaults of Laravel, and sketches for Arduino. Not the name of the next variable or member.
  /(?:(?:PASS(?:WORD|WD)?|PWD)["'],\s{0,9}|#\s?define \w{0,40}(?:PASS|PWD|PSK)\w{0,20} {1,20})(["'])(?![$%{<]|[A-Z][A-Z\d_]*["'])[^"'\n]{4,99}\1(?!:)/g,
  // As Kubernetes and many services list variables: the name, and its value in the next line.
  /(?<=(?:PASS(?:WORD|WD)?|PWD|SECRET|TOKEN|(?:API|ACCESS|SECRET)_KEY)["',]{0,2}\s{0,40}["']?value["']?: ?["']?)(?![$%{<"'])[^\s"'`]{6,99}/g,
  // In a sentence: «логин admin, пароль …», «пароль от базы …».
  /(?<=(?<!\p{L})[Пп]ароль(?: (?:от|для|к) [\p{L}\d.-]{1,20})?(?: [-–—])? {1,9}["'`«]?)(?![$%{<./]|WPA|SHA|MD5)(?:(?=\S{0,40}\d)(?=\S{0,40}[A-Za-z])[^\s"'`»,;)]{6,64}|\d{6,16}(?!\S))/gu,
]

export const SIGN = String.raw`[^\s"'\x60|<>()[\]{}/\\]`
export const HAS = (signs: string) => `(?=${SIGN}{0,40}${signs})`
/** Nobody could guess it, and no server or system is called so. */
export const RANDOM = HAS('[a-z]') + HAS('[A-Z]') + HAS(String.raw`\d${SIGN}{0,40}[A-Za-z]`)
/** Neither a variable, nor what code calls something, as `AuthV2Service` and `Login2.tsx`. */
const NO_NAME = String.raw`(?![$%~.«*]|[A-Za-z]+\d{0,3}(?:(?:[A-Z][a-z]+)+|[a-z]{0,2})(?!\w)|[\w-]+\.[a-z]{2,4}(?![\w-]))`
/** As people make them up. */
const WITH_YEAR = String.raw`(?=[A-Za-z]{3,20}[-_!@#]?\d{4,8}(?!\w))`

/** With more words before it: «пароль от базы данных …», «с паролем …», "the password for the shop is …". */
const passwordBehindWords = (form: string, colon: string) =>
  new RegExp(
    [
      // Before the words are looked for, so that few places are left for that.
      String.raw`(?<=[\s"'\x60«*])${form}`,
      String.raw`(?<=(?<!\p{L})(?:[Пп]арол(?:ь|я|ю|ем)|[Pp]assword)(?: [\p{L}\d.@-]{1,20}){0,4}(?: {1,9}|${colon})["'\x60«*]{0,2})`,
      `${SIGN}{6,64}(?<![,;:.»*])`,
    ].join(''),
    'gu',
  )

export const GIVEN_PASSWORDS = [
  ...PASSWORD_PLACES.map((re) => row('given-password', 'пароль', re)),
  // Also in the next line.
  row('password', 'пароль', passwordBehindWords(NO_NAME + RANDOM, String.raw` ?[-–—:]\s{1,9}`)),
  row('password', 'пароль', passwordBehindWords(WITH_YEAR, ' [-–—] ')),
]

/** «Вот ключ от Tavily: …»: so people hand it to their agents. */
export const GIVEN_KEY = row(
  'given-key',
  'ключ',
  new RegExp(
    [
      // Before the name is looked for, so that few places are left for that.
      String.raw`(?=[\w.~+/=:-]{16})(?<=(?<!\p{L})(?:(?:[Тт]окен|[Кк]люч)(?:а|у|ом)?|(?:API|api) [Kk]ey)(?: (?:(?:от|для|к) )?[\p{L}\d.-]{1,20}){0,2}(?: {1,9}| ?[-–—:]\s{1,9})["'\x60«]?)`,
      String.raw`(?![$%{<./]|https?:|${NAME}(?![\w~+/=:-]|\.\w))(?=\S{0,99}\d)(?=\S{0,40}[A-Za-z])[\w.~+/=:-]{16,}`,
    ].join(''),
    'gu',
  ),
)
