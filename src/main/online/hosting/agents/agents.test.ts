import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import {
  type HostedApp,
  type HostingServer,
  NO_ANSWER,
  RENTED_REFUSED,
  type ServerRuntime,
} from '#shared/online/hosting'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createOverview } from '../cloud/overview.ts'
import { dnsAdvice } from '../domain-reply.ts'
import { CloudError, HostError } from '../errors.ts'
import type { HostingService } from '../service.ts'
import { destructiveCommand, execNeedsConfirm } from './command-rules.ts'
import { hostingToolHandler } from './handler.ts'
import { ago, clip, rub } from './texts.ts'

const CHANGES = 'команда под root, которая может что-то менять'
const REDIRECTS = 'команда под root с перенаправлением или фоновым запуском'
const NESTED = 'команда со вложенным или закодированным кодом'
const REMOVES = 'удаление файлов (rm -r/-f)'

const reason = (command: string, root: boolean) => destructiveCommand(command) ?? execNeedsConfirm(command, root)

test.each([
  ['df -h; free -m', undefined],
  ['docker ps | grep yelto', undefined],
  ['docker logs --tail 50 x 2>&1 | tail -n 5', undefined],
  ['/usr/bin/journalctl -u docker --since today | tail', undefined],
  ['journalctl -u docker --since "1 hour ago" | sort -t ":" -k 2', undefined],
  [String.raw`docker ps --format "{{.Names}}\t{{.Status}}"`, undefined],
  ['systemctl status docker', undefined],
  ['ip addr show eth0', undefined],
  ["date '+%F %T'", undefined],
  ['sort -n /etc/passwd | uniq -c', undefined],
  ['df -h;', CHANGES],
  ['docker restart x', CHANGES],
  ['ls /srv > /tmp/x', REDIRECTS],
  ['df &', REDIRECTS],
  ['df\nreboot now', 'выключение или перезагрузка машины'],
  ['rm /data/uploads -rf', 'удаление файлов (rm -r/-f)'],
  ['rm /data -r', 'удаление файлов (rm -r/-f)'],
  ['find /data -exec rm {} +', 'удаление файлов (find)'],
  ['reboot', 'выключение или перезагрузка машины'],
  ['docker compose down', CHANGES],
  ['docker compose down -v', 'удаление томов Docker (compose down -v)'],
  ['truncate -s 0 x', 'удаление таблиц или баз (DROP/TRUNCATE)'],
  // A program or an option that an app can plant.
  ['/srv/yelto/apps/a/data/df', CHANGES],
  ['PATH=/srv/yelto/apps/a/data df', CHANGES],
  ['./df', CHANGES],
  ['df () ( touch /etc/x ); df', CHANGES],
  ['df () { touch /etc/x', CHANGES],
  ['echo x2>&1y', REDIRECTS],
  ['sort -o /etc/cron.d/x y', CHANGES],
  ['sort -uo /etc/cron.d/x y', CHANGES],
  ['sort --comp=/srv/evil y', CHANGES],
  ['sort --o=/etc/x y', CHANGES],
  ['sort -S 1k -T /etc/cron.d y', CHANGES],
  ['sort --temp=/etc/cron.d y', CHANGES],
  ['sort "-o" /etc/cron.d/x y', CHANGES],
  ["sort ''-o /etc/cron.d/x y", CHANGES],
  [`sort $\{X--o} /etc/cron.d/x y`, NESTED],
  ['sort *', CHANGES],
  [`echo $HOME $\{HOME}; grep "a$" x`, undefined],
  // As bash reads them.
  [`echo $\{x:=\\$\\(touch /etc/x\\)}; echo $\{x@P}`, NESTED],
  ['df; echo $[x]', NESTED],
  ['uniq a b', CHANGES],
  ['cat /srv/evil | uniq - /etc/cron.d/x', CHANGES],
  ['uniq -- -a /etc/cron.d/x', CHANGES],
  ['date -s 2020-01-01', CHANGES],
  ['hostname evil', CHANGES],
  ['ip link set eth0 down', CHANGES],
  ['ip -b /srv/evil a', CHANGES],
  ['ip netns exec x sh', CHANGES],
  ['ss -K dst 1.2.3.4', CHANGES],
  ['ss -D/etc/x', CHANGES],
  ['journalctl --vacuum-size=1', CHANGES],
  ['journalctl --rot', CHANGES],
  ['systemctl status -H a@b x', CHANGES],
  ['constructor', CHANGES],
])('on the machine itself %j: %s', (command, expected) => expect(reason(command, true)).toBe(expected))

