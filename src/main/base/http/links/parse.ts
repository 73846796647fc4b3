import { messageOf } from '#shared/base'
import { parseLink } from './link.ts'
import { type Found, fromBase64, type ParsedProxy, serverOf } from './proxy.ts'
import { isWireGuard, parseWireGuard } from './wireguard.ts'

export interface ParsedText {
  entries: ParsedProxy[]
  /** Errors name the line and never quote it: it may hold a password. */
  errors: string[]
  subscriptions: string[]
}

export const NAME_LENGTH = 60
/** Thousands of links. Anything longer was pasted by mistake, and reading it would hold up every pane. */
const TEXT_LENGTH = 1024 * 1024

/** A proxy's address ends with its port. An address with a path or a query and no login is a list to download. */
const isSubscription = (line: string): boolean => /^https?:\/\/[^/?#@\s]+(?:\/[^\s#@]|\/?\?)[^\s@]*$/i.test(line)

export function parseProxyText(pasted: string): ParsedText {
  const parsed: ParsedText = { entries: [], errors: [], subscriptions: [] }
  if (pasted.length > TEXT_LENGTH) {
    parsed.errors.push('Текст слишком длинный: вставьте ссылки частями')
    return parsed
  }
  const take = (place: string, raw: string, parse: (raw: string) => Found) => {
    try {
      const found = parse(raw)
      parsed.entries.push({ ...found, raw, name: (found.name || serverOf(found)).slice(0, NAME_LENGTH) })
    } catch (error) {
      parsed.errors.push(`${place}: ${messageOf(error)}`)
    }
  }

  if (isWireGuard(pasted)) {
    take('WireGuard', pasted.trim(), parseWireGuard)
    return parsed
  }
  // Subscriptions come in base64.
  const unpacked = fromBase64(pasted)
  const lines = (unpacked?.includes('://') ? unpacked : pasted).split('\n').map((line) => line.trim())
  for (const [index, line] of lines.entries()) {
    if (!line || line.startsWith('#')) continue
    if (isSubscription(line) && URL.canParse(line)) parsed.subscriptions.push(line)
    else take(`Строка ${index + 1}`, line, parseLink)
  }
  return parsed
}
