import { expect, test } from 'vitest'
import {
  findAllSecrets,
  findKeys,
  findSecrets,
  isHarmless,
  isSecretFile,
  maskSecrets,
  maskText,
  passwordsIn,
  passwordsOfServers,
  SECRET_PATTERNS,
  scrubPaths,
  scrubWorkCard,
} from './index.ts'

const x = (count: number) => 'x'.repeat(count)
const ALL = { enabled: SECRET_PATTERNS.map(({ id }) => id) }
const keyMarker = (word: string) => `-----${word} PRIVATE KEY-----`
const JWT = `eyJ${x(10)}.${x(10)}.${x(5)}`

test.each([
  ['pk-block', `${keyMarker('BEGIN RSA')}\nabc\n${keyMarker('END')}`],
  ['anthropic', `sk-ant-${x(20)}`],
  ['openai', `sk-proj-${x(20)}`],
  ['github', `ghs_${x(36)}`],
  ['aws-akid', `ASIA${'X'.repeat(16)}`],
  ['google', `AIza${x(35)}`],
  ['google', `AIza${x(34)}-`],
  ['slack', `xoxb-${x(10)}`],
  ['stripe', `rk_test_${x(16)}`],
  ['telegram', `12345678:AA${x(33)}`],
  ['telegram', `12345678:AA${x(32)}-`],
  ['jwt', JWT],
  ['bearer', `token=${JWT}`],
  ['router', `ab_live_${x(8)}`],
  ['auth-header', `Authorization: Bearer ${x(16)}`],
  ['bearer-tok', `bearer ${x(16)}`],
  ['json-secret', `"Client-Secret" : '${x(8)}"`],
  ['proxy-link', `hysteria2://${x(8)}`],
  ['proxy-link', `vpn://${x(8)}`],
  ['url-cred', 'git+ssh://ann:pw@host/a'],
  ['url-cred', 'redis://:pw@host:6379'],
  ['dotenv', `DB_PASS = ${x(8)}`],
  ['card', '4111-1111-1111-1111'],
  ['email', 'ann+a@example.org'],
  ['ip', '8.8.8.8'],
  ['path-user', 'C:\\Users\\ann'],
  ['phone', '+79001234567'],
])('%s is found, once and whole', (id, value) => {
  expect(findSecrets(`😀\n${value}\nи всё`, ALL)).toMatchObject([{ id, value, start: 3, end: 3 + value.length }])
})

test.each([
  '',
  '4111 1111 1111 1112',
  '04111111111111111000',
  `${keyMarker('BEGIN')} без конца`,
  `eyJ${x(30)}.short.${x(5)}`,
  `DB_PASS=${x(8)} и пробел`,
  `Db_pass=${x(8)}`,
  'http://host:8080/a@b',
  'ann@example.org 8.8.8.8 C:\\Users\\ann +79001234567',
])('"%s" holds no secret', (text) => {
  expect(maskText(text)).toBe(text)
})

test.each([
  ['4111 1111 1111 1111 12/27 123', '•••••• 12/27 123'],
  ['на 100 4111-1111-1111-1111', 'на 100 ••••••'],
  ['378282246310005 1234', '••••• 1234'],
])('a card is found among other digits: "%s"', (text, masked) => {
  expect(maskText(text)).toBe(masked)
})

test('overlapping secrets become one, and touching ones stay two', () => {
  const reaching = `token=${x(16)}Bearer,bearer ${x(16)}`
  expect(findSecrets(reaching)).toMatchObject([{ id: 'bearer', value: reaching }])
  expect(maskText(`"secret":"${x(8)}"sk-${x(40)}`)).toBe('•'.repeat(6 + 12))
  expect(['ss://12345678', 'ss://123456789', 'a://b:c@d'].map((text) => maskText(text).length)).toEqual([4, 5, 4])
})

test.each([
  ['12  ADMIN_PASSWORD=', 'Sommer2024!'],
  ['  POSTGRES_PASSWORD: ', 'correcthorse'],
  ['$ API_KEY=', 'abc123', ' npm start'],
  ['SECRET KEY BASE=', '!hunter22'],
  ['db:\n  user: anna\n  password: ', 'correcthorse', '\n  port: 5432'],
  ['│ 12  password: ', 'Correct-Horse', '  # prod  │'],
  ['password = ', 'correcthorse'],
  ['$ PGPASSWORD=', 'Snow-Flake', ' psql'],
  ['$ DB_PASSWORD=', 'my_db_pass1', ' npm start'],
  ['  POSTGRES_PASSWORD: ', 'my_db_pass1', '\n  POSTGRES_DB: shop'],
  ['const password = ', '"CorrectHorse"'],
  ['Пароль: ', '`Zima2024`', ' и всё'],
  ['password: ', "'Zx9{kk12'", ' })'],
  ['auth: { user, pass: ', "'Xk29vPq8'", ' }'],
  ["'password' => ", "'pa$$word',"],
  ['aws_secret_access_key = ', 'wJalrXUtnFEMI/K7'],
  ['db.password=', 'correcthorse'],
  ['Логин: anna, пароль: ', '12345678'],
  ['EMAIL_HOST_PASSWORD = ', "'abcd efgh ijkl mnop'"],
  ['SMTP_PASS=', 'abcd efgh ijkl mnop', '\nSMTP_PORT=465'],
  ['auth: { user, pass: ', '"abcd efgh ijkl mnop"', ' }'],
  ['Пароль приложения: ', 'abcd\u00a0efgh\u00a0ijkl\u00a0mnop', ', его даёт почта'],
  ['DB_PASSWORD=', '"correct horse battery"', ' npm start'],
  ['DB_PASSWORD = ', "'P@ss w0rd 2024'"],
  ['Пароль администратора: ', 'Xk29vPq8', ' и всё'],
  ['Новый пароль от базы на сервере: ', '`Xk29vPq8`'],
  ['Пароль root: ', 'Xk29vPq8'],
  ['Password for admin: ', 'Xk29vPq8'],
  ['**Пароль:** ', 'Xk29vPq8'],
  ['Логин и пароль: admin / ', 'Xk29vPq8'],
  ['$ deploy --db-password ', 'Xk29vPq8', ' --force'],
  ['$ vercel --token ', 'Xk29vPq8aB3dE5fG7hJ9kL1m', ' deploy'],
  ['$ curl -u anna@example.org:', 'Xk29vPq8', ' https://api.test'],
  ['$ sshpass -p ', "'Xk29vPq8'", ' ssh root@host'],
])('a password is known by its name: %s%s', (name, value, rest = '') => {
  const start = name.length
  expect(findAllSecrets(name + value + rest)).toMatchObject([
    { id: 'password', value, start, end: start + value.length },
  ])
})

test.each([
  `glptt-${x(40)}`,
  `glagent-${x(50)}`,
  `glimt-${x(31)}`,
  `hf_${x(34)}`,
  `gsk_${x(52)}`,
  `xai-${x(80)}`,
  `ya29.${x(30)}`,
  `SG.${x(22)}.${x(43)}`,
  `y0_${x(55)}`,
])('a token is known by its form alone: %s', (token) => {
  const names = 'hf_hub_download_with_retries_and_more, /news/bodo-glimt-beats-manchester-city'
  expect(maskSecrets(`ключ ${token}, ${names}`)).toBe(`ключ ${'•'.repeat(12)}, ${names}`)
})

