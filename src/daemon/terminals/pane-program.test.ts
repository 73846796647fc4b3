import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { leaveProgramUnit, platform } from '#shared/platform'
import { PaneProgram } from './pane-program.ts'
import { spec } from './testing.ts'

vi.mock('#shared/platform', async (original) => ({
  ...(await original<typeof import('#shared/platform')>()),
  leaveProgramUnit: vi.fn(),
}))

/** Everything that a program printed, and how it ended as the last entry. */
function run(command: string, onOutput?: (program: PaneProgram) => void): Promise<(string | number)[]> {
  return new Promise((resolve) => {
    const seen: (string | number)[] = []
    const program = new PaneProgram(spec(command), {
      output: (data) => {
        seen.push(data)
        onOutput?.(program)
      },
      exit: ({ exitCode, signal }) => resolve([...seen, signal ? `${signal} ${exitCode}` : exitCode]),
    })
  })
}

it('hands out what a program printed last though its output was held back at the end', async () => {
  let held = false
  // More than one read of a terminal, and well below what it buffers: a program that filled it would never end.
  const seen = await run('echo first; sleep 0.1; head -c 6000 /dev/zero | tr "\\0" x; exit 7', (program) => {
    if (held) return
    held = true
    program.process.pause()
  })
  expect(seen.at(-1)).toBe(7)
  expect(seen.slice(0, -1).join('')).toBe(`first\r\n${'x'.repeat(6000)}`)
})

it('hands out all that a program printed before it ended at once', async () => {
  const text = 'слово'.repeat(4000)
  for (let round = 0; round < 5; round++) {
    expect((await run(`printf %s ${text}`)).slice(0, -1).join('')).toBe(text)
  }
})

it('ends a terminal that a background program keeps open', async () => {
  const seen = await run('trap "" HUP; sleep 100 & echo $!')
  const printed = seen.slice(0, -1).join('')
  expect([printed, seen.at(-1)]).toEqual([expect.stringMatching(/^\d+\r\n$/), 0])
  expect(() => process.kill(Number(printed), 'SIGKILL')).not.toThrow()
})

