import { expect, test } from 'vitest'
import { createKeychain } from './keychain.ts'

const keychain = createKeychain(Buffer.alloc(32, 'a'))

test('the same key opens what it sealed, and nothing of it can be read or changed', () => {
  const sealed = keychain.encrypt('пароль')
  expect(keychain.decrypt(sealed)).toBe('пароль')
  expect(Buffer.from(sealed).includes('пароль')).toBe(false)
  expect(keychain.encrypt('пароль')).not.toEqual(sealed)
  expect(() => createKeychain(Buffer.alloc(32, 'b')).decrypt(sealed)).toThrow()
  const changed = Uint8Array.from(sealed, (byte, at) => (at === sealed.length - 1 ? byte ^ 1 : byte))
  expect(() => keychain.decrypt(changed)).toThrow()
})

test('without a key nothing is sealed', () => {
  const none = createKeychain(undefined)
  expect(none.available()).toBe(false)
  expect(() => none.encrypt('пароль')).toThrow('Защищённая ключница ОС недоступна')
})
