import { expect, test } from 'vitest'
import type { OcrBlock, ShotText } from '#shared/screenshots'
import { maskSecrets } from './auto-masks.ts'
import { layersToFrame, renumbered, type ShotLayer } from './layers.ts'
import { badgeCenter } from './paint.ts'
import { secretsInLines } from './secrets.ts'
import { shownText } from './shown-text.ts'

const hidden = (...lines: string[]) => secretsInLines(lines).map((found) => found.map(({ value }) => value))

const KEY = 'MIIEpAIBAAKCAQEA7bq3Xv1yT9QmKf0sZ8rL'

test('a private key is found over all its lines, and nothing beside it', () => {
  const key = ['-----BEGIN RSA PRIVATE KEY-----', 'abc', '-----END RSA PRIVATE KEY-----']
  expect(hidden('до', ...key, 'после')).toEqual([[], ...key.map((line) => [line]), []])
})

test.each<[string, lines: string[], hidden: string[][]]>([
  [
    'the dashes of a private key',
    ['еееBEGIN RSA PRIVATE KEYеее', KEY, 'soosEND RSA PRIVATE KEYcose'],
    [['еееBEGIN RSA PRIVATE KEYеее'], [KEY], ['soosEND RSA PRIVATE KEYcose']],
  ],
  ['letters of the other alphabet', ['АКIАIОSFОDNN7EXAМРLЕ в логе'], [['АКIАIОSFОDNN7EXAМРLЕ']]],
  ['a letter of a token', ['clone glpаt-abcdefghij2klmnopqrs готов'], [['glpаt-abcdefghij2klmnopqrs']]],
  ['quotes', ['{“token”: “a8Fh3kL0pQ2z”}'], [['“token”: “a8Fh3kL0pQ2z”']]],
  ['an underscore', ['STRIPE sk live 4eC39HqLyjWDarjtT1zdp7dc'], [['4eC39HqLyjWDarjtT1zdp7dc']]],
  ['a key for two', ['sk-ant-api03-Km5 U5s25gBSGHDYH5YgoVAC готов'], [['api03-Km5 U5s25gBSGHDYH5YgoVAC']]],
  ['a short one too', ['SMTP_PASSWORD=dve5 Lhtey6tp'], [['dve5 Lhtey6tp']]],
  ['its first letters for a word', ['DB_PASSWORD=Hj 7sd8KKsdl2'], [['Hj 7sd8KKsdl2']]],
  ['its name for Russian', ['ЗМТР_РА$$=КА28К9840'], [['РА$$=КА28К9840']]],
  ['the underscore of its name', ['ADMIN PASSWORD=Sommer2024!'], [['Sommer2024!']]],
  ['the sides of a colon', ['connect postgres: //app: ViQToaqZG2ej @db.local'], [[': //app: ViQToaqZG2ej @db.local']]],
  ['letters of an address', ['postgresq]://app:GfbF7 WHs|KZ9@db.site.ru'], [['://app:GfbF7 WHs|KZ9@db.site.ru']]],
  ['a colon for nothing', ['вот токен Fh3kd92x и пароль kT7wq2Zd от базы'], [['Fh3kd92x', 'kT7wq2Zd']]],
  ['a whole key', ['Bearer 8рк!6Зсе!6ЭМКпуумпам2т76ум12'], [['8рк!6Зсе!6ЭМКпуумпам2т76ум12']]],
  [
    'the order of lines that a key was broken into',
    ['ключ ghp_IFmcs8DpOz6ClroMugoHvMFdH6PIQu3cKRCDx8', 'другая колонка', 'fT4_9xQ готов'],
    [['ghp_IFmcs8DpOz6ClroMugoHvMFdH6PIQu3cKRCDx8'], [], ['fT4_9xQ']],
  ],
  [
    'the end of a line for that of an address',
    ['clone https://ghp_3Q7r8EbCI5ML3KZMP3mXb7qSoIKpZ', 'wnF8mzs@github.com/a/b'],
    [['3Q7r8EbCI5ML3KZMP3mXb7qSoIKpZ'], ['wnF8mzs@github']],
  ],
])('a secret is found although the recogniser has mistaken %s', (_, lines, found) => {
  expect(hidden(...lines)).toEqual(found)
})