it.each([
  ['is asked to end', 0, true],
  ['is killed once it runs for long', 60_000, false],
])('Claude Code in a pane %s, and its last words leave the screen alone', async (_, age, isAsked) => {
  const folder = mkdtempSync(join(tmpdir(), 'farewell-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const mark = join(folder, 'ended')
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const agent = `trap ": > '${mark}'; echo bye; exit" TERM; echo up; while :; do sleep 0.02; done`
  const seen = await new Promise<string>((resolve) => {
    let out = ''
    const base = spec(`set -m; sh -c '${agent.replaceAll("'", `'\\''`)}'; read -r line; echo "typed $line"; sleep 9`)
    const program = new PaneProgram(
      { ...base, file: 'bash', agentCommand: 'claude --resume' },
      {
        output(data) {
          out += data
          if (!data.includes('up')) return
          vi.advanceTimersByTime(age)
          void program.kill()
          program.write('rm x\r')
        },
        exit: ({ signal }) => resolve(`${out}${signal}`),
      },
    )
  })
  expect([seen, existsSync(mark)]).toEqual(['up\r\nSIGKILL', isAsked])
})

it.each([
  ['are in the history of the next shell', null, ['trap "echo bye" EXIT', 'sleep 42; : > "$HISTFILE.next"']],
  ['stay out of it where an agent was started', 'agent', []],
])('the commands of a pane that is closed %s', async (_, agentCommand, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'history-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const HISTFILE = join(folder, 'history')
  const shown = await new Promise<string>((resolve) => {
    let out = ''
    const base = spec('')
    const program = new PaneProgram(
      { ...base, file: 'bash', args: ['--norc', '-i'], env: { ...base.env, HISTFILE, PS0: '<runs>' }, agentCommand },
      {
        output(data) {
          out += data
          // The second command keeps the shell waiting.
          if (out.split('<runs>').length === 3) void program.kill()
        },
        exit: () => resolve(out),
      },
    )
    program.write('trap "echo bye" EXIT\rsleep 42; : > "$HISTFILE.next"\r')
  })
  const written = existsSync(HISTFILE) ? readFileSync(HISTFILE, 'utf8').trimEnd().split('\n') : []
  expect([written, existsSync(`${HISTFILE}.next`)]).toEqual([expected, false])
  expect(shown).toMatch(/<runs>$/)
})

it('notes the first process of a pane for systems that do not tell to which pane a shell belongs', async () => {
  const { isMac } = platform
  Object.assign(platform, { isMac: true })
  onTestFinished(() => void Object.assign(platform, { isMac }))
  const folder = mkdtempSync(join(tmpdir(), 'first-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const base = spec('exit')
  const pid = await new Promise<number>((resolve) => {
    const program = new PaneProgram(
      { ...base, env: { ...base.env, YELTO_CONTROL_FILE: join(folder, 'control.json') } },
      { output() {}, exit: () => resolve(program.process.pid) },
    )
  })
  expect(readFileSync(join(folder, 'pane-processes/t1'), 'utf8')).toBe(String(pid))
})

it('tells which signal ended a program', async () => {
  expect(await run('kill -9 $$')).toEqual(['SIGKILL 137'])
})

it.runIf(process.platform === 'linux')(
  'kills the strays of a program, and spares another start of the same pane',
  async () => {
    const start = () =>
      new Promise<{ program: PaneProgram; stray: number }>((resolve) => {
        const base = spec(`(setsid sh -c 'echo $$; exec sleep 100' &); exec sleep 100`)
        const program = new PaneProgram(
          { ...base, env: { ...base.env, YELTO_PANE_ID: 't1', YELTO_CONTROL_FILE: '/control.json' } },
          { output: (data) => resolve({ program, stray: Number(data) }), exit() {} },
        )
      })
    const runs = (pid: number) => existsSync(`/proc/${pid}/cwd`)
    const [old, fresh] = await Promise.all([start(), start()])
    onTestFinished(() => fresh.program.kill())
    await old.program.kill()
    await vi.waitUntil(() => !runs(old.stray))
    expect([fresh.program.process.pid, fresh.stray].map(runs)).toEqual([true, true])
  },
)

it('keeps keys behind the launch command, and answers the shell at once', async () => {
  // Else a shell that needs seconds to start would get its command before it is ready.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const launched = vi.fn()
  const seen = await new Promise<string>((resolve) => {
    let out = ''
    const base = spec(`stty raw -echo; printf '\\033[c$ '; head -c 12 | od -c -An | tr -d ' \\n'`)
    const program = new PaneProgram(base, {
      launched,
      output: (data) => {
        if (!out) for (const piece of ['a', '\x1b[?1;2c', 'b']) program.write(piece)
        out += data
      },
      exit: () => resolve(out),
    })
    program.begin({ ...base, launchCmd: 'go' })
    expect(launched).not.toHaveBeenCalled()
  })
  expect(seen).toContain(String.raw`033[?1;2cgo\rab`)
  expect(launched).toHaveBeenCalledOnce()
})

it.each([
  ['a question of the start script', '\\033[1mUpdate? (y/n)\\033[0m ', ''],
  ['a program that the start script opens over the whole screen', '\\033[?1049h\\033[?2004h(y/n) $ ', '\\033[?1049l'],
])('leaves %s to the human, and types the launch command after his answer', async (_, begin, end) => {
  const seen = await new Promise<string>((resolve) => {
    let out = ''
    const question = `printf '${begin}'; read answer; printf '${end}'; echo "<$answer>"`
    const base = spec(`${question}; sleep 0.5; ${question}; printf '\\033[?2004h$ '; read command; echo "<$command>"`)
    const program = new PaneProgram(base, {
      output(data) {
        out += data
        if (!data.includes('(y/n)')) return
        // He takes his time, also between the letters.
        for (const [at, key] of ['y', 'e', 's', '\r'].entries()) setTimeout(() => program.write(key), 300 * (at + 1))
      },
      exit: () => resolve(out),
    })
    program.begin({ ...base, launchCmd: 'go' })
  })
  expect(seen.match(/<.*>/g)).toEqual(['<yes>', '<yes>', '<go>'])
})

it('types a long text whole into a program that reads late', async () => {
  const text = 'слово '.repeat(5000)
  const seen = await new Promise<string>((resolve) => {
    let out = ''
    const program = new PaneProgram(spec(`stty raw -echo; echo up; sleep 0.3; head -c ${Buffer.byteLength(text)}`), {
      output: (data) => {
        if (!out) program.write(text)
        out += data
      },
      exit: () => resolve(out),
    })
  })
  expect(seen).toBe(`up\n${text}`)
})

it.skipIf(platform.isWindows)(
  'has each program in a unit of its own, which systemd can end without the others',
  async () => {
    const printed = (await run('echo $$'))[0]
    expect(leaveProgramUnit).toHaveBeenLastCalledWith(undefined, Number(printed))
  },
)
