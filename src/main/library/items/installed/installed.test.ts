import { existsSync, mkdirSync, mkdtempSync, renameSync, writeFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { initRepo } from '#main/base/git/testing'
import type { CatalogItem } from '#shared/library/items'
import { silenceDisk } from '../../../../../tests/silent-disk.ts'
import { createInstallLog } from '../install/install-log.ts'
import { openLibrary, testItem } from '../testing.ts'
import { createInstalled, type InstalledDeps } from './installed.ts'

vi.mock('node:fs', { spy: true })
vi.mock('node:fs/promises', { spy: true })

const server = (name: string) => testItem({ id: `mcp:${name}`, install: { via: 'mcp-add-json', name, mcpJson: {} } })
const plugin = (name: string) => testItem({ id: `plugin:${name}`, install: { via: 'plugin', pluginId: `${name}@m` } })
const skill = (slug: string) =>
  testItem({
    id: `skill:${slug}`,
    slug,
    install: { via: 'skill-copy', source: { type: '', url: '', path: '', sha: '' } },
  })

/** An agent home with these files, in which the project's folder is called "<project>". */
function openHome(items: CatalogItem[], files: Record<string, string | object>) {
  const library = openLibrary(items)
  const { home, project } = library.agents
  for (const [path, content] of Object.entries(files)) {
    const file = join(home, path)
    mkdirSync(dirname(file), { recursive: true })
    const text = typeof content === 'string' ? content : JSON.stringify(content)
    writeFileSync(file, text.replaceAll('<project>', project))
  }
  const roots = [
    { id: 'w1', name: 'Проба', root: project },
    { id: 'w2', name: '', root: home },
  ]
  return { ...library, project, roots }
}

test('a folder inside a project has what its agents find above it, as far as the repository goes', async () => {
  const { project, requests } = openHome([server('near'), server('noted'), server('outside'), skill('demo')], {
    '.claude.json': { projects: { '<project>': { mcpServers: { noted: {} } } } },
    '.mcp.json': { mcpServers: { outside: {} } },
    'project/.mcp.json': { mcpServers: { near: {} } },
    'project/.claude/skills/demo/SKILL.md': 'x',
    'project/.claude/skills/demo/.yelto-install.json': { itemId: 'skill:demo' },
    'project/web/app/index.html': '',
  })
  initRepo(project)
  const { ids } = await requests['library:installed'](join(project, 'web/app'), true)
  expect(ids).toEqual(['mcp:near', 'mcp:noted', 'skill:demo'])
})

test('items are found where the agent programs have them, and only where they are theirs', async () => {
  const items = [
    server('user'),
    server('folder'),
    server('project'),
    server('none'),
    plugin('Helper'),
    plugin('none'),
    plugin('here'),
  ]
  const { project, roots, requests } = openHome([...items, skill('mine'), skill('demo'), skill('other')], {
    '.claude.json': {
      mcpServers: { USER: {} },
      projects: { '<project>/': { mcpServers: { folder: {} } }, '/elsewhere': { mcpServers: { none: {} } } },
    },
    'project/.mcp.json': { mcpServers: { project: {}, user: {} } },
    '.claude/plugins/installed_plugins.json': {
      plugins: [
        { id: 'helper@somewhere', enabled: false },
        { id: 'none@m', projectPath: '/elsewhere' },
        { id: 'here@m', projectPath: '<project>' },
        { id: 'cc-plugin-privacy@builtin', enabled: true },
      ],
    },
    'project/.claude/settings.json': { enabledPlugins: { 'helper@somewhere': false } },
    '.claude/skills/mine/SKILL.md': 'Мой',
    '.claude/skills/other/SKILL.md': 'x',
    '.claude/skills/other/.yelto-install.json': { itemId: 'skill:another' },
    '.claude/skills/empty/README.md': 'x',
    'project/.agents/skills/demo/SKILL.md': 'x',
    'project/.agents/skills/demo/.yelto-install.json': { itemId: 'skill:demo' },
  })
  const found = await requests['library:installed'](project, false)
  expect(found).toMatchObject({
    ids: ['mcp:user', 'mcp:folder', 'mcp:project', 'plugin:Helper', 'plugin:here', 'skill:demo'],
    mcpNames: ['USER', 'folder', 'project', 'user'],
    pluginIds: ['helper@somewhere', 'here@m'],
    skillSlugs: ['mine', 'other', 'demo'],
    degraded: false,
  })
  expect(found.skillStates.demo).toEqual({
    claude: { installed: false, enabled: true },
    codex: { installed: true, enabled: true },
  })

  const places = async (id: string) =>
    (await requests['library:attachments'](id, roots)).map(({ label, workspaceId }) => [label, workspaceId])
  expect(await places('mcp:project')).toEqual([['Проба', 'w1']])
  expect(await places('plugin:Helper')).toEqual([['Проба', 'w1']])
  expect(await places('skill:mine')).toEqual([
    ['Везде', undefined],
    [roots[1]?.root, 'w2'],
  ])
})

test.each([
  [{ itemId: 'mcp:user' }, 'Эта позиция не является папочным скиллом.'],
  [{ itemId: 'skill:demo', scope: 'project', cwd: ' ' }, 'Не указан корень воркспейса.'],
  [{ itemId: 'skill:demo', agent: 'gemini' }, 'Неизвестный агент.'],
  [{ itemId: 'skill:demo', agent: 'codex' }, 'Копия скилла для Codex не найдена.'],
  [{ itemId: 'skill:demo', agent: 'claude' }, undefined],
])('switching a skill off by %j: %s', async (request, error) => {
  const { requests } = openHome([server('user'), skill('demo')], { '.claude/skills/demo/SKILL.md': 'x' })
  const reply = await requests['library:setSkillVisibility']({ enabled: false, ...request })
  expect(reply).toEqual(error ? { ok: false, error } : { ok: true, state: { claude: false, codex: true } })
})

test('an item may still be attached where nobody can say', async () => {
  const { project } = openHome([], {})
  const { isAttached } = createInstalled({ workspaceRoots: () => [project] } as unknown as InstalledDeps)
  const items = [server('demo'), plugin('demo')]
  const attached = () => Promise.all(items.map(isAttached))
  expect(await attached()).toEqual([false, false])
  writeFileSync(join(project, '.mcp.json'), '{"mcpServers":')
  expect(await attached()).toEqual([true, false])
  mkdirSync(join(project, '.claude'), { recursive: true })
  writeFileSync(join(project, '.claude/settings.json'), '{')
  expect(await attached()).toEqual([true, true])
  renameSync(project, `${project}-away`)
  expect(await attached()).toEqual([true, true])
})

test('a project whose disk keeps silent may have the item, and stops nobody', async () => {
  const { project, roots, requests } = openHome([server('demo')], { 'project/.mcp.json': { mcpServers: { demo: {} } } })
  await silenceDisk('/nas')
  const { isAttached } = createInstalled({ workspaceRoots: () => ['/nas'] } as unknown as InstalledDeps)
  const attached = isAttached(server('other'))
  const places = requests['library:attachments']('mcp:demo', [{ id: 'w3', name: '', root: '/nas' }, ...roots])
  await vi.waitFor(() => expect(stat).toHaveBeenCalledWith(project))
  await vi.advanceTimersByTimeAsync(15_000)
  expect([await attached, (await places).map(({ label }) => label)]).toEqual([true, ['Проба']])
  expect(vi.mocked(existsSync).mock.calls.filter(([path]) => String(path).startsWith('/nas'))).toEqual([])
})

test('a scan that began before a change is neither joined nor kept', async () => {
  openLibrary([])
  const answers: ((stdout: string) => void)[] = []
  const runClaude = vi.fn<InstalledDeps['runClaude']>(async () => {
    const stdout = await new Promise<string>((resolve) => answers.push(resolve))
    return { code: 0, stdout, stderr: '', killed: false }
  })
  const { list, invalidate } = createInstalled({
    getCatalog: async () => ({ index: () => [] }) as never,
    findClaude: async () => 'claude',
    runClaude,
    log: createInstallLog(join(mkdtempSync(join(tmpdir(), 'log-')), 'log')),
    workspaceRoots: () => [],
    changeProject: (_root, _paths, change) => change(),
  })
  const first = list(undefined, false)
  const joined = list(undefined, true)
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  invalidate()
  const second = list(undefined, true)
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]?.('[{"id":"new@m"}]')
  expect((await second).pluginIds).toEqual(['new@m'])
  answers[0]?.('[]')
  expect([(await first).pluginIds, await joined]).toEqual([[], await first])
  expect((await list(undefined, false)).pluginIds).toEqual(['new@m'])
  expect(runClaude).toHaveBeenCalledTimes(2)
})
