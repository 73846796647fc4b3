// Keys stand in the clear in other programs' files. Pages never get them: an import names its server by a key of ours.
import { randomUUID } from 'node:crypto'
import type { ImportCandidate, ImportServer } from '#shared/library/items'
import { findKeys, findSecrets } from '#shared/secrets'

const MASK = '••••'
const looksSecretKey = (name: string): boolean =>
  /key|token|secret|password|passwd|auth|bearer|credential|cookie|session|private|(?:_|^)(?:pat|pass)$|_pwd$/i.test(
    name,
  )
/** A value that only names a variable, a question that an editor asks its user, or a command that a shell would run for it. */
const REFERENCE = /^(?:Bearer )?(?:\$\{[a-z_]\w*(?::\w[\w.-]*)?\}|\$\([^()]*\))$/i
/** How tokens of well-known services begin. */
const TOKEN = /^(?:sk|ghp|gho|xox[abp]|AIza|ya29)[-_.]?[\w-]{12,}/
/** A key under an innocent name, or a password in an address. */
const isKnownSecret = (value: string): boolean =>
  TOKEN.test(value) || findSecrets(value).length + findKeys(value).length > 0
const FLAG = /^(--?[\w-]*(?:key|token|secret|password)=)(.+)$/is
/** Its value is the next argument. */
const BARE_FLAG = /^--?[\w-]*(?:key|token|secret|password)$/i
/** Who signs in to the server, and keys in its query. */
const IN_ADDRESS = /(?<=\/\/)[^/?#@\s]+(?=@)|(?<=[?&][^=&#]*(?:key|token|secret|password)=)[^&#]+/gi

const fieldsOf = (server: ImportServer): Record<string, string> => ('url' in server ? server.headers : server.env) ?? {}

const isSecret = ([name, value]: [string, string]): boolean =>
  !REFERENCE.test(value) && (looksSecretKey(name) || isKnownSecret(value))

export const secretKeysOf = (server: ImportServer): string[] =>
  Object.entries(fieldsOf(server)).flatMap((field) => (looksSecretKey(field[0]) || isSecret(field) ? field[0] : []))

type Replace = (secret: string) => string

function replaceSecrets(server: ImportServer, inField: Replace, inArgument = inField): ImportServer {
  const revised = (fields: Record<string, string>) =>
    Object.fromEntries(
      Object.entries(fields).map((entry) => [entry[0], entry[1] && isSecret(entry) ? inField(entry[1]) : entry[1]]),
    )
  if ('url' in server) {
    const url = server.url.replace(IN_ADDRESS, (secret) => (REFERENCE.test(secret) ? secret : inArgument(secret)))
    return { ...server, url, ...(server.headers && { headers: revised(server.headers) }) }
  }
  const args = server.args.map((arg, at) => {
    const [, flag, value] = FLAG.exec(arg) ?? []
    if (flag && value) return REFERENCE.test(value) ? arg : flag + inArgument(value)
    const isNamed = BARE_FLAG.test(server.args[at - 1] ?? '') && /^[^-]/.test(arg) && !REFERENCE.test(arg)
    return isNamed || isKnownSecret(arg) ? inArgument(arg) : arg
  })
  return { ...server, args, ...(server.env && { env: revised(server.env) }) }
}

const mask: Replace = (secret) => MASK + (secret.length > 12 ? secret.slice(-3) : '')

/** The candidate as a page may see it. */
export const redacted = (candidate: ImportCandidate): ImportCandidate =>
  candidate.kind === 'mcp' ? { ...candidate, server: replaceSecrets(candidate.server, mask, () => MASK) } : candidate

/**
 * The server with a stand-in for each secret. Every user of the computer can read a command line, so an agent program is
 * given these, and its configuration gets the secrets afterwards.
 */
export function withStandIns(server: ImportServer) {
  const secrets = new Map<string, string>()
  const hidden = replaceSecrets(server, (secret) => {
    const standIn = `secret-${randomUUID()}`
    secrets.set(standIn, secret)
    return standIn
  })
  return {
    hidden,
    standIns: [...secrets.keys()],
    /** The text of the configuration with the secrets. JSON and TOML write them alike. */
    filled: (text: string): string =>
      [...secrets].reduce((now, [standIn, secret]) => {
        if (!now.includes(standIn)) throw new Error('нет записи о сервере')
        return now.replaceAll(standIn, () => JSON.stringify(secret).slice(1, -1))
      }, text),
  }
}
