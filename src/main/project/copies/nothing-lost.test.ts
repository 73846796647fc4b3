import {
  chmodSync,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, initRepo, ODD_NAMES, startWork, type TestFolder } from '#main/base/git/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { ignoredWork } from './contents/listing.ts'
import { openProject, startCopies } from './testing.ts'

const BRANCH = 'yelto/pane-9f285aecdca3'

test('a release keeps the ignored folders of the main folder', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  expect(copy.read('deps/keep.txt')).toBe('keep')
  copy.write({ 'a.txt': 'форма\n' })

  const { code, text } = await app.ask('pane-a', 'start', { note: 'форма' })
  expect(text).toContain(`ГОТОВО: твоя работа в основной папке ${main.root} (ветка main, ${copy.head().slice(0, 8)}).`)
  expect(code).toBe(0)
  expect(main.head()).toBe(copy.head())
  expect(main.committed()).toEqual(['.gitignore', 'a.txt'])
  expect(lstatSync(main.path('deps')).isDirectory()).toBe(true)

  copy.git('rm', '-q', '--cached', 'a.txt')
  copy.write({ '.gitignore': `${copy.read('.gitignore')}a.txt\n` })
  await app.ask('pane-a', 'start', { note: 'убрать из git' })
  expect([main.committed(), main.read('a.txt')]).toEqual([['.gitignore'], 'форма\n'])

  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  expect(main.git('branch', '--list', BRANCH)).toBe('')
  expect(main.read('deps/keep.txt')).toBe('keep')
})

test('a file that an agent has deleted, committed so and put back stays in git, and the user’s new one stays loose', async () => {
  const { main, app } = await openProject({ 'page.tsx': 'page\n', 'lib/price.ts': 'price\n' })
  main.write({ 'loose.ts': 'начато\n' })
  const copy = await app.launch('pane-a')
  copy.git('mv', 'lib', 'core')
  copy.git('rm', '-q', 'page.tsx', 'loose.ts')
  copy.git('commit', '-m', 'переделка')
  renameSync(copy.path('core'), copy.path('lib'))
  copy.write({ 'page.tsx': 'page\n', 'loose.ts': 'начато\n' })
  expect((await app.ask('pane-a', 'start', { note: 'как было' })).code).toBe(0)
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'lib/price.ts', 'page.tsx'])
  expect(main.git('status', '--porcelain')).toBe('?? loose.ts')
})

test('a script that an agent has only made a program is released so, also after others have released', async () => {
  const { main, app } = await openProject({ 'deploy.sh': 'echo\n' })
  const copy = await app.launch('pane-a')
  chmodSync(copy.path('deploy.sh'), 0o755)
  main.commit({ 'b.txt': '' })
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.git('ls-tree', '--format=%(objectmode)', 'HEAD', 'deploy.sh')).toBe('100755')
})

test('a database that has new records since the last commit stays when an agent takes it out of git', async () => {
  const { main, app } = await openProject({ 'data.db': 'записи' })
  main.write({ 'data.db': 'записи и новые' })
  const copy = await app.launch('pane-a')
  expect(copy.read('data.db')).toBe('записи и новые')
  copy.git('rm', '-q', '--cached', 'data.db')
  copy.write({ '.gitignore': `${copy.read('.gitignore')}data.db\n` })
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, text]).toEqual([0, expect.not.stringContaining('в её коммитах')])
  expect(main.committed()).not.toContain('data.db')
  expect(main.read('data.db')).toBe('записи и новые')
})

test('a database that a crash has left in git’s folder is back when the application starts', async () => {
  const { main } = await openProject()
  main.write({ [`.git/yelto-kept-${main.head()}.1/data.db`]: 'записи' })
  await startCopies(main.root)
  await vi.waitFor(() => expect(main.read('data.db')).toBe('записи'), 10_000)
})

test('a file of the copy that would replace an ignored one is refused, and a secret in the index never gets that far', async () => {
  const { main, app } = await openProject()
  main.write({ '.env': 'мой ключ' })
  const copy = await app.launch('pane-a')
  copy.write({ 'deps/keep.txt': 'чужое', '.env': 'чужой ключ' })
  copy.git('add', '-f', 'deps')
  copy.git('commit', '-m', 'всё')
  copy.git('add', '-f', '.env')
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, text]).toEqual([5, expect.stringContaining('Файлы:\n  deps/keep.txt\n')])
  expect([main.read('deps/keep.txt'), copy.committed()]).toEqual(['keep', ['.gitignore', 'a.txt', 'deps/keep.txt']])

  copy.git('rm', '-q', '--cached', 'deps/keep.txt')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('deps/keep.txt'), main.git('log', '--all', '--format=', '--name-only', '--', '.env')]).toEqual([
    'keep',
    '',
  ])
})

test('commits outlive a closed pane while the main folder is on no branch, and a folder deleted by hand', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': 'работа' })
  const commit = copy.head()
  main.git('checkout', '--detach')
  await app.closeAll()
  expect(copy.read('b.txt')).toBe('работа')
  expect(main.git('rev-parse', BRANCH)).toBe(commit)

  removeFolder(copy.root)
  app.save(['pane-a'])
  const again = await app.launch('pane-a', { cwd: copy.root, freshSession: false })
  expect([again.root, again.head(), again.read('b.txt')]).toEqual([copy.root, commit, 'работа'])
})

test('work that panes have left is known again once the disk with the project is back', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': 'работа' })
  app.exit('pane-a')
  app.save(['pane-b'])
  // Another pane goes on there.
  const reopened = { cwd: copy.root, freshSession: false }
  await app.launch('pane-b', reopened)
  const home = folderAt(main.home)
  const claude = JSON.stringify({ projects: { [copy.root]: { mcpServers: { db: {} } } } })
  home.write({ '.claude.json': claude })
  const folders = [main.root, `${main.root}-worktrees`]
  for (const folder of folders) renameSync(folder, `${folder}.away`)
  app.exit('pane-b')
  await app.launch('pane-b', reopened)
  await app.closeAll()
  for (const folder of folders) renameSync(`${folder}.away`, folder)
  expect(await app.view('pane-b')).toMatchObject({ inCopy: true, copyPath: copy.root })
  expect(home.read('.claude.json')).toBe(claude)
})

