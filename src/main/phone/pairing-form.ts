import type { Pairing } from './manager/index.ts'

const HOST_AND_PORT = /^[\w.-]+:\d+$/
const CODE_DIGITS = 6

const digitsOf = (text: string) => text.replace(/\D/g, '')

/** What the user copied from the phone's screen, in whatever groups; throws when it can't be right. */
export function readPairing(typed: Pairing): Pairing {
  const pairing = {
    hostPort: typed.hostPort.trim(),
    code: digitsOf(typed.code),
    connectPort: digitsOf(typed.connectPort),
  }
  const hasCode = pairing.code.length >= CODE_DIGITS
  if (HOST_AND_PORT.test(pairing.hostPort) && (hasCode || !typed.code.trim())) return pairing
  throw new Error('нужен адрес вида 192.168.1.5:37123 и 6 цифр кода')
}
