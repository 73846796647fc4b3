import { chmodSync, renameSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { folderAt, initRepo, ODD_NAMES, testRepo } from './testing.ts'
import { commitUnasked } from './unasked.ts'

const KEY = `AKIA${'Q'.repeat(16)}`
const DATABASE = 'SQLite format 3\0'
const PEM = '-----BEGIN OPENSSH PRIVATE KEY-----\nb3BlbnNzaC1rZXk'

test('sources are committed; secrets, dependencies, repositories and links that lead out never are', async () => {
  const repo = testRepo({ 'a.txt': 'a', 'gone.txt': '', 'old.ts': `const id = '${KEY}'`, 'build/tool.js': '' })
  const fits = {
    'src/credentials.ts': 'export const credentials = {}',
    'src/secret-santa.md': '',
    'config/credentials.yml.enc': 'x',
    'infra/secrets.tf': '',
    'data/insulin_secretion.csv': '',
    'Shamir 1979 How to share a secret.pdf': '',
    'Smith - 2020 - Secret sharing.pdf': '',
    'Secretary letters.docx': '',
    'Защита.key': 'PK\x03\x04',
    'Доклад.key': Buffer.from('PK\x03\x04'.padEnd(300_000)),
    'web/.npmrc': 'engine-strict=true\n',
    'tests/cert.pem': '-----BEGIN CERTIFICATE-----\nMIIB+/=\n-----END CERTIFICATE-----\n',
    '.env.example': 'KEY=',
    '.env copy.example': 'KEY=',
    'Secrets of power negotiating 2.pdf': '',
    'Build 2/notes.md': '',
    'coverage 2026/notes.md': '',
    'CLAUDE.md': 'правила',
    '.claude/skills/x/SKILL.md': '',
    'design/tokens.json': '{}',
    'build/new.js': '',
    'web/test-results/page.tsx': '',
    'android/app/debug.keystore': 'x',
    'task.css': '.sk-circle-fade-dot-animation-1 {} .task-management-overview-page {}',
    'check.ts': `if (text.includes('-----BEGIN PRIVATE KEY-----')) stop()`,
    'picture.png': Buffer.alloc(3_000_000, 1),
    'words.db': DATABASE,
    'notes.db': 'не база',
    'lesson.session': 'не база',
    'album.session': Buffer.alloc(300_000, 1),
    'old.ts': `const id = '${KEY}' // и новая строка`,
    ...Object.fromEntries(ODD_NAMES.map((name) => [name, ''])),
  }
  const secrets = [
    '.env.production',
    '.npmrc',
    '.netrc',
    '.pypirc',
    'deploy.pem',
    'deploy/id_ecdsa',
    'credentials.json',
    'android/app/upload.keystore',
    'android/keystore.properties',
    'ios/AuthKey_1.p8',
    'tls/server.key',
    ...['Client secrets (1).pdf', 'Secret Recovery Phrase.pdf', 'credentials-prod.pdf'],
    ...['db_secretAccessKey.txt', 'secretEd25519'],
    ...['.env copy', '.env 2', '.env copy.local', '.env — копия (2)', '.env~', 'web/.npmrc copy 2', '.pgpass (копия)'],
    ...['.npmrc (другая копия)', '.netrc (3rd copy)', 'credentials (copy 2).json'],
  ]
  const dependencies = ['node_modules/', 'node_modules 2/', 'web/node_modules/']
  const personal = [
    ...['.claude/settings.local.json', 'CLAUDE.local.md', 'web/.DS_Store'],
    ...['~$Глава 3.docx', 'текст/.~lock.Глава 3.odt#'],
  ]
  const records = { 'words.db-wal': '', 'data/db.sqlite3-journal': '', 'anon.session-journal': '' }
  const logins = { 'anon.session': DATABASE, 'parser/my_bot.session': Buffer.from(DATABASE.padEnd(300_000)) }
  const withKeys = {
    'src/config.ts': `id: '${KEY}'`,
    'a.txt': `token gh${'p_'}${'a1'.repeat(18)}`,
    'note.txt': PEM,
    'by-powershell.txt': Buffer.from(`\uFEFF${KEY}\r\n`, 'utf16le'),
  }
  const outputs = [
    'node_modules/x/index.js',
    'node_modules 2/x/index.js',
    'web/node_modules/y.js',
    'web/dist/out.js',
    'web/dist 2/out.js',
    'e2e/allure-results/a.webm',
    'e2e/test-results/cart/a.png',
  ]
  repo.write({ ...fits, ...withKeys, ...records, ...logins, 'web/page.ts': '' })
  repo.write(Object.fromEntries([...secrets, ...personal, ...outputs].map((name) => [name, 'x'])))
  repo.write({ 'film.bin': Buffer.alloc(9_000_000) })
  initRepo(repo.path('nested'), { 'x.txt': '' })
  symlinkSync(repo.home, repo.path('home'))
  repo.git('rm', '-q', 'gone.txt')
  // What an agent has put into the index changes nothing.
  repo.git('add', '-f', '.env.production', 'src/config.ts', 'a.txt')

  const { committed, left } = await commitUnasked(repo.root, 'работа')
  expect(committed).toBe(true)
  expect(repo.committed().sort()).toEqual(['a.txt', 'build/tool.js', 'web/page.ts', ...Object.keys(fits)].sort())
  expect(repo.git('show', 'HEAD:a.txt')).toBe('a')
  expect(
    left
      .filter(({ isPrivate }) => isPrivate)
      .map(({ path }) => path)
      .sort(),
  ).toEqual([...secrets, ...personal, ...Object.keys({ ...records, ...logins }), ...dependencies].sort())
  expect(
    Object.fromEntries(left.filter(({ isPrivate }) => !isPrivate).map(({ path, reason }) => [path, reason])),
  ).toEqual({
    ...Object.fromEntries(Object.keys(withKeys).map((path) => [path, 'внутри ключ, токен или пароль'])),
    'web/dist/': 'похоже на сборку',
    'web/dist 2/': 'похоже на сборку',
    'e2e/allure-results/': 'отчёты тестов',
    'e2e/test-results/': 'отчёты тестов',
    'film.bin': 'больше 8 МБ',
    'nested/': 'отдельный репозиторий',
    home: 'ссылка наружу',
  })
  expect(await commitUnasked(repo.root, 'ещё раз')).toMatchObject({ committed: false })
})

test('the settings of servers are committed without a key, also where git has them already', async () => {
  const settings = (key: string) => JSON.stringify({ mcpServers: { search: { env: { SEARCH_API_KEY: key } } } })
  const repo = testRepo({ 'opencode.json': settings('') })
  repo.write({
    'opencode.json': settings('4f9a1c77d2'),
    '.cursor/mcp.json': settings('4f9a1c77d2'),
    // biome-ignore lint/suspicious/noTemplateCurlyInString: as editors write a reference
    '.vscode/mcp.json': settings('${env:SEARCH_API_KEY}'),
  })
  const { left } = await commitUnasked(repo.root, 'работа')
  expect(repo.committed()).toEqual(['.vscode/mcp.json', 'opencode.json'])
  expect(repo.git('show', 'HEAD:opencode.json')).toBe(settings(''))
  expect(left).toEqual([
    { path: '.cursor/mcp.json', reason: 'похоже на секрет', isPrivate: true },
    { path: 'opencode.json', reason: 'внутри ключ, токен или пароль' },
  ])
})

test('the password to the Wi-Fi that an agent has put into a sketch is not committed, also where git has an example', async () => {
  const secrets = (password: string) => `#define SECRET_SSID "Home"\n#define SECRET_PASS "${password}"\n`
  const repo = testRepo({ 'arduino_secrets.h': secrets('') })
  const copy = testRepo({ 'arduino_secrets.h': secrets('') })
  copy.write({
    'arduino_secrets.h': secrets('zimazima'),
    'cam/secrets.h': secrets('zimazima'),
    'lib/secrets.h': secrets(''),
  })
  const { left } = await commitUnasked(copy.root, 'работа', repo.root)
  expect(copy.committed()).toEqual(['arduino_secrets.h', 'lib/secrets.h'])
  expect(copy.git('show', 'HEAD:arduino_secrets.h')).toBe(secrets('').trim())
  expect(left).toEqual([
    { path: 'cam/secrets.h', reason: 'похоже на секрет', isPrivate: true },
    { path: 'arduino_secrets.h', reason: 'внутри ключ, токен или пароль' },
  ])
})

test('the ways into servers are never committed: plans of Terraform, settings of clusters, what an agent has decrypted', async () => {
  const sops = (password: string) => `db:\n  password: ${password}\nsops:\n  version: 3.9.0\n`
  const vault = (text: string) => `$ANSIBLE_VAULT;1.1;AES256\n${text}\n`
  const files = { 'prod.yaml': sops('ENC[AES256_GCM,data:a]'), 'vars.yml': vault('61'), 'edited.yml': vault('61') }
  const repo = testRepo({ ...files, 'dev.yaml': sops('ENC[AES256_GCM,data:a]'), 'plain.yaml': 'a' })
  const key = Buffer.from(PEM).toString('base64')
  const halfOfTauri = (title: string) =>
    Buffer.from(`untrusted comment: ${title}\nRWRTY0IymHj79Lk0iyaMVbB2eQum3lmA`).toString('base64')
  const byContent = {
    'k3s.yaml': `users:\n- name: x\n  user:\n    client-key-data: ${key}`,
    kubeconfig: 'users:\n- name: x\n  user:\n    token: abcdef.0123456789abcdef',
    'wg0.conf': `[Interface]\nPrivateKey = ${'a'.repeat(43)}=\n`,
    updater: halfOfTauri('rsign encrypted secret key'),
    'plan.out': 'PK\x03\x04\x14\0\x08\0\x08\0\xa2\x2b\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x06\0\x09\0tfplan',
    'plan.json': '{"format_version":"1.2","terraform_version":"1.11.4","planned_values":{}}',
    'backup.json': '{\n  "version": 4,\n  "terraform_version": "1.11.4",\n  "serial": 1\n}',
  }
  const byName = ['tfplan', 'prod.tfplan', '.vault_pass', 'vault-password.txt', 'prod.yaml.dec']
  repo.write({ ...byContent, ...Object.fromEntries(byName.map((name) => [name, 'x'])) })
  repo.write({ 'prod.yaml': 'db:\n  password: correcthorse\n', 'vars.yml': 'password: correcthorse\n' })
  const fits = {
    'edited.yml': vault('62'),
    'dev.yaml': sops('ENC[AES256_GCM,data:b]'),
    'plain.yaml': 'b',
    'tasks/kubeconfig.yml': '- copy: { src: admin.conf, dest: ~/.kube/config }',
    'vault_passwords.yml': vault('61'),
    'ca.yaml': `ca: ${Buffer.from('-----BEGIN CERTIFICATE-----\nb3BlbnNzaC1rZXk').toString('base64')}`,
    'updater.pub': halfOfTauri('minisign public key: 1BC0D2FEE06CC89D'),
    'schema.json': '{"format_version":"1.0","provider_schemas":{}}',
    'bin/tfplan': '#!/bin/sh\nterraform plan "$@"\n',
    'ansible/.vault_pass': '#!/bin/sh\npass show ansible\n',
  }
  repo.write(fits)
  const { left } = await commitUnasked(repo.root, 'работа')
  expect(Object.fromEntries(left.map(({ path, reason }) => [path, reason]))).toEqual({
    ...Object.fromEntries(Object.keys(byContent).map((path) => [path, 'внутри ключ, токен или пароль'])),
    ...Object.fromEntries(byName.map((path) => [path, 'похоже на секрет'])),
    'prod.yaml': 'был зашифрован, сейчас открыт',
    'vars.yml': 'был зашифрован, сейчас открыт',
  })
  expect(repo.git('status', '--porcelain', ...Object.keys(fits))).toBe('')
  expect(repo.git('show', 'HEAD:vars.yml')).toBe(vault('61').trim())
})

test('what a filter encrypts with each commit is committed, though it lies open, but not without that filter', async () => {
  const repo = testRepo({ '.gitattributes': '*.yaml filter=git-crypt\n' })
  await trustFolder(repo.root)
  repo.git('config', 'filter.git-crypt.clean', String.raw`printf '\0GITCRYPT\0'; tr a-z b-za`)
  repo.commit({ 'prod.yaml': 'old' })
  repo.write({ 'prod.yaml': 'password' })
  expect((await commitUnasked(repo.root, 'работа')).left).toEqual([])
  expect(repo.git('show', 'HEAD:prod.yaml')).toBe('\0GITCRYPT\0qbttxpse')

  repo.git('config', '--remove-section', 'filter.git-crypt')
  repo.write({ 'prod.yaml': 'new password' })
  const left = [{ path: 'prod.yaml', reason: 'был зашифрован, сейчас открыт' }]
  expect(await commitUnasked(repo.root, 'работа')).toEqual({ committed: false, left })
})

test('of a project in C++ only the sources are committed, wherever CMake has built it', async () => {
  const repo = testRepo({ 'CMakeLists.txt': '', 'src/CMakeLists.txt': '' })
  const sources = [
    ...['src/app.cpp', 'src/docs', 'tool/main.cpp', 'demo/src/main.cpp', 'ssl/Makefile', 'ssl/libssl.a'],
    // A library is often called like its folder, and CMake is also run one folder too deep.
    ...['src/core/core.cpp', 'gui/CMakeLists.txt', 'gui/gui.cpp'],
  ]
  const built = ['cmake_install.cmake', 'CTestTestfile.cmake', 'Makefile']
  const notes = ['CMakeDirectoryInformation.cmake', 'app.dir/link.txt', 'core.dir/link.txt', 'docs.dir/build.make']
  const among = (folder: string) => [
    ...[...built, 'app', 'libcore.a', 'app_autogen/moc_a.cpp'].map((name) => `${folder}${name}`),
    ...notes.map((name) => `${folder}CMakeFiles/${name}`),
  ]
  const apart = ['build-asan/app', ...among('build-asan/src/')]
  const inPlace = ['CMakeCache.txt', 'compile_commands.json', ...among('src/'), ...among('tool/')]
  repo.write(Object.fromEntries([...sources, ...apart, ...inPlace].map((name) => [name, 'x'])))
  const cache = (folder: string, source: string) =>
    `CMAKE_CACHEFILE_DIR:INTERNAL=/p/${folder}\nCMAKE_COMMAND:INTERNAL=cmake\nCMAKE_HOME_DIRECTORY:INTERNAL=/p${source}\n`
  repo.write({
    'build-asan/CMakeCache.txt': cache('build-asan', ''),
    'tool/CMakeCache.txt': cache('tool', '/tool'),
    'demo/CMakeCache.txt': cache('demo', '/demo/src'),
    'gui/CMakeCache.txt': cache('gui', ''),
  })
  const { left } = await commitUnasked(repo.root, 'работа')
  expect(repo.committed()).toEqual(['CMakeLists.txt', 'src/CMakeLists.txt', ...sources].sort())
  expect(left).toContainEqual({ path: 'build-asan/', reason: 'похоже на сборку', isPrivate: true })
  expect(left.filter(({ isPrivate }) => !isPrivate)).toEqual([])
})

test('of a project in Go only the sources are committed, and not the program that an agent has built to try them', async () => {
  const repo = testRepo({ 'go.mod': 'module example.com/shop/v2\n', 'cmd/api/main.go': '' })
  const program = Buffer.from('\x7fELF\x02\0')
  const sources = { 'shop.go': '', deploy: '#!/bin/sh\n', 'logo.bin': program, 'tools/lint': program }
  const built = {
    shop: program,
    'shop.test': Buffer.from('cffaedfe07', 'hex'),
    'cmd/api/api.exe': Buffer.from('4d5a9000', 'hex'),
  }
  repo.write({ ...sources, ...built })
  const { left } = await commitUnasked(repo.root, 'работа')
  expect(repo.committed()).toEqual(['cmd/api/main.go', 'go.mod', ...Object.keys(sources)].sort())
  expect(left.map(({ path, isPrivate }) => isPrivate && path).sort()).toEqual(Object.keys(built).sort())
})

test('of more than anybody would commit unasked the largest folders stay out', async () => {
  const repo = testRepo({ 'uploads/.keep': '' })
  const photo = Buffer.alloc(2_000_000)
  const names = (count: number, folder: string) => Array.from({ length: count }, (_, at) => `${folder}/${at}`)
  repo.write(Object.fromEntries(names(40, 'uploads').map((name) => [name, photo])))
  repo.write(Object.fromEntries(names(3001, 'export').map((name) => [name, ''])))
  repo.write(Object.fromEntries(names(20, 'src').map((name) => [name, ''])))
  const { left } = await commitUnasked(repo.root, 'работа')
  expect(left.map(({ path, reason }) => `${path} ${reason}`).sort()).toEqual([
    'export/ слишком много: новых файлов 3001, 0 МБ',
    'uploads/ слишком много: новых файлов 40, 77 МБ',
  ])
  expect(repo.committed()).toHaveLength(21)
})

test('pictures that git-lfs keeps are committed, however large they are together', async () => {
  const repo = testRepo({ '.gitattributes': '*.png filter=lfs\n' })
  folderAt(repo.home).write({ 'bin/git-lfs': '#!/bin/sh\nwc -c\n' }, 0o755)
  vi.stubEnv('PATH', `${repo.home}/bin:${process.env.PATH}`)
  repo.git('config', 'filter.lfs.clean', 'git-lfs clean -- %f')
  const sizes = [9_000_000, ...Array(35).fill(2_000_000)]
  repo.write(Object.fromEntries(sizes.map((size, at) => [`art/${at}.png`, Buffer.alloc(size)])))
  expect((await commitUnasked(repo.root, 'картинки')).left).toEqual([])
  expect(repo.committed()).toHaveLength(37)
})

test('a file that was moved is no new one, whatever its size and name', async () => {
  const repo = testRepo({ 'film.bin': Buffer.alloc(9_000_000, 1), 'keys.txt': 'ключи' })
  repo.git('mv', 'film.bin', 'video.bin')
  renameSync(repo.path('keys.txt'), repo.path('deploy.pem'))
  expect((await commitUnasked(repo.root, 'переезд')).left).toEqual([])
  expect(repo.committed()).toEqual(['deploy.pem', 'video.bin'])
})

test('a large text that was moved is no new one where git has it with other line ends', async () => {
  const repo = testRepo({ '.gitattributes': '*.csv text eol=crlf\n', 'a.csv': 'январь,1\r\n'.repeat(600_000) })
  repo.git('mv', 'a.csv', 'b.csv')
  repo.git('reset', '-q')
  expect((await commitUnasked(repo.root, 'переезд')).left).toEqual([])
  expect(repo.committed()).toEqual(['.gitattributes', 'b.csv'])
})

test('to find a file that was moved no large data beside it are read', async () => {
  const repo = testRepo({ 'a.ipynb': 'текст' })
  renameSync(repo.path('a.ipynb'), repo.path('b.ipynb'))
  repo.write({ 'data/train.bin': '' })
  truncateSync(repo.path('data/train.bin'), 2 ** 40) // takes no room, and hours to read
  const { left } = await commitUnasked(repo.root, 'переезд')
  expect([left, repo.committed()]).toEqual([[{ path: 'data/train.bin', reason: 'больше 8 МБ' }], ['b.ipynb']])
})

/** Root may read everything. */
test.runIf(process.getuid?.())('a file that can’t be read stays out and holds up none', async () => {
  const repo = testRepo({
    'a.txt': 'a',
    'gone.txt': 'b',
    'open.docx': 'a',
    'vars.yml': '$ANSIBLE_VAULT;1.1;AES256\n61\n',
  })
  repo.write({ 'a.txt': 'b', 'locked.txt': 'x', 'large.bin': Buffer.alloc(1_000_000), 'open.docx': 'b' })
  // Git can't compare it together with one that it can't read.
  repo.write({ 'vars.yml': 'password: correcthorse\n' })
  repo.git('rm', '-q', 'gone.txt')
  for (const name of ['locked.txt', 'large.bin', 'open.docx']) chmodSync(repo.path(name), 0)
  const { left } = await commitUnasked(repo.root, 'работа')
  expect([repo.committed(), left.map(({ path, reason }) => `${path}: ${reason}`)]).toEqual([
    ['a.txt', 'open.docx', 'vars.yml'],
    [
      ...['large.bin: не читается', 'locked.txt: не читается', 'open.docx: не читается'],
      'vars.yml: был зашифрован, сейчас открыт',
    ],
  ])
})

test.runIf(process.platform === 'linux')('a file whose name is no UTF-8 stays out and holds up none', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.write({ 'b.txt': '' })
  writeFileSync(Buffer.from(repo.path('\xc4\xd4.txt'), 'latin1'), 'из архива Windows')
  const left = [{ path: '\uFFFD\uFFFD.txt', reason: 'имя не в UTF-8' }]
  expect(await commitUnasked(repo.root, 'работа')).toEqual({ committed: true, left })
  expect(repo.committed()).toEqual(['a.txt', 'b.txt'])

  repo.git('add', '-A')
  expect(await commitUnasked(repo.root, 'всё')).toEqual({ committed: true, left: [] })
  expect(repo.git('status', '--porcelain')).toBe('')
})

