import type { Keychain } from '#desktop'

/** The error message when a secret must be stored and no keychain can encrypt it. It is looked for only at the start. */
export const NO_KEYCHAIN =
  'Для сохранения ключа нужна защищённая ключница ОС (в Linux это gnome-keyring, KWallet или KeePassXC). Откройте её и перезапустите YeltoCode'

export const sealText = (keychain: Keychain, text: string): string =>
  Buffer.from(keychain.encrypt(text)).toString('base64')

/** Decrypts; undefined for a value that another keychain encrypted, or that is damaged. */
export function openText(keychain: Keychain, sealed: string): string | undefined {
  try {
    return keychain.decrypt(Buffer.from(sealed, 'base64'))
  } catch {
    return undefined
  }
}