test.each([
  ['a log', 'POST https://api.telegram.org/bot', '/getUpdates "HTTP/1.1 200 OK"'],
  ['an error', 'Max retries exceeded with url: /bot', '/getMe (Caused by'],
  ['a file in a script', 'curl -O https://api.telegram.org/file/bot', '/photos/1.jpg'],
  ['JSON', '{"out":"\\n', '\\n"}'],
])("a Telegram bot's token in %s is hidden and kept out of commits", (_, before, after) => {
  for (const token of [`7123456789:AAH${x(32)}`, `7123456789:AAH${x(31)}-`]) {
    expect(maskSecrets(before + token + after)).toBe(before + '•'.repeat(12) + after)
    expect(findKeys(before + token + after)).toEqual([token])
  }
})

/** Of bytes that are the same each time, and of all kinds of signs. */
const randomBytes = (count: number) =>
  Buffer.from(Array.from({ length: count }, (_, at) => (at * at * 7 + at * 31) % 251))
const sessionOfTelethon = `1${Buffer.concat([Buffer.from([2, 149, 154, 167, 51, 1, 187]), randomBytes(256)])
  .toString('base64')
  .replaceAll('+', '-')
  .replaceAll('/', '_')}`
const keyOfSupabase = (iss: string, role: string) => {
  const payload = { iss, ref: 'kqzvwhtrnbxpdmsjcfgy', role, iat: 1_767_225_600, exp: 2_082_801_600 }
  const parts = ['{"alg":"HS256","typ":"JWT"}', JSON.stringify(payload), randomBytes(32)]
  return parts.map((part) => Buffer.from(part as string).toString('base64url')).join('.')
}

const keyOfWildberries = ['{"alg":"ES256","kid":"20260504v1","typ":"JWT"}', randomBytes(120), randomBytes(64)]
  .map((part) => Buffer.from(part as string).toString('base64url'))
  .join('.')
const UUID = '7c0e93d1-52fb-4e86-9a3d-f1b860e7c429'

test.each([
  ['OpenRouter', `sk-or-v1-${randomBytes(32).toString('hex')}`],
  ['VseGPT', `sk-or-vv-${randomBytes(32).toString('hex')}`],
  ['DeepSeek', `sk-${randomBytes(16).toString('hex')}`],
  ['VK', `vk1.a.${randomBytes(160).toString('base64url')}`],
  ['YooKassa', `live_${randomBytes(32).toString('base64url')}`],
  ['T-Invest', `t.${randomBytes(64).toString('base64url')}`],
  ['Gemini', `AQ.Ab8${randomBytes(36).toString('base64url')}`],
  ['GigaChat', Buffer.from(`${UUID}:${UUID}`).toString('base64')],
  ['Wildberries', keyOfWildberries],
  ['Telethon', sessionOfTelethon],
  ['Supabase', keyOfSupabase('supabase', 'service_role')],
])('a key of %s is hidden and kept out of commits where no name tells of it', (_, key) => {
  const code = `setAuth('123456', '${key}')`
  expect(findKeys(code)).toHaveLength(1)
  expect(maskSecrets(code)).toBe(`setAuth('123456', '${'•'.repeat(12)}')`)
})

test.each([
  ['a made-up key', `sk-${'1234567890abcdef'.repeat(2)} sk-or-v1-${'0'.repeat(64)} sk-${x(32)}`],
  ['one that an agent makes up for a test', 'sk-a1b2c3d4e5f6a7b8c9d0e1f2a3b4c5d6 sk-deadbeefcafebabedeadbeefcafebabe'],
  ['a file of a built site', `"sk.js": "sk-${randomBytes(16).toString('hex')}.js"`],
  ['a name in a style', `.task-${randomBytes(16).toString('hex')} {}`],
  ["the number of a thing in one of Ozon's answers", `{ "Client-Id": "1024" }, offer: "${UUID}", ozonId = "${UUID}"`],
  [
    'the webhook of a manual',
    'https://your-domain.bitrix24.ru/rest/1/k3v9x0q2mz7t5hwd/ //a.bitrix24.ru/rest/1/xxxxxxxxxxxxxxx1/',
  ],
  ['a hash', `t.equal(live_hash, '${randomBytes(64).toString('hex')}')`],
  [
    'a long name',
    `live_stream_Settings_${x(27)} t.ApiV2OrganizationsOrganizationIdProjectsProjectIdEnvironmentsEnvironmentId${x(12)}`,
  ],
  ['the key with which every visitor reads from Supabase', keyOfSupabase('supabase', 'anon')],
  ['the key that Supabase has for trials', keyOfSupabase('supabase-demo', 'service_role')],
])('%s does not keep a file out of commits', (_, text) => {
  expect(findKeys(text)).toEqual([])
})

test.each([
  ['[Interface]\nPrivateKey = ', `/${randomBytes(32).toString('base64').slice(1)}`, '\nAddress = fd00::2/64'],
  ['│ PresharedKey=', randomBytes(32).toString('base64'), ' │'],
  [
    'client-certificate-data: LS0tLS1CRUdJTiBDRVJUSUZJQ0FURS0tLS0t\n    client-key-data: ',
    Buffer.from(`${keyMarker('BEGIN RSA')}\n${x(40)}`).toString('base64'),
    '\n',
  ],
])('a key that opens a network or a cluster is hidden and kept out of commits: %s', (before, key, after) => {
  expect(maskSecrets(before + key + after)).toBe(before + '•'.repeat(12) + after)
  expect(findKeys(before + key + after)).toEqual([key])
})

test.each([
  ['curl -H "Client-Id: 1024" -H "Api-Key: ', UUID, '"'],
  ["headers = {'Client-Id': '1024', 'Api-Key': '", UUID, "'}"],
  ['OZON_API_KEY = "', UUID, '"'],
  ['axios.post("https://firma.bitrix24.ru/rest/1/', 'k3v9x0q2mz7t5hwd', '/crm.deal.list")'],
])("a key to a shop or to a company's customers is kept out of commits: %s", (before, key, after) => {
  expect(findKeys(before + key + after)).toEqual([key])
  expect(maskSecrets(before + key + after)).not.toContain(key)
  const madeUp = key === UUID ? 'a1b2c3d4-e5f6-4a7b-8c9d-0e1f2a3b4c5d' : 'abc123def456ghi7'
  expect(findKeys(before + madeUp + after)).toEqual([])
})

test.each([
  [`https://discord.com/api/webhooks/${'1'.repeat(19)}/`, `7${x(67)}`],
  [`https://hooks.slack.com/services/T${'0A'.repeat(5)}/B${'0B'.repeat(5)}/`, x(24)],
])(
  'whoever has the address may write into the chat, so its end is hidden and kept out of commits: %s',
  (before, key) => {
    expect(findKeys(`fetch("${before}${key}")`)).toEqual([key])
    expect(maskSecrets(`fetch("${before}${key}")`)).not.toContain(key)
    expect(findKeys(`${before}${'X'.repeat(24)}`)).toEqual([])
  },
)

const HEX = randomBytes(32).toString('hex')
const PHRASE = 'river candy orbit lunar wagon tenant maple skirt cousin barrel zebra flock'
const NUMBERS = [...randomBytes(64)].join(', ')

