// One sign-in for all profiles of the user: a sealed file that each of their processes reads anew.

import { watch } from 'node:fs'
import { basename, dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Keychain } from '#desktop'
import { NO_KEYCHAIN, openText, readOptional, sealText } from '#main/base/platform'
import { fields, objectOnly, objectOrEmpty, serialQueue, textOnly, textOrEmpty } from '#shared/base'
import { withFileLock, writeJsonAtomic } from '#shared/platform'
import type { Account } from '#shared/programs/limits'

const SESSION_VERSION = 1
const RETRIES = 3
const RETRY_MS = 1500
const COOL_DOWN_MS = 10_000

export interface AccountSession {
  token: string
  account: Account
}

const toAccount = fields<Account>({ userId: textOnly, displayName: textOnly, email: textOnly })

function toSession(value: unknown): AccountSession | undefined {
  const { token, account } = objectOrEmpty(value)
  return textOrEmpty(token) && objectOnly(account)
    ? { token: textOrEmpty(token), account: toAccount(account) }
    : undefined
}

export interface SessionStoreDeps {
  path: string
  keychain: Keychain
  retryMs?: number
}

export function createSessionStore({ path, keychain, retryMs = RETRY_MS }: SessionStoreDeps) {
  const writes = serialQueue()
  /** What the file held when it was last read, and what that said. */
  let known: { content: string; session: AccountSession | undefined } | undefined
  let restsUntil = 0
  let retrying: Promise<AccountSession | undefined> | undefined

  function requireKeychain(): void {
    if (!keychain.available()) throw new Error(NO_KEYCHAIN)
  }

  async function readNow(): Promise<AccountSession | undefined> {
    const content = (await readOptional(path)) ?? ''
    if (content === known?.content) return known.session
    const text = content ? openText(keychain, textOrEmpty(objectOrEmpty(JSON.parse(content)).sealed)) : 'null'
    if (text === undefined) throw new Error(keychain.available() ? 'файл не расшифровывается' : NO_KEYCHAIN)
    known = { content, session: toSession(JSON.parse(text)) }
    return known.session
  }

  async function retry(): Promise<AccountSession | undefined> {
    for (let tries = 0; tries < RETRIES; tries++) {
      await pause(retryMs)
      try {
        return await readNow()
      } catch {} // told by the first try
    }
    restsUntil = Date.now() + COOL_DOWN_MS
  }

  return {
    /** Throws where no session could be kept. */
    requireKeychain,

    /** Never rejects: what cannot be read now says what it last said. */
    async readSession(): Promise<AccountSession | undefined> {
      try {
        return await readNow()
      } catch (error) {
        console.error('[account] защищённая сессия недоступна:', error)
        if (known || Date.now() < restsUntil) return known?.session
        retrying ??= retry().finally(() => {
          retrying = undefined
        })
        return retrying
      }
    },

    /** False when somebody may be signed in whom a locked key ring hides. */
    isReadable: (): Promise<boolean> =>
      readNow().then(
        () => true,
        () => false,
      ),

    watch(onChange: () => void): void {
      // The file is replaced, never changed, so its folder tells.
      const changes = watch(dirname(path), { persistent: false }, (_, name) => {
        if (name === basename(path)) onChange()
      })
      changes.on('error', (error) => console.error('[account]', error))
    },

    /** Rejects when it could not be kept; the file then says what it said before. */
    write: (session: AccountSession | null) =>
      writes.run(async () => {
        requireKeychain()
        const sealed = sealText(keychain, JSON.stringify(session && { version: SESSION_VERSION, ...session }))
        await withFileLock(path, () => writeJsonAtomic(path, { sealed }, { backup: false }))
      }),
  }
}

export type SessionStore = ReturnType<typeof createSessionStore>