test.each<[string, (copy: TestFolder) => void]>([
  ['a new file', (copy) => copy.write({ 'new.txt': '' })],
  ['a commit', (copy) => copy.commit({ 'new.txt': '' })],
  [
    'a commit on its branch, with something else checked out',
    (copy) => {
      copy.commit({ 'new.txt': '' })
      copy.git('checkout', '--detach', 'main')
    },
  ],
  [
    'a commit on no branch',
    (copy) => {
      copy.git('checkout', '--detach')
      copy.commit({ 'new.txt': '' })
    },
  ],
])('the copy of a closed pane stays while it holds %s', async (_name, work) => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  work(copy)
  await app.closeAll()
  expect(copy.read('deps/keep.txt')).toBe('keep')
  expect(main.git('branch', '--list', BRANCH)).toContain(BRANCH)
})

test('a copy that holds work is looked through again once that may have been released, and not after every prompt', async () => {
  const { main, app } = await openProject()
  const copies = [await app.launch('pane-a'), await app.launch('pane-b')]
  copies[0]!.commit({ 'a.txt': 'работа' })
  copies[1]!.write({ 'b.txt': 'начато' })
  const left = async () => {
    await app.closeAll()
    return copies.map((copy) => copy.has('.'))
  }
  expect(await left()).toEqual([true, true])
  rmSync(copies[1]!.path('b.txt'))
  expect(await left()).toEqual([true, true])
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  expect(await left()).toEqual([true, false])
  main.git('merge', '-q', BRANCH)
  expect(await left()).toEqual([false, false])
})

test('a released copy stays for as long as a program goes on there without its pane', async () => {
  const { app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'dist/last.ckpt': 'веса' })
  const end = await startWork(copy.path('dist'))
  onTestFinished(() => void vi.useRealTimers())
  const leftAfter = async (hours: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + hours * 3_600_000 })
    await app.closeAll()
    return copy.has('dist/last.ckpt')
  }
  expect([await leftAfter(0), await leftAfter(1)]).toEqual([true, true])
  await end()
  expect(await leftAfter(1)).toBe(false)
})

test.each(['cron', 'systemd'])('a released copy stays for as long as %s starts something there', async (scheduler) => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules/\n' })
  main.write({ 'node_modules/dump/index.js': '' })
  const home = folderAt(main.home)
  home.write({ 'bin/crontab': '#!/bin/sh\n[ "$1" = -l ] && cat ~/cron' }, 0o755)
  vi.stubEnv('PATH', `${home.path('bin')}:${process.env.PATH}`)
  onTestFinished(() => void vi.useRealTimers())
  const copy = await app.launch('pane-a')
  const file = scheduler === 'cron' ? 'cron' : '.config/systemd/user/backup.service'
  home.write({ cron: '', [file]: `0 3 * * * "${copy.root}/backup.sh"\n` })
  const leftAfter = async (days: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * 86_400_000 })
    await app.closeAll()
    return copy.has('node_modules/dump/index.js')
  }
  expect([await leftAfter(0), await leftAfter(8)]).toEqual([true, true])
  home.write({ [file]: `0 3 * * * "${main.root}/backup.sh"\n` })
  expect([await leftAfter(1), copy.has('.')]).toEqual([false, false])
})

test('the copy of a closed pane goes when a server has its work, and the user can check out that branch', async () => {
  const { main, app } = await openProject()
  const server = initRepo(main.path('../server'))
  main.git('remote', 'add', 'origin', server.root)
  const copy = await app.launch('pane-a')
  copy.commit({ 'new.txt': '' }, 'работа')
  main.commit({ 'colleague.txt': '' }, 'коллега')
  copy.git('switch', '-q', '-c', 'PROJ-1', 'main')
  copy.git('cherry-pick', BRANCH)
  copy.git('push', '-q', '-u', 'origin', 'PROJ-1')
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  main.git('switch', '-q', 'PROJ-1')
  expect(main.has('new.txt')).toBe(true)
})

test('the copy of a closed pane stays when a server has its work only in the copy’s own branch, of which the user knows nothing', async () => {
  const { main, app } = await openProject()
  const server = initRepo(main.path('../server'))
  main.git('remote', 'add', 'origin', server.root)
  const copy = await app.launch('pane-a')
  copy.commit({ 'new.txt': '' }, 'работа')
  copy.git('push', '-q', '-u', 'origin', BRANCH)
  const work = [{ paneId: 'pane-a', amount: { files: 0, commits: 1 } }]
  expect(await app.unreleased('pane-a')).toEqual(work)
  copy.git('commit', '-q', '--amend', '-m', 'та же работа')
  expect(await app.unreleased('pane-a')).toEqual(work)
  await app.closeAll()
  expect(copy.has('new.txt')).toBe(true)
})

test('the copy of a closed pane goes when its agent has only looked at a pull request, which the user can check out', async () => {
  const { main, app } = await openProject()
  main.git('branch', 'pr-341', main.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'от незнакомца'))
  const [looked, mended] = [await app.launch('pane-a'), await app.launch('pane-b')]
  looked.git('switch', '-q', 'pr-341')
  mended.git('switch', '-q', '-c', 'mended', 'pr-341')
  mended.commit({ 'mended.txt': '' }, 'правка')
  await app.closeAll()
  expect([looked.has('.'), mended.has('.')]).toEqual([false, true])
  main.git('switch', '-q', 'pr-341')
  expect(main.git('log', '-1', '--format=%s')).toBe('от незнакомца')
})

test.each<[string, (copy: TestFolder) => void]>([
  [
    'made without a branch',
    (copy) => {
      copy.git('switch', '-q', '--detach')
      copy.commit({ 'new.txt': '' }, 'работа')
      copy.git('switch', '-q', '-c', 'feature')
    },
  ],
  [
    'taken from the branch of the copy',
    (copy) => {
      copy.commit({ 'new.txt': '' }, 'работа')
      copy.git('branch', 'feature')
      copy.git('reset', '-q', '--hard', 'main')
      copy.git('switch', '-q', 'feature')
    },
  ],
])('the user hears of unreleased work on a branch that the agent has begun with commits %s', async (_how, begin) => {
  const { app } = await openProject()
  const copy = await app.launch('pane-a')
  begin(copy)
  const amount = { files: 0, commits: 1 }
  expect(await app.requests['parallel:unreleased'](['pane-a'])).toEqual([{ paneId: 'pane-a', amount }])
  copy.git('switch', '-q', BRANCH)
  expect((await app.ask('pane-a', 'start')).text).toContain('git merge feature')
})