test.each([
  ['new ethers.Wallet("', `0x${HEX}`, '", provider)'],
  ['url: `https://rpc.test/`,\n      accounts: ["', `0x${HEX}`, '"],'],
  ["const PRIVATE_KEY = process.env.PRIVATE_KEY ?? '", `0x${HEX}`, "'"],
  ['os.getenv("PRIVATE_KEY", "', HEX, '")'],
  ['cast send --private-key ', HEX.toUpperCase(), ' 0x1'],
  ['Keypair.fromSecretKey(bs58.decode("', `${x(80)}7Kq2mZ9`.replace(/x{6}/g, 'x4Rt8B'), '"))'],
  ['Keypair.fromSecretKey(Uint8Array.from([', NUMBERS, ']))'],
  ['[', NUMBERS, ']\n'],
  ['const mnemonic = "', PHRASE, '"'],
  ['Seed phrase: ', PHRASE, '\n'],
  ['mnemonicToWalletKey("', `${PHRASE} ${PHRASE}`, '".split(" "))'],
  ["mnemonics = ['", PHRASE.replaceAll(' ', "', '"), "']"],
])('the key or the recovery phrase of a wallet is hidden and kept out of commits: %s', (before, key, after) => {
  expect(findKeys(before + key + after, 'scripts/test.js')).toEqual([key])
  expect(maskSecrets(before + key + after)).toBe(before + '•'.repeat(12) + after)
})

test.each([
  [
    'the hash of a transaction',
    `sign(privateKey, "0x${HEX}"); wallet.accounts: ["0x${HEX}"]; private_key_id: "${HEX}"`,
  ],
  ['an account of Hardhat', 'privateKey: "0xac0974bec39a17e36ba4a6b4d238ff944bacb478cbed5efcae784d7bf4f2ff80"'],
  [
    'a made-up key',
    `new Wallet("0x${'0123456789abcdef'.repeat(4)}"); privateKey: "0x${'1'.repeat(64)}"; privateKey: "${'c0de'.repeat(16)}"`,
  ],
  ['the phrase of Hardhat', `mnemonic: "${'test '.repeat(11)}junk"`],
  ['a sentence', 'mnemonic: "write down your twelve secret words here and never show them anybody"'],
  [
    'a text of a wallet',
    '{ "recoveryPhrase": "Please write down these twelve secret words now before closing this window" }',
  ],
  ['a list of all words', `mnemonicWords = ["${`${PHRASE} ${PHRASE} ${PHRASE}`.replaceAll(' ', '", "')}"]`],
  [
    'the commands of a processor',
    'mnemonics = ["mov", "add", "sub", "mul", "div", "inc", "dec", "jmp", "cmp", "push", "pop", "call"]',
  ],
  ['a table', `[${[...Array(64).keys()]}]`],
])('%s is not the key of a wallet', (_, text) => {
  expect([findKeys(text), maskSecrets(text)]).toEqual([[], text])
})

test('the wallets of tests do not keep them out of commits', () => {
  const paths = [
    'test/Shop.js',
    'src/__tests__/pay.ts',
    'src/pay.test.ts',
    'pkg/pay_test.go',
    'bot/test_pay.py',
    'src/__mocks__/pay.ts',
  ]
  expect(paths.flatMap((path) => findKeys(`new Wallet("0x${HEX}")`, path))).toEqual([])
})

test.each([`url:accounts:[${HEX} `, 'mnemonic="able ', 'secretKey=[123,'])(
  'megabytes of "%s" do not hold up the search for wallets',
  (piece) => {
    expect(findKeys(`${piece.repeat(4_000_000 / piece.length)} PRIVATE_KEY=${HEX}`).at(-1)).toBe(HEX)
  },
)

test('megabytes of beginnings of keys do not hold up the search', () => {
  const [, payload = ''] = keyOfSupabase('supabase', 'service_role').split('.')
  expect(findKeys(`-${payload}`.repeat(16_000_000 / payload.length))).toEqual([])
})

test('data of any length behind a time is no token of a Telegram bot', () => {
  const data = `"cursor": "1767225600:AAB${x(60)}"`
  expect([findKeys(data), maskSecrets(data)]).toEqual([[], data])
})

test("a Discord bot's token is hidden and kept out of commits where no name tells of it", () => {
  const ids = ['12345678901234567', '990011223344556677', '1403692581470369258']
  const tokens = ids.map((id) => `${Buffer.from(id).toString('base64url')}.GaB-c_.${x(38)}`)
  const code = tokens.map((token) => `client.login('${token}') // Authorization: Bot ${token}`).join('\n')
  expect(findKeys(code)).toEqual(tokens.flatMap((token) => [token, token]))
  expect(maskSecrets(code)).not.toContain(x(9))
  const name = 'NotificationServiceProvider.Models.SendNotificationRequestHandler'
  expect([findKeys(name), maskSecrets(name)]).toEqual([[], name])
})

test("a key in one of Azure's connection strings is hidden and kept out of commits, but not that of its emulator", () => {
  const inAccount = (key: string) => `"Storage": "AccountName=shop;AccountKey=${key};EndpointSuffix=core.windows.net"`
  const ofBus = `Endpoint=sb://shop/;SharedAccessKeyName=Root;SharedAccessKey=${x(43)}=`
  for (const text of [inAccount(`${x(86)}==`), ofBus]) {
    expect(findKeys(text)).toHaveLength(1)
    expect(maskSecrets(text)).not.toContain(x(9))
  }
  const ofEmulator = inAccount(`Eby8vdM02xNOcqFl${x(70)}==`)
  expect([findKeys(ofEmulator), maskSecrets(ofEmulator)]).toEqual([[], ofEmulator])
})