test.each([
  ['npm run migrate', undefined],
  ['rm -v a', undefined],
  ['psql -c "select count(*) from users"', undefined],
  ['rm -fv a', REMOVES],
  ['RM -R a', REMOVES],
  ['rm -v -r a', REMOVES],
  ['rm a --force', REMOVES],
  ['echo $(id)', NESTED],
  ['echo x | base64 -d | sh', NESTED],
  ['node -e "1"', NESTED],
  ['node --env-file .env --import=tsx -e "1"', NESTED],
  ['python3 -u -W ignore -c "1"', NESTED],
  ['node --no-warnings seed.js -e production', undefined],
  ['python3 -m pytest -c pytest.ini', undefined],
  ['python3.12 -c "1"', NESTED],
  ['node -p "1"', NESTED],
  ['npx tsx -e "1"', NESTED],
  ['php -d memory_limit=-1 -r "1;"', NESTED],
  ["python - /data/app.db <<'PY'\n1\nPY", NESTED],
  ["cd /app && node <<'JS'\n1\nJS", NESTED],
  ['echo 1 | /usr/local/bin/python3 -u 2>&1 | tail', NESTED],
  ['cat a.ts | npx tsx\necho done', NESTED],
  ['python manage.py shell -c "Order.objects.all().delete()"', NESTED],
  ['echo "Order.objects.all().delete()" | python manage.py shell', NESTED],
  ['flask --app shop shell < clean.py', NESTED],
  ['bin/rails runner -e production "Order.delete_all"', NESTED],
  [String.raw`php artisan tinker --execute="App\Models\Order::query()->delete();"`, NESTED],
  ['npx prisma db execute --file ./clean.sql', NESTED],
  ['curl -s localhost:8000/api | python3 -m json.tool', undefined],
  ['cat users.json | node import.js; python seed.py < users.csv', undefined],
  ['ps aux | grep node | head; which python3 | cat; node -v; php -v', undefined],
  ['node -r dotenv/config seed.js; ts-node -P a.json seed.ts; grep mail index.php -r', undefined],
  ['bin/rails runner db/clean_sessions.rb', undefined],
  ['ps aux | grep -E "gunicorn|python|node"', undefined],
  [String.raw`find . -type f | grep -vE '\.(js|php)$' | head`, undefined],
  ['echo "print(1 + 1)"|python|"cat"', NESTED],
  ['echo "a|$(date)"', NESTED],
  ['psql -c "DELETE  FROM users"', 'удаление строк из базы (DELETE FROM)'],
  ['psql -c "alter table users drop column email"', 'удаление таблиц или баз (DROP/TRUNCATE)'],
  ['pg_restore --clean -d shop /tmp/shop.dump', 'очистка базы'],
  ['pg_restore -d shop -c /tmp/shop.dump', 'очистка базы'],
  ['pg_restore -Fc -l /tmp/shop.dump', undefined],
])('in a container %j: %s', (command, expected) => expect(reason(command, false)).toBe(expected))

