import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createConnection } from 'node:net'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { FLOW_FAILSAFE_MS, FLOW_HIGH } from '#daemon/terminals'
import { createMemoryDesktop } from '#desktop'
import { pidAlive } from '#main/base/platform'
import { defaults } from '#shared/programs/settings'
import type { SpawnOptions } from './backend.ts'
import { DAEMON_SILENCE_MS } from './daemon-connection.ts'
import { type DaemonPty, LIST_TIMEOUT_MS } from './daemon-pty.ts'
import { startTerminalDaemon, warnOfMissingDaemon } from './daemon-start.ts'
import {
  bundlePrograms,
  daemonClient,
  daemonInfo,
  daemonLog,
  directSpec,
  noExtras,
  ownDataDir,
  Panes,
  shellPane,
  until,
} from './test-daemon.ts'
import { createTestTerminals, type TestTerminals } from './testing.ts'

const file = (path: string) => fileURLToPath(new URL(path, import.meta.url))
let programs: Awaited<ReturnType<typeof bundlePrograms>>
let daemonScript: string
let endData: () => Promise<void>
let panes: Panes
let clients: ReturnType<typeof daemonClient>[]

beforeAll(async () => {
  programs = await bundlePrograms({
    daemon: file('../../../daemon/main.ts'),
    application: file('./test-application.ts'),
  })
  daemonScript = programs.path('daemon')
})
afterAll(() => programs?.remove())

beforeEach(() => {
  endData = ownDataDir()
  panes = new Panes()
  clients = []
})
afterEach(async () => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  for (const client of clients) await client.shutdown()
  await endData()
})

const client = (to = panes, deps: Partial<Parameters<typeof daemonClient>[1]> = {}) => {
  const made = daemonClient(to, { daemonScript, ...deps })
  clients.push(made)
  return made
}

/** A busy machine may take longer to start or to change the daemon than an application waits for it. */
const eventually = (connect: () => Promise<boolean>) => vi.waitUntil(connect, { timeout: 80_000 })

async function connected(to = panes, deps = {}) {
  const made = client(to, deps)
  await eventually(() => made.connect())
  return made
}

/** However slow the machine is, this limit never runs out. */
function holdLimit(limitMs: number) {
  const { setTimeout: after } = globalThis
  vi.stubGlobal('setTimeout', (action: () => void, ms: number) => after(action, ms === limitMs ? 1e6 : ms))
}