test.each([
  [['Сначала создай PRIVATE KEY', 'и положи его в папку', 'PRIVATE KEY не коммить']],
  [['createDefaultApplicationSettings2', 'commit 3f1b0c9d8e7a6b5c4d3e2f1a0b9c8d7e6f5a4b3c']],
  [
    [
      'commit 3f1bO0c9d8e7a6bSc4d3e2flaOb9c8d7eb',
      'iPhone15ProMaxScreenshot2024version2 token = readToken(text)',
      'key GitHub, token OpenAI, getElementById(id)',
    ],
  ],
  [['C:\\Users\\ann', 'ann@example.org', 'нужен токен OAuth2, ключ RS256']],
  [['routerKey: HostingFamilyDeps', 'const password = form.value', '--- PASS: TestLoginForm2', 'Пароль: фохооооо']],
  [['открой http://localhost:3000 и спроси @anna']],
  [['encryptedKey = new Uint8Array()', 'event.ctrlKey && keepFromBrowser(event)']],
])('%j holds no secret', (lines) => {
  expect(hidden(...lines).flat()).toEqual([])
})

const answer = (blocks: OcrBlock[], size = 300): ShotText => ({ ok: true, blocks, width: size, height: size })
const line = (text: string, more?: Partial<OcrBlock>): OcrBlock => ({ text, x: 0, y: 10, w: 300, h: 20, ...more })
const SEL = { x: 0, y: 0, w: 300, h: 300 }
const own: ShotLayer = { kind: 'mask', id: 'l1', x: 1, y: 1, w: 9, h: 9, mode: 'solid' }
const old: ShotLayer = { ...own, id: 'sec-0', auto: true, reason: 'card' }

test('a secret is covered where its letters stand, with a margin, and named to the user', () => {
  const text = 'пароль к базе  http://a:b@c.de'
  const { layers, secrets, ocr } = maskSecrets(answer([line(text)]), SEL, [old, own])
  expect(layers).toEqual([own, expect.objectContaining({ id: 'sec-0', x: 146, w: 158, y: 8, h: 24, auto: true })])
  expect(secrets).toEqual({ count: 1, what: 'URL с паролем' })
  expect(shownText(ocr.blocks[0]!, [])).toBe('пароль к базе  •••••')
})

/** Lines as the recogniser has told them: x, y, width, height, text. */
type Told = [x: number, y: number, w: number, h: number, text: string]

test.each<[string, Told[], hidden: string[]]>([
  [
    'beside its name, not the other settings',
    [
      [201, 19, 43, 12, 'admin'],
      [20, 20, 49, 11, 'Логин:'],
      [201, 49, 85, 15, 'Qwerty2024'],
      [21, 50, 57, 14, 'Пароль:'],
      [201, 79, 69, 12, 'shop2024'],
      [21, 80, 39, 14, 'База:'],
    ],
    ['Qwerty2024'],
  ],
  [
    'in the field below its name, which was read as an English word',
    [
      [20, 20, 44, 11, 'Логин'],
      [33, 49, 64, 12, 'ivan2024'],
      [21, 90, 53, 13, 'Naponb'],
      [33, 119, 85, 15, 'Qwerty2024'],
      [21, 164, 118, 15, 'Забыли пароль?'],
      [61, 204, 43, 12, 'Войти'],
    ],
    ['Qwerty2024'],
  ],
  [
    'in each row of a table',
    [
      [301, 19, 52, 14, 'Создан'],
      [20, 20, 44, 11, 'Логин'],
      [151, 20, 53, 13, 'Пароль'],
      [21, 49, 64, 12, 'ivan2024'],
      [151, 49, 85, 15, 'Qwerty2024'],
      [301, 49, 79, 12, '12.05.2026'],
      [21, 79, 69, 12, 'anna1990'],
      [151, 79, 70, 12, 'Leto!2025'],
      [301, 79, 79, 12, '13.05.2026'],
    ],
    ['Qwerty2024', 'Leto!2025'],
  ],
  ['behind its name without a colon', [[20, 20, 240, 15, 'Пароль Qwerty2024 Скопировать']], ['Qwerty2024']],
  [
    'nowhere in a form for signing in',
    [
      [61, 19, 152, 15, 'Вход в систему 2024'],
      [21, 50, 43, 11, 'Почта'],
      [33, 79, 127, 14, 'ivan2024@mail.ru'],
      [21, 120, 53, 13, 'Пароль'],
      [34, 153, 63, 5, 'eeeeccee'],
      [21, 194, 118, 15, 'Забыли пароль?'],
      [61, 234, 43, 12, 'Войти'],
      [21, 269, 100, 15, 'Версия 2.14.1'],
    ],
    [],
  ],
  [
    'nowhere in a list of what happened',
    [
      [21, 19, 130, 15, 'Неверный пароль'],
      [201, 19, 64, 12, 'ivan2024'],
      [21, 49, 119, 15, 'Пароль изменён'],
      [201, 49, 69, 12, 'anna1990'],
      [21, 109, 129, 15, 'Password changed'],
      [201, 109, 69, 12, 'anna1990'],
    ],
    [],
  ],
  [
    'nowhere in the structure of a database',
    [
      [21, 19, 68, 12, 'password'],
      [201, 19, 90, 14, 'varchar(255)'],
      [21, 49, 66, 12, 'address1'],
      [201, 49, 90, 14, 'varchar(255)'],
      [21, 79, 66, 12, 'address2'],
    ],
    [],
  ],
  [
    'nowhere in a terminal that has asked for it',
    [
      [21, 19, 28, 14, '$ su'],
      [21, 37, 68, 12, 'Password:'],
      [21, 55, 132, 14, 'root@srv1:/home#'],
    ],
    [],
  ],
])('a password is seen %s', (_, told, found) => {
  const blocks = told.map(([x, y, w, h, text]) => ({ text, x, y, w, h }))
  const { ocr, layers } = maskSecrets(answer(blocks), SEL, [])
  expect(ocr.blocks.flatMap(({ secrets }) => secrets.map(({ value }) => value))).toEqual(found)
  expect(layers).toHaveLength(found.length)
})

