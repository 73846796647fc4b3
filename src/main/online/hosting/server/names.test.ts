import { spawnSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { isSecretFile } from '#shared/secrets'
import { skipReason } from '../project/ignore.ts'
import { callScript, hasPython } from './testing.ts'

const call = (name: string, ...args: unknown[]) => `${name}(${args.map((arg) => JSON.stringify(arg)).join(', ')})`
const domain = (text: string) => call('own_domain', text, 'server.example')
const variable = (name: string, value: unknown = '') => call('check_variable', name, value)

const SOCKETS = ['0:0BB8', '00000000:FFFFF', '00000000:0000', '00000000:-001', '00000000:0BB8']
  .map((local) => `0: ${local} 00000000:0000 0A`)
  .join('\n')

// Names and values that become part of a path, of a command or of somebody else's configuration.
const ACCEPTED = {
  [call('check_name', 'a')]: null,
  [call('check_name', `a-${'1'.repeat(30)}`)]: null,
  [domain('.Shop.EXAMPLE.')]: 'shop.example',
  [domain('xn--e1afmkfd.xn--p1ai')]: 'xn--e1afmkfd.xn--p1ai',
  [variable('_A', 'a b=c\r$(x)')]: null,
  [variable('A'.repeat(128), 'ы'.repeat(32_700))]: null,
  [call('inner_path', '/t', './a//b')]: '/t/a/b',
  // What a container says of its sockets: of these lines, one is such a socket.
  [`list(${call('parse_sockets', SOCKETS)})`]: [['0A', '00000000', 3000]],
}
const REFUSED = {
  UNSAFE_ARCHIVE: ['../x', '/etc/x', './/etc/x', 'a\\..\\..\\x'].map((path) => call('inner_path', '/t', path)),
  INVALID_NAME: ['', '-', 'a-', 'A', '..', 'a/b', 'a\n', 'a'.repeat(33)].map((name) => call('check_name', name)),
  INVALID_DOMAIN: [
    'localhost',
    '1.2.3.4',
    'a.example\n',
    'a.example {',
    'a_b.example',
    '-a.example',
    `${'a'.repeat(64)}.example`,
    'server.example',
    'a.server.example',
  ].map(domain),
  INVALID_ENV: [
    ...['', '1A', 'A-B', 'A\n', 'Ж', 'A'.repeat(129)].map((name) => variable(name)),
    ...['a\nB=1', 'a\0', 1, 'a'.repeat(32_769), 'ы'.repeat(32_768)].map((value) => variable('A', value)),
  ],
}

/** Of a folder with an index.html. The first stay at home, the second are for programs on the server alone. */
const FILES = {
  home: [
    '.npmrc',
    'id_dsa',
    'vault.kdbx',
    'vps.ppk',
    'prod.env',
    'anna_accessKeys.csv',
    'rootkey.csv',
    'secrets.json',
    'sftp.json',
    'sftp-config.json',
    '.ftpconfig',
    '.ftppass',
    'доступы.txt',
    'Логины и пароли от сайта.docx',
    'Пароль_админки.txt',
    'passwords.csv',
  ],
  hidden: [
    'serviceAccountKey.json',
    'service_account.json',
    'gmail_token.json',
    'token.pickle',
    'token.txt',
    'secrets.yaml',
    'google_secret.json',
    'Secrets.toml',
    'credentials.csv',
    'db-credentials.ini',
    'my_bot.session',
    'my_bot.session-journal',
  ],
  shown: [
    ...['manifest.json', 'data.json', 'tokens.json', 'tokenizer.json', 'id_rsa_notes.html', 'token.js', 'secret.png'],
    // Templates of letters, lists for checks, and documents.
    ...['password_reset_email.txt', 'common-passwords.txt', 'Восстановление пароля.docx', 'Доступы и роли.pdf'],
  ],
}

it.skipIf(!hasPython)('whatever is kept out of git for its name, no visitor of a site reads either', () => {
  const names = Object.values(FILES).flat()
  const isHidden = callScript(
    names.map((name) => `(lambda name: is_one_of(name, PRIVATE) or holds_keys(name))(${JSON.stringify(name)})`),
  )
  const { home, shown } = FILES
  expect(names.filter((name) => skipReason(name, false, []))).toEqual(home)
  expect(names.filter((name, at) => !skipReason(name, false, []) && !isHidden[at])).toEqual(shown)
  expect(names.filter((name) => !isSecretFile(name))).toEqual(shown)
})

it.skipIf(!hasPython)('of a log that is too long for an answer comes the end', () => {
  const app = 'load_app=lambda name: {"kind": "web", "release": "r"}'
  const log = 'logs_tail=lambda container, lines: "a" * 5_000_000 + "end"'
  const end = 'cmd_logs(type("", (), {"name": "a", "lines": 1}))["logs"]'
  const answers = callScript([`globals().update(${app}, ${log})`, `[len(${end}), ${end}[-4:]]`])
  expect(answers[1]).toEqual([500_000, 'aend'])
})

it.skipIf(!hasPython)('a bot that also runs elsewhere is not simply told as started', () => {
  const started = 'start_container=lambda *args: "", wait_ready=lambda *args: ("worker", 1, "")'
  const log = 'logs_tail=lambda *args: "Conflict: terminated by other getUpdates request; make sure that…"'
  const start = 'start_ready({"name": "a", "port": 1}, "r", "worker")'
  expect(callScript([`globals().update(${started}, ${log})`, start])[1]).toContain('работает и в другом месте')
})

it.skipIf(!hasPython)('a Django site that goes on with its old tables is not simply told as published', () => {
  const begin = String(callScript(['MIGRATE'])[0])
  const told = (program: string) => {
    const { stdout } = spawnSync('/bin/sh', ['-c', `python() { ${program}; }; ${begin}seq 100`], {
      encoding: 'utf8',
    })
    const started = 'start_container=lambda *args: "", wait_ready=lambda *args: ("web", 1, "")'
    const start = 'start_ready({"name": "a", "port": 1}, "r", "web")'
    const log = `logs_tail=lambda name, lines=80: "\\n".join(${JSON.stringify(stdout)}.split("\\n")[-lines:])`
    return callScript([`globals().update(${started}, ${log})`, start])[1]
  }
  expect([told('false'), told('true')]).toEqual([expect.stringContaining('Миграции Django не выполнились'), ''])
})

it.skipIf(!hasPython)('a site that has answered once and then crashes is not simply told as published', () => {
  const told = (Status: string, RestartCount: number, kind = 'web') => {
    const facts = JSON.stringify({ State: { Status }, RestartCount })
    const record = JSON.stringify({ name: 'a', release: 'r', kind })
    const stubs = `inspect=lambda name: ${facts}, front_page_error=lambda *args: None`
    return `(globals().update(${stubs}), told_fault(${record}))[1]`
  }
  const crashed = expect.stringContaining('упало')
  const answers = callScript([
    told('restarting', 1),
    told('running', 4),
    told('running', 0),
    // It has no container.
    told('', 0, 'static'),
  ])
  expect(answers).toEqual([crashed, crashed, '', ''])
})

it.skipIf(!hasPython)('a site that says at first that it is not ready is asked again', () => {
  const told = (...statuses: number[]) => {
    const facts = JSON.stringify({ State: { Status: 'running' } })
    const stubs = `inspect=lambda name: ${facts}, front_page_error=lambda *args: answers.pop(0), POLL=0`
    const record = JSON.stringify({ name: 'a', release: 'r', kind: 'web', previous: '' })
    return `(globals().update(answers=${JSON.stringify(statuses)}, ${stubs}), told_fault(${record}))[1]`
  }
  expect(callScript([told(503, 502, 0), told(503, 500)])).toEqual(['', expect.stringContaining('ошибкой 500')])
})

it.skipIf(!hasPython)('a program that has ended below its watcher does not count as running', () => {
  const crashed = (log: string, RestartCount = 0) =>
    `(globals().update(logs_tail=lambda name: ${JSON.stringify(log)}), bool(has_crashed("a", {"RestartCount": ${RestartCount}})))[1]`
  const answers = callScript([
    crashed(
      'Error: no token\n\u001b[31m[nodemon] app crashed - waiting for file changes before starting...\u001b[39m\n',
    ),
    crashed("Failed running 'bot.js'\n"),
    crashed("Failed running 'bot.js'. Waiting for file changes before restarting...\n"),
    crashed('', 2),
    // It has been started again.
    crashed('[nodemon] app crashed - waiting for file changes before starting...\nstarted\n'),
    crashed('started\n'),
    // A program that itself watches a folder.
    crashed('Waiting for changes...\n'),
  ])
  expect(answers).toEqual([true, true, true, true, false, false, false])
})

it.skipIf(!hasPython).each([
  [{ 'a.example': 200 }, null],
  [{ 'a.example': 500 }, 500],
  // A development server that doesn't know its address.
  [{ 'a.example': 403, localhost: 200 }, 403],
  // An API that asks everybody for a login, or a bot that only its messenger calls.
  [{ 'a.example': 403, localhost: 403 }, null],
  // An API.
  [{ 'a.example': 404 }, null],
  [{ 'a.example': 401 }, null],
  // Django that knows only the site's own domain, and one that knows none.
  [{ 'a.example': 400, 'shop.example': 200 }, null],
  [{ 'a.example': 400, 'shop.example': 400 }, 400],
])('a front page that answers %j fails with %j', (statuses, error) => {
  const domains = Object.keys(statuses).filter((host) => host === 'shop.example')
  const answer = `type("", (), {"status": ${JSON.stringify(statuses)}[host]})`
  const answers = `contextmanager(lambda address, port, host, path: iter([${answer}]))`
  const stubs = `config=lambda: {"domain": "example"}, answer_to_visitor=${answers}`
  const record = JSON.stringify({ name: 'a', port: 1, domains })
  expect(callScript([`globals().update(${stubs})`, `front_page_error(${record}, "")`])[1]).toBe(error)
})

it.skipIf(!hasPython)('of what a program has written, all stays but what it makes anew', () => {
  const kept = [
    'bot.db',
    'bot.db-wal',
    '.wwebjs_auth/session/Default/IndexedDB/000003.log',
    '.data/kv',
    'uploads/a.png',
    'dist/uploads/a.png',
    'dist/app.db',
    'staticfiles/media/a.png',
  ]
  const passing = [
    'node_modules/a.js',
    'a/__pycache__/a.pyc',
    '.next/trace',
    'run/app.pid',
    'error.log',
    'x/GPUCache/1',
    'dist/users/users.service.d.ts',
    'dist/main.js.map',
    'tsconfig.build.tsbuildinfo',
    'staticfiles/admin/css/base.css',
    'storage/framework/views/0a1b.php',
  ]
  const answers = callScript([...kept, ...passing].map((path) => `bool(PASSING_RE.search(${JSON.stringify(path)}))`))
  expect(answers).toEqual([...kept.map(() => false), ...passing.map(() => true)])
})

it.skipIf(!hasPython)('what a program has written is found wherever it lies, and little else is copied for it', () => {
  const places = (home: string, changes: string[], mounts: object[] = []) => {
    const facts = JSON.stringify({ Config: { WorkingDir: home }, Mounts: mounts })
    const diff = JSON.stringify(changes.join('\n'))
    return `(globals().update(run=lambda command: ${diff}), Changes("a", ${facts}).places())[1]`
  }
  const volume = (Destination: string) => ({ Type: 'volume', Destination })
  const cases: [string, string[]][] = [
    // Without a folder of its own: one beside the system's.
    [
      places('', [
        'C /root',
        'A /root/.bash_history',
        'A /root/.pki',
        'A /bot.db',
        'C /etc',
        'C /etc/hosts',
        'A /tmp/a',
      ]),
      ['bot.db'],
    ],
    // What Caddy and Chromium note wherever they run.
    [
      places('/srv', [
        'C /config/caddy',
        'A /config/caddy/autosave.json',
        'C /root/.config/chromium',
        'A /root/.config/chromium/Crash Reports',
        'A /root/.config/chromium/Crash Reports/settings.dat',
      ]),
      [],
    ],
    [places('/', ['C /home', 'C /home/node', 'A /home/node/test.mv.db']), ['home/node']],
    // A new folder beside its own, which is large.
    [
      places('/usr/src/app', [
        'C /usr',
        'C /usr/src',
        'A /usr/src/data',
        'A /usr/src/data/x',
        'A /usr/src/data/x/a.db',
      ]),
      ['usr/src/data'],
    ],
    [places('/usr/src/app', ['C /usr/src/app', 'A /usr/src/app/a.db', 'C /usr/src/app/b.db']), ['usr/src/app']],
    [places('/tmp/app', ['A /tmp/app/a.db', 'A /tmp/app/a.log', 'A /tmp/b']), ['tmp/app']],
    // What is bound there stays on the server's own disk.
    [places('/app', ['A /data'], [{ Type: 'bind', Destination: '/data' }]), []],
    // Whoever declares a volume has records there, wherever it lies.
    [places('/app', ['A /etc/kept'], ['/app/uploads', '/etc/kept', '/tmp'].map(volume)), ['app', 'etc/kept']],
  ]
  expect(callScript(cases.map(([call]) => call))).toEqual(cases.map(([, found]) => found))
})

it.skipIf(!hasPython)('who gets no images reads what helps, and nobody else', () => {
  const refusals = [
    'Error response from daemon: toomanyrequests: You have reached your pull rate limit.',
    'unexpected status from GET request to https://auth.docker.io/token?service=registry.docker.io: 403 Forbidden',
  ]
  // The first line stands in the log of every build that fetches an image.
  const other = '#3 [auth] library/node:pull token for registry-1.docker.io\nnpm error code ERESOLVE'
  const told = (log: string) => `"зеркало" in refused(["docker", "build"], ${JSON.stringify(log)}).message`
  expect(callScript([...refusals, other].map(told))).toEqual([true, true, false])
})

it.skipIf(!hasPython)('a name, path, domain, variable or port never becomes more than that', () => {
  const refused = Object.entries(REFUSED).flatMap(([code, calls]) => calls.map((call) => ({ call, code })))
  const answers = callScript([...Object.keys(ACCEPTED), ...refused.map(({ call }) => call)])
  expect(answers.splice(0, Object.keys(ACCEPTED).length)).toEqual(Object.values(ACCEPTED))
  expect(refused.filter(({ code }, index) => (answers[index] as { code?: string } | null)?.code !== code)).toEqual([])
})

it.skipIf(!hasPython)('a program that answers everybody with an endless stream holds up no publication', () => {
  const sent = String.raw`b"HTTP/1.1 200 OK\r\n\r\ndata: 1\n\n"`
  const [, , isOpen] = callScript([
    'globals().update(config=lambda: {"domain": "server.example"}, threading=__import__("threading"), left=[])',
    'globals().update(door=socket.create_server(("127.0.0.1", 0)))',
    `[threading.Thread(target=lambda: (left.append(door.accept()[0]), left[0].sendall(${sent})), daemon=True).start(), gives("127.0.0.1", {"name": "a", "port": door.getsockname()[1]}, "package.json", b"{" * 999)][1]`,
  ])
  expect(isOpen).toBe(false)
})
