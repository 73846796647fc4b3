import { chmodSync, existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, initRepo, testRepo } from '#main/base/git/testing'
import * as trust from '#main/base/trust'
import type { SpawnOptions } from '#main/programs/terminals'
import { startCopies } from './testing.ts'

vi.mock('#main/base/trust', { spy: true })

/** A repository with a filter of its own and settings for OpenCode. */
async function startProject(settings = 'opencode.json', name?: string) {
  const { home, ...main } = testRepo({ [settings]: '' }, name)
  main.git('config', 'filter.nbstripout.clean', 'cat')
  const opencode = (version: string): Partial<SpawnOptions> => {
    const customCommand = join(home, `opencode-${version}`)
    writeFileSync(customCommand, `#!/bin/sh\necho ${version}\n`)
    chmodSync(customCommand, 0o755)
    return { agent: 'custom', engineId: 'opencode', customCommand }
  }
  return { home, main, opencode, app: await startCopies(main.root) }
}

test.each([
  { version: '2.2.5', settings: 'opencode.json', note: 'OpenCode работает без настроек проекта', isSwitched: true },
  { version: '1.19.5', settings: 'opencode.json', refusal: 'OpenCode не запущен: версия 1', isSwitched: true },
  { version: '1.19.5', settings: 'tui.json', refusal: 'OpenCode не запущен: версия 1', isSwitched: true },
  {
    version: '1.19.5',
    settings: 'node_modules/a/index.js',
    refusal: 'OpenCode не запущен: версия 1',
    isSwitched: true,
  },
  { version: '1.19.5', settings: 'AGENTS.md', note: 'Git в этом окне не запускает программы', isSwitched: false },
])('refused, OpenCode $version with $settings is kept from the project, after one question', async (row) => {
  const { main, opencode, app } = await startProject(row.settings)
  const launched = await app.launch('pane-a', opencode(row.version)).catch((error: Error) => error.message)
  expect(app.trusts.mock.calls).toMatchObject([[main.root, 'opencode', { steps: [] }]])
  if (typeof launched === 'string') expect(launched).toContain(row.refusal)
  else {
    expect(launched.extras.env.GIT_CONFIG_PARAMETERS).toContain('filter.nbstripout.clean')
    expect('OPENCODE_DISABLE_PROJECT_CONFIG' in launched.extras.env).toBe(row.isSwitched)
    expect(app.notes).toEqual([expect.stringContaining(row.note ?? '')])
  }
})

test('nobody is asked about a command of the user’s own', async () => {
  const { app } = await startProject()
  await app.launch('pane-a', { agent: 'custom', customCommand: 'npm run dev' })
  expect(app.trusts).not.toHaveBeenCalled()
})

test('a pane shows that it waits for the answer, and starts without one when it never comes', async () => {
  const { opencode, app } = await startProject()
  app.trusts.mockImplementation((_folder, _program, wait) => {
    wait?.asked?.('Доверяете папке «app»?')
    return new Promise<undefined>((resolve) => wait?.signal?.addEventListener('abort', () => resolve(undefined)))
  })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const started = app.launch('pane-a', opencode('2.2.5'))
  await vi.waitUntil(() => app.askedBeforeStart.mock.calls.length > 0)
  expect(app.askedBeforeStart.mock.lastCall).toMatchObject([{ paneId: 'pane-a' }, 'Доверяете папке «app»?'])
  expect(app.answered).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(120_000)
  vi.useRealTimers()
  expect((await started).extras.env).toMatchObject({ OPENCODE_DISABLE_PROJECT_CONFIG: '1' })
  expect(app.answered).toHaveBeenCalledOnce()

  const removed = app.launch('pane-b', opencode('2.2.5'))
  await vi.waitUntil(() => app.askedBeforeStart.mock.calls.length > 1)
  app.remove('pane-b')
  await expect(removed).rejects.toThrow('отменён')
  expect(app.answered).toHaveBeenCalledTimes(2)
})

test('a start that takes the place of one that still asks ends its question, and says nothing of a refusal', async () => {
  const { opencode, app } = await startProject()
  app.trusts.mockImplementationOnce((_folder, _program, wait) => {
    return new Promise<undefined>((resolve) => wait?.signal?.addEventListener('abort', () => resolve(undefined)))
  })
  // Expected from the beginning: it may be called off long before the other one has started.
  const calledOff = expect(app.launch('pane-a', opencode('2.2.5'))).rejects.toThrow('отменён')
  await vi.waitUntil(() => app.trusts.mock.calls.length > 0)
  await app.launch('pane-a', { agent: 'shell' })
  await calledOff
  expect(app.notes).toEqual([])
})

test('the answer given to the application speaks for Codex too, and leaves nothing in its file', async () => {
  const { home, main, app } = await startProject(undefined, "Anna's shop")
  const launch = async (paneId: string) => {
    const { root, extras } = await app.launch(paneId, { agent: 'codex' })
    // The pane's shell would get them without these.
    expect(extras.configOverrides.join()).not.toContain("'")
    return { root, told: extras.configOverrides.filter((text) => text.startsWith('projects=')) }
  }
  expect((await launch('pane-a')).told).toEqual([])
  await trust.trustFolder(main.root)
  const { root, told } = await launch('pane-b')
  expect(root).not.toBe(main.root)
  const trusted = { trust_level: 'trusted' }
  expect(told.map((text) => parse(text))).toMatchObject([{ projects: { [root]: trusted, [main.root]: trusted } }])
  expect(existsSync(folderAt(home).path('.codex'))).toBe(false)
})

test('an agent starts while the disk with another project, whose panes have copies, keeps silent', async () => {
  const { home, ...main } = testRepo({ 'a.txt': '' })
  const app = await startCopies(main.root)
  const away = initRepo(join(home, 'away'), { 'a.txt': '' })
  app.save(['pane-b'], { id: 'away', root: away.root })
  const copy = await app.launch('pane-b', { workspaceId: 'away', cwd: away.root })
  expect(copy.root).not.toBe(away.root)
  app.save(['pane-a'])

  const { isTrusted } = await vi.importActual<typeof trust>('#main/base/trust')
  onTestFinished(() => void vi.mocked(trust.isTrusted).mockReset())
  vi.mocked(trust.isTrusted).mockImplementation((folder) =>
    [away.root, copy.root].includes(folder) ? new Promise(() => {}) : isTrusted(folder),
  )
  expect((await app.launch('pane-a')).root).not.toBe(main.root)
})
