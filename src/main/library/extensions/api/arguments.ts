// What an extension's page sends is checked here, before it means anything.

const TEXT_LENGTH = 1000
const KEY_LENGTH = 80
const KEY = /^[\w-]+$/
/** Keys that would change the object which holds them. */
const SPECIAL = ['__proto__', 'constructor', 'prototype']

export function textArgument(value: unknown, most = TEXT_LENGTH): string {
  if (typeof value !== 'string' || value.length > most) throw new Error('Ожидается строка')
  return value
}

export const isKey = (value: string): boolean =>
  value.length <= KEY_LENGTH && KEY.test(value) && !SPECIAL.includes(value)

export function keyArgument(value: unknown): string {
  const key = textArgument(value, KEY_LENGTH)
  if (!isKey(key)) throw new Error('Недопустимый ключ')
  return key
}