test('a folder in the place of a file is looked through as any other', async () => {
  const repo = testRepo({ config: '', 'a.txt': '' })
  rmSync(repo.path('config'))
  repo.write({ 'config/app.ts': '', 'config/deploy.pem': PEM, 'config/node_modules/x.js': '' })
  const { left } = await commitUnasked(repo.root, 'работа')
  expect(left.map(({ path }) => path).sort()).toEqual(['config/deploy.pem', 'config/node_modules/'])
  expect(repo.committed()).toEqual(['a.txt', 'config/app.ts'])

  rmSync(repo.path('a.txt'))
  repo.write({ 'a.txt/deploy.pem': PEM })
  await commitUnasked(repo.root, 'работа')
  expect(repo.committed()).toEqual(['config/app.ts'])
})

test('tracked files in an ignored folder are committed as any others', async () => {
  const repo = testRepo({ 'src/lib/a.ts': '1', 'src/lib/gone.ts': '' })
  repo.commit({ '.gitignore': 'lib/\n' })
  repo.write({ 'src/lib/a.ts': '2', 'new.ts': '' })
  rmSync(repo.path('src/lib/gone.ts'))
  expect(await commitUnasked(repo.root, 'работа')).toEqual({ committed: true, left: [] })
  expect(repo.committed()).toEqual(['.gitignore', 'new.ts', 'src/lib/a.ts'])
  expect(repo.git('status', '--porcelain')).toBe('')
})

test('a merge that was left open is concluded with all that it brought', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.git('checkout', '-q', '-b', 'other')
  repo.commit({ 'key.pem': 'чужой' })
  repo.git('checkout', '-q', 'main')
  repo.git('merge', '-q', '--no-ff', '--no-commit', 'other')
  expect(await commitUnasked(repo.root, 'слияние')).toEqual({ committed: true, left: [] })
  expect(repo.committed()).toContain('key.pem')
})
