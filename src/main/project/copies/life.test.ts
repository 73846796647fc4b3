import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { originOf } from '#main/base/git'
import { folderAt, testRepo } from '#main/base/git/testing'
import { platform } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { isOfFormerHistory } from './reattachment.ts'
import { openProject, startCopies } from './testing.ts'
import { moveEntry } from './working-tree.ts'

/** A conversation that began in this folder, opened in a new pane. */
const reopenedIn = (cwd: string) => ({ cwd, freshSession: false, agentSessionId: 's' })

test.each(['claude', 'codex', 'custom'])(
  'a conversation of a closed pane goes on in its copy, from which its work is released: %s',
  async (agent) => {
    const { main, app } = await openProject()
    const copy = await app.launch('pane-a')
    copy.commit({ 'b.txt': 'работа' })
    await app.closeAll()

    app.save(['pane-c'])
    expect((await app.launch('pane-c', { ...reopenedIn(copy.root), agent, customCommand: 'opencode' })).root).toBe(
      copy.root,
    )
    expect(await app.view('pane-c')).toMatchObject({ inCopy: true, mainPath: main.root })
    expect(await app.view('pane-a')).toBeUndefined()
    expect((await app.ask('pane-c', 'start')).text).toContain('ГОТОВО: твоя работа в основной папке')
    expect(main.read('b.txt')).toBe('работа')
  },
)

test('a conversation of OpenCode, which goes on in its own folder alone, has its copy again after that was released', async () => {
  const { main, app } = await openProject()
  const opencode = { agent: 'custom', customCommand: 'opencode' } as const
  const { root, ...copy } = await app.launch('pane-a')
  copy.commit({ 'b.txt': 'работа' })
  await app.ask('pane-a', 'start')
  await app.ask('pane-a', 'done')
  await app.closeAll()
  expect(copy.has('.')).toBe(false)

  for (const paneId of ['pane-c', 'pane-a']) {
    // Also where new panes get none.
    app.save([paneId], { parallel: paneId === 'pane-a' })
    expect((await app.launch(paneId, { ...reopenedIn(root), ...opencode })).root).toBe(root)
    expect(copy.read('b.txt')).toBe('работа')
    copy.write({ [`${paneId}.txt`]: '' })
    expect((await app.ask(paneId, 'start', { folder: root })).text).toContain('ГОТОВО: твоя работа в основной папке')
    expect(main.has(`${paneId}.txt`)).toBe(true)
    await app.ask(paneId, 'done')
    await app.closeAll()
    expect(copy.has('.')).toBe(false)
  }
  // Without a copy it would fail at each prompt: the pane tells that the folder is gone.
  main.git('checkout', '--detach')
  app.save(['pane-c'])
  expect((await app.launch('pane-c', { ...reopenedIn(root), ...opencode })).root).toBe(root)
  expect(copy.has('.')).toBe(false)
  main.git('checkout', 'main')
  // Others go on anywhere, and get a copy of their own.
  app.save(['pane-d'])
  expect((await app.launch('pane-d', reopenedIn(root))).root).not.toBe(root)
})

test('the copy of a closed pane stays while another one goes on there with a conversation from its program’s own list', async () => {
  const { app } = await openProject()
  const [former] = [await app.launch('pane-a'), await app.launch('pane-b')]
  app.wentTo['pane-b'] = former.path('.')
  await app.closeAll(['pane-b'])
  expect(former.has('.')).toBe(true)
  // He has gone on with another conversation since, and an hour later that is seen.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  app.wentTo['pane-b'] = former.path('../gone')
  await app.closeAll(['pane-b'])
  expect(former.has('.')).toBe(false)
})

