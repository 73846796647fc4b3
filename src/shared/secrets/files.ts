import { isMadeForGit } from './made-for-git.ts'
import { ACCESS_TOKEN, SECRET_PATTERNS } from './patterns.ts'
import { WALLET_KEY } from './wallets.ts'

// All names are in lower case.

/** Keys that never leave the developer's computer, not even for the server on which his project runs. */
const OWN_KEYS = [
  /^(?:\.npmrc|\.pypirc|[._]netrc|\.git-credentials|\.htpasswd|\.pgpass|\.envrc)$/,
  /^id_(?:rsa|dsa|ecdsa|ed25519)/,
  /\.(?:pem|key|ppk|p8|p12|pfx|keystore|jks|kdbx|tfstate|tfstate\.backup)$/,
  // With the passwords of the key by which an Android application is signed.
  /^(?:key|keystore|signing)\.properties$/,
  /^(?:credentials|secrets?|service-account.*|client_secret.*|.*-firebase-adminsdk-.*)\.json$/,
  // By these, editors and Grunt send a site to its server.
  /^(?:sftp(?:-config)?\.json|\.ftp(?:config|pass))$/,
  // With the logins of a site, as customers send them, and of everything, as browsers save them.
  /(?:(?<![а-яё])(?:доступы|пароли)(?![а-яё])|^пароль(?![а-яё])|^(?:chrome )?passwords(?=\.)).*\.(?:txt|rtf|csv|xlsx?|ods|docx?|odt)$/,
  // As Amazon hands them out.
  /(?:_accesskeys|^rootkey)\.csv$/,
]
/** Or a program of that name: one that calls Terraform, or asks a keychain for the password. */
const SECRETS_OR_PROGRAMS = [
  // A plan of Terraform holds all passwords of what it builds.
  /tfplan(?:\.(?:out|bin))?$/,
  /^\.?vault[._-]?pass(?:word)?(?:[._-]file)?(?:\.txt)?$/,
]
/** Others that are known by name alone. */
const SECRET_NAMES = [
  ...SECRETS_OR_PROGRAMS,
  /\.env(?:$|[._-])/,
  /^service[-_]?account.*\.json$/,
  /token\.(?:json|txt|pickle)$/,
  // With the login to a Telegram account, as Telethon and Pyrogram keep it beside the program, and what they are changing there.
  /\.session(?:-journal)?$/,
  // What tools for sops write beside an encrypted file.
  /\.(?:ya?ml|json|ini)\.dec$/,
]
/**
 * Such a file may also be a page, a picture or an encrypted one: only in data the word means a secret. Not in that of a
 * secretary, or about secretion.
 */
const SECRET_WORD = /secret(?!ar[iy]|agog|ed(?![a-z\d])|(?:ases?|ions?|ive|ly|omes?|ory)(?![a-z]))|credential/
/** Known by a long title, or by author, year and title. Few words may also name a recovery phrase or the access to a server. */
const PAPER = /^(?:(?:[^\s_-]+[\s_-]+){4}.*|.+ - \d{4}[a-z]? - .+)\.pdf$/
const DATA =
  /^\.?[^.]+$|\.(?:json5?|ya?ml|toml|ini|cfg|conf(?:ig)?|properties|plist|xml|tfvars|txt|rtf|csv|tsv|xlsx?|ods|docx?|odt|pdf|zip|7z|rar|t?gz|tar|db|sqlite3?|dat|bin|bak|old|orig|local|gpg|asc|secrets?|credentials?|prod(?:uction)?|staging|dev(?:elopment)?|test)$/
const TEMPLATE = /[._-](?:example|sample|template|tpl|tmpl|dist)$|(?:^|[._-])(?:example|sample|template)\.env$/
/** Everybody knows its password: with it Android's tools sign what is only for trials. No server needs it. */
const KEY_FOR_TRIALS = 'debug.keystore'
/** Sources and texts are about secrets more often than they hold one; their content tells. */
const TOLD_BY_CONTENT =
  /\.(?:[cm]?[jt]sx?|vue|svelte|py|ipynb|rb|php|go|rs|java|kt|kts|scala|cs|fs|swift|m|mm|c|cc|cpp|h|hpp|dart|ex|exs|erl|clj|lua|pl|r|jl|sh|bash|ps1|sql|proto|graphql|css|scss|less|html?|md|mdx|rst|adoc|svg|png|jpe?g|pub)$/

