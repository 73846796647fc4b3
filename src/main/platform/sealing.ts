import type { Keychain } from '#desktop'

/** What a store says that has a secret to write and no safe way to do it. */
export const NO_KEYCHAIN = 'Для сохранения ключа нужна защищённая ключница ОС'

export const sealText = (keychain: Keychain, text: string): string =>
  Buffer.from(keychain.encrypt(text)).toString('base64')

/** Nothing for a value that another keychain sealed, or that is damaged. */
export function openText(keychain: Keychain, sealed: string): string | undefined {
  try {
    return keychain.decrypt(Buffer.from(sealed, 'base64'))
  } catch {
    return undefined
  }
}