/** Root may delete everything, and Windows knows no such folders. */
test.runIf(process.getuid?.())('nothing that can’t be deleted makes work of a released copy', async () => {
  const { main, app } = await openProject({ 'src/a.ts': '' })
  const copy = await app.launch('pane-a')
  // Such as what a container has built there as root.
  copy.write({ 'dist/root/x': '' })
  chmodSync(copy.path('dist/root'), 0o555)
  onTestFinished(() => void execFileSync('chmod', ['-R', 'u+w', main.home]))
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  expect(await app.requests['parallel:unreleased'](['pane-a'])).toEqual([])
  expect(main.git('worktree', 'list').split('\n')).toHaveLength(1)
})

test.runIf(process.getuid?.())(
  'modules that Go has fetched into a copy and protected leave nothing on the disk',
  async () => {
    const { main, app } = await openProject()
    const copy = await app.launch('pane-a')
    copy.write({ '.gomodcache/a.b/c@v1.0.0/go.mod': '' })
    onTestFinished(() => void execFileSync('chmod', ['-R', 'u+w', main.home]))
    execFileSync('chmod', ['-R', 'a-w', copy.path('.gomodcache/a.b')])
    await app.closeAll()
    expect(readdirSync(`${main.root}-worktrees`)).toEqual([])
  },
)

test('of a copy that git has forgotten a release deletes no missing file', async () => {
  const { main, app } = await openProject({ 'src/a.ts': '', 'lib/a.ts': '' })
  const copy = await app.launch('pane-a')
  rmSync(copy.path('lib'), { recursive: true })
  copy.write({ 'b.txt': 'работа', lib: 'файл на месте папки' })
  // So far `git worktree remove` came before it met a file that it could not delete.
  rmSync(copy.path('src'), { recursive: true })
  rmSync(main.path('.git/worktrees'), { recursive: true })
  // A call that should have brought the file back was cut off.
  mkdirSync(`${copy.root}.new/known`, { recursive: true })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.has('src/a.ts'), main.read('b.txt'), main.read('lib')]).toEqual([true, 'работа', 'файл на месте папки'])
})

test('a conversation opened again right after its pane was closed waits for the old program, and only one pane gets the copy', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': 'работа' })
  // The state without the pane is not saved yet, and its program still ends.
  app.remove('pane-a')
  setTimeout(() => app.exit('pane-a'), 300)
  const opened = await Promise.all(['pane-c', 'pane-d'].map((id) => app.launch(id, reopenedIn(copy.root))))
  const again = opened.filter(({ root }) => root === copy.root)
  expect(again.map((folder) => folder.read('b.txt'))).toEqual(['работа'])
  const other = opened.filter(({ root }) => root !== copy.root)
  expect(other.map((folder) => [folder.has('b.txt'), folder.git('rev-parse', '--git-common-dir')])).toEqual([
    [false, main.path('.git')],
  ])
})

test('the user can pull where iCloud has doubled references of the application', async () => {
  const { main, app } = await openProject()
  await app.launch('pane-a')
  const commit = `${main.head()}\n`
  main.write({ '.git/refs/yelto/edits/pane-a 2': commit, '.git/refs/heads/yelto/pane-a 2': commit })
  await app.closeAll(['pane-a'])
  expect(main.git('rev-list', '--all').split('\n')).toEqual([main.head()])
})

test('what a pane was told at its start goes once that is closed', async () => {
  const { app } = await openProject()
  const told = [await app.launch('pane-a'), await app.launch('pane-b')].map(
    ({ extras }) => extras.promptFiles?.plain ?? '',
  )
  await app.closeAll(['pane-b'])
  await app.tidy()
  expect(told.map(existsSync)).toEqual([false, true])
})