test('a released copy stays while it holds a repository of its own, or another pane works in it', async () => {
  const { app } = await openProject()
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  initRepo(first.path('lib'), { 'lib.txt': 'только здесь' })
  first.write({ '.env': 'свой' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  await app.closeAll([{ id: 'shell', cwd: second.root }])
  expect([first.read('lib/lib.txt'), first.read('deps/keep.txt')]).toEqual(['только здесь', 'keep'])
  expect([first.read('.env'), second.has('a.txt')]).toEqual(['свой', true])
})

test('ignored files are the copy’s own, and those that it made or changed are kept when it goes', async () => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\ndist/\n.env\n*.db\nuploads/\nnode_modules/\n' })
  const big = 'x'.repeat(2_000_000)
  main.write({ '.env': 'ключ', 'data/shop.db': big, 'dist/out.js': '', 'deploy.pem': 'было' })
  const copy = await app.launch('pane-a')
  expect([copy.read('.env'), copy.has('dist')]).toEqual(['ключ', false])
  copy.write({ 'data/shop.db': 'стёрто', 'deploy.pem': 'стало', 'data/schema.sql': '' })
  copy.write({ 'uploads/2024/фото.jpg': 'фото', 'dist/out.js': '', 'web/node_modules/x.js': '' })
  copy.write({ 'scratch/.gitignore': '*', 'scratch/dist/out.js': '', 'scratch/заметка': '' })
  expect(main.read('data/shop.db')).toBe(big)

  await app.ask('pane-a', 'start')
  expect(main.committed()).toContain('data/schema.sql')
  await app.closeAll()
  // The user finds them in his trash.
  expect(readdirSync(main.path('.git/yelto-discard'))).toEqual([])
  const kept = folderAt(join(main.home, 'trash'))
  expect([copy.has('.'), kept.read('deploy.pem'), kept.read('uploads/2024/фото.jpg')]).toEqual([false, 'стало', 'фото'])
  expect(readdirSync(kept.root).sort()).toEqual(['data', 'deploy.pem', 'scratch', 'uploads'])
})

test('a trained model and a report are in the trash when the copy goes, also from among build outputs', async () => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\nlogs/\n', 'film.mp4': 'фильм' })
  const copy = await app.launch('pane-a')
  copy.write({ 'logs/run 1/last.ckpt': 'веса', 'logs/run 1/отчёт.pdf': 'отчёт', 'logs/run 1/out.txt': '' })
  const tables = ['submission.csv', 'pytorch_model-00001-of-00002.bin', 'saved_model.pb', 'eda.ipynb']
  copy.write(Object.fromEntries([...tables, 'jacoco.csv', 'vendor.bin'].map((name) => [`logs/${name}`, name])))
  copy.write({ 'logs/media/film.1a2b.mp4': 'фильм' }) // as builds of sites do
  // Beside a file whose name is no UTF-8, which only Linux takes.
  if (process.platform === 'linux') writeFileSync(Buffer.from(`${copy.root}/logs/run 1/\xc4.txt`, 'latin1'), '')
  await app.closeAll()
  const kept = folderAt(join(main.home, 'trash'))
  expect(copy.has('.')).toBe(false)
  expect(['last.ckpt', 'отчёт.pdf'].map((name) => kept.read(`logs/run 1/${name}`))).toEqual(['веса', 'отчёт'])
  expect(readdirSync(kept.path('logs')).sort()).toEqual([...tables, 'run 1'].sort())
  expect(kept.has('logs/run 1/out.txt')).toBe(false)
})

test.each(['a release', 'a closed pane'])(
  'a key that an agent has made to sign an application reaches the project with %s',
  async (way) => {
    const ignored = 'deps/\n*.jks\n*.key*\nkey.properties\nlocal.properties\n/shared\n'
    const { main, app } = await openProject({ '.gitignore': ignored, 'android/build.gradle': '' })
    main.write({ 'android/old.jks': 'ключ пользователя', 'android/local.properties': 'sdk.dir=/sdk\n' })
    symlinkSync('../elsewhere', main.path('shared'))
    const copy = await app.launch('pane-a')
    const [own, others] = ['android/app/upload.jks', 'android/old.jks']
    const key = Buffer.from([0xfe, 0xed, 0, 1])
    copy.write({
      'shared/behind-a-link.jks': '',
      [own]: key,
      [others]: 'другой',
      'desk/updates.key': 'ключ обновлений',
      'desk/updates.key.pub': '',
      'android/key.properties': `storeFile=${copy.path(own)}\n`,
      'android/local.properties': 'sdk.dir=/sdk\nstorePassword=a\n',
    })
    if (way === 'a release') {
      const { text } = await app.ask('pane-a', 'start')
      expect(text).toMatch(/перенесены в основную папку: .*android\/app\/upload\.jks, desk\/updates\.key\./)
      expect(text).toContain('осталось только в твоей копии: android/old.jks.')
      copy.write({ 'android/app/key.properties': 'added=later\n' })
      await app.closeAll()
      expect(main.read('android/app/key.properties')).toBe('added=later\n')
    } else {
      await app.closeAll()
      expect(copy.has('.')).toBe(false)
      expect(readdirSync(join(main.home, 'trash', 'android'))).toEqual(['old.jks'])
    }
    expect(readFileSync(main.path(own))).toEqual(key)
    expect(main.read('desk/updates.key')).toBe('ключ обновлений')
    expect(main.read('android/key.properties')).toBe(`storeFile=${main.path(own)}\n`)
    expect(main.read('android/local.properties')).toBe('sdk.dir=/sdk\nstorePassword=a\n')
    expect([main.read(others), main.git('status', '--porcelain')]).toEqual(['ключ пользователя', ''])
  },
)