test.each([
  'login(user: string, password: string): Promise<Pass> {',
  'password: string',
  'const password = form.value',
  'const password = await form.get("password2")',
  'this.password = credentials',
  '  password: readPassword,',
  '  password: credentials\n}',
  'axios.post(url, {\n  email,\n  password: plaintext\n})',
  '  password: SecretStr\n  name: str',
  '  secret: Buffer\n  id: string',
  '  password: String!\n  name: String',
  "'password' => 'hashed',",
  "'password' => 'required|min:8|confirmed',",
  "password: 'Неверный'",
  'Пароль: изменён',
  'Проверка пароля: src/auth.ts:120',
  'Хеширование пароля: argon2id',
  'image: sealed-secrets-controller:v0.24.1',
  'secret: FakeSecret | RealSecret',
  "password: 'Пароль'",
  `password: \`\${name}2024\``,
  'client_secret: OAUTH_CLIENT_SECRET',
  'setSecret(secret: Uint8Array): void',
  'hasPassword: boolean, secrets: storedSecrets',
  'password_hash = hash_v2',
  '$password = $request->input("p1")',
  '"passport": "^0.7.0", "minipass": "^7.0.4"',
  `type={shown ? 'text' : 'password'} type={secret ? 'password' : 'hidden'}`,
  "passwordHint: 'Не менее 8 символов'",
  'Пароль: не менее 8 символов',
  'Пароль для входа: не менее 8 символов',
  'Пароль хранится в виде: sha256',
  'Пароль от почты: anna1@example.org',
  'Password for admin: required',
  'password: this must have more than eight',
  "WRONG_PASSWORD = 'Попробуйте ещё раз'",
  "ENTER_PASSWORD = 'введите пароль ещё раз'",
  'PASSWORD="$(openssl rand -hex 12)"',
  'Пароль: ••••••••',
  'secrets: inherit',
  'secretName: api-tls-v2',
  'POSTGRES_PASSWORD_FILE: /run/secrets/db1',
  'PASSWORD_TTL=86400000 MAX_TOKENS=128000',
  '--- PASS: TestLoginForm2 (0.00s)',
  'docker login --username anna1 --password-stdin',
  'psql --password --host=db1, docker build --secret id=npmrc1,src=.npmrc .',
  'gh --token "$TOKEN" --max-tokens 128000, --password string  your password',
  'docker run --user 1000:1000 -u www-data:www-data',
  'git push -u git@github.com:anna/app2.git',
  "for name in ('DB_PASSWORD', 'DB_HOST'): check(name)",
  'Ключ от https://docs.tavily.com/v1/keys, ключ ssh-ed25519, ключ storage-todo-list-v2, токен стоит 0.0000000001234 доллара',
  'Ключ i18n.settings.title, внешний ключ orders_customer_2_idx, токен refresh_token_v2_expired_at и ключ кэша build-2024-12-linux-x64',
  'Пароль для входа через OAuth2 проверяет AuthV2Service, пароль читает Login2.tsx, the password is hashed with Argon2id',
  'Пароль сменён в коммите 0a1b2c3d4e5f, пароль от 2024-12-05T10:00:00Z устарел. Пароль:\n  - не короче 8 символов',
  'Пароль SHA256, пароль из 8 символов, пароль 2024 года, пароль <PASS1>, пароль $PASS1',
  'На 185.22.11.9 стоит Node20, сайт http://185.22.11.9:3000/a1.html, вход для root закрыт',
  "CREATE USER shop WITH PASSWORD '$1'; ALTER USER shop WITH PASSWORD '{password}'",
  `"env": { "TAVILY_API_KEY": "\${TAVILY_API_KEY_2}", "GOOGLE_APPLICATION_CREDENTIALS": "./account-2024-06.json" }`,
  '{ "name": "DB_PASSWORD", "description": "Пароль базы" }',
  '- name: DB_PASSWORD\n  valueFrom:\n    secretKeyRef: { name: shop-db-2 }\n- name: API_TOKEN\n  value: $(TOKEN_2)',
  "const STORAGE_KEY = 'todo-list/filters-v2', queryKey: ['orders-of-customer-1024-by-date']",
])('what only deals with passwords stays: %s', (text) => {
  expect(maskSecrets(text)).toBe(text)
})

test.each([
  // As people write it to their agents, whose panes they show.
  ['Зайди на 185.22.11.9, root / ', 'Qw7kLm92', ', и обнови сайт'],
  ['Сервер shop.ru, логин anna, пароль ', 'Qw7kLm92', ''],
  ['mysql -h 185.22.11.9 -u root -p', 'Qw7kLm92', ' shop'],
  ['ALTER USER shop ', "WITH PASSWORD 'Zima2024'", ';'],
  [`psql -c "create `, "user shop password 'correct horse'", '"'],
  [`CREATE USER 'shop'@'%' `, 'IDENTIFIED WITH caching_sha2_password BY "Zima2024"', ';'],
  [`define('DB_`, `PASSWORD', 'zimaleto'`, ');'],
  ['#define WIFI_SSID "home"\n', '#define WIFI_PASSWORD "zimaleto"', '\n'],
  ['Зайди в админку, логин admin, пароль ', 'Zima2024', ', и добавь товар'],
  ['Пароль - ', 'q1w2e3r4', ''],
  ['Пароль от базы ', 'Zima2024', ', она на том же сервере'],
  ['Пароль от базы данных ', 'Qw7kLm92', ', она на том же сервере'],
  ['Зайди на сайт с паролем «', 'Qw7kLm92', '»'],
  ['Пароль базы ', 'zima2024', ', а не старый'],
  ['Логин:\nadmin\nПароль:\n', 'Qw7kLm92', '\n'],
  ['The password for the shop is ', 'Qw7kLm92', '.'],
  ['Подключись с ключом ', 'aB3dE5fG7hJ9kL2m', ''],
  ['- name: DB_PASSWORD\n  value: ', 'zimaleto', '\n- name: PORT'],
  ['{"name":"TAVILY_API_KEY","value":"', 'aB3dE5fG7hJ9kL2m', '" }'],
  ['Вот ключ от Tavily: ', 'tvly-dev-aB3dE5fG7hJ9kL2m', ', подключи поиск'],
  ['API-ключ ', 'aB3dE5fG7hJ9kL2m', ' не подходит'],
  ['Токен ', 'pk.aB3dE5fG7hJ9kL2m', ' истёк'],
  ['Вот API key от Tavily:\n', 'tvly-dev-aB3dE5fG7hJ9kL2m', ''],
])(
  'a password or key is hidden where it is given to a person, a program or a database: %s%s',
  (before, hidden, after) => {
    expect(findAllSecrets(before + hidden + after)).toMatchObject([{ start: before.length, value: hidden }])
  },
)

test.each([
  ['{"mcpServers":{"tavily":{"env":{"TAVILY_API_', 'KEY":"tvly-dev-aB3dE5fG7hJ9kL2m', '"}}}}'],
  [String.raw`"text":"{\"env\":{\"NETLIFY_`, String.raw`TOKEN\":\"nfp_aB3dE5fG7hJ9kL2m`, String.raw`\"}}"`],
  ['"headers": { "X-', 'Api-Key": "aB3dE5fG7hJ9kL2m', '" }'],
  ['"args": ["--', 'api-key", "aB3dE5fG7hJ9kL2m', '"]'],
  ['env = { "EXA_', 'KEY" = "1f0c7a52-9d3e-4b61-8c2f-5a7e9b0d4c13', '" }'],
  ['os.environ["RESEND_API_', `KEY"] = "re_aB3dE5fG_7hJ9kL2m`, '"'],
  ['new Client({ ', "accessKey: 'aB3dE5fG7hJ9kL2m", "' })"],
  // Broken between two words, as programs show it in a narrow pane.
  ['"TAVILY_API_', 'KEY":\n    "tvly-dev-aB3dE5fG7hJ9kL2m', '"'],
])('a key of any form is hidden behind its name: %s%s', (before, key, after) => {
  expect(maskSecrets(before + key + after)).toMatch(/^[^•]+•+[^•]+$/)
  expect(findAllSecrets(before + key + after)).toMatchObject([{ start: before.length, value: key }])
})

test.each(['a.', 'eyJ-', `${keyMarker('BEGIN')} `, 'sk-'])(
  'megabytes of "%s" neither hang nor crash the search',
  (piece) => {
    const text = `${piece.repeat(4_000_000 / piece.length)} a://b:c@d`
    expect(findSecrets(text, ALL).at(-1)?.id).toBe('url-cred')
  },
)

test.each([
  'password=',
  'KEY ',
  'SECRET',
  'пароль для ',
  'PASS="a b c',
  ' --a-a-token ',
  ' -u a.',
  'TOKEN:"a',
  'ключ от ',
])('a megabyte of "%s" does not hold up the search for passwords', (piece) => {
  const text = `${piece.repeat(1_000_000 / piece.length)} и password=hunter22`
  expect(findAllSecrets(text).at(-1)?.value).toBe('hunter22')
})

