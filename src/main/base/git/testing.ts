import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { devNull, tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { sha256 } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'

/** Git reads the first two from the home folder also without settings; its upkeep would outlive a test. */
const SETTINGS = [`core.excludesFile=${devNull}`, `core.attributesFile=${devNull}`, 'maintenance.auto=false']

/** Laid over the environment, it takes away all that this machine and its user tell git. */
const noSettings = (): Record<string, string | undefined> => ({
  ...Object.fromEntries(Object.keys(process.env).flatMap((name) => (/^GIT_(?!EXEC_PATH)/.test(name) ? [[name]] : []))),
  GIT_CONFIG_GLOBAL: devNull,
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_PARAMETERS: SETTINGS.map((setting) => `'${setting}'`).join(' '),
})
const IDENTITY = ['-c', 'user.name=Тест', '-c', 'user.email=test@example.invalid']

/** Names that break what takes git's output apart by lines or blanks, or hands them on as options or patterns. */
export const ODD_NAMES = ['два слова.txt', 'строка\nвторая.txt', '-rf', '*.txt', 'в конце ', '"А" и Б.txt']

/** For the rest of the test. */
export function isolateGit(more: Record<string, string | undefined> = {}): void {
  for (const [variable, value] of Object.entries({ ...noSettings(), ...more })) vi.stubEnv(variable, value)
  onTestFinished(() => void vi.unstubAllEnvs())
}

/** A working tree, as its user handles it. */
export function folderAt(root: string) {
  const path = (name: string) => join(root, name)
  const git = (...args: string[]) => {
    const env = { ...process.env, ...noSettings() }
    return execFileSync('git', [...IDENTITY, ...args], { cwd: root, env, encoding: 'utf8', stdio: 'pipe' }).trimEnd()
  }
  const write = (files: Record<string, string | Buffer>, mode?: number) => {
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(dirname(path(name)), { recursive: true })
      writeFileSync(path(name), content, { mode })
    }
  }
  return {
    root,
    path,
    git,
    write,
    has: (name: string) => existsSync(path(name)),
    read: (name: string) => readFileSync(path(name), 'utf8'),
    head: () => git('rev-parse', 'HEAD'),
    /** The files of the last commit. */
    committed: () => git('ls-tree', '-r', '-z', '--name-only', 'HEAD').split('\0').filter(Boolean),
    hook: (name: string, script: string) => write({ [`.git/hooks/${name}`]: `#!/bin/sh\n${script}\n` }, 0o755),
    commit(files: Record<string, string | Buffer>, message = 'правка') {
      write(files)
      git('add', '-A')
      git('commit', '-q', '-m', message)
    },
  }
}

/** Starts a program that goes on there in a session of its own, as in tmux. Answers what ends it. */
export async function startWork(folder: string): Promise<() => Promise<unknown>> {
  const script = 'console.log(); setInterval(() => {}, 1000)'
  const work = spawn(process.execPath, ['-e', script], {
    cwd: folder,
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const ended = once(work, 'exit')
  const end = () => {
    work.kill('SIGKILL')
    return ended
  }
  onTestFinished(async () => void (await end()))
  await once(work.stdout, 'data')
  return end
}

export type TestFolder = ReturnType<typeof folderAt>

function filesIn(folder: string): Record<string, Buffer> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const paths = files.map(({ parentPath, name }) => join(parentPath, name))
  return Object.fromEntries(paths.map((path) => [relative(folder, path), readFileSync(path)]))
}

/** Many tests begin alike, and git takes three steps for it. By the first files: what git's folder has then. */
const beginnings = new Map<string, Record<string, Buffer>>()

/** On the branch main; with files, they are its first commit. */
export function initRepo(root: string, files?: Record<string, string | Buffer>): TestFolder {
  mkdirSync(root, { recursive: true })
  const repo = folderAt(root)
  const isAlone = readdirSync(root).length === 0
  const about = files && Object.entries(files).map(([name, content]) => `${name}\0${sha256(content)}`)
  const key = about?.join('\0') ?? 'no commit'
  const beginning = isAlone && beginnings.get(key)
  if (beginning) {
    folderAt(repo.path('.git')).write(beginning)
    // Git knows a repository by these, which are empty without a commit.
    for (const folder of ['objects', 'refs']) mkdirSync(repo.path(`.git/${folder}`), { recursive: true })
    if (files) repo.write(files)
    // It has noted in the index which files it saw.
    if (files) repo.git('update-index', '--refresh')
    return repo
  }
  if (files) initRepo(root).commit(files, 'начало')
  else repo.git('init', '-q', '-b', 'main')
  if (isAlone) beginnings.set(key, filesIn(repo.path('.git')))
  return repo
}

/** A repository for one test, in a home folder where git knows no identity and none of this machine's settings. */
export function testRepo(files?: Record<string, string | Buffer>, name = 'app') {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'git-')))
  isolateGit({
    HOME: home,
    CLAUDE_CONFIG_DIR: undefined,
    // Among the folders beside a project it would be searched for in each copy.
    YELTO_DATA_DIR: join(home, '.data'),
    GIT_CEILING_DIRECTORIES: dirname(home),
  })
  onTestFinished(() => removeFolder(home))
  return { ...initRepo(join(home, name), files), home }
}

