import { inDoubleQuotes, withoutRemark } from '#shared/online/hosting'
import { onOneLine } from '../variables.ts'

export const ENV_FILES = ['.env', '.env.production', '.env.local']
/** What others have in `.env`, and as hidden from git. Streamlit takes these from no variables, so the file itself travels. */
export const SECRETS_OF_STREAMLIT = '.streamlit/secrets.toml'

const LONGEST_NAME = 128
const LONGEST_VALUE = 32_768
const LONGEST_LINE_BYTES = 65_535

const ENTRY = /^(?:export\s+)?([A-Za-z_]\w*)\s*=(.*)$/
/** The end of a value in each kind of quotes; an escaped double quote is part of it. */
const CLOSING: Readonly<Record<string, RegExp>> = { '"': /^((?:[^"\\]|\\[\s\S])*)"/, "'": /^([^']*)'/ }

const REFERENCE = /\\\$|\$(?:\{([A-Za-z_]\w*)\}|([A-Za-z_]\w*))/g

/** Whether a server can take a variable: it keeps each on a line of limited length. */
export const fitsServer = (name: string, value: string): boolean =>
  name.length <= LONGEST_NAME &&
  value.length <= LONGEST_VALUE &&
  Buffer.byteLength(`${name}=${onOneLine(value)}`) <= LONGEST_LINE_BYTES

/**
 * The variables of a `.env` file, with a backslash before each dollar sign that stands in single quotes. `skipped` gets
 * the names of those whose quotes are never closed.
 */
export function parseDotenv(text: string, skipped: string[] = []): Map<string, string> {
  const found = new Map<string, string>()
  const lines = text.split(/\r?\n/)
  for (let at = 0; at < lines.length; at++) {
    const [, name, given = ''] = ENTRY.exec(lines[at]!.trim()) ?? []
    if (!name) continue
    const rest = given.trimStart()
    const quote = CLOSING[rest[0] ?? '']
    let value: string | undefined
    if (quote) {
      let joined = rest.slice(1)
      let end = at
      while (!quote.test(joined) && end + 1 < lines.length) joined += `\n${lines[++end]}`
      value = quote.exec(joined)?.[1]
      if (value !== undefined) at = end
      value &&= rest[0] === '"' ? inDoubleQuotes(value) : value.replaceAll('$', () => '\\$')
    } else value = withoutRemark(given)
    if (value === undefined) skipped.push(name)
    else found.set(name, value)
  }
  return found
}

/**
 * The value of a variable with those that it names, as frameworks fill them in when they read these files: on a server
 * there are none. What no file defines stays, such as a password with a dollar sign.
 */
export function filledIn(name: string, env: ReadonlyMap<string, string>, around: readonly string[] = []): string {
  const within = [...around, name]
  return (env.get(name) ?? '').replace(REFERENCE, (found: string, braced?: string, bare?: string) => {
    const other = braced ?? bare
    if (other === undefined) return '$'
    return env.has(other) && !within.includes(other) ? filledIn(other, env, within) : found
  })
}