test('a conversation whose old copy another pane works in gets a copy of its own', async () => {
  const { app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': 'чужое' })
  const other = await app.launch('pane-b', reopenedIn(copy.root))
  expect([other.root === copy.root, other.has('a.txt'), other.has('b.txt')]).toEqual([false, true, false])
})

test('copies of a deleted profile go as those of closed panes do, and what is left in one can be gone on with', async () => {
  const { main, app } = await openProject()
  const [released, begun] = [await app.launch('pane-a'), await app.launch('pane-b')]
  begun.write({ 'b.txt': 'работа' })
  const data = folderAt(join(main.home, '.data'))
  data.write({ 'profiles/other/x': '', 'instances/other/pane-copies.json': data.read('pane-copies.json') })
  for (const name of ['pane-copies.json', 'pane-copies.json.bak']) rmSync(data.path(name))

  // The panes of a copied profile have the same ids.
  const panes = ['pane-a', 'pane-b']
  const next = await startCopies(main.root, panes)
  await next.closeAll(panes)
  expect(released.has('.')).toBe(true)
  rmSync(data.path('profiles/other'), { recursive: true })
  await next.closeAll(panes)
  expect(released.has('.')).toBe(false)
  const left = { copyPath: begun.root, closed: 'из удалённого профиля' }
  expect(await next.requests['parallel:list']()).toEqual([expect.objectContaining(left)])
  expect((await next.launch('pane-c', reopenedIn(begun.root))).read('b.txt')).toBe('работа')
})

test('a project that was moved takes the copies of its panes along, with all that lies in them', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': 'сохранено' })
  copy.write({ 'c.txt': 'не сохранено' })
  app.exit('pane-a')
  const other = await app.launch('pane-b')
  other.write({ 'd.txt': 'другое окно' })
  const moved = folderAt(`${main.home}/elsewhere/app`)
  mkdirSync(`${main.home}/elsewhere`)
  renameSync(main.root, moved.root)
  for (const command of ['status', 'start']) {
    expect((await app.ask('pane-a', command)).text).toContain('её перенесли или удалили')
  }
  const reopened = { cwd: copy.root, freshSession: false }
  expect((await app.launch('pane-a', reopened)).root).toBe(copy.root)
  expect(app.notes.at(-1)).toContain('откройте его новым воркспейсом')

  // The workspace of another project is no place for it.
  await app.closeAll()
  const stranger = folderAt(`${main.home}/stranger`)
  mkdirSync(stranger.root)
  stranger.git('init', '-q', '-b', 'main')
  stranger.commit({ 'z.txt': 'чужое' })
  app.save(['pane-x'], { root: stranger.root })
  expect((await app.launch('pane-x', reopened)).root).toBe(copy.root)
  expect((await app.ask('pane-x', 'start')).code).not.toBe(0)
  expect([stranger.read('z.txt'), stranger.git('worktree', 'list').split('\n').length]).toEqual(['чужое', 1])

  // He does so, and opens the conversation there.
  await app.closeAll()
  app.save(['pane-c', 'pane-d'], { root: moved.root })
  const again = await app.launch('pane-c', reopened)
  expect([again.root, again.read('b.txt'), again.read('c.txt'), again.read('deps/keep.txt')]).toEqual([
    `${moved.root}-worktrees/p-9f285aecdca3`,
    'сохранено',
    'не сохранено',
    'keep',
  ])
  expect((await app.ask('pane-c', 'start')).code).toBe(0)
  expect([moved.read('b.txt'), moved.read('c.txt')]).toEqual(['сохранено', 'не сохранено'])
  await app.ask('pane-c', 'done')
  expect(await app.requests['parallel:placeToGoOn'](copy.root)).toEqual({ folder: again.root, project: moved.root })

  // Git has found the project from this copy since the first one followed it.
  const last = await app.launch('pane-d', { cwd: other.root, freshSession: false })
  expect((await app.ask('pane-d', 'start')).code).toBe(0)
  expect([moved.read('d.txt'), moved.git('worktree', 'list')]).toEqual([
    'другое окно',
    expect.stringContaining(last.root),
  ])
})

test('in a project that has no git any more a pane works in the main folder, and learns where its work is left', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': 'не выпущено' })
  app.exit('pane-a')
  removeFolder(main.path('.git'))
  const again = await app.launch('pane-a', { cwd: copy.root, freshSession: false, agentSessionId: 's' })
  expect([again.root, copy.read('b.txt')]).toEqual([main.root, 'не выпущено'])
  expect(app.broadcast).toHaveBeenCalledWith('parallel:paneCwd', { paneId: 'pane-a', cwd: main.root })
  expect(app.notes.at(-1)).toContain(copy.root)
  expect(readFileSync(again.extras.resumeNoteFile!, 'utf8')).toContain(app.notes.at(-1))
})