test.each(['a release', 'a closed pane'])(
  'what an agent has built with Terraform is known in the project after %s',
  async (way) => {
    const { main, app } = await openProject({ '.gitignore': '*.tfstate\n*.tfstate.*\n' })
    const states = (serial: number) =>
      Object.fromEntries(
        ['terraform.tfstate.d/dev/terraform.tfstate', 'infra/prod.tfstate'].map((path) => [
          path,
          `{"serial":${serial}}`,
        ]),
      )
    main.write(states(1))
    const copy = await app.launch('pane-a')
    main.write(states(2))
    await app.refreshSettings(copy.root)
    expect(Object.keys(states(2)).map(copy.read)).toEqual(Object.values(states(2)))
    const built = { ...states(3), 'terraform.tfstate.d/new/terraform.tfstate': '{"serial":1}' }
    copy.write(built)
    if (way === 'a release') await app.ask('pane-a', 'start')
    else await app.closeAll()
    expect(Object.keys(built).map(main.read)).toEqual(Object.values(built))
  },
)

test('a key that belongs to a pull request reaches the project, where nobody commits it or its passwords', async () => {
  const { main, app } = await openProject({ 'android/build.gradle': '' })
  const server = initRepo(main.path('../server'))
  main.git('remote', 'add', 'origin', server.root)
  const copy = await app.launch('pane-a')
  copy.git('switch', '-q', '-c', 'PROJ-1', 'main')
  copy.commit({ '.gitignore': 'deps/\n*.keystore\nkeystore.properties\napp-local.properties\n' }, 'подпись')
  copy.git('push', '-q', '-u', 'origin', 'PROJ-1')
  const signing = { 'android/app/upload.keystore': 'ключ', 'android/keystore.properties': 'storePassword=a\n' }
  copy.write({ ...signing, 'app-local.properties': 'port=1\n' })
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  expect(Object.keys(signing).map(main.read)).toEqual(Object.values(signing))
  expect([main.has('app-local.properties'), main.git('status', '--porcelain')]).toEqual([false, ''])
})

test('an application that an agent has built for release is in the trash when its copy goes', async () => {
  const { main, app } = await openProject({ '.gitignore': 'build/\n' })
  const copy = await app.launch('pane-a')
  const outputs = 'build/app/outputs'
  const released = [
    `${outputs}/bundle/release/app-release.aab`,
    `${outputs}/flutter-apk/app-release.apk`,
    `${outputs}/mapping/release/mapping.txt`,
    'build/ios/ipa/shop.ipa',
    'build/symbols/app.android-arm64.symbols',
  ]
  const others = [`${outputs}/flutter-apk/app-debug.apk`, 'build/app/intermediates/apk/release/app-release.apk']
  copy.write(Object.fromEntries([...released, ...others].map((path) => [path, path])))
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  const kept = folderAt(join(main.home, 'trash'))
  expect([...released, ...others].filter(kept.has)).toEqual(released)
})

test('firmware that an agent has built is in the trash when its copy goes, without what was only made on the way', async () => {
  const { main, app } = await openProject({ '.gitignore': 'build/\n.pio\n' })
  const library = '.pio/libdeps/s3/Servo/Servo.h'
  main.write({ [library]: '', '.pio/build/s3/firmware.elf': 'прежняя' })
  const copy = await app.launch('pane-a')
  expect([library, '.pio/build'].map(copy.has)).toEqual([true, false])
  const firmware = [
    ...['build/robot.elf', 'build/robot.bin', 'build/storage.bin', 'build/partition_table/partition-table.bin'],
    ...['build/zephyr/zephyr.hex', '.pio/build/s3/firmware.elf', '.pio/build/s3/bootloader.bin'],
  ]
  const others = ['build/tmp/last-build.bin', '.pio/build/project.checksum', '.pio/libdeps/s3/Wire/Wire.h']
  copy.write(Object.fromEntries([...firmware, ...others].map((path) => [path, path])))
  expect((await app.ask('pane-a', 'start')).text).not.toContain('.pio')
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  const kept = folderAt(join(main.home, 'trash'))
  expect([library, ...firmware, ...others].filter(kept.has)).toEqual(firmware)
})

test('what an agent’s notebook has shown is in the trash when the copy goes, where a filter keeps it out of git', async () => {
  const { main, app } = await openProject({ 'run.ipynb': 'код\n', 'other.ipynb': 'код\n' })
  main.write({ '.git/info/attributes': '*.ipynb filter=strip\n' })
  main.git('config', 'filter.strip.clean', "sed '/вывод/d'")
  const copy = await app.launch('pane-a')
  copy.write({ 'run.ipynb': 'код\nновый\nвывод\n', 'other.ipynb': 'другой\n' })
  await app.ask('pane-a', 'start')
  main.git('worktree', 'lock', copy.root)
  await app.closeAll()
  expect([copy.has('run.ipynb'), readdirSync(main.path('.git/yelto-discard'))]).toEqual([true, []])
  main.git('worktree', 'unlock', copy.root)
  await app.closeAll()
  expect([copy.has('.'), main.read('run.ipynb')]).toEqual([false, 'код\nновый\n'])
  const kept = folderAt(join(main.home, 'trash'))
  expect([readdirSync(kept.root), kept.read('run.ipynb')]).toEqual([['run.ipynb'], 'код\nновый\nвывод\n'])
})

test('environments of conda and what game engines make are no data of an agent, and go with its copy', async () => {
  const { main, app } = await openProject({
    '.gitignore': 'Library/\nshooter/Intermediate/*\n.godot/\n',
    'game/ProjectSettings/ProjectVersion.txt': '',
    'shooter/Shooter.uproject': '',
    'pong/project.godot': '',
  })
  const environment = { '.conda/.gitignore': '*', '.conda/conda-meta/history': '', '.conda/lib/python3/os.py': '' }
  main.write({ ...environment, 'Library/книга.txt': '' })
  const copy = await app.launch('pane-a')
  copy.write({ '.conda/conda-meta/history': 'ещё', '.conda/lib/libssl.so': '', '.conda/lib/python3/os.py': 'новее' })
  const torch = '.conda/lib/python3/site-packages/torch'
  copy.write({ [`${torch}/nn.py`]: '', [`${torch}-2.4.0.dist-info/METADATA`]: '' })
  copy.write({ 'game/Library/ArtifactDB': '', 'game/Library/PackageCache/a.pdf': '', 'Library/книга.txt': 'текст' })
  copy.write({ 'shooter/Intermediate/ProjectFiles/a.vcxproj': '', 'pong/.godot/imported/a.ctex': '' })
  copy.write({ 'a.txt': 'работа' })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('(.conda: torch@2.4.0)')
  expect(text).not.toMatch(/libssl|os\.py|conda-meta|game\/Library|Intermediate|godot/)
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  const kept = readdirSync(join(main.home, 'trash'), { recursive: true, withFileTypes: true })
  expect(kept.filter((entry) => entry.isFile()).map(({ name }) => name)).toEqual(['книга.txt'])
})