/**
 * What file managers, editors and iCloud add to the name of a copy: ".env copy", ".npmrc 2", "auth — копия (2).json", ".env~",
 * ".env (другая копия)".
 */
const MARK_OF_COPY = /(?: (?:[-—]|copy|копия|\d{1,2}|\(\d{1,2}\)|\([^()/]*(?:copy|копия)[^()/]*\)))+(?=\.[^./]*$|$)|~$/i

/** The name that a file had before somebody copied it: the copy holds the same secrets. */
export const originalOf = (path: string): string => path.replace(MARK_OF_COPY, '')

const nameIn = (path: string) => path.slice(path.lastIndexOf('/') + 1).toLowerCase()

/** Empty for a file whose name says nothing of what it holds. */
function tellingName(path: string): string {
  const name = nameIn(originalOf(path))
  return TEMPLATE.test(name) || TOLD_BY_CONTENT.test(name) ? '' : name
}

const isOneOf = (name: string, patterns: readonly RegExp[]) => patterns.some((pattern) => pattern.test(name))

export const isOwnKey = (path: string): boolean => isOneOf(tellingName(path), OWN_KEYS)

/** Of WordPress, Joomla and 1C-Bitrix: mostly with the login of the live site's database, from which they were fetched. */
const SETTINGS_OF_SITE = /(?:^|\/)(?:wp-config|configuration|dbconn|\.settings(?:_extra)?)\.php$/i
const PASSWORD_OF_SITE =
  /(?:(['"])(?:DB_PASSWORD\1\s{0,9},|password\1\s{0,9}=>)|\$(?:DBPassword|password|smtppass)\s{0,9}=)\s{0,9}(['"])(?!wordpress|\w{0,40}password)(?:(?!\2).){6,99}\2/i

/** For sketches and firmware, by Arduino's custom: mostly with the login to the Wi-Fi at home. */
const SECRETS_OF_FIRMWARE = /(?:^|[/_-])(?:secrets?|credentials?)\.h(?:pp)?$/i
/** Other programs have headers of that name too, with the names of keys and tokens, which hold no digit as these do. */
const PASSWORD_OF_FIRMWARE = new RegExp(
  [
    String.raw`(?:pass(?:word|phrase|wd)?|pwd|psk|(?:token|key)(?=[^"\n]{0,99}"[^"\n]{0,99}\d))_?\d?`,
    // After a mere space a comment has the word that it is about.
    String.raw`(?:(?:\[\d{0,3}\])?\s{0,99}=|(?<=#\s{0,9}define\s{1,9}\w{1,99})\s)\s{0,99}`,
    String.raw`"(?!your|change|enter|replace|insert|<|(.)\1+"|[\w -]{0,40}pass(?:word|"))[ !#-~]{6,99}"`,
  ].join(''),
  'i',
)

/** By these dbt signs in to the databases of a company. Mostly they lie in the user's home, and are copied for a container. */
const PROFILES_OF_DBT = /(?:^|\/)profiles\.ya?ml$/i
/** Not from a variable, as dbt advises, nor that of a database for trials, as Compose files have it. */
const PASSWORD_OF_DBT =
  /(?<!\S)(?:pass|\w{0,40}(?:password|passphrase|token|secret(?:_access_key)?)):[ \t]{1,9}(?!["']?(?:[$<{([*#]|your|(?:postgres|airflow|change_?me|example)["']?(?!\S)|[\w-]{0,40}password))["']?[^\s"']{6,99}/i

/**
 * Those of a mode, in Vite, Create React App, Expo and others, and React Native's: by custom they lie in git, and servers build
 * from there.
 */
const SETTINGS_OF_BUILD = /(?:^|\/)(?:\.env\.(?:prod(?:uction)?|dev(?:elopment)?|stag(?:e|ing)|test)|\.xcode\.env)$/i
/** The text may have been read byte by byte. */
const inBytes = (word: string) => String.fromCharCode(...new TextEncoder().encode(word))
const IN_RUSSIAN = ['арол', 'АРОЛ'].flatMap((end) => [end, inBytes(end)]).join('|')
const ADDRESS = String.raw`(?:https?|wss?)://[\w.-]+(?::\d+)?(?:/(?:v\d{1,2}|[a-z]{1,15}))*/?`
/** Every visitor gets what has such a name. */
const PUBLIC_NAME = String.raw`(?:VITE|REACT_APP|VUE_APP|(?:EXPO_|NEXT_|NUXT_)?PUBLIC)_\w+=`
const FOR_EVERYBODY = [
  // Of words alone: another one may have a password that was in use before.
  String.raw`#(?![^\n]*(?:pass|pwd|secret|token|key|${IN_RUSSIAN}))(?: [^\n:=\d]*)?`,
  // Other paths may open something by themselves, as that of a webhook.
  String.raw`${PUBLIC_NAME}(["']?)${ADDRESS}\1`,
  String.raw`\w+=(?:true|false)|NODE_ENV=[a-z]{1,11}`,
  String.raw`export NODE_BINARY=\$\(command -v node\)`,
].join('|')
/** In a new file each other line may be a secret. */
const SECRET_OF_BUILD = new RegExp(String.raw`(?<![^\n])(?!(?:${FOR_EVERYBODY})?\r?(?:\n|$))[^\n]+`, 'i')
/** Neither a variable nor words such as "test-secret", which everybody may know. */
const NO_MADE_UP = String.raw`(?![$<{]|(?:[a-z]{1,20}[_-]){0,4}(?:test|dev|local|example|secret|password|postgres|change_?me)(?:[_-][a-z]{1,20}){0,4}(?:["'@\s]|$))`
/**
 * Once git has the file, its project decides what else belongs there, as the title of a shop. Only a password, known by its name
 * or its place in an address, doesn't get in unasked.
 */
const PASSWORD_OF_BUILD = new RegExp(
  [
    String.raw`(?<![^\n])(?!${PUBLIC_NAME}|\w{0,60}PUBLI)(?:export )?\w{0,60}(?:pass(?:word|wd|phrase)?|pwd|secret|token|key)(?:_base)? ?= ?["']?${NO_MADE_UP}[^\r\n"']{6,99}`,
    String.raw`://([^\s:@/]{0,60}):(?!\1@)${NO_MADE_UP}[^\s@/]{1,99}@(?!localhost|127\.)`,
  ].join('|'),
  'i',
)

/** Files that are there for logins, or may have them. As examples they have none, or one that is made up. */
const passwordExpectedIn = (path: string): RegExp | undefined => {
  // Not a copy of one, which nobody would build from.
  if (SETTINGS_OF_BUILD.test(path)) return PASSWORD_OF_BUILD
  const original = originalOf(path)
  if (SETTINGS_OF_SITE.test(original)) return PASSWORD_OF_SITE
  if (PROFILES_OF_DBT.test(original)) return PASSWORD_OF_DBT
  return SECRETS_OF_FIRMWARE.test(original) ? PASSWORD_OF_FIRMWARE : undefined
}

/** Here browser tests save how they are signed in. Texts of pages have some of these names too. */
const SESSION = /(?:^|\/)(?:\.auth\/[^/]+|auth|cookies|storage-?state)\.json$/i
/** Playwright's, and the cookies as Selenium and Puppeteer give them. */
const SAVED_SESSION =
  /"(?:cookies|origins)":\s{0,9}\[\s{0,9}\{|^\s{0,9}\[\s{0,9}\{(?=[^}]{0,9999}"domain":)(?=[^}]{0,9999}"value":)/
const mayBeSession = (path: string) => SESSION.test(originalOf(path))

function hasSecretName(path: string): boolean {
  const name = tellingName(path)
  if (name === KEY_FOR_TRIALS) return false
  if (passwordExpectedIn(path) || isOneOf(name, OWN_KEYS) || isOneOf(name, SECRET_NAMES)) return true
  return SECRET_WORD.test(name) && DATA.test(name) && !PAPER.test(nameIn(path))
}

/** The file's name says that it holds passwords or keys. Of some, `isHarmless` tells by the text that they don't. */
export const isSecretFile = (path: string): boolean => mayBeSession(path) || hasSecretName(path)

const PUBLIC_HALF =
  /^(?:[^-]*-----BEGIN (?:CERTIFICATE|(?:[A-Z]+ )?PUBLIC KEY)-----[\w+/=\s]+-----END [A-Z ]+-----)+\s*$/
/** Of a line without blanks around it: a search that began anew behind each of them would take hours in a long one. */
const NPM_SETTING = /^(?:[#;].*|(?!.*(?:auth|password|token|user|email|cert|key|:\/\/[^/]*@))[\w:@./[\]-]+\s*=.*)?$/i

/** Git may have it as an example, for everybody to fill in: `passwordsIn` tells whether somebody has. */
export const isForLogin = (path: string): boolean => passwordExpectedIn(path) !== undefined

/** What is filled in there, each with its name. */
export function passwordsIn(path: string, text: string): string[] {
  const password = passwordExpectedIn(path)
  return (password && text.match(new RegExp(password, 'gi'))) ?? []
}

/**
 * The name says that the file may hold secrets, and its text that it certainly doesn't. `isOfAgent`: it was made in an agent's copy.
 * Whether his own settings for a build belong into git the user decides.
 */
export function isHarmless(path: string, text: string, isOfAgent = false): boolean {
  if (mayBeSession(path) && !hasSecretName(path)) return !SAVED_SESSION.test(text)
  if (isMadeForGit(text)) return true
  if (SETTINGS_OF_BUILD.test(path)) return isOfAgent && !SECRET_OF_BUILD.test(text)
  if (isForLogin(path)) return passwordsIn(path, text).length === 0
  const name = tellingName(path)
  if (name === '.npmrc') return text.split(/\r?\n/).every((line) => NPM_SETTING.test(line.trim()))
  if (isOneOf(name, SECRETS_OR_PROGRAMS)) return text.startsWith('#!')
  // Keynote's presentations have the ending of keys.
  if (name.endsWith('.key')) return text.startsWith('PK\x03\x04')
  if (name.endsWith('.session')) return !text.startsWith('SQLite format 3')
  return name.endsWith('.pem') && PUBLIC_HALF.test(text)
}

const UNMISTAKABLE = ['anthropic', 'aws-akid', 'google', 'slack', 'stripe']
const KEYS = [
  // A key that is cut short or encrypted is one too; code that only looks for the line closes its quotes behind it.
  /-----BEGIN (?:[A-Z\d]+ )*PRIVATE KEY-----(?=\s|\\[nr]|$)/g,
  /\bgh[pousr]_[A-Za-z\d]{30,99}\b/g,
  ACCESS_TOKEN.re,
  // Not the end of a word such as "task-management-overview".
  /(?<![\w-])sk-(?:proj-)?(?=[\w-]{0,99}\d)(?=[\w-]{0,99}[A-Z])[\w-]{20,99}/g,
  // A cluster's, in the settings of kubectl.
  /(?<=\buser:\s{1,9}token: ?)(?=\S{0,999}\d)[\w.~+/=-]{20,999}/g,
  // Terraform's plans, and its state, whatever the file is called: both have passwords in clear.
  /^PK\x03\x04[\s\S]{0,26}tfplan/g,
  /^[^{]{0,3}\{\s{0,9}"(?:format_)?version":(?=\s?[\d."]{1,9},\s{0,9}"terraform_version":)/g,
  ...SECRET_PATTERNS.filter(({ id }) => UNMISTAKABLE.includes(id)).map(({ re }) => re),
]

/**
 * Neither a variable, as each language writes it, nor mere words: manuals, translations and the databases of a developer's own
 * computer have those. The text may have been read byte by byte, so a Russian word consists of other signs than letters.
 */
const NO_WORDS = String.raw`(?!\\?[$<{([*#]|%(?:\(|[a-z_][a-z_\d]{2,99}%)|[a-z_-]{1,99}[@<"])`
const ASCII_BUT = (signs: string) => String.raw`[^\s${signs}\u0080-\uffff]`
/** Elsewhere are the databases of tests and of Compose files, whose passwords everybody may know. */
const IN_CLOUD = [
  String.raw`mongodb\.net|neon\.tech|supabase\.com?|upstash\.io|rlwy\.net|rds\.amazonaws\.com|db\.ondigitalocean\.com`,
  String.raw`mdb\.yandexcloud\.net|twc1\.net|aivencloud\.com|postgres\.render\.com|cloudamqp\.com`,
].join('|')
/** In the addresses that manuals give as examples. In a real one of these services an id stands before its name. */
const MADE_UP = `[^\\s/"'<>]{0,299}(?:example|password|your|xxx|abc(?:123|de)|12345|@[a-z]{1,99}\\d?\\.(?:mongodb|neon|supabase|upstash|rds)\\.)`

/**
 * For a company's mirrors and proxies, mostly with the password that opens all the rest. Programs print them with their settings,
 * and pip-compile writes them down. The made-up ones of tests are shorter.
 */
const LOGINS = [
  // What has one of the other signs is a port, and the "@" belongs to somebody's mail.
  `https?://${ASCII_BUT(`:@/"'<>`)}{1,99}:${NO_WORDS}${ASCII_BUT(`:@/"'<>?#,;|`)}{8,99}@(?!localhost|127\\.|[\\w.-]{0,99}\\bexample\\b)`,
  // Agents copy them out of the settings, for a quick look into a database.
  `://(?!${MADE_UP})${ASCII_BUT(`:@/"'<>`)}{0,99}:${NO_WORDS}${ASCII_BUT(`:@/"'<>`)}{8,99}@[\\w.-]{1,99}[.-](?:${IN_CLOUD})(?![\\w.-])`,
  // Maven's and NuGet's.
  String.raw`</username>\s{0,99}<password>${NO_WORDS}${ASCII_BUT('<')}{8,99}<`,
  String.raw`"ClearTextPassword"\s{1,99}value="${NO_WORDS}${ASCII_BUT('"')}{8,99}"`,
  // Composer's, in auth.json: many a translation has that name too.
  String.raw`"http-basic":\s{0,99}\{[^}]{0,999}"password":\s{0,99}"${NO_WORDS}${ASCII_BUT('"')}{8,99}"`,
].map((form) => new RegExp(form, 'gi'))

/** Agent programs and editors find the servers of their tools there, and most instructions on the web put the keys in too. */
export const namesServers = (path: string): boolean => /(?:^|\/)(?:\.?mcp|opencode)\.jsonc?$/i.test(originalOf(path))

/** Not one that a variable holds, nor the place for one in an example, nor the name of the next member. */
const FILLED_IN = String.raw`(?![^"\s&]{0,99}(?:\$|\{(?:env|file):)|<|your[-_]|\w{1,99}"\s{0,99}:)`
const NAME_OF_KEY = String.raw`(?:key|token|secret|password|authorization)[\w-]{0,40}`
/** Also in an argument that holds a whole header. */
const GIVES = String.raw`(?:"\s{0,99}[:,]\s{0,99}"|=|(?<="[\w=-]{0,99}): ?)`
/** "Bearer" or "Basic", say: too short to pass for a key itself. */
const SCHEME = String.raw`(?:[\w-]{1,7} )?`
/** Of any form, known by the name before it: in a member, an argument or an address. */
const KEYS_OF_SERVERS = [
  String.raw`${NAME_OF_KEY}${GIVES}${SCHEME}${FILLED_IN}[^"\s&]{8,999}`,
  String.raw`://[^\s:@/"]{0,99}:${FILLED_IN}[^\s@/"]{1,99}@(?!localhost|127\.)`,
].map((form) => new RegExp(form, 'gi'))

/**
 * Google's keys for Firebase and its maps go out with every page and application, and the tools that write them there expect
 * them in git. They are known by what stands beside them: the same form opens paid services too.
 */
const BEFORE_PUBLIC_KEY = [
  String.raw`"current_key":\s{0,9}"`,
  String.raw`<key>API_KEY</key>\s{0,99}<string>`,
  String.raw`com\.google\.android\.(?:geo|maps\.v2)\.API_KEY"\s{1,99}android:value="`,
].join('|')
const BEHIND_PUBLIC_KEY = String.raw`["'],\s{0,99}["']?(?:authDomain|appId)\b`
const PUBLIC_KEY = new RegExp(
  String.raw`AIza[\w-]{35}(?:(?=${BEHIND_PUBLIC_KEY})|(?<=(?:${BEFORE_PUBLIC_KEY})AIza.{35}))`,
  'g',
)

const TEST =
  /(?:^|\/)(?:_*(?:tests?|fixtures|mocks)_*|specs?|testdata|e2e)\/|(?:^|\/)test_\w+\.py$|[._](?:test|spec|t)\.\w+$/i

/** The wallets and servers of tests are made up, or those of manuals. */
export const isTest = (path: string): boolean => TEST.test(path)

/**
 * Keys and tokens that can't be anything else, for texts that nobody looks through: sources hold much that is similar. Windows'
 * own PowerShell writes a zero after each letter.
 */
export function findKeys(text: string, path = ''): string[] {
  const plain = text.replaceAll('\0', '').replace(PUBLIC_KEY, '')
  const ofPlace = [...(namesServers(path) ? KEYS_OF_SERVERS : []), ...(isTest(path) ? [] : [WALLET_KEY.re])]
  return [...KEYS, ...LOGINS, ...ofPlace].flatMap((key) => plain.match(key) ?? [])
}
