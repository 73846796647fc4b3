import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { createCleaner } from './cleaning.ts'
import { hideWrapped } from './wrapped.ts'

const HOME = '/home/ann'
const KEY = `sk-ant-api03-${'aB3dE'.repeat(16)}`
const wide = '─'.repeat(120)

/** `text` in rows of `width`, each set into its surroundings. */
const broken = (text: string, width: number, row: (part: string) => string) =>
  Array.from({ length: Math.ceil(text.length / width) }, (_, i) =>
    row(text.slice(i * width, (i + 1) * width).padEnd(width)).trimEnd(),
  )

test.each([
  ['a key over the whole width', broken(`export KEY ${KEY} ok`, 40, (part) => part), 'aB3'],
  [
    'a key in a frame that is narrower than the screen',
    [wide, ...broken(KEY, 50, (part) => `│ ${part} │`), wide],
    'aB3',
  ],
  ['a key after a prompt', [wide, '❯ используй', ...broken(`ключ ${KEY}`, 60, (part) => `  ${part}`), wide], 'aB3'],
  ['a key in a numbered line', broken(KEY, 60, (part) => `     12 ${part}`), 'aB3'],
  ['a key in the left of two panes', broken(KEY, 30, (part) => `${part}│ошибок нет, всё хорошо и понятно`), 'aB3'],
  ['a key in the right of two panes', broken(KEY, 30, (part) => `${'ls'.padEnd(40)}│${part}`), 'aB3'],
  [
    'a token over the whole width',
    broken(`origin https://github_pat_11${'aB3_'.repeat(20)}@github.com`, 40, (part) => part),
    'aB3',
  ],
  ['a card between two groups', ['Оплатите картой: 4111 1111', '1111 1111, срок 12/30'], '1111'],
  ['a card within a group', ['Оплатите картой: 4111 1111 11', '11 1111'], '1111'],
  ['the password to a server', ['❯ Зайди на 185.22.11.9, root /', '  aB3xK92m, и обнови'], 'aB3'],
  ['a password in a sentence', ['❯ Войди в админку, логин admin, пароль', '  aB3xK92m, и добавь товар'], 'aB3'],
  ['a broken password to a server', ['❯ Зайди на 185.22.11.9, root / aB3', '  xK92m, и обнови'], 'xK9'],
  ['a key below its name', ['❯ Вот ключ от Tavily:', `  tvly-dev-${'aB3'.repeat(6)}, подключи поиск`], 'aB3'],
  [
    'a password below a part of the word for it',
    ['❯ Войди в админку, логин admin, п', 'ароль aB3xK92m, и добавь товар'],
    'aB3',
  ],
  ['a password below the command for it', ['ALTER USER shop WITH PASSWORD', "'aB3xK92m';"], 'aB3'],
  ['a path in the home folder', ['Ошибка в файле: file:///home/a', 'nn/secret/x.ts'], 'nn'],
  ['a private address', ['сервер слушает по адресу 192.168', '.17.25'], '17'],
])('%s is hidden in each of its rows', (_, rows, secret) => {
  const hidden = hideWrapped(rows, [HOME, `${HOME}/secret`])
  expect(hidden.join('\n')).not.toContain(secret)
  expect(hidden.map(({ length }) => length)).toEqual(rows.map(({ length }) => length))
})

test.each([
  ['columns of numbers', Array.from({ length: 8 }, (_, i) => `| ${1000 + i} | ${4111 + i} | ${7000 + i} |`)],
  ['a log', Array.from({ length: 8 }, (_, i) => `2026-12-27 07:45:3${i} GET /index.html за мс: ${4000 + i}`)],
  ['commit ids', Array.from({ length: 4 }, (_, i) => `${'0a1b2c3d4e'.repeat(4)}${i}`)],
  ['a word that is also a password', ["  user: 'postgres',", "  password: 'postgres',", "  database: 'postgres',"]],
  ['a line below one that ends', ['Сохранил новый ключ', '2026-12-27T07:45:30.123Z GET /index.html 200']],
  ['emoji and wide letters', ['готово 😀😀 漢字漢字漢字漢字 и ещё', 'дальше']],
])('%s stay as they are', (_, rows) => expect(hideWrapped(rows, [HOME])).toEqual(rows))

test('lines of an .env file are hidden wherever a program sets them', () => {
  const rows = [
    '  12 + DB_PASS=hunter22',
    'Пароль в DB_PASS=',
    'ls   │ DB_PASS=hunter22',
    '│ export API_PASS = hunter22 │',
  ]
  expect(hideWrapped(rows, [])).toEqual([
    `  12 + ${'•'.repeat(16)}`,
    rows[1],
    `ls   │ ${'•'.repeat(16)}`,
    `│ export ${'•'.repeat(19)} │`,
  ])
})

