import type { Keychain } from '#desktop'
import { openText, sealText } from '#main/base/platform'
import { createEvents, objectOrEmpty, serialQueue, textOrEmpty } from '#shared/base'
import { PRIVATE_FILE, readWithBackupSync, writeJsonAtomic } from '#shared/platform'
import { type RouterRecord, recordOf } from './record.ts'

/** The local token, which agent programs show to the bridge, and the device key, which the bridge shows to the service. */
type Secrets = Record<'token' | 'key', string>
type Stored = RouterRecord & Secrets & { encrypted: boolean }

const storedOf = (value: unknown): Stored => {
  const { token, key, encrypted } = objectOrEmpty(value)
  return { ...recordOf(value), token: textOrEmpty(token), key: textOrEmpty(key), encrypted: encrypted === true }
}

export interface RouterStoreDeps {
  path: string
  keychain: Keychain
}

/** `router.json` of the profile. What is held in memory is the truth; without a keychain the secrets are only there. */
export function createRouterStore({ path, keychain }: RouterStoreDeps) {
  const events = createEvents<{ changed: [] }>('router')
  const writes = serialQueue()
  const opened: Partial<Secrets> = {}
  let known: Stored | undefined

  /** A file that cannot be read now is tried again the next time. */
  function read(): Stored {
    if (known) return known
    const { value, blocked } = readWithBackupSync(path, storedOf)
    const record = value ?? storedOf({ encrypted: true })
    if (blocked) return record
    known = record
    return record
  }

  /** Undefined when there is none, or none that this keychain opens. */
  function secret(name: keyof Secrets): string | undefined {
    const { [name]: text, encrypted } = read()
    if (opened[name] === undefined && text) {
      // Older files held them unsealed.
      opened[name] = encrypted ? openText(keychain, text) : Buffer.from(text, 'base64').toString()
    }
    return opened[name] || undefined
  }

  /** What cannot be opened now may be opened once the keychain is unlocked, and stays. */
  function sealed(name: keyof Secrets): string {
    const value = secret(name)
    if (value) return keychain.available() ? sealText(keychain, value) : ''
    return opened[name] === undefined && read().encrypted ? read()[name] : ''
  }

  async function write(): Promise<void> {
    await writeJsonAtomic(path, { version: 1, ...known }, { backup: false, mode: PRIVATE_FILE })
  }

  return {
    on: events.on,
    read: (): RouterRecord => read(),
    secret,

    /** The change holds at once; the promise tells whether it reached the disk. */
    async change(changes: Partial<RouterRecord>, secrets: Partial<Secrets> = {}): Promise<void> {
      const before = read()
      if (!known) throw new Error('router.json сейчас недоступен, запись отложена')
      Object.assign(opened, secrets)
      known = { ...before, ...changes, token: sealed('token'), key: sealed('key'), encrypted: true }
      events.emit('changed')
      await writes.run(write)
    },

    settled: writes.settled,
  }
}

export type RouterStore = ReturnType<typeof createRouterStore>
