import { expect, test } from 'vitest'
import { describeNetworkError } from './network-error.ts'

const failed = (code: string, message: string) =>
  new TypeError('fetch failed', { cause: Object.assign(new Error(message), { code }) })

test.each([
  ['SELF_SIGNED_CERT_IN_CHAIN', 'self-signed certificate in certificate chain', /^Нет связи с git\.corp: сертификату/],
  ['UNABLE_TO_VERIFY_LEAF_SIGNATURE', 'unable to verify the first certificate', /^Нет связи с git\.corp: сертификату/],
  ['ECONNREFUSED', 'connect ECONNREFUSED 10.0.0.1:443', /^Нет связи с git\.corp/],
])('%s is told as what it is', (code, message, told) => {
  expect(describeNetworkError(failed(code, message), 'git.corp')).toMatch(told)
})