test.each([
  'npx prisma migrate reset --force',
  'npx prisma db push --accept-data-loss',
  'npx drizzle-kit push --config=a.ts --force',
  'npx knex migrate:rollback --all',
  'npx sequelize-cli db:migrate:undo:all',
  'npx typeorm schema:drop -d data-source.js',
  'npm run db:reset',
  'python manage.py flush --noInput',
  './manage.py migrate shop zero',
  'alembic downgrade base',
  'bin/rails db:migrate:reset',
  'bundle exec rake db:drop:all',
  'bin/rails db:migrate VERSION=0',
  'DISABLE_DATABASE_ENVIRONMENT_CHECK=1 bin/rails db:setup',
  'php artisan migrate:fresh --seed',
  'php artisan migrate:refresh --force',
  'php artisan db:wipe',
  `sqlite3 /data/app.db ".restore /tmp/old.db"`,
])('%s empties the database of a live application', (command) => expect(reason(command, false)).toBe('очистка базы'))

test.each([
  'npx prisma migrate deploy && npx prisma db push && npx prisma db seed',
  'npx drizzle-kit push',
  'npx knex migrate:latest || npx knex migrate:rollback',
  'npx sequelize-cli db:migrate:undo',
  'npx typeorm migration:run -d data-source.js',
  'npm run db:reset-password anna',
  'python manage.py migrate --noinput; python manage.py migrate shop 0001_zero_prices',
  'python manage.py flushexpiredtokens',
  'alembic upgrade head',
  'bin/rails db:prepare db:migrate:status; bin/rails db:migrate VERSION=0042',
  'php artisan migrate --force --seed',
])('%s is everyday work', (command) => expect(reason(command, false)).toBeUndefined())

test.each([
  'rm data/app.db',
  'ls /data; rm -v "/data/app.db-wal" 2>&1',
  'test -f db.sqlite3 && \\rm db.sqlite3',
  "# don't keep it\nrm /data/uploads/1.png",
  'cd /data && rm *',
  'cd "$DATA_DIR"; unlink users.json',
  'mv /data/app.db /data/app.db.old',
  'truncate /data/app.db --size=0',
  '> app.db',
  `echo {} >| $\{DATA_DIR}/users.json`,
  'gunzip -c /data/backup.db.gz > /data/app.db',
  'cp -f /data/backup.db /data/app.db 2>/dev/null',
  'cp /tmp/app.sqlite /tmp/uploads /data/',
  'cd /data/backups && cp monday.db ../app.db',
  'cd /tmp && mv new.db ../data/app.db',
  'curl -fsSLo /data/app.db https://shop.example/app.db',
  'cat new.db | tee /data/app.db',
])('%j loses what a live application has stored', (command) =>
  expect(reason(command, false)).toBe('удаление или замена данных приложения'),
)

test.each([
  'cp /data/app.db /data/app.db.bak && cp /data/app.db /data/backup.db && cp /data/app.db /tmp/',
  'mkdir -p /data/backups; cp /data/app.db /data/backups/; cp /data/app.db /data/snapshot.db',
  'sqlite3 /data/app.db .dump > /data/dump.sql; rm /tmp/app.db /tmp/data/users.json',
  `cd /data && sqlite3 app.db "select name from users where age > 5; -- rm app.db" 2>/dev/null | head`,
  'touch /data/.write_test && rm /data/.write_test',
  'ls -lo /data/app.db > /tmp/list.txt 2>&1',
  'grep -o error /data/log.txt; rm notes.txt',
  'node seed.js /data/app.db >> /data/log.txt',
  'curl localhost:3000/data/users.json',
])('%j leaves what is stored', (command) => expect(reason(command, false)).toBeUndefined())

test.each([
  ['cp /data/app.db /data/backups/monday.db', true],
  ['cd /data && cp -p app.sqlite3 backups/', true],
  ['cp /data/app.db* /data/backups/', false],
  ['cp /data/app.db /data/app.db-wal /data/backups/', false],
  ['cp /data/app.db /data/backups/a.db && cp /data/app.db-wal /data/backups/a.db-wal', false],
  ['cp /data/backups/monday.db /tmp/app.db', false],
  ['node scripts/backup.js /data/app.db /data/backups/monday.db', false],
])('%j: an agent reads that the copy may lack the newest records: %s', async (command, isTold) => {
  const exec = async () => ({ timedOut: false, exitCode: 0, seconds: 1, truncated: false, output: '' })
  const answer = await agent({ exec }).use('hosting_exec', { app: 'site', command })
  expect(answer.includes('-wal')).toBe(isTold)
})

