import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { idOrNothing, objectOrEmpty, parsedOrNothing } from '#shared/base'
import { sha256 } from '#shared/platform'
import { codexHome } from './data-roots.ts'

export const codexLoginFile = (home: string): string => join(home, 'auth.json')

/** Names the account that is signed in to Codex; nothing where its file doesn't tell, as while it is being written. */
export function codexSignedInAs(home = codexHome()): string | undefined {
  try {
    const login = objectOrEmpty(parsedOrNothing(readFileSync(codexLoginFile(home), 'utf8')))
    const account = idOrNothing(objectOrEmpty(login.tokens).account_id) ?? idOrNothing(login.OPENAI_API_KEY)
    return account && sha256(account)
  } catch {
    return undefined // nobody is, or the system keeps the login
  }
}

/**
 * A Codex that runs takes new tokens of its account from that file, but never another account: it was started with the one
 * `before`.
 */
export function hasOtherCodexLogin(before: string | undefined, home?: string): boolean {
  const now = before && codexSignedInAs(home)
  return Boolean(now && now !== before)
}