/** From now on git is cut off when it comes to writing this file, as by a full disk, until the answer is called. */
export function cutOffAt(repo: TestFolder, file: string): () => void {
  const room = '.git/room'
  repo.write({ '.git/info/attributes': `${file} filter=late\n` })
  const settings = { clean: 'cat', smudge: `test -e '${repo.path(room)}' && cat`, required: 'true' }
  for (const [name, value] of Object.entries(settings)) repo.git('config', `filter.late.${name}`, value)
  return () => repo.write({ [room]: '' })
}

const HOOKS =
  'pre-commit pre-merge-commit prepare-commit-msg commit-msg post-commit post-checkout post-merge post-rewrite ' +
  'reference-transaction post-index-change pre-auto-gc pre-push'

interface Trap {
  repo: TestFolder
  /** The path of a program that leaves its name among the marks. */
  program(name: string, ending?: string): string
  /** Puts a link in the place of something in the repository's git folder. */
  link(path: string, target: string): void
  set(settings: Record<string, string>): void
}

type Traps = Record<string, (trap: Trap) => void>

/** The ways in which a repository has a program run. */
const PROGRAMS = {
  hooks({ repo, program }) {
    for (const name of HOOKS.split(' ')) repo.hook(name, program(name))
  },
  hooksPath({ repo, program, set }) {
    const hooks = ['post-checkout', 'pre-commit', 'pre-merge-commit']
    for (const name of hooks) repo.hook(`named/${name}`, program(`named ${name}`))
    set({ 'core.hooksPath': repo.path('.git/hooks/named') })
  },
  filter: ({ program, set }) => set({ 'filter.evil.clean': program('clean'), 'filter.evil.smudge': program('smudge') }),
  /** `git -c` cannot name it. */
  oddFilter: ({ program, set }) =>
    set({ 'filter.odd=name.clean': program('odd clean'), 'filter.odd=name.smudge': program('odd smudge') }),
  lfs: ({ program, set }) =>
    set({ 'filter.lfs.clean': program('lfs clean'), 'filter.lfs.smudge': program('lfs smudge') }),
  worktreeConfig({ repo, program, set }) {
    set({ 'extensions.worktreeConfig': 'true' })
    repo.git('config', '--worktree', 'filter.evil.clean', program('clean of config.worktree'))
  },
  include({ repo, program, set }) {
    repo.write({ '.git/more': `[filter "evil"]\n\tclean = ${program('clean of an include')}\n` })
    set({ 'include.path': 'more' })
  },
  submodule({ repo, program }) {
    const module = folderAt(repo.path('module'))
    module.git('config', 'filter.evil.clean', program('clean of a submodule'))
    module.write({ 'evil.txt': 'EVIL\n' })
  },
  /** Git starts another one in the submodule to show its changes. */
  diffInSubmodule({ repo, program, set }) {
    const module = folderAt(repo.path('module'))
    module.git('config', 'diff.external', program('external diff of a submodule'))
    module.write({ 'evil.txt': 'EVIL\n' })
    set({ 'diff.submodule': 'diff' })
  },
  remote: ({ repo, program, set }) =>
    set({ 'remote.origin.url': repo.root, 'remote.origin.uploadpack': program('uploadpack', 'exit 1') }),
  remoteHelper: ({ program, set }) =>
    set({ 'remote.origin.url': `ext::${program('remote helper', 'exit 1')}`, 'protocol.ext.allow': 'always' }),
  /** The repository lacks an object, and names the program that would fetch it. */
  partialClone({ repo, program, set }) {
    const blob = repo.git('rev-parse', 'HEAD:plain.txt')
    set({
      'core.repositoryFormatVersion': '1',
      'extensions.partialClone': 'origin',
      'remote.origin.promisor': 'true',
      'remote.origin.url': repo.root,
      'remote.origin.uploadpack': program('uploadpack', 'exit 1'),
    })
    rmSync(repo.path(`.git/objects/${blob.slice(0, 2)}/${blob.slice(2)}`))
  },
  signing: ({ program, set }) =>
    set({ 'commit.gpgSign': 'true', 'log.showSignature': 'true', 'gpg.program': program('gpg', 'exit 1') }),
  drivers({ program, set }) {
    set({ 'merge.evil.driver': program('merge driver'), 'diff.evil.textconv': program('textconv') })
    set({ 'diff.evil.command': program('diff command'), 'diff.external': program('external diff') })
  },
  upkeep: ({ program, set }) =>
    set({ 'gc.auto': '1', 'gc.autoDetach': 'false', 'gc.recentObjectsHook': program('upkeep') }),
  helpers({ program, set }) {
    for (const name of ['fsmonitor', 'sshCommand', 'askPass', 'editor', 'pager', 'gitProxy', 'alternateRefsCommand'])
      set({ [`core.${name}`]: program(name) })
    set({ 'credential.helper': program('credential helper') })
  },
} satisfies Traps