test('amounts, times and long texts', () => {
  expect([0, 150_000, 12_345, 100_050, undefined].map(rub)).toEqual([
    '0 ₽',
    '1\u00a0500 ₽',
    '123,45 ₽',
    '1\u00a0000,5 ₽',
    '?',
  ])
  vi.useFakeTimers({ now: 1_000_000 })
  expect([89_400, 90_000, 150_000].map((ms) => ago(1_000_000 - ms))).toEqual(['89 с', '2 мин', '3 мин'])
  vi.useRealTimers()
  expect(clip('a'.repeat(30_001))).toContain('1 символов выше пропущено')
})

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'hosting-agents-')))
afterAll(() => removeFolder(folder))

const site: HostedApp = {
  name: 'site',
  kind: 'web',
  runtime: 'node',
  state: 'running',
  url: 'https://site.example.org',
  domains: [],
  release: 'r21000101000000abcd',
  port: 3000,
  updatedAt: 1,
  previous: null,
  addons: [],
  source: join(folder, 'site'),
}
const machine: HostingServer = {
  id: 'own:1',
  source: 'own',
  name: 'vps',
  host: '10.0.0.1',
  port: 22,
  user: 'root',
  status: 'ready',
  appsDomain: 'example.org',
  runtime: { state: 'ready' },
  apps: [site],
}

function agent(service: Partial<HostingService>, allowed = false, cwd = folder) {
  const confirm = vi.fn(async (_request: { message: string; detail: string }) => allowed)
  const call = hostingToolHandler({
    service: async () =>
      ({ pickServer: async () => machine, jobs: { info: () => null, running: () => null }, ...service }) as never,
    pane: async () => ({ title: 'Сайт', cwd }),
    confirm,
    routerKey: async () => ({ baseUrl: 'https://r', keyId: 7, env: { YELTO_ROUTER_API_KEY: 'secret' } }),
    routerPage: '',
  })
  const { signal } = new AbortController()
  return { confirm, use: (name: string, args = {}) => call(name, args, { paneId: 'p', workspaceId: 'w' }, signal) }
}

test('a link inside the folder of the agent does not lead out of it unseen', async () => {
  mkdirSync(join(folder, 'site'), { recursive: true })
  symlinkSync(tmpdir(), join(folder, 'pub'))
  writeFileSync(join(folder, 'site', '.env.local'), 'A=1')
  const deploy = vi.fn(async () => ({ app: site, files: 1, bytes: 1 }))
  const { use, confirm } = agent({ deploy })
  await expect(use('hosting_deploy', { path: 'pub', name: 'site' })).rejects.toThrow('Пользователь не подтвердил')
  expect(confirm.mock.lastCall![0].message).toContain('(она вне папки этого агента)')
  // Known by name and in its own folder: nobody is asked.
  expect(await use('hosting_deploy', { path: 'site' })).toMatch(/^Опубликовано: https/)
  expect(confirm).toHaveBeenCalledTimes(1)
  await expect(use('hosting_deploy', { path: 'site', name: 'new' })).rejects.toThrow('не подтвердил')
  expect(confirm.mock.lastCall![0].detail).toBe('На сервер уйдут файлы проекта и значения из .env.local.')
  expect(deploy).toHaveBeenCalledTimes(1)
})

test('an app of another folder is replaced only by consent, and what stayed behind is told', async () => {
  mkdirSync(join(folder, 'other', 'site'), { recursive: true })
  const left = ['theme (пустой подмодуль)', 'переменные GOOGLE_KEY']
  const deploy = vi.fn(async () => ({ app: site, files: 1, bytes: 1, envKept: ['STRIPE_KEY'], left }))
  const refused = agent({ deploy })
  await expect(refused.use('hosting_deploy', { path: 'other/site' })).rejects.toThrow('не подтвердил')
  const { detail } = refused.confirm.mock.lastCall![0]
  expect(detail).toContain(`На сервере уже есть приложение site: оно из папки ${join(folder, 'site')}.`)
  const told = await agent({ deploy }, true).use('hosting_deploy', { path: 'other/site' })
  expect(deploy).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ replace: true }), expect.anything())
  expect(told).toContain('Не упало ли, проверь')
  expect(told).toContain('они оставлены: STRIPE_KEY')
  expect(told).toContain('Не отправлены: theme (пустой подмодуль); переменные GOOGLE_KEY')
})

