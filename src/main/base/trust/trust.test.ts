import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { yeltoPath } from '#main/base/platform'
import { platform } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { isTrusted, trustFolder, trustWhenEmpty, untrustedSettings, versionsAndNotes } from './trust.ts'

vi.mock('node:fs/promises', { spy: true })

let root: string

beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'trust-')))
  vi.stubEnv('HOME', join(root, 'home'))
  vi.stubEnv('CLAUDE_CONFIG_DIR', undefined)
  vi.stubEnv('CODEX_HOME', undefined)
  vi.stubEnv('YELTO_DATA_DIR', join(root, 'data'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    removeFolder(root)
  })
})

function write(path: string, text = '') {
  const file = join(root, path)
  mkdirSync(join(file, '..'), { recursive: true })
  writeFileSync(file, text)
}

function repository(name: string): string {
  const folder = join(root, name)
  mkdirSync(join(folder, 'packages/app'), { recursive: true })
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=t', '-c', 'user.email=t@t', ...args], { cwd: folder })
  git('init', '-q')
  git('commit', '-q', '--allow-empty', '-m', 'first')
  git('worktree', 'add', '-q', `${folder}-worktrees/one`)
  return folder
}

test('one answer counts for the whole project, its copies and links to it, and for nothing beside it', async () => {
  const project = repository('project')
  const other = repository('other')
  symlinkSync(project, join(root, 'link'))
  const all = [project, `${project}/packages/app`, `${project}-worktrees/one`, join(root, 'link')]
  expect(await Promise.all(all.map(isTrusted))).toEqual(all.map(() => false))

  await trustFolder(`${project}-worktrees/one`)
  expect(await Promise.all(all.map(isTrusted))).toEqual(all.map(() => true))
  expect(await Promise.all([other, root, `${project}-worktrees`].map(isTrusted))).toEqual([false, false, false])
})

test('what Claude Code and Codex were told counts too', async () => {
  const [byClaude, byCodex, refused] = ['one', 'two', 'three'].map((name) => repository(name))
  const claude = { [byClaude!]: { hasTrustDialogAccepted: true }, [refused!]: { hasTrustDialogAccepted: false } }
  write('home/.claude.json', JSON.stringify({ projects: claude }))
  write('home/.codex/config.toml', `[projects."${byCodex}"]\ntrust_level = "trusted"\n`)
  expect(await Promise.all([byClaude!, `${byCodex}/packages/app`, refused!].map(isTrusted))).toEqual([
    true,
    true,
    false,
  ])
})

test.each([
  ['claude/.claude.json', 'CLAUDE_CONFIG_DIR'],
  ['codex/config.toml', 'CODEX_HOME'],
  ['data/accounts/second/codex/config.toml', undefined],
])('wherever the user has them keep it: %s', async (file, variable) => {
  const project = repository('project')
  if (variable) vi.stubEnv(variable, join(root, dirname(file)))
  const answer = { projects: { [project]: { hasTrustDialogAccepted: true } } }
  write(file, file.endsWith('.json') ? JSON.stringify(answer) : `[projects."${project}"]\ntrust_level = "trusted"\n`)
  expect(await isTrusted(project)).toBe(true)
})

test('an archive that claims to be a copy of a trusted project is not believed', async () => {
  const project = repository('project')
  await trustFolder(project)
  write('archive/.git', `gitdir: ${project}/.git/worktrees/one\n`)
  // A folder that brings the repository which it names, with a way into the trusted one.
  write('second/.git', 'gitdir: kept/worktrees/one\n')
  write('second/kept/worktrees/one/gitdir', `${root}/second/.git\n`)
  write('second/kept/worktrees/one/commondir', `${project}/.git\n`)
  expect(await isTrusted(join(root, 'archive'))).toBe(false)
  expect(await isTrusted(join(root, 'second'))).toBe(false)
  // Folders that were unpacked right into a trusted one.
  await trustFolder(root)
  write('third/.git', 'gitdir: ../.kept/worktrees/third\n')
  write('.kept/worktrees/third/gitdir', '../../../third/.git\n')
  write('.kept/worktrees/third/commondir', '../..\n')
  expect(await isTrusted(join(root, 'third'))).toBe(false)
  symlinkSync(root, join(root, 'link')) // such as /proc/self/cwd, which leads there from any machine
  write('.kept/worktrees/third/gitdir', `${root}/link/third/.git\n`)
  expect(await isTrusted(join(root, 'third'))).toBe(false)
  // Even if it has guessed the place.
  write('.kept/worktrees/third/gitdir', `${root}/third/.git\n`)
  expect(await isTrusted(join(root, 'third'))).toBe(false)
})

test('an answer goes on to hold while an agent runs a command there, whose sandbox makes a ".git" without a repository', async () => {
  mkdirSync(join(root, 'sites/shop/.git/info'), { recursive: true })
  await trustFolder(join(root, 'sites'))
  expect(await isTrusted(join(root, 'sites/shop'))).toBe(true)
  write('sites/shop/.git/HEAD')
  expect(await isTrusted(join(root, 'sites/shop'))).toBe(false)
})

