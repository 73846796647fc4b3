import { lstatSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { silenceDisk } from '../../../../../tests/silent-disk.ts'
import { testSkillsHome } from '../testing.ts'
import { createOwnSkills, type OwnSkillsDeps } from './own-skills.ts'

vi.mock('node:fs/promises', { spy: true })

/** The user's skills in a home folder with one project. */
function start(changeProject: OwnSkillsDeps['changeProject'] = (_root, _paths, change) => change()) {
  const home = testSkillsHome()
  mkdirSync(home.path('app'))
  const removedLibrarySkill = vi.fn(async () => {})
  const skills = createOwnSkills({ changeProject, removedLibrarySkill })
  const app = { id: 'w1', name: 'Проба', root: home.path('app') }
  return {
    home,
    skills,
    app,
    removedLibrarySkill,
    draft: {
      slug: 'demo',
      scope: 'user',
      description: 'Когда "так"\nи \\ так',
      instructions: ' Раз\r\nДва ',
      alsoCodex: true,
    },
    listed: async () => (await skills.list([app])).map(({ slug, origin }) => `${origin} ${slug}`),
    find: async (slug: string) => (await skills.list([app])).find((skill) => skill.slug === slug),
  }
}

const CLAUDE = '.claude/skills/demo'
const CODEX = '.agents/skills/demo'
const BACKUPS = '.agents/.yelto-skill-backup'
const DRAFT_TEXT = '---\nname: demo\ndescription: "Когда \\"так\\" и \\\\ так"\n---\n\nРаз\nДва\n'

test('own text survives: a skill in the place of a deleted one from the library is the user’s own', async () => {
  const { home, skills, draft, removedLibrarySkill } = start()
  const marker = JSON.stringify({ itemId: 'skill:demo' })
  const installed = { 'SKILL.md': 'Из Библиотеки', '.yelto-install.json': marker, 'a.txt': '' }
  const install = () =>
    home.write(
      Object.fromEntries(
        [CLAUDE, CODEX].flatMap((dir) => Object.entries(installed).map(([name, text]) => [`${dir}/${name}`, text])),
      ),
    )
  install()
  expect(await skills.deleteSkill('demo', 'user')).toEqual({ ok: true, slug: 'demo' })
  expect([home.has(CLAUDE), home.has(CODEX)]).toEqual([false, false])
  expect(removedLibrarySkill.mock.calls).toEqual([['skill:demo', 'user', [home.path(CLAUDE), home.path(CODEX)]]])

  // So is one that the user has written over.
  install()
  expect(await skills.updateSkill({ ...draft, alsoCodex: true })).toMatchObject({ ok: true })
  expect(home.read(`${CLAUDE}/SKILL.md`)).toBe(DRAFT_TEXT)
  expect([CLAUDE, CODEX].map((dir) => home.has(`${dir}/.yelto-install.json`))).toEqual([false, false])
  expect(removedLibrarySkill).toHaveBeenCalledTimes(2)
})

test('skills lie, and are switched, where the user has the agent programs look', async () => {
  const { home, skills, draft, find } = start()
  vi.stubEnv('CLAUDE_CONFIG_DIR', home.path('work/claude'))
  vi.stubEnv('CODEX_HOME', home.path('work/codex'))
  home.write({ 'work/claude/skills/old/SKILL.md': 'Старый' })
  expect(await skills.createSkill(draft)).toMatchObject({ ok: true })
  expect(home.read('work/claude/skills/demo/SKILL.md')).toBe(DRAFT_TEXT)
  for (const agent of ['claude', 'codex']) await skills.setMySkillVisibility({ ...draft, agent, enabled: false })
  expect(JSON.parse(home.read('work/claude/settings.json')).skillOverrides).toEqual({ demo: 'off' })
  expect(home.read('work/codex/config.toml')).toContain('enabled = false')
  expect(await find('demo')).toMatchObject({ claudeEnabled: false, codexEnabled: false })
  expect(await find('old')).toMatchObject({ claudeEnabled: true })
  expect([home.has('.claude'), home.has('.codex')]).toEqual([false, false])
})

test('a linked skill keeps its text when the user wants it for Claude Code only', async () => {
  const { home, skills, draft, find } = start()
  home.write({ [`${CODEX}/SKILL.md`]: 'Старое', [`${CODEX}/more/a.txt`]: 'a' })
  mkdirSync(home.path('.claude/skills'), { recursive: true })
  symlinkSync('../../.agents/skills/demo', home.path(CLAUDE))
  expect(await skills.updateSkill({ ...draft, alsoCodex: false })).toEqual({
    ok: true,
    slug: 'demo',
    dir: home.path(CLAUDE),
  })
  expect(home.read(`${CODEX}/SKILL.md`)).toBe(DRAFT_TEXT)
  expect(lstatSync(home.path(CLAUDE)).isSymbolicLink()).toBe(true)
  expect(await find('demo')).toMatchObject({ claudeEnabled: true, codexEnabled: false, codexDrifted: false })
  expect(await skills.syncMySkillToCodex(draft)).toEqual({ ok: true, slug: 'demo' })
  expect([home.read(`${CODEX}/more/a.txt`), home.has(BACKUPS)]).toEqual(['a', false])
})

test('a skill of a stranger’s project brings no other file to Codex', async () => {
  const { home, skills, app, draft } = start()
  home.write({ credentials: 'SECRET' })
  mkdirSync(home.path(`app/${CLAUDE}`), { recursive: true })
  symlinkSync(home.path('credentials'), home.path(`app/${CLAUDE}/SKILL.md`))
  const copied = await skills.syncMySkillToCodex({ ...draft, scope: 'workspace', root: app.root })
  expect(copied).toMatchObject({ ok: false, error: expect.stringContaining('выходит за пределы папки') })
  expect(home.has(`app/${CODEX}`)).toBe(false)
})

test('a skill is written, edited with the rest of its front matter kept, copied for Codex and deleted', async () => {
  const { home, skills, draft, find } = start()
  expect(await skills.createSkill(draft)).toEqual({ ok: true, slug: 'demo', dir: home.path(CLAUDE) })
  expect([home.read(`${CLAUDE}/SKILL.md`), home.read(`${CODEX}/SKILL.md`)]).toEqual([DRAFT_TEXT, DRAFT_TEXT])
  expect(await skills.readSkillSource(draft)).toEqual({ description: 'Когда "так" и \\ так', instructions: 'Раз\nДва' })
  expect(await skills.createSkill(draft)).toMatchObject({
    code: 'exists',
    error: 'Скилл «demo» здесь уже есть — откройте его и отредактируйте.',
  })

  home.write({
    [`${CLAUDE}/SKILL.md`]:
      '---\nlicense: MIT\nDescription: >\n  старое\n\n  длинное\n\n# моё\nallowed-tools: Bash\n---\nТело',
  })
  home.write({ [`${CLAUDE}/more/a.txt`]: 'a' })
  expect(await find('demo')).toMatchObject({ description: 'старое длинное', codexDrifted: true })
  expect(await skills.updateSkill({ ...draft, description: '' })).toMatchObject({ ok: true })
  expect(home.read(`${CODEX}/SKILL.md`)).toBe(
    '---\nname: demo\nlicense: MIT\ndescription: ""\n\n# моё\nallowed-tools: Bash\n---\n\nРаз\nДва\n',
  )
  expect(await find('demo')).toMatchObject({ codexInstalled: true, codexDrifted: false })

  await skills.setMySkillVisibility({ ...draft, agent: 'codex', enabled: false })
  expect(await skills.deleteSkill('demo', 'user')).toEqual({ ok: true, slug: 'demo' })
  expect([home.has(CLAUDE), home.has(CODEX), home.read('.codex/config.toml').trim()]).toEqual([false, false, ''])
})

test('a skill with a virtual environment reaches Codex after each edit, also once its Python is gone', async () => {
  const { home, skills, draft, find } = start()
  await skills.createSkill(draft)
  home.write({ 'python/bin/python3': '' })
  mkdirSync(home.path(`${CLAUDE}/.venv/bin`), { recursive: true })
  symlinkSync(home.path('python/bin/python3'), home.path(`${CLAUDE}/.venv/bin/python3`))
  for (const instructions of ['Раз', 'Два', 'Три']) {
    expect(await skills.updateSkill({ ...draft, instructions })).not.toHaveProperty('warning')
    expect(home.read(`${CODEX}/SKILL.md`)).toContain(instructions)
    expect(await find('demo')).toMatchObject({ codexDrifted: false })
    if (instructions === 'Два') rmSync(home.path('python'), { recursive: true })
  }
})

test('what has become a folder, a file or a link in a skill is so in the copy for Codex, and its own edits are kept', async () => {
  const { home, skills, draft, find } = start()
  const kinds = {
    file: () => home.write({ [`${CLAUDE}/part`]: 'file' }),
    folder: () => home.write({ [`${CLAUDE}/part/text`]: 'folder' }),
    link: () => symlinkSync('nowhere', home.path(`${CLAUDE}/part`)),
  }
  await skills.createSkill(draft)
  for (const kind of ['file', 'folder', 'link', 'file', 'link', 'folder', 'file'] as const) {
    const kept = home.has(BACKUPS) ? readdirSync(home.path(BACKUPS)).length : 0
    const isNew = !home.has(`${CODEX}/SKILL.md`) || !readdirSync(home.path(CODEX)).includes('part')
    rmSync(home.path(`${CLAUDE}/part`), { recursive: true, force: true })
    kinds[kind]()
    await skills.updateSkill({ ...draft, instructions: kind })
    expect(home.read(`${CODEX}/SKILL.md`)).toContain(kind)
    expect(await find('demo')).toMatchObject({ codexDrifted: false })
    expect(home.has(BACKUPS) ? readdirSync(home.path(BACKUPS)).length : 0).toBe(isNew ? kept : kept + 1)
  }
})

test('what Python and Finder leave in a skill as it is used makes no copy differ and is not kept', async () => {
  const { home, skills, draft, find } = start()
  const compiled = 'scripts/__pycache__/lib.cpython-311.pyc'
  home.write({ [`${CLAUDE}/scripts/lib.py`]: 'X = 1' })
  await skills.createSkill(draft)
  home.write({ [`${CLAUDE}/${compiled}`]: 'at one', [`${CLAUDE}/.DS_Store`]: '' })
  expect(await find('demo')).toMatchObject({ codexInstalled: true, codexDrifted: false })
  home.write({ [`${CODEX}/${compiled}`]: 'at two o’clock' })
  expect(await skills.updateSkill({ ...draft, instructions: 'Два' })).not.toHaveProperty('warning')
  expect(await skills.updateSkill({ ...draft, alsoCodex: false })).not.toHaveProperty('warning')
  expect([home.has(CODEX), home.has(BACKUPS)]).toEqual([false, false])
})

test('a skill whose copy for Codex cannot be removed stays listed, so that the user can try again', async () => {
  const { home, skills, draft, find } = start()
  await skills.createSkill(draft)
  // What only the copy has is kept, and there is no place for it.
  home.write({ [`${CODEX}/b.txt`]: 'b', [BACKUPS]: '' })
  expect(await skills.deleteSkill('demo', 'user')).toMatchObject({ ok: false })
  expect(await find('demo')).toMatchObject({ codexInstalled: true })
  const warning = expect.stringContaining('Копия для Codex осталась')
  expect(await skills.updateSkill({ ...draft, alsoCodex: false })).toMatchObject({ ok: true, warning })
  rmSync(home.path(BACKUPS))
  expect(await skills.deleteSkill('demo', 'user')).toMatchObject({ ok: true })
  expect(await find('demo')).toBeUndefined()
})

test('another skill of Codex under the same name is never lost', async () => {
  const { home, skills, draft } = start()
  const warning = 'В Codex есть скилл с таким именем и другим содержимым — оставлен как есть.'
  home.write({ [`${CODEX}/SKILL.md`]: 'Чужой', [`${CODEX}/b.txt`]: 'b' })
  expect(await skills.createSkill(draft)).toMatchObject({ ok: true, warning })
  expect(await skills.updateSkill({ ...draft, alsoCodex: false })).toMatchObject({ ok: true, warning })
  expect(home.read(`${CODEX}/SKILL.md`)).toBe('Чужой')

  const kept = (at: number) => `${BACKUPS}/${readdirSync(home.path(BACKUPS)).sort()[at]}`
  const synced = await skills.syncMySkillToCodex(draft)
  expect(synced).toEqual({ ok: true, slug: 'demo', warning: expect.stringContaining(home.path(kept(0))) })
  expect([home.read(`${CODEX}/SKILL.md`), home.read(`${CODEX}/b.txt`)]).toEqual([DRAFT_TEXT, 'b'])
  expect(home.read(`${kept(0)}/SKILL.md`)).toBe('Чужой')

  // The same text now, but a file that only the copy has.
  expect(await skills.updateSkill(draft)).toMatchObject({ ok: true })
  expect(readdirSync(home.path(BACKUPS))).toHaveLength(1)
  expect(await skills.updateSkill({ ...draft, alsoCodex: false })).not.toHaveProperty('warning')
  expect([home.has(CODEX), home.read(`${kept(1)}/b.txt`)]).toEqual([false, 'b'])

  home.write({ [`${CODEX}/SKILL.md`]: 'Чужой' })
  vi.mocked(readdir).mockRejectedValueOnce(Object.assign(new Error('EMFILE'), { code: 'EMFILE' }))
  expect(await skills.deleteSkill('demo', 'user')).toMatchObject({ ok: false })
  const deleted = await skills.deleteSkill('demo', 'user')
  expect(deleted).toMatchObject({ ok: true, warning: expect.stringContaining(home.path(CODEX)) })
  expect([home.has(CLAUDE), home.read(`${CODEX}/SKILL.md`)]).toEqual([false, 'Чужой'])
})

test.each([
  [{ slug: '' }, { code: 'bad-slug', error: 'Придумайте короткое имя скилла.' }],
  [{ slug: '../x' }, { code: 'bad-slug' }],
  [{ description: ' \n' }, { error: 'Опишите, когда применять скилл, — по описанию агент его и выбирает.' }],
  [{ scope: 'workspace' }, { error: 'Выберите воркспейс с папкой проекта.' }],
])('no skill is created with %j', async (wrong, reply) => {
  const { home, skills, draft } = start()
  expect(await skills.createSkill({ ...draft, ...wrong })).toMatchObject({ ok: false, ...reply })
  expect(home.has('.claude')).toBe(false)
})

test('each folder of skills is listed once, and old layouts are brought up to date', async () => {
  const { home, skills, app, find } = start()
  home.write({
    '.claude/skills/bb/SKILL.md': 'Без заголовка',
    '.claude/skills/aa/SKILL.md.disabled': '---\nname: Раз\n---\n',
    '.claude/skills/none/readme.md': '',
    [`app/${CLAUDE}/SKILL.md`]: DRAFT_TEXT,
    // Once the copies of all projects lay here.
    [`${CODEX}/SKILL.md`]: DRAFT_TEXT,
  })
  const listed = await skills.list([app, { ...app, id: 'w2' }, { id: 'w3', name: 'Дом', root: home.root }, 'x'])
  expect(listed.map(({ slug, name, workspaceId }) => [slug, name, workspaceId])).toEqual([
    ['aa', 'Раз', undefined],
    ['bb', 'bb', undefined],
    ['demo', 'demo', 'w1'],
  ])
  expect(listed[0]).toMatchObject({ claudeEnabled: false, codexInstalled: false })
  expect(await find('demo')).toMatchObject({ codexInstalled: true, codexEnabled: true, codexDrifted: false })
  expect([home.has(CODEX), home.read(`app/${CODEX}/SKILL.md`)]).toEqual([false, DRAFT_TEXT])
})

test.each([
  ['several projects have the same one', DRAFT_TEXT, ['app', 'shop']],
  [
    'a project has the same one, which was written by hand',
    '---\nname: demo\ndescription: Общий\n---\n\nРаз\n',
    ['app'],
  ],
])('a skill of Codex stays everywhere when %s', async (_when, text, projects) => {
  const { home, skills } = start()
  home.write(
    Object.fromEntries([CODEX, ...projects.map((name) => `${name}/${CLAUDE}`)].map((dir) => [`${dir}/SKILL.md`, text])),
  )
  const listed = await skills.list(projects.map((name) => ({ id: name, name, root: home.path(name) })))
  expect(listed.map(({ codexInstalled }) => codexInstalled)).toEqual(projects.map(() => false))
  expect([home.has(`${CODEX}/SKILL.md`), home.has(BACKUPS)]).toEqual([true, false])
})

test('a project whose disk keeps silent holds up no skill of the others', async () => {
  const { home, skills, app, draft } = start()
  home.write({ 'app/.claude/skills/cc/SKILL.md': 'Проект' })
  await silenceDisk('/nas')
  const away = { id: 'w2', name: 'Магазин', root: '/nas/shop' }
  const listed = skills.list([away, app])
  const refused = expect(skills.createSkill({ ...draft, scope: 'workspace', root: away.root })).rejects.toThrow('/nas')
  expect(await skills.createSkill(draft)).toMatchObject({ ok: true })
  await vi.advanceTimersByTimeAsync(15_000)
  expect((await listed).map(({ slug }) => slug)).toEqual(['demo', 'cc'])
  await refused
})

test('a project into which something is being installed holds up only its own skills', async () => {
  let finishInstall = () => {}
  const installed = new Promise<void>((resolve) => {
    finishInstall = resolve
  })
  const { skills, app, draft, listed } = start((_root, _paths, change) => installed.then(change))
  const created = skills.createSkill({ ...draft, scope: 'workspace', root: app.root })
  expect(await skills.createSkill(draft)).toMatchObject({ ok: true })
  expect(await listed()).toEqual(['user demo'])
  finishInstall()
  expect(await created).toMatchObject({ ok: true })
})

test('a switch for Codex makes the copy first, and a limit switches the skill on for all others', async () => {
  const { home, skills, app, draft, find } = start()
  const skill = { ...draft, scope: 'workspace', root: app.root }
  await skills.createSkill({ ...skill, alsoCodex: false })
  const off = { ...skill, agent: 'codex', enabled: false }
  expect(await skills.setMySkillVisibility(off)).toEqual({ ok: false, error: 'Копия скилла для Codex не установлена.' })
  expect(await skills.setMySkillVisibility({ ...off, enabled: true })).toEqual({
    ok: true,
    state: { claude: true, codex: true },
  })
  expect(home.read('app/.agents/skills/demo/SKILL.md')).toBe(DRAFT_TEXT)

  await skills.setMySkillVisibility(off)
  const reach = { mode: 'selected', workspaceIds: [], paneIds: ['p1'] }
  expect(await skills.setMySkillReach({ ...skill, workspaceId: 'w1', reach, known: [] })).toEqual({ ok: true, reach })
  expect(await find('demo')).toMatchObject({ codexEnabled: true, reach })
  await skills.deleteSkill('demo', 'workspace', app.root, 'w1')
  expect(JSON.parse(home.read('.yeltocode/skill-reach.json'))).toEqual({ version: 1, rules: {} })
})