test.each<[what: string, app: Partial<HostedApp>, isTold: boolean]>([
  ['a new site', {}, true],
  ['a new bot', { kind: 'worker' }, false],
  ['new pages', { kind: 'static' }, false],
  ['a later version', { previous: 'r20200101000000abcd' }, false],
])('only of a new site an agent reads what differs on a server: %s', async (_, more, isTold) => {
  const deploy = async () => ({ app: { ...site, ...more }, files: 1, bytes: 1 })
  const told = await agent({ deploy }).use('hosting_deploy', { path: 'site' })
  expect(told.includes('Учётные записи для проб (admin/admin) на сайте настоящие')).toBe(isTold)
})

test('an app is not taken for that of a project which has come to its path later', async () => {
  const home = join(folder, 'reused')
  mkdirSync(home)
  const earlier = { ...site, release: 'r20200101000000abcd', updatedAt: Date.now(), source: home }
  const deploy = vi.fn(async () => ({ app: site, files: 1, bytes: 1 }))
  const service = { deploy, pickServer: async () => ({ ...machine, apps: [earlier] }) }
  const { use, confirm } = agent(service, false, home)
  // As on a disk that keeps no time of creation.
  utimesSync(home, 0, 0)
  expect(await use('hosting_deploy')).toMatch(/^Опубликовано/)
  utimesSync(home, 4e9, 4e9)
  await expect(use('hosting_deploy')).rejects.toThrow('не подтвердил')
  expect(confirm.mock.lastCall![0].detail).toContain(`site опубликовано раньше, чем появилась папка ${home}:`)
})

test.each<[when: string, runtime: ServerRuntime]>([
  ['right after a start', { state: 'unknown' }],
  ['when the server was away as it was looked at', { state: 'unreachable', error: NO_ANSWER }],
])('a project is published again under the name that it has on the server, also %s', async (_when, runtime) => {
  const root = join(folder, 'renamed')
  mkdirSync(root, { recursive: true })
  const checked = { ...machine, apps: [{ ...site, name: 'shop', source: root }] }
  const unknown: HostingServer = { ...machine, runtime, apps: [] }
  const deploy = vi.fn(async () => ({ app: site, files: 1, bytes: 1 }))
  const { use } = agent({ deploy, pickServer: async () => unknown, inspect: async () => checked })
  await use('hosting_deploy', { path: 'renamed' })
  expect(deploy).toHaveBeenCalledWith(expect.objectContaining({ name: 'shop', replace: false }), expect.anything())
})

test("an agent's own copy is published as the project that it is a copy of", async () => {
  const copy = join(folder, 'My Shop-worktrees', 'p-0123456789ab')
  mkdirSync(copy, { recursive: true })
  mkdirSync(join(folder, 'My Shop', '.streamlit'), { recursive: true })
  for (const file of ['.env', '.streamlit/secrets.toml']) writeFileSync(join(folder, 'My Shop', file), 'A=1')
  const { use, confirm } = agent({})
  await expect(use('hosting_deploy', { path: copy })).rejects.toThrow('не подтвердил')
  expect(confirm.mock.lastCall![0]).toMatchObject({
    message: expect.stringContaining(' как my-shop.'),
    detail: 'На сервер уйдут файлы проекта и значения из .env, .streamlit/secrets.toml.',
  })
})