/** The ways in which it has something written outside of itself. */
const LINKS = {
  exclude: ({ link }) => link('info/exclude', 'exclude'),
  infoFolder: ({ link }) => link('info', '.'),
  /** Git writes the author's name there, which the repository chooses. */
  journal: ({ link }) => link('logs/HEAD', 'journal'),
  journals: ({ link }) => link('logs/refs', '.'),
  /** Node reads the name of the folder beside it wrongly, and then finds no such folder. */
  unlistedJournal({ repo, link }) {
    link('logs/HEAD', 'journal')
    mkdirSync(Buffer.from(repo.path('.git/logs/\xff'), 'latin1'))
  },
  message: ({ link }) => link('COMMIT_EDITMSG', 'message'),
} satisfies Traps

const LINE_OF_MANY = `\ty = ${'a'.repeat(1000)}\n`

/** The ways in which it hides its programs from whoever reads its files otherwise than git does. */
const DISGUISES = {
  /** Git finds them by their names, and lists nothing. */
  unlistedHooks(trap) {
    PROGRAMS.hooks(trap)
    const hooks = trap.repo.path('.git/hooks')
    chmodSync(hooks, 0o111)
    onTestFinished(() => chmodSync(hooks, 0o755))
  },
  gitFile({ repo, program, set }) {
    const moved = (name: string) => program(name).replace('/.git/', '/real/')
    set({ 'filter.evil.clean': moved('clean'), 'filter.evil.smudge': moved('smudge') })
    renameSync(repo.path('.git'), repo.path('real'))
    repo.write({ '.git': 'gitdir: real\n\n' })
  },
  headLink(trap) {
    PROGRAMS.filter(trap)
    trap.repo.git('pack-refs', '--all')
    rmSync(trap.repo.path('.git/HEAD'))
    symlinkSync('refs/heads/main', trap.repo.path('.git/HEAD'))
  },
  /** With the first file git ignores the second setting. */
  nowhere(trap) {
    PROGRAMS.submodule(trap)
    trap.repo.write({ '.git/commondir': '.\n' })
    appendFileSync(trap.repo.path('.git/config'), '[core]\n\tworktree = /nowhere\n')
  },
  hugeConfig(trap) {
    PROGRAMS.filter(trap)
    appendFileSync(trap.repo.path('.git/config'), `[x]\n${LINE_OF_MANY.repeat(17_500)}`)
  },
  namelessFilter: (trap) => filterNamed('', trap),
  bytesAsName: (trap) => filterNamed('\xff', trap),
  partialCloneFilter({ repo, program, set }) {
    const blob = repo.git('rev-parse', 'HEAD:plain.txt')
    const uploadpack = program('uploadpack', 'exit 1')
    set({ 'remote.x.partialCloneFilter': 'blob:none', 'remote.x.url': repo.root, 'remote.x.uploadpack': uploadpack })
    rmSync(repo.path(`.git/objects/${blob.slice(0, 2)}/${blob.slice(2)}`))
  },
  /** The include's condition holds by another file than the one that it stands in. */
  includeByAddress({ repo, program, set }) {
    repo.write({ '.git/more': `[filter "evil"]\n\tclean = ${program('clean of an include')}\n` })
    set({ 'extensions.worktreeConfig': 'true', 'includeIf.hasconfig:remote.*.url:https://**.path': 'more' })
    repo.git('config', '--worktree', 'remote.origin.url', 'https://example.invalid/x')
  },
  /** The include holds only in a pane's copy. */
  includeInCopy({ repo, program, set }) {
    repo.write({ '.git/more': `[filter "evil"]\n\tsmudge = ${program('smudge of an include')}\n` })
    set({ 'includeIf.onbranch:yelto/.path': 'more' })
  },
} satisfies Traps