test('where the places of words are known, they are covered whole; all is measured in the selection', () => {
  const text = 'см. http://a:b@c.de'
  const words = [
    { start: 0, end: 3, x: 0, w: 40 },
    { start: 4, end: 19, x: 200, w: 60 },
  ]
  const { layers } = maskSecrets(answer([line(text, { words })], 600), SEL, [])
  expect(layers).toMatchObject([{ x: 96, w: 38, y: 3, h: 14 }])
})

const salary: OcrBlock = {
  ...line('Анна оклад 310000'),
  words: [
    { start: 0, end: 4, x: 0, w: 40 },
    { start: 5, end: 10, x: 50, w: 50 },
    { start: 11, end: 17, x: 110, w: 60 },
  ],
}

test.each([
  ['all of it', salary, { x: 0, y: 8, w: 175, h: 24 }, '•••• •••• ••••'],
  ['some digits', salary, { x: 120, y: 14, w: 5, h: 5 }, 'Анна оклад ••••'],
  ['the end of one word and the beginning of the next', salary, { x: 30, y: 0, w: 30, h: 50 }, '•••• •••• 310000'],
  ['the line above, by a hair', salary, { x: 0, y: 0, w: 300, h: 12 }, 'Анна оклад 310000'],
  ['a part of a line whose words have no places', line('Анна 310000'), { x: 200, y: 0, w: 50, h: 50 }, '••••'],
])('a mask over %s takes the words out of the text too', (_, block, mask, shown) => {
  const { ocr } = maskSecrets(answer([block]), SEL, [])
  expect(shownText(ocr.blocks[0]!, [mask])).toBe(shown)
})

test('two secrets of a kind are two masks and one name; without any the old masks go', () => {
  const cards = '4111 1111 1111 1111, 5500 0000 0000 0004'
  const found = maskSecrets(answer([line(cards)]), SEL, [])
  expect(found.secrets).toEqual({ count: 2, what: 'номер карты' })
  expect(maskSecrets(answer([line('всё хорошо')]), SEL, [own, old])).toMatchObject({
    layers: [own],
    secrets: undefined,
  })
})

test.each([
  [{ x: 0, y: 500 }, 500, { x: 14, y: 486 }],
  [{ x: 19, y: 5 }, 20, { x: 14, y: 14 }],
  [{ x: 0, y: 0, target: { x: 100, y: 100, w: 9, h: 9 } }, 500, { x: 80, y: 80, leadTo: { x: 100, y: 100 } }],
])('the badge of the pin %j in a picture of side %i stands at %j', (pin, side, center) => {
  expect(badgeCenter(pin, { sx: 1, sy: 1 }, side, side)).toEqual(center)
})

test('marks keep their own sizes in the pixels of the picture, and pins their order', () => {
  const pin = (id: string, n: number): ShotLayer => ({ kind: 'pin', id, n, x: 1.4, y: 2, note: id })
  const arrow: ShotLayer = { kind: 'arrow', id: 'a', from: { x: 1, y: 1 }, to: { x: 2, y: 3 }, width: 3 }
  const text: ShotLayer = { kind: 'text', id: 't', x: 1, y: 1, text: 'т', size: 16 }
  expect(layersToFrame([pin('a', 1), arrow, text], { sx: 2, sy: 3 })).toEqual([
    { ...pin('a', 1), x: 3, y: 6 },
    { ...arrow, from: { x: 2, y: 3 }, to: { x: 4, y: 9 } },
    { ...text, x: 2, y: 3 },
  ])
  expect(renumbered([pin('a', 1), arrow, pin('c', 3)])).toMatchObject([{ n: 1 }, {}, { n: 2 }])
})