test.each([
  ['"env": { "BRAVE_API_KEY": "BSAq3fK29vPq8" }', '"env": { "BRAVE_API_KEY": "$BRAVE_API_KEY" }'],
  ['"headers": { "Authorization": "Bearer 4f9a1c77d2" }', '"headers": { "Authorization": "Bearer {env:LINEAR_KEY}" }'],
  [
    '"args": ["--api-key", "4f9a1c77d2"]',
    '"inputs": [{ "id": "linear-key", "description": "Ключ", "password": true }]',
  ],
  ['"headers": { "Authorization": "Basic YXBwOjRmOWE=" }', '"headers": { "Authorization": "Basic {env:JIRA_LOGIN}" }'],
  [
    '"args": ["--header", "Authorization: Bearer 4f9a1c77d2"]',
    '"args": ["--header", "Authorization: Bearer $LINEAR_KEY"]',
  ],
  ['"args": ["--header=x-api-key:4f9a1c77d2"]', '"args": ["--header=x-api-key:$LINEAR_KEY"]'],
  ['"args": ["--access-token=4f9a1c77d2"]', '"args": ["--access-token=<ваш токен>"]'],
  ['"url": "https://mcp.exa.ai/mcp?exaApiKey=4f9a1c77d2"', '"apiKey": "{env:EXA_API_KEY}"'],
  ['"args": ["postgresql://app:w0rd@db.test/shop"]', '"args": ["postgresql://postgres:postgres@localhost/shop"]'],
])('in the settings of servers a key of any form is one: %s, but not %s', (withKey, without) => {
  expect([withKey, without].map((text) => findKeys(`{ ${text} }`, '.cursor/mcp.json').length)).toEqual([1, 0])
  expect(findKeys(`{ ${withKey} }`, 'src/data.json')).toEqual([])
})

test.each([
  ['index-url = https://ivanov:Zima2024@nexus.corp.ru/simple', 'index-url = https://nexus.corp.ru/simple'],
  ['ENV HTTPS_PROXY=http://CORP%5Civanov:Zima%212024@proxy:3128', 'ENV HTTPS_PROXY=http://$LOGIN:$PASSWORD@proxy:3128'],
  ['RUN pip install -i https://ci:Zima2024@10.0.0.7/', `RUN pip install -i "https://\${LOGIN}:\${PASSWORD}@10.0.0.7/"`],
  ["proxies = {'https': 'http://ivanov:Zima2024@proxy'}", "proxies = {'https': f'http://{login}:{password}@proxy'}"],
  ['git clone https://ivanov:Zima2024@git.corp.ru/a', 'git clone https://username:password123@git.example.com/a'],
  ['fetch("http://ivanov:Zima2024@jira")', 'expect(parse("http://user:pass@host/?a=http://x:80/b@c")).toEqual(url)'],
  [
    '<username>ivanov</username>\n  <password>Zima2024</password>',
    `<username>ivanov</username><password>\${env.PASSWORD}</password>`,
  ],
  ['<add key="ClearTextPassword" value="Zima2024" />', '<add key="ClearTextPassword" value="%NEXUS_PASSWORD_2%" />'],
  [
    '{"http-basic": {"nova.laravel.com": {"username": "a@shop.ru", "password": "x7Kf0aQ2mZ"}}}',
    '{"http-basic": {"nova.laravel.com": {"username": "a@shop.ru", "password": "<license-key>"}}}',
  ],
  [
    "connect('mongodb+srv://shop:x7Kf0aQ2mZ@cluster0.k3f9z.mongodb.net/shop')",
    "connect('mongodb+srv://shop:<password>@cluster0.k3f9z.mongodb.net/shop')",
  ],
  [
    'create_engine("postgresql+asyncpg://shop:npg_x7Kf0aQ2mZ@ep-red-sun-a2k9x7qf.eu-central-1.aws.neon.tech/shop")',
    'create_engine("postgresql+asyncpg://postgres:postgres@localhost:5432/shop")',
  ],
  ["new Redis('rediss://:x7Kf0aQ2mZ@eu1-red-sun-31.upstash.io:6379')", "new Redis('redis://:x7Kf0aQ2mZ@redis:6379')"],
])(
  'a login for a mirror, a proxy or a database in the cloud stays out of commits: %s, but not %s',
  (withLogin, without) => {
    expect([withLogin, without].map((text) => findKeys(text, 'Dockerfile').length)).toEqual([1, 0])
  },
)

test.each([
  '"https://#{user}:#{password}@git.corp.ru"',
  "'https://%(user)s:%(password)s@git.corp.ru' % login",
  String.raw`"https://\(user):\(password)@git.corp.ru"`,
  'Укажите прокси: http://логин:пароль@proxy:3128',
  'HTTPS_PROXY=http://LOGIN:PROXY_PASSWORD@proxy:3128',
  'ELASTIC_URL: http://elastic:changeme@elasticsearch:9200',
  'postgres://shop:shop12345@db:5432/shop mysql://root:r00tr00t@127.0.0.1/shop',
  'mongodb+srv://user:Password123@cluster0.k3f9z.mongodb.net mongodb+srv://user:D1fficultP@cluster0.example.mongodb.net',
  'mongodb+srv://admin:S3cretPass@cluster0.mongodb.net/shop rediss://default:S3cretPass@redis.upstash.io:6379',
  'postgresql://alex:AbC123dEf@ep-cool-darkness-123456.us-east-2.aws.neon.tech/dbname',
  'postgresql://postgres:[YOUR-PASSWORD]@db.kqzvwhtrnbxpdmsjcfgy.supabase.co:5432/postgres',
  'Заказы;https://shop.ru:8443;orders@shop.ru',
  'open("http://shop.test:3000?mail=anna@shop.ru")',
  '<username>Имя пользователя</username><password>Пароль</password>',
  '<username>admin</username>\n<password>password</password>',
])('what only looks like a login does not keep a file out of commits: %s', (text) => {
  expect(findKeys(Buffer.from(text).toString('latin1'), 'README.md')).toEqual([])
})

const OF_SERVER = 'Qw7kLm92'

test.each([
  `sshpass -p '${OF_SERVER}' ssh root@185.22.11.9`,
  `sshpass -p ${OF_SERVER} scp -r dist root@$HOST:/var/www`,
  `SERVER="185.22.11.9"\nLOGIN="root"\nPASS="${OF_SERVER}"`,
  `SSH_HOST=shop.ru\r\nSSH_PASSWORD=${OF_SERVER}\r\n`,
  `ssh root@185.22.11.9 # пароль: ${OF_SERVER}`,
  `ssh anna@185.22.11.9 "echo '${OF_SERVER}' | sudo -S reboot"`,
  `plink -pw ${OF_SERVER} root@shop.ru`,
  `lftp -u shop,${OF_SERVER} ftp.shop.ru; curl -u shop:${OF_SERVER} ftp://185.22.11.9`,
  `mysql -h 185.22.11.9 -u root -p${OF_SERVER} shop`,
  `spawn ssh root@185.22.11.9\nexpect "password:"\nsend "${OF_SERVER}\\r"`,
  `ssh.connect('185.22.11.9', username='root', password='${OF_SERVER}')`,
  `{ "host": "shop.ru", "username": "root", "password": "${OF_SERVER}" }`,
  `185.22.11.9 ansible_user=root ansible_password=${OF_SERVER}`,
  `Сервер: 185.22.11.9 root / ${OF_SERVER}`,
  `Сервер shop.ru, логин anna, пароль ${OF_SERVER}`,
  `- **IP:** \`185.22.11.9\`\n- **Логин:** \`root\`\n- **Пароль:** \`${OF_SERVER}\``,
  `| Сервер      | Логин | Пароль   |\n| 185.22.11.9 | anna  | ${OF_SERVER} |`,
  `Админка: https://shop.ru/admin, admin / ${OF_SERVER}`,
  `Панель: https://185.22.11.9:1500/ispmgr\nЛогин: root\nПароль: ${OF_SERVER}`,
])('the password to a server stays out of commits beside its address: %s', (text) => {
  expect(passwordsOfServers(text, 'deploy.sh')).toEqual([OF_SERVER])
  expect(passwordsOfServers(Buffer.from(text).toString('latin1'), 'CLAUDE.md')).toEqual([OF_SERVER])
})

