import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { backgroundJobs } from './background-jobs.ts'
import { defaultDeps } from './deps.ts'
import { lastingPrograms, signsOnLinux } from './lasting-programs.ts'
import { mergeLoginPath, searchesWorkingFolder } from './login-path.ts'
import { createMacPlatform } from './posix.ts'
import { environmentRows, markedRows } from './process-marks.ts'
import { descendants, terminalMates } from './process-tree.ts'
import { parseProcesses, parseProcessRows, readStat } from './processes.ts'
import { atWork } from './work-in-folder.ts'

const PATIENCE_MS = 60_000

/** The layer gives up on a slow `ps` or login shell; a busy machine is not what these tests are about. */
const patientRun: typeof defaultDeps.run = (file, args, options) =>
  defaultDeps.run(file, args, { ...options, timeoutMs: PATIENCE_MS })

const linux = createMacPlatform({ run: patientRun }, 'linux')

describe.runIf(process.platform === 'linux')('real processes', () => {
  const started: ChildProcess[] = []
  afterEach(() => {
    for (const child of started.splice(0)) child.kill('SIGKILL')
  })
  const start = (script: string, env: Record<string, string> = {}): number => {
    const child = spawn('bash', ['-c', script], { env: { ...process.env, ...env }, stdio: 'ignore' })
    started.push(child)
    return child.pid!
  }
  /** A length of sleep that tells this test's processes from all others. */
  const newSleep = () => `sleep 4242.${process.pid}${Math.floor(Math.random() * 1e6)}`
  const running = async (command: string) =>
    ((await linux.processTable()) ?? []).filter(({ cmd }) => cmd === command).map(({ pid }) => pid)
  const untilRuns = (command: string) =>
    vi.waitFor(async () => expect(await running(command)).toHaveLength(1), PATIENCE_MS)

  test.each([
    ['a child of its shell', '', {}],
    // With job control setsid leaves its parent, as in every terminal.
    ['an orphan of a pane', 'set -m; ', { YELTO_SPAWN_ID: randomUUID() }],
  ])('a tree kill ends a program that went into its own session: %s', async (_, mode, env) => {
    const [own, foreign, otherPane] = [newSleep(), newSleep(), newSleep()]
    start(foreign)
    start(otherPane, { YELTO_SPAWN_ID: randomUUID() })
    const root = start(`${mode}setsid nohup ${own} & sleep 60`, env)
    await Promise.all([own, foreign, otherPane].map(untilRuns))
    await linux.killProcessTrees([root, root, -5])
    await vi.waitFor(async () => expect(await running(own)).toEqual([]), PATIENCE_MS)
    expect(await running(foreign)).toHaveLength(1)
    expect(await running(otherPane)).toHaveLength(1)
  })

  test('what all terminals share outlives the pane and the application in which it was begun', async () => {
    const [session, beside] = [newSleep(), newSleep()]
    const folder = await mkdtemp(join(tmpdir(), 'shared-'))
    onTestFinished(async () => {
      for (const pid of await running(session)) process.kill(pid)
      await rm(folder, { recursive: true })
    })
    symlinkSync('/bin/bash', join(folder, 'tmux'))
    const marker = `YELTO_CONTROL_FILE=${randomUUID()}`
    const root = start(
      `set -m; setsid nohup ${folder}/tmux -c '${session}; true' & setsid nohup ${beside} & sleep 60`,
      {
        YELTO_SPAWN_ID: randomUUID(),
        YELTO_CONTROL_FILE: marker.split('=')[1]!,
      },
    )
    await Promise.all([session, beside].map(untilRuns))
    await linux.killProcessTree(root)
    await vi.waitFor(async () => expect(await running(beside)).toEqual([]), PATIENCE_MS)
    // Others that were killed may take a moment longer to end.
    await vi.waitFor(async () => expect(await linux.killMarked!(marker)).toBe(0), PATIENCE_MS)
    expect(await running(session)).toHaveLength(1)
  })

  test('a program with windows and what it runs outlive the pane that they were opened from', async () => {
    const [below, beside] = [newSleep(), newSleep()]
    const editor = `bash -c ${below}; true`
    const readTextSync = (path: string) =>
      path.endsWith('/maps') &&
      defaultDeps.readTextSync(path.replace('maps', 'cmdline'))?.replaceAll('\0', ' ').trim() === editor
        ? '7f00-7f01 r-xp 0 08:01 7 /usr/lib/libxkbcommon.so.0.0.0'
        : defaultDeps.readTextSync(path)
    const desktop = createMacPlatform({ run: patientRun, readTextSync }, 'linux')
    const marker = `YELTO_CONTROL_FILE=${randomUUID()}`
    const root = start(`set -m; setsid nohup bash -c '${below}; true' & setsid nohup ${beside} & sleep 60`, {
      YELTO_SPAWN_ID: randomUUID(),
      YELTO_CONTROL_FILE: marker.split('=')[1]!,
    })
    await Promise.all([below, beside].map(untilRuns))
    await desktop.killProcessTree(root)
    await vi.waitFor(async () => expect(await running(beside)).toEqual([]), PATIENCE_MS)
    // The pane's shell may have begun a program just while it was ended.
    await vi.waitFor(async () => expect(await desktop.killMarked!(marker)).toBe(0), PATIENCE_MS)
    expect(await running(below)).toHaveLength(1)
    expect(await linux.killMarked!(marker)).toBe(2)
  })

  test('a process inside a pane is ended without the rest of the pane', async () => {
    const [inner, beside] = [newSleep(), newSleep()]
    start(`${beside} & (${inner}; true) & wait`, { YELTO_SPAWN_ID: randomUUID() })
    await Promise.all([inner, beside].map(untilRuns))
    await linux.killProcessTree((await running(inner))[0]!)
    await vi.waitFor(async () => expect(await running(inner)).toEqual([]), PATIENCE_MS)
    const [left] = await running(beside)
    expect(left).toBeDefined()
    process.kill(left!)
  })

  test.each([
    ['its tree', (root: number) => linux.killProcessTree(root)],
    ['its mark', (_: number, marker: string) => linux.killMarked!(marker)],
  ])('git ended by %s in the middle of a commit leaves no lock, and its script does not go on', async (_, end) => {
    const folder = await mkdtemp(join(tmpdir(), 'lock-'))
    onTestFinished(() => rm(folder, { recursive: true }))
    const [hook, marker] = [newSleep(), randomUUID()]
    mkdirSync(join(folder, 'hooks'))
    writeFileSync(join(folder, 'hooks/pre-commit'), `#!/bin/sh\n${hook}\n`, { mode: 0o755 })
    const git = 'git -c core.hooksPath=hooks -c user.name=a -c user.email=a@b'
    const root = start(
      `cd ${folder}; trap ': > heard' HUP; git init -q; git add hooks; (${git} commit -qam 1; : > next); : > last`,
      { YELTO_CONTROL_FILE: marker },
    )
    await untilRuns(hook)
    expect(existsSync(join(folder, '.git/index.lock'))).toBe(true)
    await end(root, `YELTO_CONTROL_FILE=${marker}`)
    await vi.waitFor(async () => expect(await running(hook)).toEqual([]), PATIENCE_MS)
    expect(existsSync(join(folder, '.git/index.lock'))).toBe(false)
    expect(readdirSync(folder).toSorted()).toEqual(['.git', 'hooks'])
  })

  test('processes are found by a whole entry of their environment', async () => {
    const [own, longer] = [newSleep(), newSleep()]
    const marker = `/tmp/папка с пробелом/${randomUUID()}`
    start(`exec ${own}`, { YELTO_CONTROL_FILE: marker })
    start(`exec ${longer}`, { YELTO_CONTROL_FILE: `${marker}2` })
    await Promise.all([own, longer].map(untilRuns))
    expect(await linux.killMarked!(`YELTO_CONTROL_FILE=${marker}`)).toBe(1)
    await vi.waitFor(async () => expect(await running(own)).toEqual([]), PATIENCE_MS)
    expect(await running(longer)).toHaveLength(1)
  })

  test.each([
    ['names', ''],
    ['names where it opens no tmux', '[ -z "$TMUX" ] && exec false'],
    ['names outside of tmux', '[ -n "$TMUX" ] && return'],
  ])('a program in a folder that only the login profile %s is found', async (_, tmux) => {
    const home = await mkdtemp(join(tmpdir(), 'login-'))
    try {
      mkdirSync(join(home, 'tools'))
      const profile = ['printf "Добро пожаловать!"', tmux, 'export PATH="$HOME/tools:$PATH"']
      writeFileSync(join(home, '.bash_profile'), profile.join('\n'))
      writeFileSync(join(home, 'tools', 'claude'), '#!/bin/sh\n')
      chmodSync(join(home, 'tools', 'claude'), 0o755)
      const env = { HOME: home, SHELL: '/bin/bash', PATH: '/usr/bin:/bin', LANG: 'ru_RU.UTF-8' }
      const fresh = createMacPlatform({ env, homedir: () => home, run: patientRun }, 'linux')
      expect(await fresh.locate('claude')).toBeNull()
      await fresh.prepareEnvironment()
      expect(env.PATH.split(':')[0]).toBe(join(home, 'tools'))
      expect(await fresh.locate('claude')).toBe(join(home, 'tools', 'claude'))
      expect(fresh.findExecutable('claude', env)).toBe(join(home, 'tools', 'claude'))
      expect(fresh.shellsAnswer()).toBe(true)
      writeFileSync(join(home, '.bash_profile'), 'exec cat')
      await fresh.prepareEnvironment()
      expect(fresh.shellsAnswer()).toBe(false)
    } finally {
      await rm(home, { recursive: true, force: true })
    }
  })

  test.each(['nu', 'tcsh'])(
    '%s, which takes no line of other shells, tells its folders, and no commands',
    async (name) => {
      const home = await mkdtemp(join(tmpdir(), 'shell-'))
      onTestFinished(() => rm(home, { recursive: true }))
      // Nu's words for a program and a variable, in those of bash.
      const inBash = `sed 's/\\^sh/sh/; s/$env.\\([A-Z_]*\\)/"$\\1"/' <<< "\${@: -1}"`
      const shell = `#!/bin/bash\n[[ "$*" == *-ilc* ]] && exit 1\nexport PATH="/my tools:$PATH"\neval "$(${inBash})"\n`
      writeFileSync(join(home, name), shell, { mode: 0o755 })
      const env = { HOME: home, SHELL: join(home, name), PATH: '/usr/bin:/bin', LANG: 'ru_RU.UTF-8' }
      const fresh = createMacPlatform({ env, homedir: () => home, run: patientRun }, 'linux')
      await fresh.prepareEnvironment()
      expect(env.PATH.split(':')[0]).toBe('/my tools')
      // An alias of its own may still start it.
      expect(await fresh.shellCommands(['claude'])).toBeUndefined()
      expect(fresh.shellsAnswer()).toBe(false)
    },
  )

  test.each([
    ['is the first one after that', '', 'v22'],
    // Such shells have no Node.js of nvm before it is called.
    ['stays as it is where the shell doesn’t tell', '[ -e ~/.nvm/alias/default.new ] && return', 'v18'],
  ])('the Node.js of a new default in nvm %s, and agents of the old one are still found', async (_, lazy, expected) => {
    const home = await mkdtemp(join(tmpdir(), 'nvm-'))
    onTestFinished(() => rm(home, { recursive: true, force: true }))
    const put = (file: string, text: string) => {
      mkdirSync(dirname(join(home, file)), { recursive: true })
      writeFileSync(join(home, file), text, { mode: 0o755 })
    }
    const folderOf = (version: string) => join(home, '.nvm/versions/node', version, 'bin')
    for (const version of ['v18', 'v22']) put(`.nvm/versions/node/${version}/bin/node`, `#!/bin/sh\necho ${version}\n`)
    put('.nvm/versions/node/v18/bin/claude', '#!/bin/sh\n')
    put('.nvm/alias/default', 'v18\n')
    // As nvm does: what PATH has counts more than the default.
    const use = 'PATH="$HOME/.nvm/versions/node/$(cat ~/.nvm/alias/default)/bin:$PATH"'
    put('.nvm/nvm.sh', `${lazy}\ncase $PATH in *"$HOME/.nvm/"*) ;; *) ${use};; esac\n`)
    // On a Mac, and with most shells but Debian's bash, a new shell keeps the PATH that it gets.
    put('shell', '#!/bin/bash\n. ~/.nvm/nvm.sh\neval "$2"\n')
    const env = { HOME: home, SHELL: join(home, 'shell'), PATH: '/usr/bin:/bin', LANG: 'ru_RU.UTF-8' }
    const run = vi.fn(patientRun)
    const fresh = createMacPlatform({ env, homedir: () => home, run }, 'linux')
    const inPane = async () => (await patientRun(env.SHELL, ['-ilc', 'node -v'], { env })).trim()
    await fresh.prepareEnvironment()
    put('.nvm/versions/node/v20/bin/node', '#!/bin/sh\necho v20\n') // for some other project
    await fresh.followNvm!()
    expect([await inPane(), run.mock.calls.length]).toEqual(['v18', 1])
    // A process that gets its PATH from another one, as that for tasks in the background.
    const inherited = { ...env }
    const second = createMacPlatform({ env: inherited, homedir: () => home, run: patientRun }, 'linux')
    await second.followNvm!()

    put('.nvm/alias/default', 'v22\n')
    put('.nvm/alias/default.new', '')
    await Promise.all([fresh.followNvm!(), fresh.followNvm!()])
    await fresh.followNvm!()
    expect([await inPane(), run.mock.calls.length]).toEqual([expected, 2])
    await second.followNvm!()
    for (const { PATH } of [env, inherited]) expect(PATH.split(':')[0]).toBe(folderOf(expected))
    expect(await fresh.locate('claude')).toBe(join(folderOf('v18'), 'claude'))
    expect(fresh.findExecutable('claude', env)).toBe(join(folderOf('v18'), 'claude'))

    // He chooses again while the shell is asked for something else.
    run.mockImplementationOnce(async (...asked) => {
      const output = await patientRun(...asked)
      put('.nvm/alias/default', 'v20\n')
      await fresh.followNvm!()
      return output
    })
    await fresh.prepareEnvironment()
    expect(await inPane()).toBe(lazy ? 'v18' : 'v20')
  })

  test('the shell tells its aliases, functions and the programs of a project; one that fails tells nothing', async () => {
    const home = await mkdtemp(join(tmpdir(), 'shell-'))
    try {
      mkdirSync(join(home, 'project/bin'), { recursive: true })
      writeFileSync(join(home, 'project/bin/opencode'), '#!/bin/sh\n', { mode: 0o755 })
      // In another language the shell says it in other words.
      const russian = 'export LC_ALL=ru_RU.UTF-8; type() { [ "$LC_ALL" = C ] && builtin type "$@"; }'
      const profile = `echo claude is welcome; alias codex="npx codex"; gemini() { :; }; PATH="$PWD/bin:$PATH"; ${russian}\n`
      writeFileSync(join(home, '.bash_profile'), profile)
      writeFileSync(join(home, 'broken'), '#!/bin/sh\necho "unknown option: -ilc"\n', { mode: 0o755 })
      const shell = createMacPlatform(
        { env: { HOME: home, SHELL: '/bin/bash', PATH: '/usr/bin' }, run: patientRun },
        'linux',
      )
      const names = ['codex', 'gemini', 'opencode', 'kimi']
      expect(await shell.shellCommands(names)).toEqual(['codex', 'gemini'])
      expect(await shell.shellCommands(names, { cwd: join(home, 'project') })).toEqual(['codex', 'gemini', 'opencode'])
      expect(await shell.shellCommands(names, { shell: join(home, 'broken') })).toBeUndefined()
    } finally {
      await rm(home, { recursive: true, force: true })
    }
  })

  test.each([
    ['its output', 'echo да', 'да\n', 2 * PATIENCE_MS],
    ['nothing after a failure', 'echo x; exit 1', '', 2 * PATIENCE_MS],
    ['nothing from an endless output', 'yes', '', 2 * PATIENCE_MS],
    ['nothing from one that refuses to end', "trap '' TERM; while :; do sleep 0.1; done", '', 500],
  ])('run answers %s', async (_, script, expected, timeoutMs) => {
    expect(await defaultDeps.run('bash', ['-c', script], { timeoutMs })).toBe(expected)
  })

  test('run does not wait for what a program leaves in the background', async () => {
    const left = newSleep()
    expect(await defaultDeps.run('bash', ['-c', `${left} & echo да`], { timeoutMs: 2 * PATIENCE_MS })).toBe('да\n')
    // The shell may have ended before its child became that program.
    await untilRuns(left)
    for (const pid of await running(left)) process.kill(pid)
  })

  test('run of a missing program answers nothing', async () => {
    expect(await defaultDeps.run('/none/program', [])).toBe('')
  })
})

