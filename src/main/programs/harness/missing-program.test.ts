import { afterEach, expect, test, vi } from 'vitest'
import type { Launch } from '#main/programs/terminals'
import { platform } from '#shared/platform'
import { defaults } from '#shared/programs/settings'
import { refuseMissing } from './missing-program.ts'

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

/** Nothing is installed but what lies on the PATH, which the user's shells may change. */
function computer({ afterwards = '', aliases = [] as string[], answers = true } = {}) {
  vi.stubEnv('PATH', '/usr/bin')
  const find = (name: string) => (process.env.PATH?.includes(`/${name}/`) ? `/opt/${name}/bin/${name}` : null)
  vi.spyOn(platform, 'findExecutable').mockImplementation(find)
  vi.spyOn(platform, 'locate').mockImplementation(async (name) => find(name))
  vi.spyOn(platform, 'shellCommands').mockImplementation(async (names) =>
    answers ? names.filter((name) => aliases.includes(name)) : undefined,
  )
  return vi
    .spyOn(platform, 'prepareEnvironment')
    .mockImplementation(async () => void vi.stubEnv('PATH', `/usr/bin:${afterwards}`))
}

const refusal = (options: object, settings = {}) =>
  refuseMissing({ options: { cwd: '/', ...options }, extras: {} } as unknown as Launch, { ...defaults, ...settings })

test.each([
  [{ agent: 'claude' }, {}, 'claude'],
  [{ agent: 'codex' }, { codexCmd: 'codex --search' }, 'codex'],
  [{ agent: 'custom', customCommand: 'opencode --pure' }, {}, 'opencode'],
  [{ agent: 'custom', customCommand: 'gemini', engineId: 'gemini' }, {}, 'gemini'],
  // Only his shell can judge these.
  [{ agent: 'claude' }, { claudeCmd: '/opt/my-claude' }, undefined],
  [{ agent: 'custom', customCommand: 'npm test' }, {}, undefined],
  [{ agent: 'shell' }, {}, undefined],
])('a pane %j with the settings %j misses %s', async (options, settings, missing) => {
  computer()
  const refused = await refusal(options, settings)
  expect(refused?.missing).toBe(missing)
  if (missing) expect(refused?.refuse).toContain('не установлен')
})

test('what was installed since the start, or is an alias, starts', async () => {
  const prepare = computer({ afterwards: '/opt/claude/bin', aliases: ['codex'] })
  expect(await refusal({ agent: 'claude' })).toBeUndefined()
  expect(prepare).toHaveBeenCalledOnce()
  expect(await refusal({ agent: 'claude' })).toBeUndefined()
  expect(prepare).toHaveBeenCalledOnce()
  expect(await refusal({ agent: 'codex' })).toBeUndefined()
})

test('nothing is refused while the shell of the settings has not answered', async () => {
  computer({ answers: false })
  expect(await refusal({ agent: 'claude' }, { shell: '/bin/fish' })).toBeUndefined()
  expect(platform.shellCommands).toHaveBeenCalledWith(['claude'], expect.objectContaining({ shell: '/bin/fish' }))
})
