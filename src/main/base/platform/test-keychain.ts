import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Keychain } from '#desktop'

const flip = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0x5a)

/** For tests: seals with a mark, so that what it did not seal does not open. */
export function testKeychain(available = true): Keychain & { unlocked: boolean } {
  return {
    unlocked: available,
    available() {
      return this.unlocked
    },
    encrypt: (text) => flip(Buffer.from(`sealed:${text}`)),
    decrypt(sealed) {
      const text = Buffer.from(flip(sealed)).toString()
      if (!this.unlocked || !text.startsWith('sealed:')) throw new Error('not sealed here')
      return text.slice('sealed:'.length)
    },
  }
}

/** The files below a folder that hold a secret as it is or in base64. */
export function filesWithSecret(folder: string, secret: string): string[] {
  const forms = [secret, Buffer.from(secret).toString('base64')]
  return readdirSync(folder).filter((name) => {
    const text = readFileSync(join(folder, name), 'utf8')
    return forms.some((form) => text.includes(form))
  })
}
