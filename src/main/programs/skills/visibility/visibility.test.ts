import { createHash } from 'node:crypto'
import { chmodSync, lstatSync, mkdirSync, statSync, symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { testSkillsHome } from '../testing.ts'
import { setClaudeEnabled } from './claude-overrides.ts'
import { codexSwitches, removeCodexOverride, setCodexEnabled } from './codex-config.ts'
import {
  migrateLegacyDisabledSkill,
  readSkillVisibilities,
  removeSkillVisibility,
  type SkillVisibilityTarget,
  setSkillVisibility,
} from './switches.ts'

const sha = (text: string) => createHash('sha256').update(text).digest('hex')
const review = '/tmp/h/.agents/skills/review/SKILL.md'
const block = (path = `"${review}"`, more = '') => `[[skills.config]]\npath = ${path}\n${more}`
const named = '[[skills.config]]\nname = "other"\nenabled = false\n'

test('an edit of config.toml leaves every other line as it was', () => {
  const text = `model = "x"

[[skills.config]]
path = "/tmp/h/.agents/skills/review/SKILL.md" # mine
  enabled = false   # off
# tail
[mcp_servers.a]
command = "x"
`
  expect(sha(text)).toBe('0b5a0385443ef6bace1efe271b86dadcddc73cf3ae425804589827f16696e197')
  const edited = setCodexEnabled(setCodexEnabled(text, review, true), '/tmp/h/.agents/skills/plan/SKILL.md', false)
  expect(sha(edited)).toBe('9c2c5ae8ee72e30f47291239e9ad46e2356b4a5393edaffe17f784180a73e6a5')
})

test.each([
  ['an empty file', '', true, block(undefined, 'enabled = true\n')],
  ['no line end', 'a = 1', false, `a = 1\n\n${block(undefined, 'enabled = false\n')}`],
  ['the file where Codex has noted a skill by name', named, true, `${named}\n${block(undefined, 'enabled = true\n')}`],
  ['no switch yet', `${block()}# tail\n`, false, `${block(undefined, 'enabled = false\n')}# tail\n`],
  [
    'Windows line ends',
    `${block()}enabled = true`.replaceAll('\n', '\r\n'),
    false,
    `${block(undefined, 'enabled = false\n')}`.replaceAll('\n', '\r\n'),
  ],
  [
    'lines that end in both ways',
    'a = 1\nb = 2\r\n',
    false,
    `a = 1\nb = 2\r\n\r\n${block(undefined, 'enabled = false\n').replaceAll('\n', '\r\n')}`,
  ],
])('Codex’s switch is set in %s', (_name, text, enabled, edited) => {
  expect(setCodexEnabled(text, review, enabled)).toBe(edited)
  expect(codexSwitches(edited)(review)).toBe(enabled)
})

test.each([
  [`a = 1\n\n${block()}# tail\n`, 'a = 1\n# tail\n'],
  [`${block()}\n[b]\n`, '[b]\n'],
  [`${block()}[projects."/a]b"]\nx = 1\n`, '[projects."/a]b"]\nx = 1\n'],
  ['a = 1\n', 'a = 1\n'],
  ['skills.config = [{ path = "x" }]\n', 'skills.config = [{ path = "x" }]\n'],
])('Codex’s switch is removed from %j', (text, edited) => expect(removeCodexOverride(text, review)).toBe(edited))

test.each([
  ['[[skills.config]]\nenabled = true', 'В config.toml найден повреждённый блок [[skills.config]] (path).'],
  [block('"/w/a #b"'), 'В config.toml найден повреждённый блок [[skills.config]] (path).'],
  [block(undefined, 'enabled = 1'), 'В config.toml найден повреждённый блок [[skills.config]] (enabled).'],
  [
    block(undefined, 'enabled = true\nenabled = true'),
    'В config.toml найден повреждённый блок [[skills.config]] (enabled).',
  ],
  [block() + block(`'${review}/'`), 'В config.toml найдено несколько настроек для одного скилла.'],
  [`${block()}a = `, 'config.toml не разобрался, поправьте его вручную: '],
  [`a = """\n${block()}"""`, 'config.toml: [[skills.config]] разобрался неоднозначно.'],
  ['skills.config = [{ path = "x" }]', 'Измените его вручную.'],
  ['skills.config = []', 'Правка сломала бы config.toml, не записываю: '],
])('an unclear config.toml stays as it is: %j', (text, error) => {
  expect(() => setCodexEnabled(text, review, true)).toThrow(error)
})

test.each([
  ['', false, '{\n  "skillOverrides": {\n    "a-b": "off"\n  }\n}\n'],
  [
    '\uFEFF{"z":1,"skillOverrides":{"x":"off"},"b":2}',
    true,
    '{\n  "z": 1,\n  "skillOverrides": {\n    "x": "off",\n    "a-b": "on"\n  },\n  "b": 2\n}\n',
  ],
  ['{"skillOverrides":{"a-b":"on"}}', true, '{"skillOverrides":{"a-b":"on"}}'],
  ['{"skillOverrides":{"a-b":"on"},"b":2}', undefined, '{\n  "b": 2\n}\n'],
  ['', undefined, ''],
])('Claude Code’s switch in %j becomes %s', (text, enabled, edited) => {
  expect(setClaudeEnabled(text, 'a-b', enabled)).toBe(edited)
})

test('nothing that lies in the way of an edit is lost', () => {
  expect(() => removeCodexOverride(`${block()}[skills.config.more]\nx = 1\n`, review)).toThrow('задела бы другие')
})

const target: SkillVisibilityTarget = { slug: 'demo', scope: 'user' }

test('files of the agent programs keep their mode and stay links, and no change is lost', async () => {
  const home = testSkillsHome()
  home.write({ 'dotfiles/settings.json': '{"env":{"KEY":"k"}}', 'dotfiles/config.toml': 'model = "x" # mine\n' })
  for (const [file, link] of [
    ['settings.json', '.claude'],
    ['config.toml', '.codex'],
  ] as const) {
    chmodSync(home.path(`dotfiles/${file}`), 0o600)
    mkdirSync(home.path(link), { recursive: true })
    symlinkSync(`../dotfiles/${file}`, home.path(`${link}/${file}`))
  }
  const slugs = ['aa', 'bb', 'cc', 'dd']
  await Promise.all(
    slugs.flatMap((slug) =>
      (['claude', 'codex'] as const).map((agent) => setSkillVisibility({ ...target, slug }, agent, false)),
    ),
  )
  expect(lstatSync(home.path('.claude/settings.json')).isSymbolicLink()).toBe(true)
  expect(statSync(home.path('dotfiles/config.toml')).mode & 0o777).toBe(0o600)
  expect(JSON.parse(home.read('dotfiles/settings.json'))).toEqual({
    env: { KEY: 'k' },
    skillOverrides: { aa: 'off', bb: 'off', cc: 'off', dd: 'off' },
  })
  expect(home.read('dotfiles/config.toml')).toMatch(/^model = "x" # mine\n/)
  const states = await readSkillVisibilities([...slugs, 'ee'].map((slug) => ({ ...target, slug })))
  expect([...states.values()].map((reply) => reply.ok && reply.state)).toEqual([
    ...slugs.map(() => ({ claude: false, codex: false })),
    { claude: true, codex: true },
  ])
})

test('a project whose folder has a "#" in its name breaks no other switch', async () => {
  const home = testSkillsHome()
  const project: SkillVisibilityTarget = { slug: 'demo', scope: 'project', root: home.path('C #2') }
  expect(await setSkillVisibility(project, 'codex', false)).toEqual({ ok: true, state: { claude: true, codex: false } })
  expect(await setSkillVisibility(project, 'claude', false)).toEqual({
    ok: true,
    state: { claude: false, codex: false },
  })
  expect(await setSkillVisibility(target, 'codex', false)).toEqual({ ok: true, state: { claude: true, codex: false } })
  expect(await removeSkillVisibility(project)).toEqual({ ok: true, state: { claude: true, codex: true } })
  expect(home.has('.claude/settings.json')).toBe(false)

  const replies = await readSkillVisibilities([project, target, { slug: 'Ы', scope: 'user' }])
  expect(replies.get('demo')).toEqual({ ok: false, error: 'Пакет содержит скиллы из разных scope.' })
  expect(replies.get('Ы')).toEqual({ ok: false, error: 'Неизвестный скилл.' })
})

test('a skill that an older layout switched off is off by a switch', async () => {
  const home = testSkillsHome()
  home.write({
    '.claude/skills/demo/SKILL.md.disabled': 'Раз',
    '.agents/skills/demo/SKILL.md.disabled': 'Раз',
    '.agents/skills/demo/SKILL.md': 'Два',
  })
  expect(await migrateLegacyDisabledSkill(target)).toEqual({
    ok: false,
    error: 'Не удалось перенести старое состояние скилла: Одновременно существуют SKILL.md и SKILL.md.disabled.',
  })
  expect([home.read('.claude/skills/demo/SKILL.md'), home.read('.agents/skills/demo/SKILL.md')]).toEqual(['Раз', 'Два'])
  expect((await readSkillVisibilities([target])).get('demo')).toMatchObject({ state: { claude: false, codex: false } })
})
