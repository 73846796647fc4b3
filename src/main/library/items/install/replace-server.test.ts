import { existsSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openLibrary } from '../testing.ts'
import { replaceServer, restoreServers } from './replace-server.ts'

const OLD = { command: 'old', env: { KEY: 'sk-own' } }
const NEW = ['mcp', 'add-json', 'demo', '{"command":"new"}', '-s', 'project']
const REMOVE = ['mcp', 'remove', 'demo', '-s', 'project']

/** A project whose server "demo" is the user's, and a Claude Code that fails at the given commands. */
function openProject(failing: readonly string[][]) {
  const { agents } = openLibrary([])
  const config = join(agents.project, '.mcp.json')
  const write = (servers: object) => writeFileSync(config, JSON.stringify({ mcpServers: servers }))
  write({ demo: OLD })
  const run = vi.fn(async (args: readonly string[]) => {
    const code = failing.some((command) => command.join() === args.join()) ? 1 : 0
    if (code === 0) write(args[1] === 'remove' ? {} : { demo: JSON.parse(args[3] ?? '') })
    return { code, stdout: '', stderr: code ? 'отказ' : '', killed: false }
  })
  const folder = join(agents.home, 'replaced')
  return {
    folder,
    run,
    damage: () => writeFileSync(config, '{'),
    clear: () => write({}),
    place: { name: 'demo', scope: 'project', cwd: agents.project } as const,
    server: () => JSON.parse(readFileSync(config, 'utf8')).mcpServers.demo,
    kept: () => readdirSync(folder).map((name) => join(folder, name)),
  }
}

test.each([
  ['all goes well', [], { command: 'new' }, [REMOVE, NEW]],
  ['the old one cannot be removed', [REMOVE], OLD, [REMOVE]],
  ['the new one is refused', [NEW], OLD, [REMOVE, NEW]],
])("the user's server when %s", async (_name, failing, left, commands) => {
  const { folder, place, run, server, kept } = openProject(failing)
  await replaceServer(folder, place, { old: OLD, add: NEW, run })
  expect([server(), kept()]).toEqual([left, []])
  expect(run.mock.calls.map(([args]) => args)).toEqual(commands)
})

test('a new server that was written before Claude Code was stopped does not stay', async () => {
  const { folder, place, run, server, kept } = openProject([])
  const stopped = async (args: readonly string[]) => ({ ...(await run(args)), code: args === NEW ? 1 : 0 })
  await replaceServer(folder, place, { old: OLD, add: NEW, run: stopped })
  expect([server(), kept()]).toEqual([OLD, []])
})

test('a server that could not be put back is kept for its owner alone, named, and returned at the next chance', async () => {
  const { folder, place, run, damage, clear, server, kept } = openProject([NEW])
  const damaging = async (args: readonly string[]) => {
    const outcome = await run(args)
    damage()
    return outcome
  }
  vi.spyOn(console, 'error').mockReturnValue()
  const { stderr } = await replaceServer(folder, place, { old: OLD, add: NEW, run: damaging })
  const [note = ''] = kept()
  expect(stderr).toBe(`отказ\nПрежний сервер «demo» не удалось вернуть. Его запись сохранена в ${note}`)
  expect(statSync(note).mode & 0o777).toBe(0o600)

  const elsewhere = `${place.cwd}-away`
  renameSync(place.cwd, elsewhere)
  await restoreServers(folder)
  expect([existsSync(place.cwd), kept().length]).toEqual([false, 1])
  renameSync(elsewhere, place.cwd)
  clear()
  await restoreServers(folder)
  expect([server(), kept()]).toEqual([OLD, []])
})