test('a home folder kept in git does not answer for what lies in it', async () => {
  write('home/.git/HEAD')
  mkdirSync(join(root, 'home/unpacked'))
  await trustFolder(join(root, 'home'))
  expect(await isTrusted(join(root, 'home/unpacked'))).toBe(false)
})

test('an answer for the folder of downloads does not count for what is unpacked there later', async () => {
  const [downloads, project] = ['home/Downloads', 'home/course'].map((name) => join(root, name)) as [string, string]
  for (const folder of [downloads, project]) mkdirSync(join(folder, 'unpacked'), { recursive: true })
  for (const folder of [downloads, project]) await trustFolder(folder)
  expect(await Promise.all([downloads, `${downloads}/unpacked`, `${project}/unpacked`].map(isTrusted))).toEqual([
    true,
    false,
    true,
  ])
})

test('there is only something to ask where the program would take it from the project', async () => {
  const project = repository('project')
  const inside = `${project}/packages/app`
  write('project/.mcp.json')
  write('project/packages/app/.claude/settings.json')
  write('project/packages/app/.claude/skills/a/SKILL.md')
  // Above the project only Claude Code takes something, and no settings.
  for (const name of ['.claude/settings.json', '.codex/config.toml', 'AGENTS.md', 'CLAUDE.md']) write(name)
  const above = ['CLAUDE.md', 'AGENTS.md'].map((name) => join(root, name))
  expect(await untrustedSettings(inside, 'claude')).toEqual({
    project,
    settings: ['packages/app/.claude', '.mcp.json', ...above],
    hasPrograms: true,
  })
  expect(await untrustedSettings(inside, 'codex')).toBeUndefined()
  write('project/AGENTS.md')
  expect(await untrustedSettings(inside, 'codex')).toEqual({
    project,
    settings: ['packages/app/.claude', '.mcp.json', 'AGENTS.md', ...above],
    hasPrograms: false,
  })
  await trustFolder(project)
  expect(await untrustedSettings(inside, 'claude')).toBeUndefined()
})

test('a version of Node.js waits for trust only where agents would get it', async () => {
  const project = repository('project')
  write('project/.nvmrc')
  write('project/.yeltomemory/План.md')
  write('project/app/package.json')
  const { isWindows } = platform
  onTestFinished(() => void Object.assign(platform, { isWindows }))
  const on = (system: { isWindows: boolean }) => {
    Object.assign(platform, system)
    return versionsAndNotes(join(project, 'app'))
  }
  expect(await on({ isWindows: false })).toEqual(['.nvmrc', '.yeltomemory'])
  expect(await on({ isWindows: true })).toEqual(['.yeltomemory'])
})

test('notes wait for trust only where somebody has written one', async () => {
  const project = repository('project')
  write('project/.yeltomemory/.gitignore', '*')
  write('project/.yeltomemory/Память.md')
  expect(await versionsAndNotes(project)).toEqual([])
  write('project/.yeltomemory/План.md')
  expect(await versionsAndNotes(project)).toEqual(['.yeltomemory'])
})

test('the user’s own settings are nothing to ask about, but OpenCode takes what lies above a project', async () => {
  mkdirSync(join(root, 'home/notes'), { recursive: true })
  const own = [
    '.claude/settings.json',
    '.opencode/bin/opencode',
    '.codex/config.toml',
    '.mcp.json',
    'CLAUDE.md',
    '.nvmrc',
  ]
  for (const name of own) write(`home/${name}`)
  for (const program of ['claude', 'codex', 'opencode'] as const) {
    for (const folder of ['home', 'home/notes']) {
      const more = await versionsAndNotes(join(root, folder))
      expect(await untrustedSettings(join(root, folder), program, more)).toBeUndefined()
    }
  }
  write('unpacked/.opencode/plugin/a.js')
  mkdirSync(join(root, 'unpacked/inside'))
  repository('unpacked/repository')
  for (const folder of ['unpacked/inside', 'unpacked/repository']) {
    const above = await untrustedSettings(join(root, folder), 'opencode')
    expect(above).toMatchObject({ settings: [join(root, 'unpacked/.opencode')], hasPrograms: true })
  }
})

test('what agents write in the folders that the application makes for them is trusted, repositories there are not', async () => {
  const own = ['threads/one/files', 'agents/ag-1/home'].map((name) => join('data', name))
  for (const folder of [...own, 'data/threads/one', 'data/agents/ag-1']) write(`${folder}/sub/.claude/settings.json`)
  const trusted = (folder: string) => isTrusted(join(root, folder))
  expect(await Promise.all(own.flatMap((folder) => [folder, `${folder}/sub`]).map(trusted))).toEqual(
    Array(4).fill(true),
  )
  expect(await Promise.all(['data/threads/one/sub', 'data/agents/ag-1/sub'].map(trusted))).toEqual([false, false])

  repository('data/threads/one/files/unpacked')
  expect(await trusted('data/threads/one/files/unpacked')).toBe(false)
  execFileSync('git', ['clone', '-q', repository('origin'), join(root, 'data/threads/two/files')])
  expect(await trusted('data/threads/two/files')).toBe(false)
})