test('a Laravel page in a copy shows its agent’s scripts and knows its database; what pages and tests leave is no data', async () => {
  const rules = '*\n!.gitignore\n'
  const { main, app } = await openProject({
    '.gitignore': '/api/public/hot\n/public/hot\n/api/storage/debugbar\n.phpunit*.cache\n',
    'api/artisan': '',
    'api/bootstrap/cache/.gitignore': rules,
    'api/storage/app/.gitignore': rules,
    'api/storage/framework/views/.gitignore': rules,
    'api/storage/framework/cache/data/.gitignore': rules,
  })
  const made = {
    'api/public/hot': 'http://localhost:5173',
    'api/bootstrap/cache/config.php': '<?php return ["database" => "shop"];',
    'api/storage/debugbar/a.json': '{}',
    'api/storage/framework/views/1a.php': '<?php',
    'api/storage/framework/cache/data/0a/1b/0a1b': '',
    'api/.phpunit.result.cache': '{}',
    'api/.phpunit.cache/test-results': '{}',
  }
  const data = { 'api/storage/app/чек.txt': 'чек', 'public/hot': 'горячее' }
  main.write({ ...made, ...data })
  const copy = await app.launch('pane-a')
  expect(Object.keys({ ...made, ...data }).filter(copy.has)).toEqual(Object.keys(data))
  copy.write({ ...made, 'api/storage/app/отчёт.txt': '' })
  expect((await app.ask('pane-a', 'start')).text).toContain('осталось только в твоей копии: api/storage/app/отчёт.txt.')
  await app.closeAll()
  const kept = readdirSync(join(main.home, 'trash'), { recursive: true, withFileTypes: true })
  expect(kept.filter((entry) => entry.isFile()).map(({ name }) => name)).toEqual(['отчёт.txt'])
})

test('a Rails page in a copy waits for its agent’s build, and does not run what the user has built from his code', async () => {
  const { main, app } = await openProject({
    '.gitignore': '/shop/app/assets/builds/*\n!/shop/app/assets/builds/.keep\n/*/public/*\n',
    'shop/bin/rails': '',
    'shop/app/assets/builds/.keep': '',
  })
  const built = ['app/assets/builds/application.js', 'public/assets/a.css', 'public/vite-dev/a.js', 'public/packs/a.js']
  const made = Object.fromEntries(built.map((path) => [`shop/${path}`, 'x']))
  const data = { 'shop/public/uploads/чек.txt': 'чек', 'site/public/assets/фото.txt': 'фото' }
  main.write({ ...made, ...data })
  const copy = await app.launch('pane-a')
  expect(Object.keys({ ...made, ...data }).filter(copy.has)).toEqual(Object.keys(data))
  copy.write({ ...made, 'shop/public/uploads/отчёт.txt': '' })
  expect((await app.ask('pane-a', 'start')).text).toContain('только в твоей копии: shop/public/uploads.')
})

test('what Gradle and Xcode build in folders that git ignores as a whole stays out of a copy and goes with it', async () => {
  const { main, app } = await openProject({ '.gitignore': '/android/\n/ios/\n.cxx/\n' })
  const made = {
    'android/build.gradle': '',
    'android/app/build.gradle': '',
    'android/app/src/a.kt': '',
    'ios/Podfile': '',
    // Pods are built of it.
    'ios/build/generated/ios/States.cpp': '',
  }
  const built = {
    'android/.gradle/a.bin': '',
    'android/app/.cxx/Debug/1a2b/arm64-v8a/CMakeCache.txt': '',
    'android/app/build/a.dex': '',
    'ios/build/a.o': '',
    'lib/.cxx/Debug/a.o': '',
  }
  main.write({ ...made, ...built, 'ios/Pods/Manifest.lock': '' })
  const copy = await app.launch('pane-a')
  expect([...Object.keys(made), ...Object.keys(built)].filter(copy.has)).toEqual(Object.keys(made))
  const names = Object.keys(built)
  copy.write({ ...Object.fromEntries(names.map((path) => [path, 'новее'])), 'android/app/src/a.kt': 'код' })
  expect((await app.ask('pane-a', 'start')).text).toContain('осталось только в твоей копии: android/app/src.')
  // A part of it would keep Expo from making the rest.
  rmSync(main.path('ios'), { recursive: true })
  copy.write({ 'ios/.xcode.env.local': 'export NODE_BINARY=node' })
  await app.ask('pane-a', 'start')
  expect(main.has('ios')).toBe(false)
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  const kept = readdirSync(join(main.home, 'trash'), { recursive: true, withFileTypes: true })
  expect(
    kept
      .filter((entry) => entry.isFile())
      .map(({ name }) => name)
      .sort(),
  ).toEqual(['.xcode.env.local', 'a.kt'])
})

test('what .NET builds stays out of a copy and goes with it, but not what a program has saved there', async () => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\nbin/\nobj/\n', 'api/settings.json': '{}' })
  const bin = 'api/bin/Debug/net8.0'
  const built = { 'api/obj/project.assets.json': '', [`${bin}/api`]: '', [`${bin}/api.dll`]: '' }
  main.write({ ...built, 'tools/bin/own.dll': '' })
  const copy = await app.launch('pane-a')
  expect(['api/bin', 'api/obj', 'tools/bin'].map(copy.has)).toEqual([false, false, true])

  copy.write({
    ...built,
    'api/settings.json': '{"a":1}',
    [`${bin}/api.dll`]: 'новая',
    [`${bin}/settings.json`]: '{"a":1}',
    'api/bin/publish/settings.json': '{"a":1}',
  })
  expect((await app.ask('pane-a', 'start')).text).not.toContain('осталось только')
  copy.write({ [`${bin}/api.db`]: 'записи' })
  expect(await ignoredWork({ repo: main.root, copy: copy.root })).toEqual(['api/bin'])
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  const kept = readdirSync(join(main.home, 'trash'), { recursive: true, withFileTypes: true })
  expect(kept.filter((entry) => entry.isFile()).map(({ name }) => name)).toEqual(['api.db'])
})

