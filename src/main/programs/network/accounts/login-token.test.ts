import { expect, test } from 'vitest'
import { findLoginToken, redactLoginTokens } from './login-token.ts'

const PREFIX = 'sk-ant-oat01-'
/** No letter of it occurs in the texts around. */
const TOKEN = PREFIX + 'Zq_9-'.repeat(19)

const wrapped = (width: number, between: string) => TOKEN.match(new RegExp(`.{1,${width}}`, 'g'))!.join(between)

const PRINTED = [
  ['on one line', `Your token: ${TOKEN}\r\n\r\nStore this token securely.`],
  ['before words', `${TOKEN} is yours\r\n`],
  ['before a line of words', `${TOKEN}\r\nStore this token securely.`],
  ['wrapped, indented and coloured', `\x1b[33m${wrapped(40, '\x1b[39m  \r\n \x1b[33m')}\x1b[39m\r\n\r\nStore it.`],
  ['wrapped by cursor moves', `${wrapped(78, '\x1b[K\r\x1b[1B\x1b[1C')}\r\x1b[2BStore it.`],
  ['wrapped inside its prefix', `${wrapped(9, '\r\n')}\r\n\r\nStore it.`],
]

test.each(PRINTED)('a token %s is masked, and nothing else', (_how, text) => {
  const masked = redactLoginTokens(text)
  expect(masked).not.toMatch(/[Zq_]/)
  expect(masked.match(/•/g)).toHaveLength(TOKEN.length - PREFIX.length)
  expect(masked).toHaveLength(text.length)
})

test.each(PRINTED)('a token %s is found only when it is whole, wherever the output is cut', (_how, text) => {
  const found = new Set(Array.from(text, (_, at) => findLoginToken(text.slice(0, at + 1))))
  expect([...found]).toEqual([undefined, TOKEN])
})

test('the last piece of a wrapped token is masked also with words behind it', () => {
  expect(redactLoginTokens(`${wrapped(70, '\r\n')} (valid a year)`)).toMatch(/^sk-ant-oat01-•+\r\n•+ \(valid a year\)$/)
})

test('a token at the very end counts once the program has ended', () => {
  expect([findLoginToken(TOKEN), findLoginToken(TOKEN, true)]).toEqual([undefined, TOKEN])
  expect(findLoginToken(`${PREFIX}short\r\n\r\nx `, true)).toBeUndefined()
})

test('other keys and hostile text pass unchanged', () => {
  const text = `sk-ant-api03-Zq ${'s \x1b[1m'.repeat(100_000)}s${' '.repeat(200_000)}${'sk-ant-oa'.repeat(50_000)}`
  expect(redactLoginTokens(text) === text).toBe(true)
})