test.each(['Claude Code', 'the application'])(
  'below a folder trusted in %s, only repositories are asked about',
  async (by) => {
    const folders = ['downloads', 'home'].map((name) => join(root, name))
    mkdirSync(join(root, 'home/plain'), { recursive: true })
    mkdirSync(join(root, 'downloads/plain/inside'), { recursive: true })
    if (by === 'the application') await Promise.all(folders.map(trustFolder))
    else {
      const projects = Object.fromEntries(folders.map((folder) => [folder, { hasTrustDialogAccepted: true }]))
      write('home/.claude.json', JSON.stringify({ projects }))
    }
    const below = [join(root, 'downloads/plain/inside'), repository('downloads/clone'), join(root, 'home/plain')]
    expect(await Promise.all([...folders, ...below].map(isTrusted))).toEqual([true, true, true, false, false])
  },
)

test('an empty folder, as starting Claude Code leaves it, is no setting of the project', async () => {
  const project = repository('project')
  mkdirSync(join(project, '.claude/skills'), { recursive: true })
  mkdirSync(join(project, 'packages/app/.claude/skills'), { recursive: true })
  expect(await untrustedSettings(project, 'claude')).toBeUndefined()
  write('project/.mcp.json')
  expect(await untrustedSettings(project, 'claude')).toMatchObject({ settings: ['.mcp.json'] })
  write('project/.claude/skills/review/SKILL.md')
  expect(await untrustedSettings(project, 'claude')).toMatchObject({ settings: ['.claude', '.mcp.json'] })
})

test('in a folder that the user made or chose empty, what comes later is his, unless it is a clone', async () => {
  const names = ['new', 'newest', 'cloned', 'newest clone', 'full', 'unpacked/inside', 'project/inside']
  const folders = names.map((name) => join(root, name))
  repository('project')
  write('full/a.txt')
  write('unpacked/.opencode/plugin/a.js')
  for (const folder of folders) {
    mkdirSync(folder, { recursive: true })
    await trustWhenEmpty(folder)
  }
  for (const name of ['new', 'newest']) repository(name)
  write('new/CLAUDE.md')
  for (const name of ['cloned', 'newest clone'])
    execFileSync('git', ['clone', '-q', join(root, 'project'), '.'], { cwd: join(root, name) })
  for (const name of ['newest', 'newest clone']) {
    // Git keeps its journals in there then.
    mkdirSync(join(root, name, '.git/reftable'), { recursive: true })
    rmSync(join(root, name, '.git/logs'), { recursive: true, force: true })
  }
  expect(await Promise.all(folders.map(isTrusted))).toEqual([true, true, ...Array(5).fill(false)])
  expect(await isTrusted(join(root, 'project'))).toBe(false)
  await trustFolder(join(root, 'cloned'))
  expect(await isTrusted(join(root, 'cloned'))).toBe(true)
})

test('a folder of the user’s own stays his when that can’t be written down', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const folder = join(root, 'new')
  mkdirSync(folder)
  mkdirSync(yeltoPath('trusted-folders.json'), { recursive: true })
  await trustWhenEmpty(folder)
  expect(await isTrusted(folder)).toBe(false)
  expect(log).toHaveBeenCalledWith('[trust]', expect.any(Error))
})

test('answers that cannot be read now are not replaced by a new one, which holds all the same', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const [first, second] = ['one', 'two'].map((name) => repository(name)) as [string, string]
  await trustFolder(first)
  vi.mocked(readFile).mockRejectedValueOnce(Object.assign(new Error('EIO'), { code: 'EIO' }))
  await trustFolder(second)
  const written = () => JSON.parse(readFileSync(yeltoPath('trusted-folders.json'), 'utf8')).folders
  expect([written().length, await isTrusted(second)]).toEqual([1, true])
  await trustFolder(second)
  expect([written().length, await isTrusted(first)]).toEqual([2, true])
})

test('the copies of a bare repository are the project of the folder that holds them', async () => {
  const origin = repository('origin')
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root, stdio: 'pipe' })
  git('clone', '-q', '--bare', origin, 'shop/.bare')
  write('shop/.git', 'gitdir: ./.bare\n')
  git('-C', 'shop/.bare', 'worktree', 'add', '-q', '../main')
  write('shop/main/AGENTS.md')
  expect(await untrustedSettings(join(root, 'shop/main'), 'codex')).toMatchObject({ project: join(root, 'shop') })
  // Claude Code names the repository itself.
  write(
    'home/.claude.json',
    JSON.stringify({ projects: { [join(root, 'shop/.bare')]: { hasTrustDialogAccepted: true } } }),
  )
  expect(await isTrusted(join(root, 'shop/main'))).toBe(true)
})

test('settings far below the top count for the program that takes them when its agent comes there', async () => {
  const project = repository('project')
  write('project/packages/app/CLAUDE.md')
  write('project/node_modules/foreign/CLAUDE.md')
  expect(await untrustedSettings(project, 'claude')).toEqual({
    project,
    settings: ['packages/app/CLAUDE.md'],
    hasPrograms: false,
  })
  expect(await untrustedSettings(project, 'codex')).toBeUndefined()
})