test('new sources in a folder that git ignores for its name reach the project once their agent hears of it, or the trash', async () => {
  const rules = 'deps/\n[Ll]ogs/\n[Rr]elease/\n'
  const { main, app } = await openProject({ '.gitignore': rules, 'api/Features/Orders/Order.cs': '' })
  const [ofUser, own, late] = ['Release/Note.cs', 'Logs/Queries/Log.cs', 'Orders/Logs/Log.cs'].map(
    (path) => `api/Features/${path}`,
  ) as [string, string, string]
  main.write({ [ofUser]: 'код', 'Release/a.cs': '' })
  const copy = await app.launch('pane-a')
  expect([ofUser, 'Release'].map(copy.has)).toEqual([true, false])

  copy.write({ [own]: 'код', 'Logs/today.txt': 'запись' })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('из-за имени папки: api/Features/Logs. Если они нужны проекту, закоммить их сам (git add -f')
  expect(text).not.toContain('осталось только')
  copy.git('add', '-f', own)
  copy.git('commit', '-qm', 'журнал')
  expect((await app.ask('pane-a', 'start')).text).not.toContain('из-за имени папки')
  expect(main.read(own)).toBe('код')

  copy.write({ [late]: 'не выпущено' })
  await app.closeAll()
  const kept = folderAt(join(main.home, 'trash'))
  expect([copy.has('.'), kept.read(late), readdirSync(kept.root)]).toEqual([false, 'не выпущено', ['api']])
})

test.runIf(process.platform === 'linux').each([
  ['deps/архив/', [false, true]],
  // Its folder holds the project.
  ['', [true, false]],
])('ignored files whose names are no UTF-8 are not lost with the copy: %s', async (folder, [stays, isInTrash]) => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\n*.doc\n' })
  const copy = await app.launch('pane-a')
  copy.write({ 'deps/архив/a.txt': '' })
  const name = Buffer.from('\xc4\xd4.doc', 'latin1')
  const inFolder = (root: string) => Buffer.concat([Buffer.from(`${root}/${folder}`), name])
  writeFileSync(inFolder(copy.root), 'договор')
  await app.closeAll()
  expect([copy.root, join(main.home, 'trash')].map((root) => existsSync(inFolder(root)))).toEqual([stays, isInTrash])
})

test('a picture among the notes, which is not brought to the project, is in the trash when the copy goes', async () => {
  const { main, app } = await openProject()
  main.write({ '.yeltomemory/.gitignore': '*\n', '.yeltomemory/a.md': 'раз' })
  const copy = await app.launch('pane-a')
  copy.write({ '.yeltomemory/схема.png': 'схема', '.yeltomemory/b.md': 'два' })
  await app.closeAll()
  expect([copy.has('.'), main.read('.yeltomemory/b.md')]).toEqual([false, 'два'])
  expect(readdirSync(join(main.home, 'trash', '.yeltomemory'))).toEqual(['схема.png'])
})

test('an edit that git was told to overlook is in the trash when the copy goes', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'a.txt': 'своё' })
  copy.git('update-index', '--assume-unchanged', 'a.txt')
  await app.closeAll()
  expect([copy.has('.'), folderAt(join(main.home, 'trash')).read('a.txt')]).toEqual([false, 'своё'])
})

test('a secret brought into a copy is not committed when its agent writes .gitignore anew', async () => {
  const { main, app } = await openProject()
  main.write({ '.env': 'ключ' })
  const copy = await app.launch('pane-a')
  copy.write({ '.gitignore': 'build/\n' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.committed(), main.read('.env')]).toEqual([['.gitignore', 'a.txt'], 'ключ'])
})

async function openWithSubmodule() {
  const { main, app } = await openProject()
  const lib = initRepo(main.path('../lib'), { 'lib.txt': '' })
  main.git('-c', 'protocol.file.allow=always', 'submodule', 'add', lib.root)
  main.commit({})
  return { main, app, lib }
}

test('a copy does not take back an update of a submodule whose checkout the main folder left behind', async () => {
  const { main, app, lib } = await openWithSubmodule()
  lib.commit({ 'lib.txt': 'новее' })
  main.git('update-index', '--cacheinfo', `160000,${lib.head()},lib`)
  main.git('commit', '-m', 'новая lib')
  main.write({ 'new.txt': 'правка' })
  const copy = await app.launch('pane-a')
  expect([copy.git('rev-parse', 'HEAD:lib'), copy.read('new.txt')]).toEqual([lib.head(), 'правка'])
})

test('an agent leaves alone what the user has committed in a submodule, and hears that its copy lacks it', async () => {
  const { main, app, lib } = await openWithSubmodule()
  const git = (...args: string[]) => main.git('-c', 'protocol.file.allow=always', ...args)
  git('submodule', '--quiet', 'add', lib.root, 'sdk')
  main.commit({})
  lib.commit({ 'lib.txt': 'новее' })
  main.git('update-index', '--cacheinfo', `160000,${lib.head()},sdk`)
  main.git('commit', '-q', '-m', 'новый sdk')
  folderAt(main.path('lib')).commit({ 'lib.txt': 'драйвер' })
  await app.launch('pane-a')
  expect((await app.view('pane-a'))?.beginning).toBe('В копию не вошло: lib (изменения внутри подмодуля).')

  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('работает пользователь: lib.')
  for (const [command] of text.matchAll(/(?<=git )submodule update -.*/g))
    git(...command.replaceAll('"', '').split(' '))
  expect([main.read('lib/lib.txt'), main.read('sdk/lib.txt')]).toEqual(['драйвер', 'новее'])
})

test('a submodule that the user has pulled without its files comes after him on the branch that he has there', async () => {
  const { main, app, lib } = await openWithSubmodule()
  lib.commit({ 'lib.txt': 'новее' })
  main.git('-C', 'lib', 'fetch', '-q')
  main.git('update-index', '--cacheinfo', `160000,${lib.head()},lib`)
  main.git('commit', '-q', '-m', 'новая lib')
  await app.launch('pane-a')
  expect((await app.ask('pane-a', 'start')).text).not.toContain('submodule update')
  expect([main.read('lib/lib.txt'), main.git('-C', 'lib', 'branch', '--show-current')]).toEqual(['новее', 'main'])
})