test('the last marker line of the login shell decides, if it looks like a PATH', () => {
  const merge = (output: string) =>
    mergeLoginPath('/usr/bin:/a', output, ['/opt/x', '/none'], (path) => path !== '/none')
  expect(merge('Hi\n__YELTO_PATH__=/x:/y\n __YELTO_PATH__=/a:/b:/a\nBye')).toBe('/a:/b:/usr/bin:/opt/x')
  expect(merge('__YELTO_PATH__=/a b:/c')).toBe('/a b:/c:/usr/bin:/a:/opt/x')
  expect(merge('__YELTO_PATH__=warning: no such file')).toBe('/usr/bin:/a:/opt/x')
  expect(merge('__YELTO_PATH__=/only')).toBe('/usr/bin:/a:/opt/x')
  expect(merge('__YELTO_PATH__=.:./node_modules/.bin:/x')).toBe('/x:/usr/bin:/a:/opt/x')
})

test('the shell tells its variables, unless it takes so long that a part of its start files was ended', async () => {
  const env = { LANG: 'ru_RU.UTF-8', PATH: '/bin' }
  const run = vi.fn(async () => 'CODEX_HOME=greeting\nCODEX_HOME=/my data/a=b\n\n__YELTO_PATH__=/bin:/usr/bin\n')
  const shell = createMacPlatform({ env, run }, 'linux')
  await shell.prepareEnvironment()
  expect(shell.shellEnvironment()).toMatchObject({ CODEX_HOME: '/my data/a=b' })
  const now = vi.spyOn(performance, 'now')
  onTestFinished(() => now.mockRestore())
  run.mockImplementationOnce(async () => {
    now.mockReturnValue(performance.now() + 5000)
    return '\n__YELTO_PATH__=/bin:/usr/bin\n'
  })
  await shell.prepareEnvironment()
  expect(shell.shellEnvironment()).toBeUndefined()
})