test.each([
  'sshpass -p anna2024 ssh root@185.22.11.9',
  'SERVER=185.22.11.9\r\nLOGIN=root\r\nPASS=anna2024\r\n',
  '{\n  "host": "shop.ru",\n  "protocol": "sftp",\n  "port": 22,\n  "username": "root",\n  "password": "anna2024"\n}',
  'Сервер: 185.22.11.9 root / anna2024',
  'ssh root@185.22.11.9, пароль: anna2024',
])('a simple password counts where it is said of the server: %s', (text) => {
  expect(passwordsOfServers(text, 'deploy.sh')).toEqual(['anna2024'])
})

test("the address of a database on a server of one's own stays out of commits with its password", () => {
  const places = ['185.22.11.9:5432/shop', 'db.shop.ru/shop', 'localhost:5432/shop', '10.0.0.7/shop', 'db/shop']
  const found = places.filter((place) => passwordsOfServers(`postgres://shop:${OF_SERVER}@${place}`).length > 0)
  expect(found).toEqual(places.slice(0, 2))
})

test.each([
  'sshpass -p "$PASS" ssh root@185.22.11.9 "cd app2 && git pull"',
  'sshpass -p vagrant ssh vagrant@127.0.0.1',
  'HOST=185.22.11.9\nPASSWORD=your_password\nPASS=<пароль>\nSSH_PASS=********',
  // biome-ignore lint/suspicious/noTemplateCurlyInString: as GitHub's workflows write a secret
  'host: 185.22.11.9\nusername: deploy1\npassword: ${{ secrets.SSH_PASSWORD1 }}',
  "ssh.connect('185.22.11.9', username=user1, password=os.environ['SSH_PASS1'])",
  "createTransport({ host: 'smtp.yandex.ru', auth: { user: process.env.USER1, pass: process.env.PASS1 } })",
  'POSTGRES_PASSWORD: shop1234\nVIRTUAL_HOST: shop.ru\nSMTP_HOST: smtp.yandex.ru\ndns: 8.8.8.8',
  'MYSQL_ROOT_PASSWORD: root1234\nipv4_address: 172.20.0.5\nports: 0.0.0.0:80:80',
  'git clone https://github.com/anna/shop.git\nhttp://localhost:3000: логин admin, пароль admin123',
  "{ email: 'admin@shop.ru', password: 'Admin123!', avatar: 'https://shop.ru/a1.png' }",
  'Сервер: 185.22.11.9 (root, вход по ключу ~/.ssh/id_ed25519), Ubuntu 22.04, Node20',
  '| 185.22.11.9 | web-1 | Ubuntu22.04 |\n| 185.22.11.10 | db-1 | Debian12 |',
  '185.22.11.9 - - [01/Jan/2027:10:00:00 +0000] "GET /a1.html HTTP/1.1" 200 612 "-" "Mozilla/5.0"',
  'POSTHOG_KEY=phc_a1B2c3D4e5 POSTHOG_HOST=https://eu.posthog.com',
  'server_name shop.ru;\nlocation ~ \\.php$ { fastcgi_pass php82:9000; }\nlocation / { uwsgi_pass app1:8000; }',
  "ALLOWED_HOSTS = ['185.22.11.9']\n\nDATABASES = {\n  'USER': 'shop',\n  'PASSWORD': 'shop1234',\n  'HOST': 'db',\n}",
  'extra_hosts: ["api:185.22.11.9"]\nMYSQL_PASSWORD: shop2024\nSERVER_NAME: shop.ru',
  'ansible_host: 185.22.11.9\nansible_password: !vault |\n  $ANSIBLE_VAULT;1.1;AES256',
  'Демо: http://185.22.11.9:3000\nЛогин: demo\nПароль: demo2024\n\nДеплой: ssh root@185.22.11.9',
  'SSHPASS=$PASS1 sshpass -e ssh root@185.22.11.9\nchown root app2data',
  "connect({ host: '185.22.11.9', password: form2.newPassword, passphrase: argv.p1! })",
  "/** См. https://docs.shop.ru/api */\nconst example = { email: 'anna@shop.ru', password: 'Str0ngPass' }",
  'servers:\n  - url: https://api.shop.ru/v1\nexample:\n  login: anna\n  password: Str0ngPass',
  "$site_url = 'https://shop.ru';\n$db_host = 'localhost';\n$db_password = 'Str0ngPass';",
  'VIRTUAL_HOST: shop.ru\nPOSTGRES_PASSWORD: Str0ngPass',
  'Сайт: https://shop.ru\n\nТестовый вход: anna@shop.ru, пароль: Str0ngPass',
])('what stands beside an address as well does not keep a file out of commits: %s', (text) => {
  expect(passwordsOfServers(text, 'README.md')).toEqual([])
})

test.each(['- ', '---', 'ssh a@', '185.22.11.9 a ', 'root ', 'pass: x1'])(
  'a megabyte of "%s" does not hold up the search for servers',
  (piece) => {
    const text = `${piece.repeat(1_000_000 / piece.length)}\n185.22.11.9 root ${OF_SERVER}`
    expect(passwordsOfServers(text).at(-1)).toBe(OF_SERVER)
  },
)

test('nor do some lines of usual length between a server and a password', () => {
  const lines = `${'Обновил сайт, он отвечает без ошибок. '.repeat(2).trim()}\n`.repeat(5)
  expect(passwordsOfServers(`Сервер 185.22.11.9\n${lines}пароль: shop2024`)).toEqual([])
})

test.each([
  [
    'wp-config.php',
    "define( 'DB_PASSWORD', 'Zima2024' );",
    "define('DB_PASSWORD', getenv_docker('WORDPRESS_DB_PASSWORD', 'example'));",
  ],
  ['site/wp-config.php', 'define("DB_PASSWORD","Zi\'ma24");', "define( 'DB_PASSWORD', 'password_here' );"],
  ['bitrix/.settings.php', "'login' => 'shop',\n'password' => 'Zima2024',", "'login' => 'root',\n'password' => '',"],
  ['bitrix/php_interface/dbconn.php', '$DBPassword = "Zima2024";', '$DBPassword = getenv("DB_PASSWORD");'],
  ['configuration.php', "public $password = 'Zima2024';", "public $password = '';\npublic $db = 'joomla_shop';"],
])('the settings of a site hold a secret once its password is filled in: %s', (path, filledIn, empty) => {
  expect(isSecretFile(path)).toBe(true)
  expect([filledIn, empty].map((text) => isHarmless(path, `<?php\n${text}\n`))).toEqual([false, true])
})