test('after a release, the agent of a copy publishes the project itself without a question', async () => {
  const [project, copy] = ['shop', 'shop-worktrees/p-0123456789ab'].map((name) => join(folder, name))
  for (const each of [project!, copy!, join(folder, 'shop2')]) mkdirSync(each, { recursive: true })
  const known = { ...machine, apps: [{ ...site, name: 'shop', source: project }] }
  const deploy = vi.fn(async () => ({ app: site, files: 1, bytes: 1 }))
  const { use, confirm } = agent({ deploy, pickServer: async () => known }, false, copy)
  await use('hosting_deploy', { path: project })
  expect(deploy).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ root: project, name: 'shop', replace: false }),
    expect.anything(),
  )
  await expect(use('hosting_deploy', { path: join(folder, 'shop2') })).rejects.toThrow('не подтвердил')
  expect(confirm.mock.lastCall![0].message).toContain('(она вне папки этого агента)')
})

test('a server that is bought but not ready yet is no failed order', async () => {
  const plan = {
    id: 'p1',
    name: 'S',
    cpu: 1,
    memoryMb: 1024,
    diskGb: 20,
    locations: ['de', 'ru-msk'],
    monthlyPrice: 1,
    hourlyPrice: 1,
  }
  const made: HostingServer = { ...machine, id: 'cloud:9', source: 'cloud', name: 'shop', status: 'active' }
  const cloud = { state: 'ok', salesOpen: true } as const
  const { use, confirm } = agent(
    {
      snapshot: async () => ({ cloud, servers: [made], publicKey: null, sshAvailable: true, jobs: [] }),
      money: { plans: async () => [plan], order: async () => ({ kind: 'order', serviceId: '9' }) } as never,
      prepare: () => Promise.reject(new Error('Сервер не отвечает по SSH')),
    },
    true,
  )
  const told = await use('hosting_order', { plan: 'p1', location: 'de', hostname: 'shop' })
  expect(told).toMatch(/^Сервер «shop» заказан и выдан .*: Сервер не отвечает по SSH\nВторой не заказывай/)
  const paying = 'Деньги спишутся с баланса YeltoCode; если его не хватит, откроется страница оплаты.'
  expect(confirm.mock.lastCall![0].detail).toContain(`${paying} Продлевается сервер только с баланса облака`)
  Object.assign(cloud, { mode: 'sandbox' })
  await use('hosting_order', { plan: 'p1', location: 'de', hostname: 'shop' })
  expect(confirm.mock.lastCall![0].detail).toBe(`Это песочница: деньги ненастоящие. ${paying}`)
  await use('hosting_order', { plan: 'p1', location: 'ru-msk', hostname: 'shop' })
  expect(confirm.mock.lastCall![0].detail).toContain(`${paying} Модели OpenAI, Anthropic и Google не отвечают`)
})

test('an order whose answer was lost is repeated under its own name', async () => {
  const plan = { id: 'p1', name: 'S', cpu: 1, memoryMb: 1024, diskGb: 20, locations: ['de'] }
  const order = vi.fn(() => Promise.reject(new CloudError('UNAVAILABLE', 'Облако YeltoCode не отвечает.')))
  const { use } = agent(
    {
      snapshot: async () => ({
        cloud: { state: 'ok', salesOpen: true },
        servers: [],
        publicKey: null,
        sshAvailable: true,
        jobs: [],
      }),
      money: { plans: async () => [plan], order } as never,
    },
    true,
  )
  await expect(use('hosting_order', { plan: 'p1', location: 'de' })).rejects.toThrow(
    /Повторяй только с hostname=app-[\da-f]{6}\./,
  )
})

test('a task goes on after its call, and every later call gets its outcome', async () => {
  let finish = (_: unknown) => {}
  const { use } = agent({ deploy: () => new Promise((resolve) => (finish = resolve as never)) })
  mkdirSync(join(folder, 'site'), { recursive: true })
  const answer = await use('hosting_deploy', { path: 'site', wait: 0 })
  expect(answer).toMatch(/^«публикация .*» ещё идёт \(\d+ с\)\. Дождись: hosting_job id=t-[\da-f]{8}\.$/)
  finish({ app: site, files: 1, bytes: 1 })
  expect(await use('hosting_job')).toMatch(/^Опубликовано/)
  expect(await use('hosting_job', { id: /t-\w+/.exec(answer)![0] })).toMatch(/^Опубликовано/)
})