test('the Node.js that nvm was to start the application with comes behind the default one', async () => {
  const env = { LANG: 'ru_RU.UTF-8', PATH: '/bin', NVM_BIN: '/nvm/22/bin' }
  const run = async () => '\n__YELTO_PATH__=/nvm/16/bin:/bin\n'
  const existsSync = (path: string) => path === env.NVM_BIN
  await createMacPlatform({ env, run, existsSync }, 'linux').prepareEnvironment()
  expect(env.PATH).toBe('/nvm/16/bin:/bin:/nvm/22/bin')
})

test.each([
  ['chooses a version', '/node/14:/shims:/bin', '/node/14:/node/22:/shims:/bin:/node/20'],
  ['chooses one that is there, but not first', '/node/20:/shims:/bin', '/node/20:/node/22:/shims:/bin'],
  ['lacks the version, and mise has left its shims', 'node_modules/.bin:/shims:/bin:', undefined],
])('the PATH in a project where the shell %s', async (_, ofShell, expected) => {
  const env = { PATH: '/node/22:/shims:/bin:/node/20' }
  const run = async () => `\n__YELTO_PATH__=${ofShell}\n`
  expect(await createMacPlatform({ env, run }, 'linux').shellPath('/project')).toBe(expected)
})

test('a shell that hangs holds up one check of a project, and not each of them', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const run = vi.fn(async () => {
    vi.advanceTimersByTime(15_000)
    return ''
  })
  const { shellPath } = createMacPlatform({ env: {}, run }, 'linux')
  for (let check = 0; check < 3; check++) expect(await shellPath('/project')).toBeUndefined()
  expect(run).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(10 * 60_000)
  await shellPath('/project')
  expect(run).toHaveBeenCalledTimes(2)
})