test.each([
  ['arduino_secrets.h', '#define SECRET_PASS "zimazima"', '#define SECRET_SSID "Home-Net"\n#define SECRET_PASS ""'],
  ['src/wifi-credentials.hpp', 'const char* password = "Zima 2024";', 'const char* password = "YOUR_PASSWORD";'],
  ['main/secrets.h', 'static const char MQTT_TOKEN[] = "a1b2c3";', '#define PSK "********"\n#define KEY "my-password"'],
  [
    'src/auth/credentials.h',
    '#define WIFI_PASS_2    "zimazima"',
    '#define METADATA_KEY "authorization"\n/** The password "on file". */\n#define WIFI_PASS "REPLACE_ME"',
  ],
])('the secrets of a sketch are one once its password is filled in: %s', (path, filledIn, empty) => {
  expect(isSecretFile(path)).toBe(true)
  expect([filledIn, empty].map((text) => isHarmless(path, text))).toEqual([false, true])
})

test.each([
  ['password: Zima2024', `password: "{{ env_var('DBT_PASSWORD') }}"`],
  ['pass: "Zima2024"', 'pass: postgres\n      threads: 4'],
  ['token: dapi0123456789', 'token: <token>\n      schema: analytics'],
  ['password: airflow-7Kq2', 'password: airflow\n      threads: 4'],
  ['password: Zima2024 # prod', 'password: $PG_SECRET\n      pass: [password]'],
])('the profiles of dbt hold a secret once a password is written into them: %s', (filledIn, empty) => {
  const profiles = [filledIn, empty].map((text) => `shop:\n  outputs:\n    prod:\n      user: etl\n      ${text}\n`)
  expect(isSecretFile('dbt/profiles.yml')).toBe(true)
  expect(profiles.map((text) => isHarmless('dbt/profiles.yml', text))).toEqual([false, true])
})

test.each([
  'VITE_API_URL=https://api.shop.ru/api/v1\r\nVITE_WITH_CART=true\r\n',
  '# Адрес API на проде\n\nNEXT_PUBLIC_API_URL="https://api.shop.ru:8443"\nNODE_ENV=production',
])('settings that every visitor of a site gets are made for git, but none with a line that may be a secret', (text) => {
  const areHarmless = (path: string, texts: string[]) => texts.map((each) => isHarmless(path, each, true))
  const asBytes = Buffer.from(text).toString('latin1')
  expect(areHarmless('web/.env.production', [text, asBytes])).toEqual([true, true])
  const open = [
    'DB_PASSWORD=zimazima',
    'API_URL=https://api.shop.ru',
    'VITE_ADMIN=zimazima',
    'VITE_DB_URL=https://shop:zimazima@db.shop.ru',
    'VITE_HOOK_URL=https://hook.shop.ru/k2v9xq7wb3nd8fz1',
    'VITE_HOOK_URL=https://hook.shop.ru/?key=zimazima',
    'VITE_API_URL=https://api.shop.ru zimazima',
    '# DB_PASSWORD=zimazima',
    '# Password zimazima',
    '# Пароль админки zimazima',
    Buffer.from('# пароль админки zimazima').toString('latin1'),
    'export DB_PASSWORD=true\\',
    'zimazima',
  ]
  const around = open.flatMap((line) => [`${text}\n${line}`, `${line}\n${text}`, `${line}\r\n${text}`])
  expect(around.filter((each) => isHarmless('web/.env.production', each, true))).toEqual([])
  for (const path of ['.env', '.env.local', '.env.production.local', '.env.production copy', '.env.bak']) {
    expect([path, isSecretFile(path), isHarmless(path, text, true)]).toEqual([path, true, false])
  }
})

test('an example of settings is for everybody, whichever way its name says so', () => {
  const examples = [
    '.env.example',
    'example.env',
    'docker/sample.env',
    '.env.dist',
    '.env.test.dist',
    '.env-template',
    '.env.tpl',
  ]
  const own = ['.env', 'prod.env', '.env.local', '.env.distribution', 'examples.env', 'my.env.bak']
  expect([...examples, ...own].filter(isSecretFile)).toEqual(own)
})

test('settings for a build that git has get all but passwords', () => {
  const found = (text: string) => passwordsIn('.env.production', `VITE_CART=true\n${text}\nPORT=3000`).length > 0
  const passwords = [
    'DB_PASSWORD=zimazima',
    'DB_PASSWORD = "zima zima"',
    'export YANDEX_API_KEY=AQVNabcdef12',
    `SECRET_KEY_BASE=${HEX}`,
    'VITE_DB=postgres://shop:zimazima@db/shop',
    'DB_PASSWORD=shoptest2024',
  ]
  const others = [
    'VITE_APP_TITLE=Магазин',
    'NEXT_PUBLIC_SUPABASE_ANON_KEY=eyJhbGciOiJIUzI1NiJ9',
    'STRIPE_PUBLISHABLE_KEY=pk_live_51Habcdef',
    'JWT_SECRET=test-secret',
    'DATABASE_URL=postgres://postgres:postgres@db:5432/shop',
    'MAX_TOKENS=128000',
    'RESET_PASSWORD_URL=https://shop.ru/reset',
  ]
  expect([passwords.filter((line) => !found(line)), others.filter(found)]).toEqual([[], []])
  expect(isHarmless('.env.production', '$ANSIBLE_VAULT;1.1;AES256\n6162\n')).toBe(true)
})

test('megabytes of blanks in settings for a build do not hold up the search', () => {
  const blanks = ' '.repeat(1_000_000)
  const texts = [`#${blanks}=`, `${blanks}`, `VITE_A=https://a${'/a'.repeat(500_000)}?`, '#'.repeat(1_000_000)]
  expect(texts.map((text) => isHarmless('.env.test', text, true))).toEqual([false, false, false, false])
  for (const part of ['key', '://a:', 'a']) expect(passwordsIn('.env.test', part.repeat(300_000))).toEqual([])
})

const ENC = (data: string) => `ENC[AES256_GCM,data:${data}=,iv:Zm9v+/8=,tag:YmFy/w==,type:str]`
const SOPS = `sops:\n    age:\n        - recipient: age1q2w3e\n          enc: |\n            YWdl==\n    mac: ${ENC('bWFj')}\n    version: 3.9.0`
const manifest = (kind: string, rest: string) =>
  `apiVersion: v1\nkind: ${kind}\nmetadata:\n  name: shop-db2\n  labels:\n    app: shop\n${rest}\n`
const SEALED = `AgB${'x7K/'.repeat(170)}==`