test('an agent hears how things stand now, and what it can do about them', async () => {
  let server = { ...machine, runtime: { state: 'ready' as const, checkedAt: Date.now() - 61_000 } }
  const snapshot = async () =>
    ({ cloud: { state: 'absent' }, servers: [server], sshAvailable: true, jobs: [] }) as never
  const inspect = vi.fn(async () => {
    server = { ...server, runtime: { ...server.runtime, checkedAt: Date.now() }, apps: [{ ...site, state: 'exited' }] }
    return server
  })
  const changeEnv = async () => Promise.reject(new HostError('NOT_READY', 'Выполните setup.'))
  const { use } = agent({ snapshot, inspect, changeEnv })
  const told = await use('hosting_status')
  expect(told).toContain('site: упало')
  // Another project's folder may have the same name.
  expect(told).toContain(`из папки ${join(folder, 'site')}`)
  await use('hosting_status')
  expect(inspect).toHaveBeenCalledOnce()
  await expect(use('hosting_env', { app: 'site', set: { A: '1' } })).rejects.toThrow('action=prepare')
})

test('an agent reads the command that lets this computer onto a server which was ordered on another one', async () => {
  const runtime = { state: 'unreachable', error: RENTED_REFUSED, checkedAt: Date.now() } as const
  const server: HostingServer = { ...machine, source: 'cloud', status: 'active', runtime }
  const rest = { cloud: { state: 'ok' }, sshAvailable: true, jobs: [] }
  const snapshot = async () => ({ ...rest, servers: [server], publicKey: 'ssh-ed25519 AAAA' }) as never
  expect(await agent({ snapshot }).use('hosting_status')).toContain(
    'echo "ssh-ed25519 AAAA"; } >> ~/.ssh/authorized_keys',
  )
})

test('while the cloud has said nothing, an agent does not take it for one without servers', async () => {
  const overview = createOverview(async () => Promise.reject(new CloudError('UNAVAILABLE', 'нет сети')))
  await overview.load()
  const snapshot = async () => ({ cloud: overview.state(), servers: [], sshAvailable: true, jobs: [] }) as never
  const { use } = agent({ snapshot })
  const told = await use('hosting_status')
  expect(told).toContain('серверов не видно')
  expect(told).not.toContain('hosting_order')
  await expect(use('hosting_server', { action: 'check' })).rejects.toThrow('серверов не видно')
})

test('of two servers with one name none is switched off by chance', async () => {
  const servers = [machine, { ...machine, id: 'own:2', host: '10.0.0.2' }]
  const serverAction = vi.fn(async () => {})
  const { use } = agent({ snapshot: async () => ({ cloud: {}, servers }) as never, serverAction })
  await expect(use('hosting_server', { action: 'stop', server: 'vps' })).rejects.toThrow('vps [own:1], vps [own:2]')
  await use('hosting_server', { action: 'stop', server: 'own:2' })
  expect(serverAction).toHaveBeenCalledExactlyOnceWith('own:2', 'stop')
})

test('the human reads the whole command', async () => {
  const { use, confirm } = agent({})
  const command = `${'echo '.repeat(200)}; rm -rf /srv`
  await expect(use('hosting_exec', { command })).rejects.toThrow('не подтвердил')
  expect(confirm.mock.lastCall![0].detail).toBe(command)
})

test('an agent is told to look again after it has started an app, which may fail in a moment', async () => {
  const { use } = agent({ appAction: async () => site })
  const answer = (action: string) => use('hosting_app', { app: 'site', action })
  expect(await answer('restart')).toMatch(/^site: работает.*\n.*hosting_status refresh=true$/)
  expect(await answer('rollback')).not.toContain('hosting_status')
})