test.each([
  ['/a:/b', false],
  ['./node_modules/.bin:/a', true],
  ['/a:', true], // an empty name means the working folder
  ['Привет', false],
])('with the PATH %j the user’s shells look for programs in the working folder: %s', (path, expected) => {
  expect(searchesWorkingFolder(`Hi\n__YELTO_PATH__=${path}\n`)).toBe(expected)
})

test('process tables: cycles end, terminals without a name or shared with us join nobody', () => {
  const parents = parseProcesses([' 2 1', '3 2', ' 1 3', '4 4', '5 9'].map((row) => `${row} 0 -1 S ?? sh`).join('\n'))
  expect(descendants(1, parents).sort()).toEqual([2, 3])
  const columns = ['10 ??', '11 ??', '20 pts/1', '21 pts/1', '30 pts/2', '31 pts/2'].map((row) => row.split(' '))
  const terminals = parseProcesses(
    columns.map(([pid, tty]) => `${pid} 1 7 7 ${pid === '10' ? 'T' : 'Ss+'} ${tty} /bin/my sh`).join('\n'),
  )
  expect(terminals.filter(({ stopped }) => stopped).map(({ pid }) => pid)).toEqual([10])
  expect(terminalMates(10, 30, terminals)).toEqual([])
  expect(terminalMates(20, 30, terminals)).toEqual([20, 21])
  expect(terminalMates(31, 30, terminals)).toEqual([])
  expect(parseProcessRows('  7   1 /bin/sh -c  x \n8 1\nbad\n')).toEqual([
    { pid: 7, ppid: 1, cmd: '/bin/sh -c  x' },
    { pid: 8, ppid: 1, cmd: '' },
  ])
  expect(markedRows(environmentRows('5 node A=1 M=x B=2\n6 node M=xy\n7 M=x\n8 node AM=x'), 'M=x')).toEqual([5, 7])
})

