// Whoever reads the address of a server and its password can sign in there. People tell their agents both, and an agent writes them
// into the script that deploys, or down for the next one.

import { isTest } from './files.ts'
import { findPasswords } from './passwords.ts'
import { HAS, RANDOM, SIGN } from './patterns.ts'

/** Neither in a private network nor of a whole one, nor a name server, nor one of manuals. */
const IP = [
  String.raw`(?<![\d.])(?!0|10\.|127\.|169\.254\.|172\.(?:1[6-9]|2\d|3[01])\.|192\.(?:168|0\.2)\.|198\.51\.100\.|203\.0\.113\.|255\.)`,
  String.raw`(?!8\.8\.|1\.[01]\.[01]\.1|9\.9\.9\.9|77\.88\.8\.)(?:(?:25[0-5]|2[0-4]\d|1?\d?\d)\.){3}(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]\d?)(?!\.?\d)`,
].join('')
const HOST = [
  String.raw`(?![\w.-]{0,99}(?:example|domain|your|localhost|my-?(?:server|site|host|app|company)))(?:[a-z\d-]{1,63}\.){1,5}`,
  String.raw`(?:ru|su|com|net|org|io|by|kz|ua|uz|de|eu|nl|pro|dev|tech|cloud|online|space|site|store|shop|xn--p1ai)(?![\w-]|\.\w)`,
].join('')
const GIVES = String.raw`["'*\x60]{0,3}[ :=][\s"'*\x60]{0,4}`

/** Before a name: `POSTGRES_PASSWORD` and `SMTP_HOST` are about something else. */
const OF_SERVER = '(?:(?<![a-z]_?)|(?<=(?:ssh|ftp|deploy|remote|prod|ansible)_?))'
/** Elsewhere a name is that of somebody's mail, or of a page. */
const BEFORE_HOST = [
  String.raw`\b(?:ssh|scp|sftp|rsync|ssh-copy-id|sshfs|plink|pscp)\b[^\n]{0,200}[\s'"]\w[\w.-]{0,40}@|\s-h |--host[ =]`,
  `(?:${OF_SERVER}(?:host|server)(?:_?(?:name|ip|host))?|ssh|ftp|сервер|хост)${GIVES}`,
].join('|')
/** Only who signs in to a server calls it, though a variable may hold the address. */
const SSHPASS = String.raw`\bsshpass(?: -p|=)(?![^\n]{0,200}@(?:localhost|127\.))`
const SERVER = new RegExp(`(?<!https?://)${IP}|(?<=${BEFORE_HOST})${HOST}|${SSHPASS}`, 'gi')
/** Also that of a page: a server's panel is one, and takes its password. */
const ANY_IP = new RegExp(IP, 'g')
/** Also the address of a site. A password that only has its name beside one is often made up, or for a database for trials. */
const ANY_HOST = new RegExp(String.raw`(?:://(?:[^\s/@]{1,99}@)?|host${GIVES})(?:${HOST}|${IP})`, 'gi')
/** As far from its address a password may stand. */
const NEAR = 400

/** Neither a variable, nor a member in code, nor an option. */
const MIXED = String.raw`${HAS(String.raw`\d`)}${HAS('[A-Za-z]')}(?![-$*%.~]|\w+=|[a-z_]{2,20}\.)${SIGN}{6,64}(?=[\s"'\x60|<>)\]}\\]|$)`
const IS_RANDOM = new RegExp(`^${RANDOM}${SIGN}{8,64}$`)
/** Also in a table whose columns are in line. */
const BETWEEN = '(?:[ |/,:;—–]| - ){1,20}'
/** What only beside an address is a password for certain. */
const LOGIN = new RegExp(
  [
    String.raw`(?<=(?<![\p{L}_])(?:[Пп]ароль|[Pp]ass(?:word)?)(?: is)?[ :=—–-]{1,3}["'\x60]?)${MIXED}`,
    String.raw`(?<=(?<![\w/.-])(?:root|admin|administrator)["'\x60]?(?: / |:)["'\x60]?)${MIXED}`,
    String.raw`(?<=(?<![\w/.-])(?:root|admin|administrator)["'\x60]?${BETWEEN}["'\x60]?)${RANDOM}${MIXED}`,
    String.raw`(?<=${IP}(?::\d{1,5})?${BETWEEN}(?:\w[\w.\-]{0,31}${BETWEEN})?)${RANDOM}${MIXED}`,
    String.raw`(?<=://[^\s:@/]{0,60}:)${HAS(String.raw`\d`)}[^\s:@/"'<>?#,;|]{6,64}(?=@(?:${IP}|${HOST}))`,
    // As PuTTY, lftp and MySQL get it, then by Expect, PowerShell and `sudo`.
    String.raw`(?<=\s(?:-pw |-u ?[\w.\-]{1,40}(?:,| -p))["'\x60]?)${MIXED}`,
    String.raw`(?<=(?:\bsend (?:-- )?|SecureString (?:-String )?)["'])${MIXED}`,
    String.raw`(?<=\becho ["']?)${MIXED}(?=["']? ?\| ?sudo -S)`,
  ].join('|'),
  'gu',
)
/** Names of keys are left out: some stand beside an address for every visitor. */
const NAME = /(?:pass|pwd|парол)[^\n]*$|\s(?:-u|--user)[ =]\S*$/i
const LONGEST_NAME = 80
const OTHER_NAME = new RegExp(String.raw`(?!${OF_SERVER})(?:pass|pwd)\w*["']?\s*[:=]\s*["']?$`, 'i')
/** The line up to the password, with four before it of the same paragraph. */
const LINES_BEFORE = /(?:[^\S\n]*\S[^\n]*\n){0,4}[^\n]*$/