describe('a pane in the daemon', () => {
  it('takes input and sizes and reports its end once, after all of its output', async () => {
    const daemon = await connected()
    daemon.spawn({ ...shellPane('t1'), cols: 100, rows: 30 }, noExtras)
    daemon.write('t1', 'stty size\r')
    await until(() => panes.text('t1').includes('30 100'))
    daemon.resize('t1', 90, 20)
    daemon.write('t1', 'stty size\r')
    await until(() => panes.text('t1').includes('20 90'))
    daemon.write('t1', 'echo; seq 1 20000; exit 3\r')
    await until(() => panes.endOf('t1'))

    expect(panes.ends).toEqual([{ paneId: 't1', exitCode: 3 }])
    expect(daemon.has('t1')).toBe(false)
    const numbers = panes.text('t1').match(/^\d+(?=\r$)/gm)!
    expect(numbers.slice(-20000)).toEqual(Array.from({ length: 20000 }, (_, i) => `${i + 1}`))
    let total = 0
    for (const { data, seq } of panes.of('t1')) {
      total += data.length
      expect(seq).toBe(total)
    }
  })

  it('outlives its application and is adopted with all that it printed, none twice', async () => {
    const application = spawn(process.execPath, [programs.path('application'), daemonScript], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    await once(application.stdout, 'data')
    application.kill('SIGKILL')
    await once(application, 'exit')

    const first = new Panes()
    const busy = await connected(first)
    expect(busy.adopted).toEqual(['t1'])
    const stop = join(process.env.YELTO_DATA_DIR!, 'stop')
    busy.write('t1', `i=0; until [ -e '${stop}' ]; do i=$((i+1)); echo $i; done; echo last $i.\r`)
    await until(() => first.text('t1').includes('\n3000\r'))
    busy.detach()

    const daemon = await connected()
    const { buffer, sizes } = daemon.takeAdopted('t1')
    expect(sizes).toEqual([{ at: 0, cols: 80, rows: 24 }])
    expect(daemon.takeAdopted('t1').buffer).toBe('')
    await until(() => panes.text('t1').length > 10_000)
    writeFileSync(stop, '')
    await until(() => /last \d+\./.test(panes.text('t1')))
    const numbers = (buffer + panes.text('t1')).match(/^\d+(?=\r$)/gm)!.map(Number)
    expect(panes.text('t1')).toContain(`last ${numbers.at(-1)}.`)
    expect(numbers.filter((number, i) => number !== numbers[0]! + i)).toEqual([])
  })

  it('is adopted among many whose output is long, though one of them prints all the time', async () => {
    const before = await connected()
    // Six bytes each on the way: the list is longer than what a client may leave unread.
    const escapes = `head -c 300000 /dev/zero | tr '\\0' '\\033'; echo done; sleep 60`
    const paneIds = Array.from({ length: 12 }, (_, i) => `t${i}`)
    for (const paneId of paneIds) before.spawn(shellPane(paneId, escapes), noExtras)
    before.spawn(shellPane('busy', 'while :; do echo .; done'), noExtras)
    await until(() => paneIds.every((paneId) => panes.text(paneId).endsWith('done\r\n')))
    before.detach()

    holdLimit(LIST_TIMEOUT_MS)
    const daemon = await connected()
    expect(daemon.adopted).toEqual([...paneIds, 'busy'])
    expect(daemonLog()).not.toContain('overflow')
  })

  it('is taken over at the start of the application when the saved state holds it, else closed', async () => {
    const before = await connected()
    for (const paneId of ['kept', 'stranger']) before.spawn(shellPane(paneId, 'echo up; sleep 60'), noExtras)
    await until(() => panes.text('kept').includes('up\r\n') && panes.text('stranger').includes('up'))
    before.detach()

    const restored: unknown[] = []
    const next = new Panes()
    const start = (ptyDaemon: boolean) =>
      startTerminalDaemon({
        emit: next.emit,
        launched() {},
        getSettings: () => ({ ...defaults, ptyDaemon }),
        buildSpawnSpec: directSpec,
        appVersion: '1.0.0',
        profile: 'default',
        daemonScript,
        use: (backend) => {
          next.backend = backend
          clients.push(backend as DaemonPty)
        },
        savedPaneIds: async () => new Set(['kept']),
        restorePane: (paneId, { buffer }) => restored.push([paneId, buffer]),
      })
    expect(await start(false)).toBe(false)
    await eventually(() => start(true))
    expect(restored).toContainEqual(['kept', 'up\r\n'])
    await until(() => next.endOf('stranger'))
    expect(next.backend!.has('kept')).toBe(true)
  })

  it('goes on behind its whole history, none of it twice, whenever its application dies', async () => {
    const history = join(process.env.YELTO_DATA_DIR!, 'scrollback', 't1.ans')
    mkdirSync(dirname(history))
    writeFileSync(history, '\x1b]7787;size=80x24\x07old run')
    const lines = (name: string, count: number) =>
      Array.from({ length: count }, (_, i) => `${name}${i}${'.'.repeat(70)}`)
    const print = (name: string, count: number) =>
      `i=0; while [ $i -lt ${count} ]; do echo "${name}$i${'.'.repeat(70)}"; i=$((i+1)); done`
    let terminals: TestTerminals
    let backend: DaemonPty
    let isOver = false
    const start = async () => {
      terminals = createTestTerminals([], { quitting: () => isOver })
      terminals.start.find(({ name }) => name === 'scrollback')?.run()
      backend = await connected(new Panes(), { emit: terminals.emitPty })
      terminals.takeBackend(backend)
      for (const paneId of backend.adopted) {
        terminals.adopt(paneId, backend.takeAdopted(paneId), backend.getAdoptedModes(paneId))
      }
    }
    let typed = 0
    const type = async (line: string) => {
      typed++
      backend.write('t1', `echo; ${line}; echo end $((${typed}))\r`)
      await until(() => terminals.mirror.screen('t1').includes(`end ${typed}\n`))
    }

    await start()
    await terminals!.requests['scrollback:load']('t1')
    await terminals!.mirror.freshScreen('t1')
    backend!.spawn({ ...shellPane('t1'), cols: 80, rows: 24 }, noExtras)
    await type(print('unsaved', 50))
    backend!.detach()

    await start()
    await type(print('saved', 4000)) // more than the daemon keeps
    await terminals!.files.savePanes(['t1'])
    await type(print('later', 50))
    backend!.detach()

    await start()
    backend!.write('t1', "printf '\\033[?1049hfull screen'; read key; printf '\\033[?1049l'\r")
    await until(() => terminals.mirror.screen('t1').trim() === 'full screen')
    await terminals!.files.savePanes(['t1'])
    await backend!.activeCount() // the daemon has heard of the save
    backend!.detach()

    await start()
    await until(() => terminals.mirror.screen('t1').trim() === 'full screen')
    backend!.write('t1', '\r')
    await type(print('last', 50))
    await terminals!.files.savePanes(['t1'])
    const saved = readFileSync(history, 'utf8')
    const printed = [...lines('unsaved', 50), ...lines('saved', 4000), ...lines('later', 50), ...lines('last', 50)]
    expect(saved.match(/^(?:unsaved|saved|later|last)\d+\.{70}(?=\r$)/gm)).toEqual(printed)
    expect(saved.match(/old run|история прошлой сессии выше/g)).toEqual(['old run', 'история прошлой сессии выше'])

    // The daemon lets go of what an ended program has printed.
    await type(print('ended', 50))
    backend!.write('t1', 'exit\r')
    await until(() => !backend.has('t1') && readFileSync(history, 'utf8').includes('ended49'))
    terminals!.mirror.noteSpawn('t1')
    await terminals!.mirror.freshScreen('t1')
    backend!.spawn({ ...shellPane('t1'), cols: 80, rows: 24 }, noExtras)
    await type(print('next', 50))
    backend!.detach()

    await start()
    await type('true')
    await terminals!.files.savePanes(['t1'])
    const ends = readFileSync(history, 'utf8').match(/^(?:last49|ended\d+|next\d+)\.{70}(?=\r$)/gm)
    expect(ends).toEqual([lines('last', 50).at(-1), ...lines('ended', 50), ...lines('next', 50)])
    isOver = true
  })

  it('is held back by pages that never acknowledge, and no other pane feels it', async () => {
    holdLimit(FLOW_FAILSAFE_MS)
    const daemon = await connected()
    const printed = join(process.env.YELTO_DATA_DIR!, 'printed')
    const flood = `head -c ${FLOW_HIGH + 1} /dev/zero | tr '\\0' x`
    panes.silent.add('flood')
    daemon.spawn(shellPane('flood', `${flood}; read key; echo more; touch '${printed}'; read key`), noExtras)
    daemon.spawn(shellPane('calm'), noExtras)
    await until(() => panes.text('flood').length > FLOW_HIGH)
    daemon.write('flood', '\r')
    await until(() => existsSync(printed))

    daemon.write('calm', 'sleep 0.1; echo $((40+2))\r')
    await until(() => panes.text('calm').includes('42'))
    expect(panes.text('flood').length).toBe(FLOW_HIGH + 1)

    daemon.resetFlow('flood')
    await until(() => panes.text('flood').includes('more'))
  })

  /** Starts a program that takes so many bytes as they come; the answer waits for them. */
  async function listener(daemon: DaemonPty, bytes: number) {
    const got = join(process.env.YELTO_DATA_DIR!, 'got')
    daemon.spawn(shellPane('t1', `stty raw -echo; echo ready; head -c ${bytes} > '${got}'`), noExtras)
    await until(() => panes.text('t1').includes('ready'))
    return () => until(() => panes.endOf('t1')).then(() => readFileSync(got))
  }

  it('gets a many-lined text as one paste, followed by Enter', async () => {
    const daemon = await connected()
    const pasted = '\x1b[200~a\nb\x1b[201~\r'
    const got = await listener(daemon, pasted.length)
    expect(daemon.sendText('none', 'a\nb', true)).toBe(false)
    expect(daemon.sendText('t1', 'a\nb', true)).toBe(true)
    expect(String(await got())).toBe(pasted)
  })

  it('gets texts as UTF-8 and bytes as they are, in their order', async () => {
    const daemon = await connected()
    const got = await listener(daemon, 10)
    daemon.write('t1', 'é')
    daemon.write('t1', Buffer.from('\x1b[M \xe9\xff', 'latin1'))
    daemon.write('t1', 'я')
    expect((await got()).toString('hex')).toBe('c3a9' + '1b5b4d20e9ff' + 'd18f')
  })

  it.each([
    ['a program', { file: '/bin/nowhere' }, 'программа «/bin/nowhere» не найдена или не может быть запущена'],
    ['a folder', { cwd: '/nope' }, 'папка «/nope» не найдена или недоступна'],
  ])('reports %s that is missing', async (_, missing, reason) => {
    const daemon = await connected(panes, {
      buildSpawnSpec: (options: SpawnOptions) => ({ ...directSpec(options), ...missing }),
    })
    daemon.spawn(shellPane('t1'), noExtras)
    await until(() => panes.endOf('t1'))
    expect(panes.of('t1')).toEqual([
      { paneId: 't1', data: `\r\n\x1b[31mНе удалось запустить терминал: ${reason}\x1b[0m\r\n` },
    ])
    expect(panes.ends).toEqual([{ paneId: 't1', exitCode: 1 }])
  })

  it('types the launch command into the shell, but nothing where the folder is missing', async () => {
    const missing: Record<string, string> = { t1: '⚠ Папки нет\r\n' }
    const daemon = await connected(panes, {
      buildSpawnSpec: (options: SpawnOptions) => ({
        ...directSpec(options),
        launchCmd: 'echo R$((1))N',
        missingDirNote: missing[options.paneId] ?? null,
      }),
    })
    for (const paneId of ['t1', 't2']) daemon.spawn(shellPane(paneId), noExtras)
    await until(() => panes.text('t2').includes('R1N'))
    expect(panes.text('t1')).toMatch(/^⚠ Папки нет/)
    expect(panes.text('t1')).not.toContain('R1N')
  })

  it('starts one program for two spawns at once', async () => {
    const daemon = await connected()
    const other = await connected(new Panes())
    for (const backend of [daemon, daemon, other]) backend.spawn(shellPane('t1', 'echo mine; sleep 30'), noExtras)
    await until(() => panes.text('t1').includes('mine\r\n'))
    expect(await daemon.activeCount()).toBe(1)
    daemon.kill('t1')
    daemon.kill('t1')
    expect(daemon.has('t1')).toBe(true)
    expect(daemon.sendText('t1', 'lost', true)).toBe(false)
    await until(() => panes.endOf('t1'))
    expect(panes.ends).toHaveLength(1)
    expect(panes.text('t1')).toBe('mine\r\n')
  })
})

describe('the daemon', () => {
  it('is missing while a profile is open in another version: the user is told to close that', async () => {
    const data = process.env.YELTO_DATA_DIR!
    const told = async () => {
      const { dialogs } = createMemoryDesktop()
      await warnOfMissingDaemon({ dialogs })
      return dialogs.boxes[0]?.detail
    }
    for (const folder of ['profiles/work', 'instances/work']) mkdirSync(join(data, folder), { recursive: true })
    expect(await told()).toContain('Демон не ответил при запуске')
    const marker = { profile: 'work', pid: process.pid, version: 'older', startedAt: Date.now() }
    writeFileSync(join(data, 'instances/work/instance.json'), JSON.stringify(marker))
    expect(await told()).toContain('закройте тот профиль')
  })

  it('is started again when it dies, and waiting panes start in the new one', async () => {
    const daemon = await connected()
    daemon.spawn(shellPane('old', 'echo up; sleep 60'), noExtras)
    await until(() => panes.text('old').includes('up'))
    const { pid } = daemonInfo()
    process.kill(pid, 'SIGKILL')
    await until(() => !daemon.sendText('old', 'x', false))
    daemon.spawn(shellPane('new', 'stty size; read line; echo "got $line."; sleep 60'), noExtras)
    daemon.resize('new', 50, 10)
    daemon.write('new', 'typed\r')
    expect(daemon.sendText('new', 'x', false)).toBe(false)

    await until(() => panes.text('new').includes('10 50') && panes.text('new').includes('got typed.'))
    expect(daemonInfo().pid).not.toBe(pid)
    expect(panes.text('old')).toContain('\x1b[33mСлужба терминалов перезапущена — сессия прервана, а не завершена.')
    expect(panes.ends).toEqual([{ paneId: 'old', exitCode: 1, interrupted: true }])
  })

  it('is replaced when it is there and no longer answers, unless the whole machine was held up', async () => {
    const { setTimeout: schedule } = globalThis
    const now = performance.now.bind(performance)
    let heldUp = 0
    let looks = 0
    let halted: number | undefined
    vi.spyOn(performance, 'now').mockImplementation(() => now() + heldUp * looks)
    vi.stubGlobal('setTimeout', (act: () => void, ms: number) => {
      // Any other daemon gets its time, which it may need on a busy machine.
      if (ms !== DAEMON_SILENCE_MS || !pidAlive(halted)) return schedule(act, ms)
      const look = () => {
        looks++
        act()
      }
      return schedule(look, ms / 100)
    })
    const daemon = await connected()
    daemon.spawn(shellPane('t1', 'echo up; sleep 60'), noExtras)
    await until(() => panes.text('t1').includes('up'))
    heldUp = 2 * DAEMON_SILENCE_MS
    halted = daemonInfo().pid
    process.kill(halted, 'SIGSTOP')
    daemon.write('t1', 'x')
    await vi.waitUntil(() => looks > 10, { timeout: 20_000 })
    expect(pidAlive(daemonInfo().pid)).toBe(true)
    heldUp = 0
    await until(() => panes.endOf('t1'))
    expect(panes.ends).toEqual([{ paneId: 't1', exitCode: 1, interrupted: true }])
    daemon.spawn(shellPane('t1', 'echo again; sleep 60'), noExtras)
    await until(() => panes.text('t1').includes('again'))
  })

  it('is found again after a lost connection, with programs whose launch it may have told of meanwhile', async () => {
    const launched = vi.fn()
    const daemon = await connected(panes, { launched })
    const ids = ['t1', 't2', 't3']
    for (const paneId of ids) daemon.spawn(shellPane(paneId, 'trap "" HUP; echo up; sleep 60'), noExtras)
    await until(() => launched.mock.calls.length === ids.length)
    launched.mockClear()
    const connection = Reflect.get(daemon, 'connection')
    vi.spyOn(connection, 'send').mockReturnValueOnce(true) // it goes, and is lost with the connection
    daemon.kill('t3')
    connection.socket.destroy()
    daemon.kill('t2')
    await until(() => launched.mock.calls.length > 0 && panes.endOf('t2') && panes.endOf('t3'))
    expect(launched.mock.calls).toEqual([['t1']])
  })

  it('that does not tell at the start what it runs is asked again, and no program is started beside its own', async () => {
    const before = await connected(new Panes())
    before.spawn(shellPane('t1', 'echo first; read line; echo got $line; sleep 60'), noExtras)
    await until(() => before.getBuffer('t1').includes('first'))
    before.detach()

    const { setTimeout: wait } = globalThis
    vi.stubGlobal('setTimeout', (action: () => void, ms: number) => {
      if (ms !== LIST_TIMEOUT_MS) return wait(action, ms)
      // Before any answer: on a busy machine that may be there sooner than the shortest time has passed.
      queueMicrotask(action)
      return wait(() => {}, 0)
    })
    const daemon = await connected()
    vi.unstubAllGlobals()
    expect(daemon.has('t1')).toBe(false)
    daemon.spawn(shellPane('t1', 'echo second'), noExtras)
    await until(() => panes.text('t1').includes('first'))
    daemon.write('t1', 'it\r')
    await until(() => panes.text('t1').includes('got it'))
    expect(panes.text('t1')).not.toContain('second')
  })

  it('that stays away ends its panes, and a restart finds the program that ran on', async () => {
    const daemon = await connected()
    daemon.spawn(shellPane('t1', 'echo up; read line; echo "got $line"; sleep 60'), noExtras)
    await until(() => panes.text('t1').includes('up'))
    const connection = Reflect.get(daemon, 'connection')
    Reflect.set(connection, 'tries', 30)
    Reflect.get(connection, 'socket').destroy()
    await until(() => panes.endOf('t1'))
    expect(panes.ends).toEqual([{ paneId: 't1', exitCode: 1, interrupted: true }])
    expect(panes.text('t1')).toContain('Нажмите «Перезапустить»')
    expect(daemon.has('t1')).toBe(false)

    daemon.spawn(shellPane('t1', 'echo another'), noExtras)
    await until(() => !Reflect.get(Reflect.get(daemon, 'panes').get('t1'), 'waiting'))
    daemon.write('t1', 'hello\r')
    await until(() => panes.text('t1').includes('got hello'))
  })

  it('is one, however many start at once on a dead socket', async () => {
    const daemon = await connected()
    const { pid } = daemonInfo()
    process.kill(pid, 'SIGKILL')
    daemon.detach()
    await until(() => !pidAlive(pid))
    const started = Array.from({ length: 4 }, () => spawn(process.execPath, [daemonScript], { stdio: 'ignore' }))
    const alive = () => started.filter((one) => one.exitCode === null)
    await until(() => alive().length === 1)
    expect(started.map((one) => one.exitCode).sort()).toEqual([0, 0, 0, null])
    await until(() => daemonInfo().pid === alive()[0]!.pid)
    await connected(panes, { appVersion: '0.0.0' })
  })

  it('serves a data folder whose path is too long for a socket', async () => {
    const end = ownDataDir('x'.repeat(100))
    const daemon = await connected()
    daemon.spawn(shellPane('t1', 'echo up; sleep 60'), noExtras)
    await until(() => panes.text('t1').includes('up'))
    const { pipe } = daemonInfo()
    expect(pipe).toMatch(/^\/tmp\/yeltocode-/)
    await daemon.shutdown()
    await until(() => !existsSync(pipe))
    await end()
  })

  it('starts nothing for an application that ends', async () => {
    const daemon = await connected()
    const ended = daemon.shutdown()
    daemon.spawn(shellPane('late', 'sleep 60'), noExtras)
    await ended
    expect(daemon.has('late')).toBe(false)
    expect(daemonLog()).not.toContain('spawn pane=late')
  })

  it('lets no program inherit the terminals of others', async () => {
    const daemon = await connected()
    for (const paneId of ['t1', 't2', 't3']) daemon.spawn(shellPane(paneId, 'sleep 60'), noExtras)
    daemon.spawn(shellPane('last', 'ls -l /proc/self/fd | grep -c ptmx'), noExtras)
    await until(() => panes.endOf('last'))
    expect(panes.text('last')).toBe('0\r\n')
  })

  it('of another version gives way, unless another profile needs it', async () => {
    const old = await connected()
    old.spawn(shellPane('t1', 'sleep 60'), noExtras)
    await until(() => daemonLog().includes('spawn pane=t1'))
    const buildSpawnSpec = (options: SpawnOptions) => ({ ...directSpec(options), profile: 'work' })
    const left = await connected(new Panes(), { profile: 'work', buildSpawnSpec })
    left.spawn(shellPane('t2', 'sleep 60'), noExtras)
    await until(() => daemonLog().includes('spawn pane=t2'))
    left.detach()
    expect(await client(new Panes(), { appVersion: '2.0.0', profile: 'work' }).connect()).toBe(false)
    // It would work on beside the program that the other profile now starts anew.
    await until(() => daemonLog().includes('exit pane=t2'))
    expect(await old.activeCount()).toBe(1)
    old.detach()

    const next = await connected(panes, { appVersion: '2.0.0' })
    expect(next.adopted).toEqual([])
    expect(daemonInfo().version).toBe('2.0.0')
  })

  it('keeps panes of two profiles apart, though a copied profile has the same ids', async () => {
    const copies = new Panes()
    const daemon = await connected()
    const buildSpawnSpec = (options: SpawnOptions) => ({ ...directSpec(options), profile: 'copy' })
    const other = await connected(copies, { profile: 'copy', buildSpawnSpec })
    daemon.spawn(shellPane('t1', 'read key; echo first $key'), noExtras)
    other.spawn(shellPane('t1', 'read key; echo second $key'), noExtras)
    other.write('t1', 'typed\r')
    await until(() => copies.endOf('t1'))
    expect(copies.text('t1')).toContain('second typed')
    expect(await daemon.activeCount()).toBe(1)
    expect(panes.text('t1')).toBe('')
    expect([await other.runsFor('default'), await daemon.runsFor('copy')]).toEqual([true, false])
    other.detach()
    await expect(other.runsFor('default')).rejects.toThrow('Не удалось проверить')
  })

  it('closes a connection that does not know its key', async () => {
    await connected()
    const stranger = createConnection(daemonInfo().pipe)
    stranger.write('not json\n{"op":"hello","id":0,"token":"wrong"}\n{"op":"list","id":2}\n')
    const answers: Buffer[] = []
    stranger.on('data', (chunk) => answers.push(chunk))
    await once(stranger, 'close')
    expect(answers).toEqual([])
  })
})