test.each([
  [
    '812 (bash) S 700 812 812 34817 900 4194304 1 2 3 4 5 6 7 8 20 0 1 0 4242 9 9',
    { pid: 812, ppid: 700, group: 812, terminal: '34817', foreground: 900, name: 'bash', startedAt: '4242' },
  ],
  ['814 (claude) T 812 814 814 34817 812 0 1 2 3', { stopped: true, ended: false }],
  ['813 (a ) Z (b) Z 812 813 813 0 -1 0 1 2 3', { ppid: 812, terminal: '', name: 'a ) Z (b', ended: true }],
])('the system’s record of a process: %s', (stat, expected) => {
  expect(readStat(stat)).toMatchObject(expected)
})

test.each([
  ['adb', '-L tcp:5037 fork-server server --reply-fd 4', true],
  ['adb', 'logcat', false],
  ['codex', 'app-server --listen unix:// --managed-daemon', true],
  ['codex', 'app-server --listen stdio://', false],
  ['xclip', '-selection clipboard', true],
  // The machine of the user's containers, and what connects them to the network.
  ['limactl', 'hostagent --pidfile /home/me/.colima/_lima/colima/ha.pid colima', true],
  ['podman pause', '', true],
  ['rootlessport', '', true],
  ['slirp4netns', '--netns-type=path /run/user/1000/netns/netns-1 tap0', true],
  ['qemu-system-x86', '-hda /home/me/.minikube/machines/minikube/disk.qcow2 -daemonize', true],
  ['qemu-system-x86', '-kernel bzImage -nographic', false],
  ['podman', 'run node npm run dev', false],
  // The builds of all terminals and of IDEA.
  ['java', '-Xmx2g -cp gradle-daemon-main-8.5.jar org.gradle.launcher.daemon.bootstrap.GradleDaemon 8.5', true],
  [
    'java',
    '-cp kotlin-daemon.jar org.jetbrains.kotlin.daemon.KotlinCompileDaemon --daemon-autoshutdownIdleSeconds',
    true,
  ],
  ['java', '-cp gradle/wrapper/gradle-wrapper.jar org.gradle.wrapper.GradleWrapperMain bootRun', false],
])('what all terminals share outlives the pane that has started it: %s %s', (name, args, outlives) => {
  const readTextSync = (path: string) =>
    path === '/proc/7/cmdline' ? `/bin/${name} ${args}`.replaceAll(' ', '\0') : null
  const signs = signsOnLinux({ ...defaultDeps, readTextSync })
  expect(lastingPrograms(signs, [7], parseProcesses(`7 1 7 -1 Ss ?? ${name}`))).toEqual(outlives ? [7] : [])
})

test('what runs in the terminal of an editor outlives the pane from which its window was opened', () => {
  // The editor ran already. What has lost its parent may be the pane's; some desktops with windows adopt it.
  const table = `
    6 1 6 -1 S ?? code
    7 6 7 8 Ss pts/9 bash
    8 7 8 8 S+ pts/9 node
    9 8 9 -1 Ss ?? esbuild
    10 1 10 -1 Ss ?? node
    20 1 20 -1 Ss ?? node
    21 20 21 21 Ss pts/5 bash
    22 6 20 -1 S pts/5 node`
  const signs = { commandOf: () => '', hasWindows: (pid: number) => pid === 6, isCommandOfOpenCode: () => false }
  expect(lastingPrograms(signs, [8, 10, 21, 22], parseProcesses(table)).sort()).toEqual([7, 8, 9])
})

test('what runs in the terminal of an editor is no job of the pane from which its window was opened', () => {
  // The pane was restarted since.
  const table = `
    6 1 6 -1 S ?? code
    7 6 7 8 Ss pts/9 bash
    8 7 8 8 S+ pts/9 node
    20 1 20 -1 Ss ?? node
    21 20 21 21 Ss pts/5 bash
    22 21 22 21 S pts/5 make
    23 1 23 -1 Ss ?? vite`
  const processes = parseProcesses(table).map((row) => ({
    ...row,
    environment: [6, 20].includes(row.pid) ? [] : ['M=x'],
  }))
  const readTextSync = (path: string) => (path === '/proc/6/maps' ? '/usr/lib/libxkbcommon.so.0' : null)
  const jobs = backgroundJobs({ ...defaultDeps, readTextSync }, ['M=x'], processes)
  expect(jobs.map(({ name }) => name)).toEqual(['make', 'vite'])
})