test('a submodule stays as the user has it when he has taken back the commit with its update', async () => {
  const { main, app } = await openWithSubmodule()
  folderAt(main.path('lib')).commit({ 'lib.txt': 'новее' })
  main.commit({}, 'новая lib')
  main.git('reset', '-q', '--soft', 'HEAD~1')
  await app.launch('pane-a')
  expect([(await app.ask('pane-a', 'start')).code, main.read('lib/lib.txt')]).toEqual([0, 'новее'])
})

test('work that begins before others update a submodule doesn’t take that back', async () => {
  const { main, app } = await openWithSubmodule()
  const copy = await app.launch('pane-a')
  folderAt(main.path('lib')).commit({ 'lib.txt': 'новее' })
  main.commit({}, 'новая lib')
  const wanted = main.git('rev-parse', 'HEAD:lib')
  for (const name of ['b.txt', 'c.txt']) {
    copy.write({ [name]: '' })
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    expect([main.git('rev-parse', 'HEAD:lib'), copy.read('lib/lib.txt')]).toEqual([wanted, 'новее'])
  }
})

test('an update of a submodule arrives beside what the user has loose in it', async () => {
  const { main, app } = await openWithSubmodule()
  const copy = await app.launch('pane-a')
  main.write({ 'lib/lib.txt': 'моё' })
  const lib = folderAt(copy.path('lib'))
  lib.commit({ 'new.txt': '' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.git('rev-parse', 'HEAD:lib'), main.read('lib/lib.txt')]).toEqual([lib.head(), 'моё'])
})

/** Runs the commands for submodules that a text names, in the checkout that it speaks of. */
function joinSubmodules(folder: TestFolder, text: string) {
  const commands = [...text.matchAll(/git (-C lib merge [0-9a-f]{40})/g)].map(([, command = '']) => command.split(' '))
  expect(commands).toHaveLength(1)
  for (const command of commands) folder.git(...command)
}

test.each(['the user', 'another agent'])(
  'what an agent and %s have committed in a submodule can be joined, and both arrive',
  async (other) => {
    const { main, app } = await openWithSubmodule()
    const copy = await app.launch('pane-a')
    const change = (folder: TestFolder, file: string) => {
      folderAt(folder.path('lib')).commit({ [file]: '' })
      folder.commit({}, file)
    }
    if (other === 'the user') change(main, 'other.txt')
    else {
      change(await app.launch('pane-b'), 'other.txt')
      expect((await app.ask('pane-b', 'start')).code).toBe(0)
      await app.ask('pane-b', 'done')
    }
    change(copy, 'own.txt')
    const { code, text } = await app.ask('pane-a', 'start')
    expect(code).toBe(4)
    joinSubmodules(copy, text)
    copy.commit({})
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    expect([main.has('lib/other.txt'), main.has('lib/own.txt'), main.git('status', '--porcelain')]).toEqual([
      true,
      true,
      '',
    ])
    expect(main.git('-C', 'lib', 'branch', '--show-current')).toBe('main')
  },
)

test('what an agent has released in a submodule outlives its copy where the user goes on from a commit of his own', async () => {
  const { main, app } = await openWithSubmodule()
  const copy = await app.launch('pane-a')
  const lib = folderAt(main.path('lib'))
  lib.commit({ 'user.txt': '' })
  for (const file of ['agent.txt', 'more.txt']) {
    folderAt(copy.path('lib')).commit({ [file]: '' })
    copy.commit({}, file)
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
  }
  const { text } = await app.ask('pane-a', 'start')
  await app.ask('pane-a', 'done')
  main.commit({}, 'мой подмодуль')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  lib.git('gc', '-q', '--prune=now')
  joinSubmodules(main, text)
  expect([lib.has('user.txt'), lib.has('agent.txt'), lib.has('more.txt')]).toEqual([true, true, true])
  expect(lib.git('for-each-ref', 'refs/yelto').split('\n')).toHaveLength(1)
})

test('a copy follows an updated submodule, whatever git is told about submodules', async () => {
  const { main, app } = await openWithSubmodule()
  const copy = await app.launch('pane-a')
  main.git('config', 'submodule.recurse', 'true')
  folderAt(main.path('lib')).commit({ 'lib.txt': 'новее' })
  main.commit({}, 'новая lib')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect(copy.read('lib/lib.txt')).toBe('новее')
})

test('a new file in a submodule is never taken for released', async () => {
  const { main, app } = await openWithSubmodule()
  const copy = await app.launch('pane-a')
  copy.write({ 'lib/new.txt': '' })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('ГОТОВО: новых изменений нет.\n')
  expect(text).toContain('внутри подмодулей не выпущены: lib.')
  folderAt(copy.path('lib')).commit({})
  expect((await app.ask('pane-a', 'start')).text).not.toContain('внутри подмодулей')
  expect(main.has('lib/new.txt')).toBe(true)
})

test('an agent that has edited a submodule doesn’t take back the user’s update of it', async () => {
  const { main, app } = await openWithSubmodule()
  const copy = await app.launch('pane-a')
  copy.write({ 'lib/lib.txt': 'агент' })
  folderAt(main.path('lib')).commit({ 'lib.txt': 'новее' })
  main.commit({}, 'новая lib')
  const wanted = main.git('rev-parse', 'HEAD:lib')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  copy.write({ 'a.txt': 'работа' })
  const { code, text } = await app.ask('pane-a', 'start')
  expect(code).toBe(0)
  expect(text).toContain('внутри подмодулей не выпущены: lib.')
  expect([main.git('rev-parse', 'HEAD:lib'), copy.read('lib/lib.txt')]).toEqual([wanted, 'агент'])

  folderAt(copy.path('lib')).commit({ 'lib.txt': '', 'agent.txt': '' })
  joinSubmodules(copy, (await app.ask('pane-a', 'start')).text)
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('lib/lib.txt'), main.has('lib/agent.txt')]).toEqual(['новее', true])
})

test('nobody is told to undo it when the user has gone back to an older commit of a submodule', async () => {
  const { main, app } = await openWithSubmodule()
  for (const file of ['old.txt', 'new.txt']) folderAt(main.path('lib')).commit({ [file]: '' })
  main.commit({}, 'новая lib')
  main.git('-C', 'lib', 'checkout', '-q', 'HEAD~1')
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': '' })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('работает пользователь: lib.')
  expect(text).not.toContain('-C lib merge')
})