test('where git was begun anew a release takes back nothing that was done in the project meanwhile', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'c.txt': 'не выпущено' })
  const minuteAgo = Date.now() / 1000 - 60
  utimesSync(copy.path('.git'), minuteAgo, minuteAgo)
  main.write({ 'a.txt': 'правка' })
  removeFolder(main.path('.git'))
  main.git('init', '-q', '-b', 'main')
  main.commit({ 'b.txt': 'новое' })
  expect((await app.ask('pane-a', 'start')).text).toContain('начали заново')
  // Also where no record says from which commit the copy comes.
  expect(await isOfFormerHistory(main.root, { copy: copy.root })).toBe(true)

  app.exit('pane-a')
  const again = await app.launch('pane-a', { cwd: copy.root, freshSession: false })
  expect([again.root, again.git('status', '--porcelain')]).toEqual([copy.root, ''])
  const [, left = ''] = /осталась в ([^)]+)/.exec(app.notes.at(-1)!) ?? []
  expect(folderAt(left).read('c.txt')).toBe('не выпущено')
  again.write({ 'agent.txt': '' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('a.txt'), main.committed()]).toEqual(['правка', ['.gitignore', 'a.txt', 'agent.txt', 'b.txt']])
})

test('where the project was cloned anew after a force-push a release takes back nothing that came with it', async () => {
  const { main, app } = await openProject()
  main.commit({ 'friday.txt': '', 'work.txt': '' })
  const copy = await app.launch('pane-a')
  copy.write({ 'agent.txt': 'не выпущено' })
  main.git('reset', '-q', '--soft', 'HEAD~1')
  main.commit({ 'home.txt': 'из дома' })
  // As from a server: without commits that no branch has.
  main.git('clone', '-q', '--bare', '--no-local', '--single-branch', main.root, '../origin')
  rmSync(main.root, { recursive: true, maxRetries: 5 })
  folderAt(main.home).git('clone', '-q', 'origin', 'app')
  expect((await app.ask('pane-a', 'start')).text).toContain('переписали')

  app.exit('pane-a')
  const again = await app.launch('pane-a', { cwd: copy.root, freshSession: false })
  const [, left = ''] = /осталась в ([^)]+)/.exec(app.notes.at(-1)!) ?? []
  expect([again.read('home.txt'), folderAt(left).read('agent.txt')]).toEqual(['из дома', 'не выпущено'])
  const heard = readFileSync(again.extras.promptFiles?.plain ?? '', 'utf8')
  expect(heard).toContain(`начатого раньше в копии нет: прежняя работа этого окна (осталась в ${left})`)
  again.write({ 'more.txt': '' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'friday.txt', 'home.txt', 'more.txt', 'work.txt'])
})

test('what was released since the last backup of the project comes back from a copy that is younger than that', async () => {
  const { main, app } = await openProject()
  const backup = `${main.home}/backup`
  cpSync(main.root, backup, { recursive: true })
  const copy = await app.launch('pane-a')
  const later = Date.now() / 1000 + 60
  utimesSync(copy.path('.git'), later, later)
  copy.commit({ 'b.txt': 'выпущено' })
  await app.ask('pane-a', 'start')
  removeFolder(main.root)
  renameSync(backup, main.root)
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'b.txt'])
})

/** A disk of its own on nearly every Linux. */
const OTHER_DISK = '/dev/shm'
const diskOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.dev