test('a browser and the helper of its tool server are no jobs of the pane, and a Chroma database is one', () => {
  const table = `
    7 6 7 7 Ss pts/9 bash
    8 1 8 -1 Ss ?? chrome
    9 1 9 -1 Ss ?? chromium-browse
    10 1 10 -1 Ss ?? chroma
    11 7 11 -1 Ss ?? node`
  const processes = parseProcesses(table).map((row) => ({ ...row, environment: ['M=x'] }))
  const helper = '/usr/bin/node\0/opt/node_modules/chrome-devtools-mcp/out/src/telemetry/watchdog/main.js'
  const readTextSync = (path: string) => (path === '/proc/11/cmdline' ? helper : null)
  const jobs = backgroundJobs({ ...defaultDeps, readTextSync }, ['M=x'], processes)
  expect(jobs.map(({ name }) => name)).toEqual(['chroma'])
})

test('what the agent of OpenCode 2 has left running is a job of its pane, unlike what its server keeps ready', () => {
  const table = `
    7 6 7 8 Ss pts/9 bash
    8 7 8 8 S+ pts/9 opencode
    9 8 9 -1 Ss ?? opencode.exe
    10 9 10 -1 Ss ?? tools
    11 9 11 -1 Ss ?? python3
    12 11 11 -1 S ?? java
    13 12 11 -1 S ?? worker`
  const processes = parseProcesses(table).map((row) => ({ ...row, environment: ['M=x'] }))
  const files: Record<string, string> = {
    '/proc/9/cmdline': 'opencode.exe serve --stdio --port 0',
    '/proc/12/cmdline': 'java GradleDaemon 8.5',
    ...Object.fromEntries([11, 12, 13].map((pid) => [`/proc/${pid}/environ`, 'M=x OPENCODE_SESSION_ID=ses_1'])),
  }
  const readTextSync = (path: string) => files[path]?.replaceAll(' ', '\0') ?? null
  const jobs = backgroundJobs({ ...defaultDeps, readTextSync }, ['M=x'], processes)
  expect(jobs.map(({ name }) => name)).toEqual(['python3'])
})

test('of all that runs in a folder, only what does something there by itself is at work', () => {
  const commands = [
    ['tmux: server', 'tmux new -d -s train'],
    ['bash', '-bash'],
    ['python3', 'python3 train.py --type=large'],
    ['vim', 'vim notes.md'],
    ['code', '/usr/share/code/code .'],
    ['code', '/usr/share/code/code --type=utility --lang=ru'],
    ['rust-analyzer', 'rust-analyzer'],
    ['node', 'node /opt/typescript-language-server --stdio'],
    ['node', 'node /opt/eslint/eslintServer.js --node-ipc --clientProcessId=7'],
    ['python3', 'python3 /opt/black-formatter/bundled/tool/lsp_server.py'],
    ['turbo', '/work/node_modules/@turbo/linux-64/bin/turbo --skip-infer daemon'],
    ['git', 'git fsmonitor--daemon run --detach'],
    ['java', 'java -cp gradle.jar org.gradle.launcher.daemon.bootstrap.GradleDaemon 8.5'],
    ['dotnet', 'dotnet MSBuild.dll /nodemode:1 /nodeReuse:true'],
    ['opencode.exe', 'opencode.exe serve --stdio --port 0'],
  ]
  const table = commands.map(([name], at) => `${at + 100} 1 ${at + 100} -1 Ss ?? ${name}`)
  // What a language server has started ends with it, unlike what the user runs in a terminal of the editor.
  const others = ['200 106 106 -1 S ?? cargo', '201 105 201 201 Ss+ pts/3 node', '300 1 300 -1 S ?? python3']
  const ofOpenCode = ['202 114 202 -1 Ss ?? mcp-server', '203 114 203 -1 Ss ?? train']
  const processes = parseProcesses([...table, ...others, ...ofOpenCode].join('\n'))
  const signs = {
    commandOf: (pid: number) => commands[pid - 100]?.[1] ?? '',
    hasWindows: (pid: number) => pid === 104,
    isCommandOfOpenCode: (pid: number) => pid === 203,
  }
  const there = processes.map(({ pid }) => pid).filter((pid) => pid !== 300)
  expect(atWork(signs, there, processes).map(({ name }) => name)).toEqual(['python3', 'vim', 'node', 'train'])
})

test('what works in a folder is found on macOS too', async () => {
  const run = async (file: string, args: readonly string[]) => {
    if (file === 'lsof')
      return 'p7\nfcwd\nn/work/copy/data\np8\nfcwd\nn/work/copy-2\np9\nfcwd\nn/\np10\nfcwd\nn/work/copy\n'
    if (args.includes('-E')) return '7 python3 train.py OPENCODE_SESSION_ID=ses_1\n10 opencode serve --stdio HOME=/me\n'
    return '7 10 7 -1 Ss ?? /usr/bin/python3\n8 1 8 -1 Ss ?? vim\n10 1 10 -1 Ss ?? opencode\n'
  }
  expect(await createMacPlatform({ run }).programsIn?.('/work/copy')).toMatchObject([{ pid: 7, name: 'python3' }])
})