test('a variable that the server leads itself is not told as saved', async () => {
  const kept = ['DATABASE_URL']
  const changeEnv = vi.fn(async () => ({ keys: ['DATABASE_URL', 'A'], kept, restarted: true }))
  const { use } = agent({ changeEnv })
  const change = (set: object) => use('hosting_env', { app: 'site', set })
  expect(await change({ DATABASE_URL: 'x' })).toBe(
    'Не изменены, их ведёт сервер: DATABASE_URL. Переменные: DATABASE_URL, A',
  )
  expect(await change({ DATABASE_URL: 'x', A: '1' })).toMatch(/^Сохранено, приложение перезапущено\./)
  // Stopped, or no such app yet.
  changeEnv.mockResolvedValueOnce({ keys: ['A'], kept: [], restarted: false })
  expect(await change({ A: '1' })).toMatch(/^Сохранено, приложение возьмёт это при следующем запуске/)
  await expect(change({ A: 1 })).rejects.toThrow('значение A должно быть строкой')
})

test('an agent that gives pages a key reads that every visitor gets it', async () => {
  const { use } = agent({ changeEnv: async () => ({ keys: ['A'], kept: [], restarted: true }) })
  const key = `sk-proj-A1${'q7Zk'.repeat(8)}`
  const change = (set: object) => use('hosting_env', { app: 'site', set })
  expect(await change({ AI_KEY: key, VITE_AI_KEY: key, VITE_URL: 'https://a.example' })).toMatch(
    /\. Ключи из VITE_AI_KEY прочтёт каждый посетитель: .*\. На страницах VITE_AI_KEY, VITE_URL изменится только после новой публикации\. Переменные: A$/,
  )
  expect(await change({ AI_KEY: key })).not.toContain('посетитель')
})

test('nobody is promised a page at the domain of a bot', async () => {
  const { use } = agent({ appDomain: async () => ({ ...site, kind: 'worker', url: null }) })
  expect(await use('hosting_domain', { app: 'site', domain: 'bot.example' })).not.toContain('HTTPS')
})

test.each([
  [{ ipv4: ['10.0.0.1'] }, 'DNS уже указывает на сервер (10.0.0.1): HTTPS выпустится в течение минуты', false],
  [{ ipv4: ['10.0.0.1', '10.9.9.9'] }, 'и на другие адреса: 10.9.9.9.', true],
  [{ ipv4: ['10.9.9.9'] }, 'A-запись: shop.example → 10.0.0.1 (сейчас домен указывает на 10.9.9.9)', true],
  [{ ipv4: [] }, 'A-запись: shop.example → 10.0.0.1. HTTPS', false],
  // That of the former hosting, which stays when only the other record is changed.
  [{ ipv4: ['10.0.0.1'], ipv6: ['fd00::9'] }, 'https://shop.example. У домена есть и AAAA-запись: fd00::9.', true],
  [{ ipv4: [], ipv6: ['fd00::9'] }, 'У домена есть и AAAA-запись: fd00::9.', true],
])('a domain that leads to %j is ready only when it leads nowhere else', (pointed, told, hasOthers) => {
  const advice = dnsAdvice('shop.example', '10.0.0.1', pointed)
  expect(advice).toContain(told)
  expect(advice.includes('удалить')).toBe(hasOthers)
})

test('a router key goes to the app and not to the agent', async () => {
  const changeEnv = vi.fn(async (..._asked: unknown[]) => ({ keys: [] as string[], kept: [], restarted: true }))
  const { use } = agent({ changeEnv }, true)
  expect(await use('router_key', { app: 'site' })).not.toContain('secret')
  expect(changeEnv).toHaveBeenLastCalledWith('own:1', 'site', { set: { YELTO_ROUTER_API_KEY: 'secret' } })
  // The former key is void by now, and only another new one helps.
  changeEnv.mockResolvedValueOnce({ keys: [], kept: [], restarted: true })
  changeEnv.mockRejectedValueOnce(new Error('Сервер не отвечает по SSH'))
  await expect(use('router_key', { app: 'site' })).rejects.toThrow('повтори с rotate:true')
})
