import { expect, test } from 'vitest'
import { keysOfVariable, privateKeys } from './keys.ts'

const GOOGLE = `AIza${'Sy7_k'.repeat(7)}`
const jwt = (role: string) => {
  const claims = { iss: 'supabase', ref: 'kqzvwhtrnbxpdmsjcfgy', role, iat: 1_767_225_600, exp: 2_082_801_600 }
  const parts = ['{"alg":"HS256","typ":"JWT"}', JSON.stringify(claims)].map((part) =>
    Buffer.from(part).toString('base64url'),
  )
  return [...parts, 'q7_Zk'.repeat(9).slice(0, 43)].join('.')
}

test.each([
  ['VITE_FIREBASE_API_KEY', GOOGLE],
  ['VITE_GOOGLE_MAPS_API_KEY', GOOGLE],
  ['VITE_SUPABASE_ANON_KEY', jwt('anon')],
  ['VITE_SUPABASE_PUBLISHABLE_KEY', `sb_publishable_${'q7Zk'.repeat(8)}`],
  ['NEXT_PUBLIC_STRIPE_PUBLISHABLE_KEY', `pk_live_${'51Hq'.repeat(24)}`],
  ['NEXT_PUBLIC_SENTRY_DSN', `https://${'4f2a9c1e'.repeat(4)}@o450123.ingest.de.sentry.io/4501234567`],
  ['VITE_YANDEX_METRIKA_ID', '98765432'],
  ['VITE_YANDEX_MAPS_KEY', '7c0e93d1-52fb-4e86-9a3d-f1b860e7c429'],
  ['VITE_MAPBOX_TOKEN', `pk.eyJ1IjoiYW5uYSIsImEiOiJjbHh5ejEyMzQifQ.${'q7_Zk'.repeat(4)}`],
  ['REACT_APP_RECAPTCHA_SITE_KEY', `6Lc${'q7_Zk'.repeat(7)}AA`],
  ['VITE_POSTHOG_KEY', `phc_${'q7Zk'.repeat(10)}`],
  ['VITE_API_URL', 'https://api.shop.example/v1?lang=ru'],
])('a key that is meant for every visitor is none to tell of: %s', (name, value) => {
  expect(keysOfVariable(name, value)).toEqual([])
  expect(privateKeys(`const key="${value}";init({apiKey:"${value}"})`, 'assets/index.js')).toEqual([])
})

test.each([
  'var key="-----BEGIN RSA PRIVATE KEY-----\\n";key+=wrap(this.getPrivateBaseKeyB64())',
  '<pre>aws_access_key_id = AKIAIOSFODNN7EXAMPLE</pre>',
  `<input placeholder="sk-ant-api03-${'x'.repeat(24)}">`,
  'SLACK_TOKEN=xoxb-your-bot-token',
])('neither what encrypts nor what shows how a key looks holds one: %s', (text) => {
  expect(privateKeys(text, 'guide.html')).toEqual([])
})

test('a private key is looked for by its own text', () => {
  const line = 'MIIEq7Zk'.repeat(8)
  for (const end of ['\n', '\\n']) {
    expect(privateKeys(`a = \`-----BEGIN PRIVATE KEY-----${end}${line}${end}`)).toEqual([line])
  }
})

test('a key that costs its owner money is told apart from one of the same form', () => {
  expect(keysOfVariable('GEMINI_API_KEY', GOOGLE)).toEqual([GOOGLE])
  const page = `fetch('https://generativelanguage.googleapis.com/v1beta/models?key=${GOOGLE}')`
  expect(privateKeys(page, 'script.js')).toEqual([GOOGLE])
  expect(privateKeys(`<img src="https://a.example/b.png?X-Amz-Credential=AKIA${'Q7ZK'.repeat(4)}%2F2026">`)).toEqual([])
  expect(keysOfVariable('VITE_SUPABASE_KEY', jwt('service_role'))).toHaveLength(1)
})