/** Not what stands behind the quotes: that changes while the password stays. */
const BARE = /[^"'`(][^"'`]{0,63}/
const BEHIND = /[,:;.)\]}]+$/
/** Everybody may know it, or it is a hash or a variable. */
const MADE_UP =
  /^(?:[a-z]{1,20}[_-]){0,4}(?:(?:1?[a-z]{0,9}pass(?:word|wd)?|passw0rd|пароль)\d{0,5}|postgres|mysql|root|admin|user|test|demo|guest|example|secret|vagrant|change_?me)(?:[_-][a-z]{1,20}){0,4}$|^your|^12345|(.)\1{4}|^\$|^!vault|^.{0,5}$/i
const MEMBER = /^[a-z]+(?:[A-Z][a-z]+)*\d?[?!]?\.[a-z]+(?:[A-Z][a-z]+|\d)*(?!\w)/

/** The text may have been read byte by byte. */
const decoded = (text: string): string =>
  /[\u0080-\u00ff]/.test(text) && !/[\u0100-\uffff]/.test(text)
    ? new TextDecoder().decode(Uint8Array.from(text, (byte) => byte.charCodeAt(0)))
    : text

/** Whether there is such a place in the same part of the text, or in the next. */
function isNear(places: RegExp, text: string): (at: number) => boolean {
  const partOf = (at: number) => Math.floor(at / NEAR)
  const parts = new Set(Array.from(text.matchAll(places), ({ index }) => partOf(index)))
  return (at) => [-1, 0, 1].some((away) => parts.has(partOf(at) + away))
}

/**
 * Whether it is said of a server: «Сервер: …, пароль: …». Many a password that people make up for trials, for a database in a
 * container or the first user of a site, only stands in the same text as an address.
 */
function isOfServer(text: string, start: number): boolean {
  const before = LINES_BEFORE.exec(text.slice(Math.max(0, start - NEAR), start))?.[0] ?? ''
  const behind = /^[^\n]*/.exec(text.slice(start, start + NEAR))?.[0]
  return !OTHER_NAME.test(before) && (before + behind).search(SERVER) >= 0
}

/**
 * Passwords that stand beside the address of a server on the internet. The user's agents need those that he has written down
 * himself: unlike a key they only stay out of what an agent commits.
 */
export function passwordsOfServers(bytes: string, path = ''): string[] {
  if (isTest(path)) return []
  const text = decoded(bytes)
  if (text.search(SERVER) < 0 && text.search(ANY_HOST) < 0) return []
  const isBesideServer = isNear(SERVER, text)
  const isBesideIp = isNear(ANY_IP, text)
  const isBesideHost = isNear(ANY_HOST, text)
  const isNamed = (start: number) => NAME.test(text.slice(Math.max(0, start - LONGEST_NAME), start))
  const named = findPasswords(text).filter(({ start }) => isNamed(start))
  const others = Array.from(text.matchAll(LOGIN), ({ 0: value, index: start }) => ({ value, start }))
  const found = [...named, ...others].flatMap(({ value, start }) => {
    const password = BARE.exec(value)?.[0].replace(BEHIND, '') ?? ''
    const counts = IS_RANDOM.test(password)
      ? isBesideServer(start) || isBesideIp(start) || (!isNamed(start) && isBesideHost(start))
      : isBesideServer(start) && isOfServer(text, start)
    return counts && !MADE_UP.test(password) && !MEMBER.test(password) ? password : []
  })
  return [...new Set(found)]
}