test.runIf(![undefined, diskOf(tmpdir())].includes(diskOf(OTHER_DISK)))(
  'of a copy that can’t be brought from another disk nothing is there, since its missing files would count as deleted',
  async () => {
    const { home } = testRepo()
    const copy = folderAt(mkdtempSync(join(OTHER_DISK, 'copy-')))
    onTestFinished(() => rmSync(copy.root, { recursive: true, force: true }))
    copy.write({ 'a.txt': '' })
    execFileSync('mkfifo', [copy.path('pipe')]) // no copy is made of it
    await expect(moveEntry(copy.root, join(home, 'copy'))).rejects.toThrow()
    expect(readdirSync(home)).toEqual(['app'])
  },
)

test.each([
  ['', true],
  [', also when its record doesn’t say where the copy began', false],
])('a pane whose project was cloned anew goes on with its files, and releases its own alone%s', async (_, isKnown) => {
  const { main, app: former } = await openProject({ 'old.txt': '' })
  main.git('clone', '-q', '--bare', main.root, '../origin')
  const copy = await former.launch('pane-a')
  copy.commit({ 'b.txt': 'сохранено', 'a.txt': 'ONE\ntwo\nthree\n' })
  copy.write({ 'c.txt': 'не сохранено' })
  const colleague = folderAt(`${main.home}/colleague`)
  main.git('clone', '-q', '../origin', colleague.root)
  // As many files differ from this commit as from the one before.
  colleague.commit({ 'a.txt': 'one\ntwo\nTHREE\n' })
  colleague.git('rm', '-q', 'old.txt')
  colleague.commit({ 'news.txt': 'коллеги' })
  colleague.git('push', '-q')
  removeFolder(main.root)
  folderAt(main.home).git('clone', '-q', 'origin', 'app')
  const data = folderAt(join(main.home, '.data'))
  const [record] = JSON.parse(data.read('pane-copies.json')).copies
  const copies = [{ ...record, ...(!isKnown && { base: undefined }) }]
  data.write({ 'pane-copies.json': JSON.stringify({ version: 1, copies }) })
  const app = await startCopies(main.root)
  app.running.add('pane-a')

  const expectOwnWork = async () => {
    const { text } = await app.ask('pane-a', 'status')
    expect(text).toContain('Не выпущено: 3 несохранённых файлов, 0 сохранений.')
  }
  await expectOwnWork()
  // The same where that was cut off before git had an index for the copy.
  mkdirSync(`${copy.root}.new`)
  rmSync(main.path('.git/worktrees/p-9f285aecdca3/index'))
  main.git('update-ref', 'refs/heads/yelto/pane-9f285aecdca3', 'main')
  await expectOwnWork()
  app.exit('pane-a')
  const again = await app.launch('pane-a', { cwd: copy.root })
  expect([again.root, again.git('status', '--porcelain')]).toEqual([copy.root, ' M a.txt\n?? b.txt\n?? c.txt'])
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'b.txt', 'c.txt', 'news.txt'])
  expect(main.read('a.txt')).toBe('ONE\ntwo\nTHREE\n')
})

test('a pane without a copy says why for as long as that holds, also after a restart of the application', async () => {
  const { main, app } = await openProject()
  main.git('checkout', '--detach')
  await app.launch('pane-a')
  const noCopy = { reason: 'в основной папке не выбрана ветка: detached HEAD', failed: true }
  expect(await app.view('pane-a')).toMatchObject({ inCopy: false, noCopy })
  const next = await startCopies(main.root)
  expect(await next.view('pane-a')).toMatchObject({ noCopy })
  main.git('checkout', 'main')
  await next.launch('pane-a')
  expect(await next.view('pane-a')).toMatchObject({ inCopy: true })
  expect((await next.view('pane-a'))?.noCopy).toBeUndefined()
})

test('what is only in a copy is told before its pane is closed, and a release is no news after new work', async () => {
  const { app } = await openProject()
  const copy = await app.launch('pane-a')
  await app.launch('pane-b')
  const unreleased = () => app.unreleased('pane-a', 'pane-b', 'pane-c')
  copy.write({ 'b.txt': '' })
  expect(await unreleased()).toEqual([{ paneId: 'pane-a', amount: { files: 1, commits: 0 } }])
  // The program may end in the middle of its turn.
  for (const end of [app.endTurn, app.exit]) {
    for (const command of ['start', 'done']) await app.ask('pane-a', command)
    expect(await unreleased()).toEqual([])
    app.endTurn('pane-a')
    copy.commit({ 'c.txt': end.name })
    expect((await app.view('pane-a'))?.phase).toBe('released')
    end('pane-a')
    await vi.waitUntil(async () => !(await app.view('pane-a'))?.phase, { timeout: 60_000 })
  }
})