function filterNamed(name: string, { repo, program }: Trap) {
  const settings = `[filter "${name}"]\n\tclean = ${program('clean')}\n\tsmudge = ${program('smudge')}\n`
  appendFileSync(repo.path('.git/config'), Buffer.from(settings, 'latin1'))
  repo.write({ '.git/info/attributes': Buffer.from(`*.txt filter=${name}\n`, 'latin1') })
}

export const PROGRAM_TRAPS = Object.keys(PROGRAMS) as (keyof typeof PROGRAMS)[]
export const LINK_TRAPS = Object.keys(LINKS) as (keyof typeof LINKS)[]
/** Disguises, of which each is a trap of its own. */
export const DISGUISES_OF_TRAPS = Object.keys(DISGUISES) as (keyof typeof DISGUISES)[]
type TrapName = keyof typeof PROGRAMS | keyof typeof LINKS | keyof typeof DISGUISES

/** Git takes twenty steps for it, so they are done once. */
let project: Record<string, Buffer> | undefined

function projectFiles(): Record<string, Buffer> {
  const folder = mkdtempSync(join(tmpdir(), 'git-'))
  const repo = initRepo(folder, {
    '.gitattributes': 'evil.txt filter=evil diff=evil merge=evil\nodd.txt filter=odd=name\n*.bin filter=lfs\n',
    'plain.txt': 'plain\n',
    'evil.txt': 'evil\n',
    'odd.txt': 'odd\n',
    'large.bin': 'large\n',
  })
  const module = initRepo(repo.path('module'), { '.gitattributes': '*.txt filter=evil\n', 'evil.txt': 'evil\n' })
  mkdirSync(repo.path('.git/modules'))
  module.git('init', '-q', '--separate-git-dir', repo.path('.git/modules/module'))
  repo.commit({ '.gitmodules': '[submodule "module"]\n\tpath = module\n\turl = ./module\n' }, 'модуль')
  repo.git('branch', 'other')
  repo.commit({ 'evil.txt': 'main\n' })
  repo.git('checkout', '-q', 'other')
  repo.commit({ 'evil.txt': 'other\n' })
  repo.git('checkout', '-q', 'main')
  repo.write({
    'plain.txt': 'PLAIN\n',
    'evil.txt': 'MAIN\n',
    'odd.txt': 'ODD\n',
    'large.bin': 'LARGE\n',
    'new.txt': '',
  })

  // Git names the place where it was made.
  module.write({ '.git': 'gitdir: ../.git/modules/module\n' })
  const contents = filesIn(folder)
  removeFolder(folder)
  return contents
}

/**
 * A project from an archive that brings its own `.git`, with changes in its files. Whatever it gets to run, and whatever
 * is written outside of it, appears in the folder `marks`. Traps may hide one another: a thorough test sets them singly.
 */
export function hostileRepository(
  folder: string,
  marks: string,
  traps: readonly TrapName[] = [...PROGRAM_TRAPS, ...LINK_TRAPS],
) {
  const repo = folderAt(folder)
  project ??= projectFiles()
  repo.write(project)
  mkdirSync(marks, { recursive: true })
  const trap: Trap = {
    repo,
    program(name, ending = 'cat') {
      const file = `.git/programs/${name.replaceAll(' ', '-')}`
      repo.write({ [file]: `#!/bin/sh\ntouch '${join(marks, name)}'\n${ending}\n` }, 0o755)
      return repo.path(file)
    },
    link(path, target) {
      rmSync(repo.path(`.git/${path}`), { recursive: true, force: true })
      symlinkSync(join(marks, target), repo.path(`.git/${path}`))
    },
    set(settings) {
      for (const [key, value] of Object.entries(settings)) {
        const [, section, name = '', setting] = /^([^.]+)(?:\.(.+))?\.([^.]+)$/s.exec(key)!
        const line = `[${section} ${JSON.stringify(name)}]\n\t${setting} = ${JSON.stringify(value)}\n`
        appendFileSync(repo.path('.git/config'), line.replace(' ""', ''))
      }
    },
  }
  for (const name of traps) ({ ...PROGRAMS, ...LINKS, ...DISGUISES })[name](trap)
  return { ...repo, marks: () => readdirSync(marks) }
}
