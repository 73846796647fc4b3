import { afterEach, beforeEach, expect, it } from 'vitest'
import type { SpawnOptions } from './backend.ts'
import { PtyManager } from './pty-manager.ts'
import { directSpec, noExtras, Panes, shellPane, until } from './test-daemon.ts'
import { hasVisibleText } from './visible-text.ts'

let panes: Panes
let manager: PtyManager
/** As the user has set it. */
let shell = ''

beforeEach(() => {
  panes = new Panes()
  manager = panes.backend = new PtyManager({
    emit: panes.emit,
    launched() {},
    getSettings: () => ({ shell }) as never,
    buildSpawnSpec: (options: SpawnOptions) => ({
      ...directSpec(options),
      ...(options.agent === 'typed' && { args: [], launchCmd: options.customCommand! }),
      ...(options.agent === 'lost' && { file: 'no-such-program' }),
    }),
  })
})
afterEach(() => manager.shutdown())

it('runs a program, sends its last output at a kill, and takes the pane again only after its exit', async () => {
  manager.spawn({ ...shellPane('t1', 'read line; echo typed'), agent: 'typed' }, noExtras)
  await until(() => panes.text('t1').includes('read line; echo typed'))
  manager.resize('t1', 0, 0)
  manager.write('t1', 'x\r')
  await until(() => panes.text('t1').includes('\ntyped'))
  expect(manager.getBuffer('t1')).toContain('\ntyped')

  manager.kill('t1')
  manager.spawn(shellPane('t1', 'echo second'), noExtras)
  expect(manager.has('t1')).toBe(true)
  await until(() => panes.endOf('t1'))
  expect(panes.ends).toHaveLength(1)
  expect(panes.text('t1')).not.toContain('second')

  manager.spawn(shellPane('t1', 'echo second'), noExtras)
  await until(() => panes.ends.length === 2)
  expect(panes.text('t1')).toContain('second')
})

it.each([
  ['/bin/bash', ''],
  [
    'no-such-program ',
    '. Проверьте поле «Shell» в настройках терминала: в нём нужен только путь к программе, без параметров',
  ],
])('reports a program that cannot be started, and the setting %j if that is why', (configured, advice) => {
  shell = configured
  manager.spawn({ ...shellPane('t1'), agent: 'lost' }, noExtras)
  expect(panes.text('t1')).toBe(
    `\r\n\x1b[31mНе удалось запустить терминал: программа «no-such-program» не найдена или не может быть запущена${advice}\x1b[0m\r\n`,
  )
  expect(panes.ends).toEqual([{ paneId: 't1', exitCode: 1 }])
  expect(manager.has('t1')).toBe(false)
})

it.each([
  ['\x1b]0;title\x07\x1b[2J\x1b[1;1H  \r\n', false],
  ['\x1b]0;a title without end', false],
  ['\x1b=\x1b[?25l', false],
  ['\x1b[31m$\x1b[0m ', true],
])('sees whether %j draws text', (data, visible) => expect(hasVisibleText(data)).toBe(visible))