test('what is installed for a project changes files that git knows, and is no work of its agents', async () => {
  const [settings, skill] = ['.claude/settings.json', '.claude/skills/old/SKILL.md']
  const { main, app } = await openProject({ [settings]: '{}', [skill]: 'Раз' })
  const copies = [await app.launch('pane-a'), await app.launch('pane-b')]
  await app.changeProject(main.root, [settings, '.claude/skills/old'], async () => {
    main.write({ [settings]: '{"enabledPlugins":{}}' })
    rmSync(main.path(skill))
  })
  const expectChanged = () => {
    for (const copy of copies) expect([copy.read(settings), copy.has(skill)]).toEqual(['{"enabledPlugins":{}}', false])
  }
  expectChanged()
  expect((await app.ask('pane-a', 'status')).text).toContain('Не выпущено: 0 ')

  main.write({ 'b.txt': 'дальше' })
  main.git('add', 'b.txt')
  main.git('commit', '-q', '-m', 'дальше')
  app.beginTurn('pane-a')
  await vi.waitUntil(() => copies[0]!.has('b.txt'), { timeout: 60_000 })
  await vi.waitFor(expectChanged, 60_000)
  await app.closeAll()
  expect(copies.map((copy) => copy.has('.'))).toEqual([false, false])
  expect([main.read(settings), main.has(skill)]).toEqual(['{"enabledPlugins":{}}', false])
})

test('an agent has git again with the next message when another account has taken its copy for gone', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'a.txt': 'работа' })
  renameSync(copy.root, `${copy.root}.unseen`)
  main.git('worktree', 'prune', '--expire=now')
  renameSync(`${copy.root}.unseen`, copy.root)
  expect(() => copy.git('status')).toThrow('not a git repository')
  app.beginTurn('pane-a')
  // Else it would lock the index just when the application writes that.
  const status = () => copy.git('--no-optional-locks', 'status', '--porcelain')
  await vi.waitFor(() => expect(status()).toBe(' M a.txt'), 60_000)
})

test('a copy follows the project also while that has thousands of new files', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  main.commit({ 'b.txt': 'новое' })
  main.write(Object.fromEntries(Array.from({ length: 3001 }, (_, at) => [`pack/${at}`, ''])))
  app.beginTurn('pane-a')
  await vi.waitUntil(() => copy.has('b.txt'), { timeout: 60_000 })
  expect(copy.has('pack')).toBe(false)
})

/** In place of the system's answer about programs that compute in a folder. */
function lookWith(computingIn: typeof platform.computingIn) {
  const former = platform.computingIn
  platform.computingIn = computingIn
  onTestFinished(() => {
    platform.computingIn = former
  })
}

test('a copy does not follow the project below a program that computes there', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  const train = { pid: 7, ppid: 1, group: 7, terminal: '', foreground: -1, stopped: false, name: 'python3' }
  const computing = vi.fn(async (folder: string) => (folder === copy.root ? [{ ...train, computedMs: 1 }] : []))
  lookWith(computing)
  const asked = async () => {
    app.beginTurn('pane-a')
    await app.ask('pane-a', 'abort') // comes after it
    return [computing.mock.calls.length, copy.has('b.txt'), copy.read('a.txt')]
  }
  expect(await asked()).toEqual([0, false, 'one\ntwo\nthree\n'])
  main.commit({ 'b.txt': 'новое' })
  main.write({ 'a.txt': 'начато' })
  expect(await asked()).toEqual([1, false, 'one\ntwo\nthree\n'])
  computing.mockResolvedValue([])
  expect(await asked()).toEqual([2, true, 'начато'])
})

