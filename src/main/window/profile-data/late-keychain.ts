import type { Keychain } from '#desktop'

const LOCKED = 'Связка ключей ещё закрыта'

/** A keychain that can be handed on before it is open: the user may have to type a password first. */
export function createLateKeychain(): Keychain & { use(opened: Keychain): void } {
  let keychain: Keychain | undefined
  const opened = () => {
    if (!keychain) throw new Error(LOCKED)
    return keychain
  }
  return {
    use(ready) {
      keychain = ready
    },
    available: () => keychain?.available() ?? false,
    encrypt: (text) => opened().encrypt(text),
    decrypt: (sealed) => opened().decrypt(sealed),
  }
}