test.each([
  [
    'a chart',
    'charts/shop/templates/secret.yaml',
    `{{- if .Values.db.enabled }}\n${manifest('Secret', 'type: Opaque\nstringData:\n  # From the values\n  user: {{ .Values.db.user | quote }}')}`,
    [
      '  password: {{ required "Set db.password" .Values.db.password | b64enc }}\n{{- end }}',
      '  {{- $old := lookup "v1" "Secret" .Release.Namespace "shop" }}\n  password: {{ index $old.data "password" }}\n{{- end }}',
      '  {{- range $name, $value := .Values.more }}\n  {{ $name }}: "{{ $value }}"\n  {{- end }}\n{{- end }}',
      `  password: \${DB_PASSWORD}\n---\n${manifest('Secret', 'data:\n  password: {{ .Values.db.password }}')}`,
    ],
    [
      '  password: Zima2024',
      '  type: Zima2024',
      '  password: ""',
      '  password: {{ .Values.db.password | default "zimazima" }}',
      '  password: {{ .Values.db.password | default 20242024 }}',
      '  password: {{ .Values.db.password }} # Zima2024',
      '  # password: Zima2024',
      '  password:',
      '  password: |\n    #zimazima',
      '  password: {{ .Values.db.password }}\n    Zima2024',
      '  config.yaml: |\n    db:\n      password: Zima2024',
      `---\n${manifest('Secret', 'data: {password: WmltYTIwMjQ=}')}`,
      `---\n${manifest('ConfigMap', 'data:\n  password: Zima2024')}`,
    ],
  ],
  [
    'a sealed secret',
    'k8s/sealed-secret.yaml',
    manifest('SealedSecret', `spec:\n  encryptedData:\n    user: ${SEALED}`),
    [`    password: ${SEALED}\n  template:\n    metadata:\n      name: shop-db2\n    type: Opaque`],
    [
      '    password: Zima2024',
      '  template:\n    data:\n      password: Zima2024',
      `  template:\n    metadata:\n      annotations:\n        kubectl.kubernetes.io/last-applied-configuration: |\n          {"data":{"password":"WmltYTIwMjQ="}}`,
      '  template:\n    type: Opaque # Zima2024',
      '  template: {data: {password: Zima2024}}',
      `---\n${manifest('Secret', 'data:\n  password: WmltYTIwMjQ=')}`,
    ],
  ],
  [
    'the name of a secret that is kept elsewhere',
    'k8s/external-secret.yml',
    manifest(
      'ExternalSecret',
      'spec:\n  refreshInterval: 1h\n  secretStoreRef:\n    name: vault\n  target:\n    name: shop-db',
    ),
    [
      '  data:\n    - secretKey: password\n      remoteRef:\n        key: prod/db1\n        property: password',
      '    template:\n      data:\n        password: "{{ .password }}"\n  dataFrom:\n  - extract:\n      key: prod/db1',
    ],
    [
      '    template:\n      data:\n        password: Zima2024',
      `---\n${manifest('SecretStore', 'spec:\n  provider:\n    fake:\n      data:\n        - key: db\n          value: Zima2024')}`,
    ],
  ],
  [
    'a file of sops',
    'helm/secrets.yaml',
    `db:\n    user: ${ENC('c2hvcA=')}\n    hosts:\n        - ${ENC('ZGIx')}\n`,
    [`    #${ENC('b2xk')}\n    password: ${ENC('Wmlt')}\n${SOPS}`],
    [
      `    password: Zima2024\n${SOPS}`,
      `    # password: Zima2024\n${SOPS}`,
      `metadata:\n    token: Zima2024\n${SOPS}`,
      `${SOPS}\nпароль: Zima2024`,
    ],
  ],
  [
    'a secret of Kubernetes that sops has encrypted',
    'clusters/prod/secret.yaml',
    manifest('Secret', `stringData:\n    user: ${ENC('c2hvcA=')}`),
    [`    password: ${ENC('Wmlt')}\n${SOPS}`],
    [`    password: Zima2024\n${SOPS}`],
  ],
  [
    'a file of Ansible Vault',
    'group_vars/all/secrets.yml',
    '$ANSIBLE_VAULT;1.2;AES256;prod\n6264326338\n3766',
    ['\n', '\r\n3839\r\n'],
    ['\npassword: Zima2024'],
  ],
])('%s is made for git, but none with a single value that lies open', (_, path, beginning, closed, open) => {
  const areHarmless = (ends: string[]) => ends.filter((end) => isHarmless(path, `${beginning}${end}`))
  expect(isSecretFile(path)).toBe(true)
  expect(areHarmless(closed)).toEqual(closed)
  expect(areHarmless(open)).toEqual([])
  expect(closed.flatMap((end) => findKeys(`${beginning}${end}`, path))).toEqual([])
})

test.each(['', '# Passwords\n', 'password: "{{ vault_password }}"\n', 'password:\n'])(
  'a file of secrets that is still to be filled in stays out of git: %j',
  (text) => {
    expect(isHarmless('secrets.yaml', text)).toBe(false)
  },
)

const GOOGLE = `AIza${x(35)}`

test.each([
  ['lib/firebase_options.dart', `apiKey: '${GOOGLE}',\n    appId: '1:42:web:7',`],
  ['src/firebase.ts', `{\n  apiKey: "${GOOGLE}",\n  authDomain: "shop.firebaseapp.com",`],
  ['android/app/google-services.json', `"api_key": [{ "current_key": "${GOOGLE}" }]`],
  ['ios/Runner/GoogleService-Info.plist', `<key>API_KEY</key>\n\t<string>${GOOGLE}</string>`],
  ['AndroidManifest.xml', `android:name="com.google.android.geo.API_KEY"\n    android:value="${GOOGLE}"/>`],
])(
  'the key that goes out with an application does not keep %s out of commits, but one beside it does',
  (path, text) => {
    expect(findKeys(text, path)).toEqual([])
    expect(findKeys(`${text}\nconst gemini = '${GOOGLE}'`, path)).toEqual([GOOGLE])
  },
)

test.each([
  [
    'e2e/.auth/admin.json',
    '{\n  "cookies": [\n    {\n      "name": "sid", "value": "1"',
    '{ "cookies": [], "origins": [] }',
  ],
  ['storageState.json', '{"cookies":[],"origins":[{"origin":"https://shop.ru","localStorage":[', '{}'],
  ['auth.json', '{"cookies": [{"name": "sid"', '{ "signIn": "Войти" }'],
  ['cookies.json', '[{"domain": "shop.ru", "value": "1"}]', '[{ "name": "_ga", "domain": "shop.ru", "purpose": "…" }]'],
])('the login that tests have saved in %s is a secret, and another text there is none', (path, saved, other) => {
  expect([isSecretFile(path), isHarmless(path, saved), isHarmless(path, other)]).toEqual([true, false, true])
})

test('the password of a test account is a secret also beside the logins that tests have saved', () => {
  expect(isHarmless('e2e/.auth/credentials.json', '{"user": "buyer", "password": "Zima2024"}')).toBe(false)
})

test("a stranger's settings with a megabyte of blanks don't hold anybody up", () => {
  const blanks = ' '.repeat(1_000_000)
  expect([`${blanks}!`, `${blanks}registry = x`].map((text) => isHarmless('.npmrc', text))).toEqual([false, true])
})

test('a text leaves without secrets, folders and addresses', () => {
  const text =
    'Карта 4111 1111 1111 1111, http://ann:s3cret@10.0.0.7/x, файл /home/ann/app/src/a.ts, узел 10.0.0.7, /home/bob/x'
  expect(scrubPaths(maskText(text), ['ann', '/home/ann', '/home/ann/app', 'a'])).toBe(
    'Карта ••••••, •••••••••• файл …/src/a.ts, узел [адрес], ~/x',
  )
  expect(scrubPaths('d:\\users\\ann\\repo 172.31.0.1 172.32.0.1 192.169.0.1')).toBe(
    '~\\repo [адрес] 172.32.0.1 192.169.0.1',
  )
})

test('a card leaves with the allowed fields only, cut after scrubbing', () => {
  const agent = { kind: 'claude', status: 'idle', title: `${x(55)}/srv/secret`, cwd: '/srv/secret' }
  const card = { root: '/srv/secret', agents: Array(40).fill(agent), layout: [{ x: 1.2, y: 0.12345, h: Number.NaN }] }
  expect(scrubWorkCard(card, ['/srv/secret'])).toEqual({
    project: 'Проект',
    agents: Array(32).fill({ kind: 'claude', status: 'idle', title: `${x(55)}…` }),
    layout: [{ x: 1, y: 0.123, w: 0, h: 0, kind: '' }],
  })
})