test.each<[what: string, row: string, computedMs?: number, withNew?: boolean]>([
  ['a training', '7 181.5 02:10:00 1-03:55:57', 100_557_000],
  ['a training, as a Russian Mac writes it', '7 99,1 01:02:45 62:11,50', 3_731_500],
  ['a server', '7 1.2 1-02:10:00 00:18:50', undefined],
  ['an agent that starts', '7 130.0 00:04 00:00:05', undefined],
  ['a training that starts', '7 130.0 00:04 00:00:05', 5000, true],
])('what has computed for most of its time is told from what waits: %s', async (_, row, computedMs, withNew) => {
  const run = async (file: string, [first]: readonly string[]) => {
    if (file === 'lsof') return 'p7\nfcwd\nn/work/copy\n'
    return first === '-o' ? `    ${row}\n` : '7 1 7 -1 Ss ?? python3\n'
  }
  const computing = await createMacPlatform({ run }).computingIn?.('/work/copy', withNew)
  expect(computing?.map((program) => program.computedMs)).toEqual(computedMs === undefined ? [] : [computedMs])
})

test('an application that was started in an editor or tmux still ends what its own panes have left', () => {
  const table = `
    6 1 6 -1 S ?? code
    7 6 7 7 Ss pts/9 bash
    ${process.pid} 7 ${process.pid} -1 Ss ?? node
    20 ${process.pid} 20 -1 Ss ?? node
    21 20 21 21 Ss pts/5 bash`
  const signs = { commandOf: () => '', hasWindows: (pid: number) => pid === 6, isCommandOfOpenCode: () => false }
  expect(lastingPrograms(signs, [6, 7, 21], parseProcesses(table))).not.toContain(21)
})

test('no tree kill reaches beyond a real process', async () => {
  const kill = vi.fn()
  const mac = createMacPlatform({ kill, run: async () => '' })
  await mac.killProcessTrees([0, 1, -1, 1.5, NaN])
  expect(kill).not.toHaveBeenCalled()
  await mac.killProcessTree(77)
  expect(kill.mock.calls.map(([pid]) => pid)).toEqual([-77, 77])
})

test('the language of the desktop becomes LANG where the system has it', async () => {
  const langOf = async (locale: string, env: Record<string, string>) => {
    const existsSync = (path: string) => path === '/usr/share/locale/ru_RU.UTF-8'
    const run = async (file: string) => (file === 'defaults' ? `${locale}\n` : '')
    await createMacPlatform({ env, existsSync, run }).prepareEnvironment()
    return env.LANG
  }
  expect(await langOf('ru_RU', {})).toBe('ru_RU.UTF-8')
  expect(await langOf('de_DE', {})).toBe('en_US.UTF-8')
  expect(await langOf('ru_RU', { LC_ALL: 'C' })).toBeUndefined()
})

test('the macOS keychain is asked for the folder as given, then for the default item', async () => {
  const asked: string[] = []
  const run = async (_: string, args: readonly string[]) => {
    asked.push(args[2]!)
    return args[2] === 'Claude Code-credentials' ? ' {"a":1}\n' : 'password'
  }
  const mac = createMacPlatform({ run, homedir: () => '/Users/me' })
  expect(await mac.readClaudeCredentials('/Users/me/x/../.claude')).toBe('{"a":1}')
  expect(asked).toHaveLength(1)
  expect(await mac.readClaudeCredentials('/other')).toBe('{"a":1}')
  expect(asked[1]).toMatch(/^Claude Code-credentials-[0-9a-f]{8}$/)
  await mac.forgetClaudeCredentials!('/other')
  expect(asked.splice(3)).toEqual([asked[1]])
  expect(await createMacPlatform({ run }, 'linux').readClaudeCredentials('/other')).toBeNull()
  expect(asked).toHaveLength(3)
})

test('programs are found by the search path, then where agents get installed; what can’t be run is none', async () => {
  const home = await mkdtemp(join(tmpdir(), 'locate-'))
  try {
    const place = (path: string, mode: number) => {
      mkdirSync(dirname(join(home, path)), { recursive: true })
      writeFileSync(join(home, path), '#!/bin/sh\n', { mode })
    }
    mkdirSync(join(home, 'a/git'), { recursive: true })
    place('a/codex', 0o644)
    for (const path of ['b/git', 'b/codex', '.local/bin/git', '.local/bin/claude']) place(path, 0o755)
    const { locate } = createMacPlatform({ env: { PATH: `:${home}/a:${home}/b` }, homedir: () => home }, 'linux')
    const found = await Promise.all(
      ['git', 'codex', 'claude', 'none', `${home}/b/git`, `${home}/a/codex`].map((name) => locate(name)),
    )
    expect(found).toEqual([
      `${home}/b/git`,
      `${home}/b/codex`,
      `${home}/.local/bin/claude`,
      null,
      `${home}/b/git`,
      null,
    ])
    expect(await locate('git', { env: { PATH: '/none' } })).toBe(`${home}/.local/bin/git`)
  } finally {
    await rm(home, { recursive: true, force: true })
  }
})

test('without the developer tools macOS has no git, only what offers to install them', () => {
  const tools = '/Library/Developer/CommandLineTools/usr/bin/git'
  const found = (...files: string[]) => {
    const { findExecutable } = createMacPlatform({ env: {}, existsSync: (path) => files.includes(path) })
    return findExecutable('git', { PATH: '/usr/bin' })
  }
  expect([found('/usr/bin/git'), found('/usr/bin/git', tools)]).toEqual([null, '/usr/bin/git'])
})