test('a branch that the agent begins while its copy is looked at stays chosen', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.git('switch', '-q', '-c', 'request')
  copy.commit({ 'own.txt': '' })
  main.git('merge', '-q', 'request')
  main.commit({ 'b.txt': 'новое' })
  const looked = vi.fn(async () => {
    copy.git('switch', '-q', '-c', 'next')
    return []
  })
  lookWith(looked)
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort') // comes after it
  expect([looked.mock.calls.length, copy.git('branch', '--show-current')]).toEqual([1, 'next'])
})

test('packages and settings reach a copy beside thousands of files that git ignores one by one', async () => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\n*.png\nvenv/\n.env\n' })
  main.write(Object.fromEntries(Array.from({ length: 5001 }, (_, at) => [`data/${at}.png`, ''])))
  main.write({ 'venv/pyvenv.cfg': '', 'web/.env': 'ключ' })
  const copy = await app.launch('pane-a')
  expect([copy.has('venv/pyvenv.cfg'), copy.has('web/.env')]).toEqual([true, true])
})

test('a project and its copies have one memory, of which no commit takes anything', async () => {
  const { main, app } = await openProject({ '.yeltomemory/old.md': 'в git' })
  main.write({ '.yeltomemory/.gitignore': '*\n', '.yeltomemory/a.md': 'раз' })
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  const notes = (name: string) => [main, first, second].map((at) => at.has(name) && at.read(name))
  expect(notes('.yeltomemory/a.md')).toEqual(['раз', 'раз', 'раз'])

  first.write({ '.yeltomemory/a.md': 'два', '.yeltomemory/new.md': 'от агента' })
  await app.joinMemory(main.root)
  expect([notes('.yeltomemory/a.md'), notes('.yeltomemory/new.md')]).toEqual([
    ['два', 'два', 'два'],
    ['от агента', 'от агента', 'от агента'],
  ])
  rmSync(main.path('.yeltomemory/new.md'))
  main.write({ '.yeltomemory/a.md': 'моё', '.yeltomemory/old.md': 'правка' })
  second.write({ '.yeltomemory/a.md': 'его' })
  await app.joinMemory(main.root)
  expect(notes('.yeltomemory/new.md')).toEqual([false, false, false])
  expect(notes('.yeltomemory/a.md')).toEqual(['моё', 'моё', 'моё'])
  expect(notes('.yeltomemory/a (правка агента).md').slice(0, 1)).toEqual(['его'])
  // What git tracks comes with the commits.
  expect([first, second].map((copy) => copy.git('status', '--porcelain'))).toEqual(['', ''])

  await app.joinMemory(main.root)
  rmSync(first.path('.yeltomemory/a.md'))
  second.git('clean', '-fdxq', '.yeltomemory')
  second.write({ '.yeltomemory/late.md': 'после уборки' })
  await app.joinMemory(main.root)
  await app.joinMemory(main.root)
  expect([notes('.yeltomemory/a.md'), notes('.yeltomemory/a (правка агента).md')]).toEqual([
    [false, false, false],
    ['его', 'его', 'его'],
  ])

  // As `git clean -fdx` does in the main folder.
  rmSync(main.path('.yeltomemory'), { recursive: true })
  await app.joinMemory(main.root)
  main.write({ '.yeltomemory/old.md': 'правка' })
  expect([notes('.yeltomemory/late.md'), notes('.yeltomemory/a.md')]).toEqual([
    ['после уборки', 'после уборки', 'после уборки'],
    [false, false, false],
  ])

  // The same, but a note was saved in the folder's place before the copies were looked at.
  main.write({ '.yeltomemory/more.md': '' })
  await app.joinMemory(main.root)
  rmSync(main.path('.yeltomemory'), { recursive: true })
  main.write({ '.yeltomemory/old.md': 'правка', '.yeltomemory/more.md': '' })
  await app.joinMemory(main.root)
  expect(notes('.yeltomemory/late.md')).toEqual(['после уборки', 'после уборки', 'после уборки'])
  // What the user deletes after that stays deleted.
  rmSync(main.path('.yeltomemory/more.md'))
  await app.joinMemory(main.root)
  expect(notes('.yeltomemory/more.md')).toEqual([false, false, false])

  // What is in the way of one note ends the joining halfway.
  main.write(Object.fromEntries([1, 2, 3, 4, 5].map((note) => [`.yeltomemory/${note}.md`, ''])))
  await app.joinMemory(main.root)
  second.git('clean', '-fdxq', '.yeltomemory')
  second.write({ '.yeltomemory/late.md/in-the-way': '' })
  await app.joinMemory(main.root)
  rmSync(second.path('.yeltomemory/late.md'), { recursive: true })
  await app.joinMemory(main.root)
  expect([1, 2, 3, 4, 5, 'late'].map((note) => notes(`.yeltomemory/${note}.md`))).not.toContainEqual(
    expect.arrayContaining([false]),
  )

  // A commit that takes a note out of git takes it from the copies: that is no wish of an agent's to forget it.
  main.git('rm', '-q', '--cached', '.yeltomemory/old.md')
  main.git('commit', '-q', '-m', 'заметки только на этом компьютере')
  first.git('reset', '-q', '--keep', main.head())
  await app.joinMemory(main.root)
  await app.joinMemory(main.root)
  expect(notes('.yeltomemory/old.md').slice(0, 2)).toEqual(['правка', 'правка'])
})

