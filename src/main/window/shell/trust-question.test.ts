import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { MemoryWindow } from '#desktop'
import { createSettingsInForce } from '#main/base/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createTestShell } from './testing.ts'
import { trustRequest } from './trust-question.ts'

beforeEach(() => {
  // Answers are kept there, and other processes keep theirs in the user's own.
  const data = mkdtempSync(join(tmpdir(), 'data-'))
  vi.stubEnv('YELTO_DATA_DIR', data)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    removeFolder(data)
  })
})

test.each([
  ['claude', ['.claude', 'CLAUDE.md'], 'запускать свои программы', false],
  ['claude', ['packages/app/CLAUDE.md'], 'следовать указаниям', false],
  ['codex', ['AGENTS.md', '.agents/skills'], 'следовать указаниям', false],
  ['claude', ['.opencode'], 'запускать свои программы', false],
  ['opencode', ['/home/opencode.json'], 'запускать свои программы', true],
] as const)('for %s and %j it says what happens', (program, settings, consequence, refuses) => {
  const { message, detail } = trustRequest(
    { project: '/x/.dotfiles', settings: [...settings], hasPrograms: true },
    program,
  )
  expect(message).toBe('Доверяете папке «.dotfiles»?')
  expect(detail).toContain(consequence)
  expect(detail.includes('не запустится')).toBe(refuses)
})

test('a refusal holds until the user himself starts a program once more', async () => {
  const { shell, desktop } = await createTestShell(createSettingsInForce())
  const project = mkdtempSync(join(tmpdir(), 'trust-'))
  onTestFinished(() => removeFolder(project))
  writeFileSync(join(project, 'CLAUDE.md'), '')
  const message = vi.spyOn(desktop.dialogs, 'message').mockResolvedValue(1)
  const asked = async (wait = {}) => [await shell.trusts(project, 'claude', wait), message.mock.calls.length]
  expect(await asked()).toEqual([false, 1])
  expect(await asked()).toEqual([false, 1])
  expect(await asked({ again: true })).toEqual([false, 2])
  expect(await asked()).toEqual([false, 2])
})

test('where his own programs would obey an unknown project he is asked although it has no settings', async () => {
  const { shell, desktop } = await createTestShell(createSettingsInForce())
  const project = mkdtempSync(join(tmpdir(), 'trust-'))
  onTestFinished(() => removeFolder(project))
  const message = vi.spyOn(desktop.dialogs, 'message').mockResolvedValue(0)
  expect(await shell.trusts(project, 'claude')).toBe(false)
  expect(message).not.toHaveBeenCalled()
  expect(await shell.trusts(project, 'claude', { more: async () => ['ваши хуки'] })).toBe(true)
  expect(message.mock.lastCall?.[0].detail).toContain('ваши хуки')
})

test.each([
  ['after a look that found nothing', [], true],
  // They wait for another program, but in this question they stand beside the new ones.
  ['beside older ones', ['.codex'], false],
  ['before anything was looked into', undefined, false],
])(
  'settings that an agent may have written itself need an answer too, which the question says %s',
  async (_when, older, says) => {
    const { shell, desktop } = await createTestShell(createSettingsInForce())
    const message = vi.spyOn(desktop.dialogs, 'message').mockResolvedValue(1)
    const project = mkdtempSync(join(tmpdir(), 'trust-'))
    onTestFinished(() => removeFolder(project))
    for (const name of older ?? []) writeFileSync(join(project, name), '')
    if (older) await shell.trusts(project, 'claude')
    expect(message).not.toHaveBeenCalled()
    writeFileSync(join(project, 'CLAUDE.md'), '')
    expect(await shell.trusts(project, 'claude')).toBe(false)
    expect(message.mock.lastCall?.[0].detail?.includes('мог написать и сам агент')).toBe(says)
  },
)

test('the user is asked where he works, and told when he is in another program', async () => {
  const { shell, desktop, main } = await createTestShell(createSettingsInForce())
  const project = mkdtempSync(join(tmpdir(), 'trust-'))
  onTestFinished(() => removeFolder(project))
  writeFileSync(join(project, 'CLAUDE.md'), '')
  shell.ui().windows.openPopout('w1')
  const popout = desktop.windows.list().at(-1) as MemoryWindow
  const message = vi.spyOn(desktop.dialogs, 'message').mockResolvedValue(-1)
  main.blur()
  popout.focus()
  await shell.trusts(project, 'claude')
  expect(message.mock.lastCall?.[1]).toBe(popout)

  popout.blur()
  const flash = vi.spyOn(main, 'flash')
  const asked = vi.fn()
  expect(await shell.trusts(project, 'claude', { asked })).toBeUndefined()
  expect(message.mock.lastCall?.[1]).toBe(main)
  expect([desktop.notifications.shown.length, asked.mock.calls.length]).toEqual([1, 1])
  expect(flash.mock.calls).toEqual([[true], [false]])
})