test('a submodule whose new commit the main folder lacks is never taken back, and moves on as soon as that is there', async () => {
  const { main, app, lib } = await openWithSubmodule()
  const copy = await app.launch('pane-a')
  const follow = async () => {
    app.beginTurn('pane-a')
    await app.ask('pane-a', 'abort')
  }
  lib.commit({ 'lib.txt': 'новее' })
  main.git('update-index', '--cacheinfo', `160000,${lib.head()},lib`)
  main.git('commit', '-q', '-m', 'новая lib')
  await follow()
  copy.write({ 'b.txt': '' })
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, main.committed().includes('b.txt'), main.git('rev-parse', 'HEAD:lib')]).toEqual([0, true, lib.head()])
  expect(text).toContain('lib (подмодуль отстал от проекта, сначала обнови его)')
  expect((await app.ask('pane-a', 'status')).text).toContain('Не выпущено: 0 несохранённых файлов')

  main.write({ 'c.txt': 'правка' })
  await follow()
  expect([copy.read('c.txt'), copy.read('lib/lib.txt')]).toEqual(['правка', ''])
  main.git('-C', 'lib', 'fetch', '-q')
  await follow()
  expect([copy.read('lib/lib.txt'), copy.git('status', '--porcelain')]).toEqual(['новее', ''])
})

test('a copy follows the project also after a build in a submodule, and takes back no update that this holds up', async () => {
  const { main, app } = await openWithSubmodule()
  const copy = await app.launch('pane-a')
  copy.write({ 'lib/version.h': 'сборка' })
  folderAt(main.path('lib')).commit({ 'version.h': '2' })
  main.commit({ 'new.txt': '' }, 'новая lib')
  const wanted = main.git('rev-parse', 'HEAD:lib')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect([copy.has('new.txt'), copy.read('lib/version.h')]).toEqual([true, 'сборка'])
  copy.write({ 'b.txt': '' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.has('b.txt'), main.git('rev-parse', 'HEAD:lib')]).toEqual([true, wanted])
})

test('a copy never follows by half, where its agent has edited a file that no release takes', async () => {
  const { main, app } = await openProject({ 'app.js': 'старое', 'data.json': '' })
  const copy = await app.launch('pane-a')
  const edited = `const token = 'ghp_${'a1B2c3D4e5F6'.repeat(3)}'`
  copy.write({ 'app.js': edited })
  main.commit({ 'app.js': 'новое', 'data.json': 'x'.repeat(200_000) })
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect([copy.read('app.js'), copy.read('data.json')]).toEqual([edited, ''])
})

test('a copy begins with loose edits and secrets, and none of them is ever committed for the user', async () => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\n!.env.local\n' })
  const secrets = ['.npmrc', 'a\\b.pem', 'secret ', 'secret\nx', '.claude/settings.local.json']
  const sources = ['CLAUDE.md', 'src/credentials.ts', ...ODD_NAMES]
  main.write(Object.fromEntries(['.env.local', ...secrets, ...sources].map((name) => [name, name])))
  main.write({ 'a[1].bin': Buffer.alloc(9_000_000), 'a.txt': 'const price = ' })
  main.git('add', 'CLAUDE.md')
  initRepo(main.path('nested'), { 'x.txt': '' })
  // Nothing is committed for the user, so nothing is refused either.
  main.hook('pre-commit', 'echo не сейчас >&2; exit 1')
  const [head, staged] = [main.head(), main.git('diff', '--cached')]

  const copy = await app.launch('pane-a')
  expect([main.head(), main.git('diff', '--cached'), copy.git('status', '--porcelain')]).toEqual([head, staged, ''])
  expect([...secrets, ...sources].filter((name) => !copy.has(name) || copy.read(name) !== name)).toEqual([])
  expect(copy.read('a.txt')).toBe('const price = ')
  expect(copy.committed().sort()).toEqual(['.gitignore', 'a.txt', ...sources].sort())
  const told = (await app.view('pane-a'))?.beginning ?? ''
  expect(told).toContain('В копию не вошло: nested/ (отдельный репозиторий), a[1].bin (больше 8 МБ).')
  expect([app.notes.at(-1), secrets.filter((name) => !told.includes(name))]).toEqual([told, []])
  // Hidden are the secrets alone, and those not where the project's own rules show them.
  const shown = main
    .git('status', '--porcelain', '-z')
    .split('\0')
    .filter((line) => line.startsWith('??'))
  expect(shown.map((line) => line.slice(3)).sort()).toEqual(
    ['.env.local', 'a[1].bin', 'nested/', 'src/', ...ODD_NAMES].sort(),
  )
})

test('sources that an older version hid from git are shown again, and no copy stays for having them too', async () => {
  const { main, app } = await openProject()
  const old = await app.launch('pane-a')
  for (const folder of [main, old]) folder.write({ 'CLAUDE.md': 'правила' })
  const heading = '# YeltoCode: локальные файлы проекта (секреты, крупные файлы) — не версионируются'
  main.write({ '.git/info/exclude': `${heading}\n/CLAUDE.md\n/.env.local\n` })

  await app.launch('pane-b')
  expect(main.read('.git/info/exclude')).toContain(`${heading}\n/.env.local\n`)
  expect(main.git('status', '--porcelain')).toBe('?? CLAUDE.md')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.committed()).toEqual(['.gitignore', 'a.txt'])
  await app.closeAll()
  expect([old.has('.'), main.read('CLAUDE.md')]).toEqual([false, 'правила'])
})

test('a copy that the list of copies lost is taken up again with its work and its links', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'new.txt': 'работа' })
  removeFolder(join(main.home, '.data'))

  const next = await startCopies(main.root)
  expect((await next.launch('pane-a', { cwd: copy.root, agent: 'codex' })).read('new.txt')).toBe('работа')
  expect((await next.ask('pane-a', 'start')).code).toBe(0)
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'new.txt'])
})

test('half a checkout is never taken for a copy: its missing files would be released as deleted', async () => {
  const { main, app } = await openProject()
  const half = folderAt(`${main.root}-worktrees/p-9f285aecdca3`)
  main.git('worktree', 'add', '--no-checkout', '--lock', '--reason', 'initializing', '-b', BRANCH, half.root)
  utimesSync(main.path('.git/worktrees/p-9f285aecdca3/locked'), 0, 0)

  const copy = await app.launch('pane-a')
  expect([copy.root, copy.has('a.txt'), copy.git('status', '--porcelain')]).toEqual([half.root, true, ''])
})