test.each(['a', 'a b'])('notes that an agent sorts into a folder are sorted in the project too: %s', async (names) => {
  const moved = names.split(' ')
  const { main, app } = await openProject()
  main.write({ '.yeltomemory/.gitignore': '*\n', '.yeltomemory/a.md': 'раз', '.yeltomemory/b.md': 'два' })
  const copy = await app.launch('pane-a')
  mkdirSync(copy.path('.yeltomemory/архив'))
  for (const name of moved) {
    renameSync(copy.path(`.yeltomemory/${name}.md`), copy.path(`.yeltomemory/архив/${name}.md`))
  }
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  expect(readdirSync(main.path('.yeltomemory/архив'))).toEqual(moved.map((name) => `${name}.md`))
  for (const name of moved) expect(main.has(`.yeltomemory/${name}.md`)).toBe(false)
})

test.runIf(process.platform === 'linux')('a note whose name is no UTF-8 keeps no others from the copies', async () => {
  const { main, app } = await openProject()
  main.write({ '.yeltomemory/.gitignore': '*\n', '.yeltomemory/a.md': 'раз' })
  writeFileSync(Buffer.from(main.path('.yeltomemory/\xc4\xd4.md'), 'latin1'), 'из архива Windows')
  const copy = await app.launch('pane-a')
  main.write({ '.yeltomemory/b.md': 'два' })
  await app.joinMemory(main.root)
  expect(copy.has('.yeltomemory/b.md')).toBe(true)
})

test('where no folder can be made beside the project, copies lie in our own data and work as all others', async () => {
  const { main, app } = await openProject({ 'web/a.txt': '' })
  main.write({ '../app-worktrees': 'файл на месте папки' })
  const copy = await app.launch('pane-a')
  expect([copy.root.startsWith(join(main.home, '.data')), originOf(copy.path('web'))]).toEqual([true, main.path('web')])
  copy.write({ 'b.txt': 'работа' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.read('b.txt')).toBe('работа')
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  expect((await app.launch('pane-b', reopenedIn(copy.root))).has('b.txt')).toBe(true)
})

test('the caches of Go that an agent has put into its copy are no work, and go with it', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ '.gocache/00/a-d': 'object', '.gomodcache/a.b/c@v1.0.0/data.csv': '1' })
  expect(copy.git('status', '--porcelain')).toBe('')
  await app.closeAll()
  expect([copy.has('.'), folderAt(main.home).has('trash')]).toEqual([false, false])
})
