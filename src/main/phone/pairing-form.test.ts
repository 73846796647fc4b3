import { expect, test } from 'vitest'
import { readPairing } from './pairing-form.ts'

test.each([
  [' 192.168.1.5:37123 ', '123-456', '', '192.168.1.5:37123 123456 '],
  ['phone.local:5', '1234567', ' 41 ', 'phone.local:5 1234567 41'],
  ['192.168.1.5:41', ' ', '', '192.168.1.5:41  '],
  ['192.168.1.5:41', 'код', '', undefined],
  ['192.168.1.5', '123456', '', undefined],
  ['192.168.1.5:37123', '12345', '', undefined],
  ['a b:1', '123456', '', undefined],
])('"%s" and "%s"', (hostPort, code, connectPort, read) => {
  const typed = () => Object.values(readPairing({ hostPort, code, connectPort })).join(' ')
  if (read === undefined) expect(typed).toThrow('нужен адрес вида')
  else expect(typed()).toBe(read)
})