test('the shell of a pane', () => {
  expect(linux.defaultShell(' ', {})).toEqual({ file: '/bin/bash', args: ['-l'] })
  expect(createMacPlatform().defaultShell(undefined, {}).file).toBe('/bin/zsh')
  expect(linux.defaultShell(' /bin/fish ', { SHELL: '/bin/zsh' }).file).toBe('/bin/fish')
  // It ends at a flag that it doesn't know.
  expect(linux.defaultShell('/usr/bin/elvish', {}).args).toEqual([])
})

test.each([
  [{}, { path: '/var/run/usbmuxd' }],
  [{ USBMUXD_SOCKET_ADDRESS: '/tmp/usb mux' }, { path: '/tmp/usb mux' }],
  [{ USBMUXD_SOCKET_ADDRESS: 'UNIX:/tmp/usbmux' }, { path: '/tmp/usbmux' }],
  [{ USBMUXD_SOCKET_ADDRESS: '127.0.0.1:27015' }, { host: '127.0.0.1', port: 27_015 }],
])('with %j iPhones are sought at %j', (env, address) => {
  expect(createMacPlatform({ env }).usbmuxAddress()).toEqual(address)
})

test('on macOS, questions about the environments of many processes start one program', async () => {
  const run = vi.fn(async () => '5 zsh A=1 B=2\n6 vim A=1 B=/my work/b C=3')
  const { hasEnvironment, variableOf } = createMacPlatform({ run })
  const answers = await Promise.all([
    ...[5, 6, 7].map((pid) => hasEnvironment!(pid, ['A=1', 'B=2'])),
    ...[5, 6, 7].map((pid) => variableOf!(pid, 'B')),
  ])
  expect([answers, run.mock.calls.length]).toEqual([[true, false, false, '2', '/my work/b', ''], 1])
})

test('on macOS, the machine of the user’s containers stays in the terminal of a pane, and goes on when that closes', async () => {
  const kill = vi.fn()
  const table = `
    5 1 5 5 Ss+ ttys001 -zsh
    6 5 6 5 S ttys001 node
    7 1 7 5 S ttys001 /opt/podman/bin/gvproxy
    8 1 7 5 S ttys001 /opt/podman/bin/vfkit
    9 1 9 5 S ttys001 /opt/homebrew/bin/limactl
    10 9 9 5 S ttys001 /opt/homebrew/bin/qemu-system-aarch64
    11 1 11 5 S ttys001 /opt/homebrew/bin/node`
  await createMacPlatform({ kill, run: async () => table }).killProcessTree(5)
  expect(kill.mock.calls.map(([pid]) => pid)).toEqual([-5, 5, 6, 11])
})

test('on macOS too, what serves the user beyond the panes outlives the application in which it was begun', async () => {
  const kill = vi.fn()
  const editor = '/Applications/Visual Studio Code.app/Contents/MacOS/Electron'
  const browser = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'
  const phones = '/Users/Иван Петров/Library/Android/sdk/emulator/qemu/darwin-aarch64'
  const python = '/opt/Python.framework/Resources/Python.app/Contents/MacOS/Python'
  const rows: [columns: string, program: string, rest: string][] = [
    ['5 1 5 -1 Ss ??', 'tmux', 'new M=x'],
    ['6 5 6 6 S+ ttys001', 'vim', 'M=x'],
    ['7 1 7 -1 Ss ??', '/opt/android/adb', '-L tcp:5037 fork-server server M=x'],
    ['8 1 8 -1 S ??', editor, 'M=x'],
    // Another editor ran already. Shells of the system don't show their environment.
    ['9 1 9 -1 S ??', editor, '--type=utility'],
    ['10 9 10 11 Ss ttys002', '/bin/zsh', '-il'],
    ['11 10 11 11 S+ ttys002', 'claude', 'M=x'],
    ['12 1 12 -1 S ??', `${phones}/qemu-system-aarch64`, '-avd Pixel_9 M=x'],
    ['13 1 13 -1 Ss ??', '/opt/bin/qemu-system-aarch64', '-drive file=a.fd -cdrom /Users/me/.minikube/b.iso M=x'],
    ['20 1 20 -1 S ??', 'node', 'server.js M=x'],
    ['21 1 21 -1 S ??', python, '-m http.server M=x'],
    ['22 1 22 -1 S ??', browser, '--headless M=x'],
    ['23 1 23 -1 S ??', '/opt/bin/node', `tools.js --browser ${browser} M=x`],
    ['24 30 24 24 Ss+ ttys003', 'claude', 'M=x'],
    ['25 1 25 -1 S ??', '/opt/bin/node', `server.js VSCODE_GIT_ASKPASS_NODE=${editor} M=x`],
    ['26 1 26 -1 S ??', `${phones}/qemu-system-aarch64-headless`, '-avd Pixel_9 -no-window M=x'],
    ['27 1 27 -1 S ??', '/opt/bin/node', `server.js --watch VSCODE_GIT_ASKPASS_NODE=${editor} M=x`],
    ['30 1 30 -1 Ss ??', '/opt/bin/node', 'daemon.js'],
  ]
  const run = async (_: string, args: readonly string[]) => {
    const lineOf = ([columns, program, rest]: (typeof rows)[number]) =>
      args.includes('-E') ? `${Number.parseInt(columns, 10)} ${program} ${rest}` : `${columns} ${program}`
    return rows.map(lineOf).join('\n')
  }
  await createMacPlatform({ kill, run, readTextSync: () => null }).killMarked!('M=x')
  expect(kill.mock.calls.map(([pid]) => pid)).toEqual([20, 21, 22, 23, 24, 25, 26, 27])
})