test.each([
  ['$ DB_PASSWORD=hunter2222 npm start', '$ DB_PASSWORD=•••• npm start'],
  ['KEY={"password": "hunter2222"} x', 'KEY={•••••••• x'],
  [`origin https://github_pat_11${'aB3dE_'.repeat(13)}Z@github.com/a/b`, 'origin https://••••••••••••@github.com/a/b'],
  [`{"out":"ok\\nglpat-${'aB3-'.repeat(5)}"}`, '{"out":"ok\\n•••••••••"}'],
  [`npm_${'aB3d'.repeat(9)}`, '••••••••••••'],
  ['npm_config_offline github_pat_… glpat-short', 'npm_config_offline github_pat_… glpat-short'],
  ['TOKENS=5 KEY=short THEME=solarized-dark', 'TOKENS=5 KEY=short THEME=solarized-dark'],
])('the screen "%s" leaves as "%s"', (row, shown) => {
  const { cleanScreen } = createCleaner(() => ({ paths: [], user: '' }))
  expect(cleanScreen([row])).toContain(shown)
})

test.each(['$ DB_PASSWORD=', 'aws_secret_access_key = ', 'password: '])(
  'of a value behind "%s" the next row shows nothing',
  (name) => {
    const rows = [`${name}${'aB3'.repeat(9)}`, 'aB3aB3 npm start', 'KEY=short', 'TOKENS = 5']
    expect(hideWrapped(rows, []).slice(1)).toEqual(['•••••• npm start', ...rows.slice(2)])
  },
)

test('what follows a broken key stays', () => {
  const rows = [...broken(KEY, 60, (part) => part), 'keys.txt (END)']
  expect(hideWrapped(rows, []).at(-1)).toBe('keys.txt (END)')
})

test('a private key is hidden where the screen shows only its middle', () => {
  const body = 'b3BlbnNzaC1rZXktdjEAAAAABG5vbmUAAAAEbm9uZQAAAAAAAAABAAAAMwAAAAtzc2gtZW'
  const rows = ['$ less id_ed25519', body, body, 'QyNTUxOQ==', 'Конец']
  expect(hideWrapped(rows, [])).toEqual([rows[0], '•'.repeat(70), '•'.repeat(70), '•'.repeat(10), rows[4]])
})

const keyMarker = (word: string) => `-----${word} PRIVATE KEY-----`
const KEY_BODY = Array.from({ length: 38 }, (_, i) => createHash('sha256').update(`${i}`).digest('base64').slice(0, 43))
  .join('')
  .match(/.{1,64}/g)!
const PEM = [keyMarker('BEGIN'), ...KEY_BODY, keyMarker('END')]
const JSON_VALUE = JSON.stringify(`${PEM.join('\n')}\n`)

test.each([
  ["a service account's file", broken(`  "private_key": ${JSON_VALUE},`, 80, (part) => part)],
  ['an .env file', broken(`FIREBASE_PRIVATE_KEY=${JSON_VALUE}`, 80, (part) => part)],
  ['a file with numbered lines', PEM.map((row, i) => `${String(i + 1).padStart(6)}  ${row}`)],
  ['a framed file with numbers', PEM.map((row, i) => `${String(i + 1).padStart(4)}   │ ${row}`)],
  ['a change', PEM.map((row, i) => `${i + 1} + ${row}`)],
  ['code', PEM.map((row) => `  '${row}\\n' +`)],
])('a private key in %s is hidden, whichever part of it the screen shows', (_, key) => {
  const rows = [
    'PORT=3000',
    '  "type": "service_account",',
    ...key,
    '  "client_email": "app@shop.test",',
    '$ npm start',
  ]
  for (let first = 0; first < rows.length; first++) {
    const shown = hideWrapped(rows.slice(first, first + 12), [])
    expect(shown.join('\n')).not.toMatch(/[A-Za-z\d+/]{40}/)
    for (const [i, row] of shown.entries()) {
      const whole = rows[first + i]!
      if (!key.includes(whole)) expect(row).toBe(whole)
    }
  }
})

test('in a narrow pane a private key is known by its first line', () => {
  const rows = PEM.flatMap((row) => broken(row, 30, (part) => part)).slice(0, 20)
  expect(hideWrapped(rows, []).slice(1).join('')).toMatch(/^•+$/)
})

test.each([
  [
    'code that looks for a private key',
    [`if (text.includes('${keyMarker('BEGIN')}')) {`, '  return', `.replace('${keyMarker('BEGIN')}\\n', '')`, 'export'],
  ],
  [
    'names of tests',
    ['✓ shouldReturn404WhenTheProductDoesNotExist', '  12 testCreateUserReturns201WhenEmailIsUnique()', 'ok'],
  ],
  [
    'checksums',
    ['+  "integrity": "sha512-aB3dE5fG7haB3dE5fG7haB3dE5fG7haB3dE5fG7haB3dE5fG7h==",', `12 ${'0a1b2c3d4e'.repeat(4)}`],
  ],
])('%s stay readable beside private keys', (_, rows) => expect(hideWrapped(rows, [])).toEqual(rows))

test.each(['-', '\\', '1 ', 'n', 'aB3\\n', '-----a', '='])('a wide row of "%s" holds nobody up', (piece) => {
  const row = `a${piece.repeat(1000 / piece.length)}.`
  expect(hideWrapped([row], [])).toEqual([row])
})
