import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { Keychain } from '../types.ts'
import { keyFromCredentialStore } from './credential-store.ts'
import { keyFromSecretService } from './secret-service.ts'

const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
/** First byte of everything sealed, so that another way of sealing can follow. */
const VERSION = 1

export function createKeychain(masterKey: Buffer | undefined): Keychain {
  const key = () => {
    if (!masterKey) throw new Error('Защищённая ключница ОС недоступна')
    return masterKey
  }
  return {
    available: () => masterKey !== undefined,
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', key(), nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), sealed])
    },
    decrypt(sealed) {
      const bytes = Buffer.from(sealed)
      if (bytes[0] !== VERSION) throw new Error('sealed in a way that is not known here')
      const content = 1 + NONCE_BYTES + TAG_BYTES
      const decipher = createDecipheriv('aes-256-gcm', key(), bytes.subarray(1, 1 + NONCE_BYTES), {
        authTagLength: TAG_BYTES,
      })
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, content))
      return Buffer.concat([decipher.update(bytes.subarray(content)), decipher.final()]).toString('utf8')
    },
  }
}

/** Fetches the user's master key from the system's key ring; without one nothing can be sealed. */
export async function openKeychain(): Promise<Keychain> {
  const fetchKey = process.platform === 'linux' ? keyFromSecretService : keyFromCredentialStore
  try {
    const masterKey = await fetchKey(randomBytes(KEY_BYTES))
    if (masterKey.length !== KEY_BYTES) throw new Error('the stored key is damaged')
    return createKeychain(masterKey)
  } catch (error) {
    console.error('[keychain]', (error as Error).message)
    return createKeychain(undefined)
  }
}
