import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { transformWithOxc } from 'vite'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'

const LIMIT = { timeout: 60_000 }

/** A process whose parent is gone may stay in the table for long, as a zombie. */
const running = (pids: number[]) =>
  execFileSync('ps', ['-A', '-o', 'pid=,stat='], { encoding: 'utf8' })
    .split('\n')
    .map((row) => row.trim().split(/\s+/))
    .filter(([pid, state]) => pids.includes(Number(pid)) && !state?.startsWith('Z'))

/** Neither ends when asked to, and the tool has a session of its own. */
const APPLICATION = `
import { spawn } from 'node:child_process'
const role = process.argv[2]
process.on('SIGTERM', () => {})
setInterval(() => {}, 1000)
const next = { application: 'agent', agent: 'tool' }[role]
const child = next && spawn(process.execPath, [process.argv[1], next], { detached: true, stdio: 'inherit' })
if (role === 'application') (await import('./watchdog.mjs')).endWithApplication(child.pid)
console.log(String(process.pid)) // a number may be printed in colour
`

test('an agent and its tool do not outlive an application that is killed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'watchdog-'))
  onTestFinished(() => removeFolder(folder))
  const source = readFileSync(new URL('./watchdog.ts', import.meta.url), 'utf8')
  writeFileSync(join(folder, 'watchdog.mjs'), (await transformWithOxc(source, 'watchdog.ts')).code)
  writeFileSync(join(folder, 'application.mjs'), APPLICATION)

  const application = spawn(process.execPath, [join(folder, 'application.mjs'), 'application'])
  const pids: number[] = []
  application.stdout.on('data', (lines) => pids.push(...String(lines).trim().split('\n').map(Number)))
  onTestFinished(() => running(pids).forEach(([pid]) => void process.kill(Number(pid), 'SIGKILL')))
  await vi.waitUntil(() => pids.length === 3, LIMIT)
  expect(running(pids)).toHaveLength(3)

  application.kill('SIGKILL')
  await once(application, 'exit')
  await vi.waitUntil(() => running(pids).length === 0, LIMIT)
})
