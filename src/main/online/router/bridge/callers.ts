import type { IncomingMessage } from 'node:http'
import { sameToken } from '#main/base/platform'
import { textOrEmpty } from '#shared/base'

const OWN_NAMES = ['', '127.0.0.1', 'localhost', '[::1]']

/** A web page whose name resolves to this machine still sends that name. */
export const namesUs = ({ headers }: IncomingMessage): boolean =>
  OWN_NAMES.includes((headers.host ?? '').replace(/:\d*$/, ''))

export const isClaudeCode = ({ headers }: IncomingMessage): boolean =>
  /^claude-cli\//i.test(headers['user-agent'] ?? '') || textOrEmpty(headers['x-app']).toLowerCase() === 'cli'

/** Without a token of ours nobody holds it. */
export function holdsToken({ headers }: IncomingMessage, token: string): boolean {
  const bearer = /^bearer\s+(.*)$/i.exec(headers.authorization ?? '')?.[1]
  return token !== '' && [bearer, headers['x-api-key']].some((given) => sameToken(token, textOrEmpty(given).trim()))
}
