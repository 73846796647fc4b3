import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { parse } from 'smol-toml'
import { expect, test, vi } from 'vitest'
import type { SkillReach } from '#shared/library/items'
import { testSkillsHome } from '../testing.ts'
import { setSkillVisibility } from '../visibility/switches.ts'
import { claudeSkillOverrides, codexSkillsOverride } from './launch.ts'
import { EVERYWHERE, offSlugsForPane, readReachFile, removeSkillReach, setSkillReach } from './rules.ts'

const selected = (workspaceIds: string[], paneIds: string[] = []): SkillReach => ({
  mode: 'selected',
  workspaceIds,
  paneIds,
})
const known = [{ id: 'w1', paneIds: ['p1', 'p2'] }, { id: 'w2' }]
const limit = (slug: string, reach: unknown, workspaceId?: string) =>
  setSkillReach({ slug, origin: workspaceId === undefined ? 'user' : 'workspace', workspaceId, reach, known })

test('a limit is kept until the skill works everywhere again, without what is closed', () => {
  const home = testSkillsHome()
  const stored = () => JSON.parse(home.read('.yeltocode/skill-reach.json'))
  expect(limit('review', selected(['w1', 'gone'], ['p2', 'p9']))).toEqual({ ok: true, reach: selected(['w1'], ['p2']) })
  expect(limit('plan', selected(['w2']), 'a:b')).toMatchObject({ ok: true })
  expect(stored()).toEqual({
    version: 1,
    rules: { 'user:review': selected(['w1'], ['p2']), 'ws:a:b:plan': selected(['w2']) },
  })
  expect(limit('review', { mode: 'x' })).toEqual({ ok: true, reach: EVERYWHERE })
  removeSkillReach('plan', 'workspace', 'a:b')
  expect(stored()).toEqual({ version: 1, rules: {} })
})

test.each([
  [limit, 'Ы', selected(['w1']), undefined, 'Неизвестный скилл.'],
  [limit, 'review', selected(['w1']), '', 'Не удалось определить воркспейс скилла.'],
  [limit, 'review', selected(['gone'], ['p9']), undefined, 'Отметьте хотя бы один воркспейс или терминал.'],
])('refuses %#', (set, slug, reach, workspaceId, error) => {
  testSkillsHome()
  expect(set(slug, reach, workspaceId)).toEqual({ ok: false, error })
})

test('other limits are never lost: not with a file that is out of reach, and not with a damaged one', () => {
  const home = testSkillsHome()
  const file = '.yeltocode/skill-reach.json'
  mkdirSync(home.path(file), { recursive: true })
  expect(readReachFile()).toEqual({})
  expect(limit('review', selected(['w1']))).toMatchObject({ ok: false, error: expect.stringContaining('это папка') })

  const damaged = testSkillsHome()
  damaged.write({ [file]: '{"rules":' })
  vi.spyOn(console, 'error').mockReturnValue()
  expect(limit('review', selected(['w1']))).toMatchObject({ ok: true })
  const kept = readdirSync(damaged.path('.yeltocode')).find((name) => name.includes('.broken-'))
  expect(damaged.read(`.yeltocode/${kept}`)).toBe('{"rules":')
})

test.each([
  [{ paneId: 'p1', workspaceId: 'w1' }, []],
  [{ paneId: 'p9', workspaceId: 'w2' }, ['plan', 'review']],
  [{ paneId: 'p3' }, ['plan', 'review']],
  [{ paneId: 'p5' }, ['plan']],
])('%j does not see %j', (pane, off) => {
  const rules = {
    'user:review': selected(['w1'], ['p5']),
    'user:plan': selected(['w1']),
    'ws:w3:other': selected(['w1']),
  }
  expect(offSlugsForPane(pane, rules)).toEqual(off)
})

const codexEntries = (override = '') => (parse(override).skills as { config: unknown })?.config

test('a launch carries the user’s own switches along, whatever his folders are called', async () => {
  const home = testSkillsHome()
  const project = home.path("it's")
  home.write({
    '.claude/skills/review/SKILL.md': '',
    '.agents/skills/review/SKILL.md': '',
    "it's/.agents/skills/review/SKILL.md": '',
    '.codex/config.toml':
      'skills.config = [{ path = "/other/SKILL.md", enabled = false }, { name = "plan", enabled = false }]',
  })
  const pane = { paneId: 'p1', workspaceId: 'w2', cwd: project }
  expect([claudeSkillOverrides(pane), codexSkillsOverride(pane, home.path('.codex'))]).toEqual([{}, undefined])
  limit('review', selected(['w1']))
  expect(claudeSkillOverrides(pane)).toEqual({ review: 'off' })
  const override = codexSkillsOverride(pane, home.path('.codex'))
  expect(override).not.toContain("'")
  expect(codexEntries(override)).toEqual([
    { path: home.path('.agents/skills/review/SKILL.md'), enabled: false },
    { path: `${project}/.agents/skills/review/SKILL.md`, enabled: false },
    { path: '/other/SKILL.md', enabled: false },
    { name: 'plan', enabled: false },
  ])
  const byAccount = codexSkillsOverride({ ...pane, workspaceId: 'w1' }, home.path('account'))
  expect(codexEntries(byAccount)).toEqual([
    { path: '/other/SKILL.md', enabled: false },
    { name: 'plan', enabled: false },
  ])
})

test('a limit of a skill that the user has deleted hides no skill of a project', () => {
  const home = testSkillsHome()
  home.write({ '.claude/skills/review/SKILL.md': '', 'shop/.agents/skills/review/SKILL.md': '' })
  limit('review', selected(['w1']))
  const pane = { paneId: 'p1', workspaceId: 'w2', cwd: home.path('shop') }
  const told = () => [claudeSkillOverrides(pane), codexSkillsOverride(pane, home.path('.codex'))]
  expect(told()).toEqual([{ review: 'off' }, expect.stringContaining('review')])
  rmSync(home.path('.claude/skills/review'), { recursive: true })
  expect(told()).toEqual([{}, undefined])
})

test('what is switched off for a project is off in its copies', async () => {
  const home = testSkillsHome()
  home.write({ 'app/.agents/skills/plan/SKILL.md': '', 'app-worktrees/p-1/.agents/skills/plan/SKILL.md': '' })
  symlinkSync('app', home.path('linked'))
  const plan = { slug: 'plan', scope: 'project', root: home.path('linked') } as const
  await setSkillVisibility(plan, 'claude', false)
  await setSkillVisibility(plan, 'codex', false)
  const pane = { paneId: 'p1', cwd: home.path('app-worktrees/p-1') }
  const inCopy = { ...pane, mainFolder: home.path('app') }
  expect([pane, inCopy].map(claudeSkillOverrides)).toEqual([{}, { plan: 'off' }])
  expect(codexSkillsOverride(pane, home.path('.codex'))).toBeUndefined()
  expect(codexSkillsOverride(inCopy, home.path('.codex'))).toBe(
    `skills.config=[{path='${pane.cwd}/.agents/skills/plan/SKILL.md',enabled=false},{path='${home.path('linked')}/.agents/skills/plan/SKILL.md',enabled=false}]`,
  )
})

test('a pipe in the place of a project’s settings holds up no launch', () => {
  const home = testSkillsHome()
  mkdirSync(home.path('app/.claude'), { recursive: true })
  execFileSync('mkfifo', [home.path('app/.claude/settings.local.json')])
  expect(claudeSkillOverrides({ paneId: 'p1', cwd: home.path('copy'), mainFolder: home.path('app') })).toEqual({})
})
