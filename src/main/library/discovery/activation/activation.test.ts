import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { catalogServer, catalogSkill } from '../testing.ts'
import { type Activation, activateDiscovery } from './activate.ts'
import { skillPayload } from './skill-payload.ts'

const SKILL = '---\nname: demo\ndescription: Проба\n---\nПривет\n'
const SKILL_HASH = 'fb8615ca1cbac1ea9d47bcd3a6e6717a2d32e60be354e89cf6918cf4dbdefb13'
const IN_PROJECT = ['.claude/skills/demo', '.agents/skills/demo']
const TAKEN = 'В проекте уже есть эта установка или .mcp.json'

let folder: string
const at = (path: string) => join(folder, path)
function write(path: string, text: string | Uint8Array) {
  mkdirSync(dirname(at(path)), { recursive: true })
  writeFileSync(at(path), text)
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'activation-'))
  mkdirSync(at('app'))
  write('run/payload/SKILL.md', SKILL)
})
afterEach(() => removeFolder(folder))

const activate = (fields: Partial<Activation> = {}) =>
  activateDiscovery({
    root: at('app'),
    item: catalogSkill({}),
    staging: at('run/payload'),
    payloadHash: SKILL_HASH,
    directory: at('run'),
    ...fields,
  })
const intent = () => JSON.parse(readFileSync(at('run/activation-intent.json'), 'utf8'))
const filesOf = (path: string) => readdirSync(at(path), { recursive: true }).sort()

test('a skill is known by the names, bytes and execute bits of its files', async () => {
  expect(await skillPayload(at('run/payload'))).toEqual({ hash: SKILL_HASH, text: SKILL })
  write('run/payload/run.sh', 'true')
  const { hash } = await skillPayload(at('run/payload'))
  chmodSync(at('run/payload/run.sh'), 0o755)
  expect((await skillPayload(at('run/payload'))).hash).not.toBe(hash)
})

test.each<[reason: string, damage: () => void]>([
  ['Автоподбор не активирует ссылки из стороннего пакета', () => symlinkSync('/etc/passwd', at('run/payload/x'))],
  ['Недопустимый файл скилла', () => write('run/payload/a/.GIT/config', '')],
  ['Недопустимый размер или тип файла скилла', () => write('run/payload/x', new Uint8Array(8 * 1024 * 1024 + 1))],
  ['Слишком глубокая структура скилла', () => write(`run/payload/${'a/'.repeat(21)}x`, '')],
  ['Слишком много файлов скилла', () => Array.from({ length: 2000 }, (_, place) => write(`run/payload/${place}`, ''))],
  ['Нет корректного SKILL.md с name и description', () => write('run/payload/SKILL.md', SKILL.slice(4))],
  ['Нет корректного SKILL.md', () => write('run/payload/SKILL.md', SKILL.replace('demo', '  '))],
  ['Нет корректного SKILL.md', () => write('run/payload/SKILL.md', `---\n---\n${SKILL.slice(4)}`)],
])('a skill is refused: %s', async (reason, damage) => {
  damage()
  await expect(skillPayload(at('run/payload'))).rejects.toThrow(reason)
})

test('a skill is placed for both programs', async () => {
  expect(await activate()).toEqual(IN_PROJECT.map((path) => at(`app/${path}`)))
  for (const path of IN_PROJECT) expect(readFileSync(at(`app/${path}/SKILL.md`), 'utf8')).toBe(SKILL)
  expect(intent()).toMatchObject({ paths: IN_PROJECT, payloadHash: SKILL_HASH, state: 'active' })
})

test.each<[reason: string, before: () => void]>([
  [TAKEN, () => write('app/.agents/skills/demo/own.md', 'мой')],
  [TAKEN, () => write('app/.claude/skills/demo', '')],
  ['Каталог установки заменён ссылкой или файлом', () => write('app/.claude/skills', '')],
  [
    'Каталог установки заменён ссылкой или файлом',
    () => {
      mkdirSync(at('app/elsewhere'))
      symlinkSync('elsewhere', at('app/.claude'))
    },
  ],
  ['Путь выходит за пределы репозитория', () => symlinkSync(folder, at('app/.claude'))],
  ['Пакет изменился после проверки', () => write('run/payload/more.md', '')],
])('nothing is written when: %s', async (reason, before) => {
  before()
  const [project, run] = [filesOf('app'), filesOf('run')]
  await expect(activate()).rejects.toThrow(reason)
  expect(filesOf('app')).toEqual(project)
  expect(filesOf('run')).toEqual(run)
})

test('a name that leads elsewhere is refused', async () => {
  await expect(activate({ item: catalogSkill({ slug: '../../x' }) })).rejects.toThrow('Некорректное имя пакета')
})

test('when the second place is taken meanwhile, the first copy leaves the project again', async () => {
  const [first, second] = IN_PROJECT.map((path) => `app/${path}`) as [string, string]
  const takeSecond = () => {
    if (existsSync(at(first))) write(`${second}/own.md`, 'мой')
    else setImmediate(takeSecond)
  }
  takeSecond()
  await expect(activate()).rejects.toThrow('EEXIST')
  expect(existsSync(at(first))).toBe(false)
  expect(readFileSync(at('run/rollback-0/SKILL.md'), 'utf8')).toBe(SKILL)
  expect(filesOf(second)).toEqual(['own.md'])
  expect(intent().state).toBe('activating')
})

const SERVER = { command: 'npx', args: ['--yes', 'demo@1.0.0'], env: { KEY: `\${KEY}` } }
const server = { item: catalogServer({}), payloadHash: 'tools', server: SERVER }

test('a server gets a file of its own, for the owner alone', async () => {
  expect(await activate(server)).toEqual([at('app/.mcp.json')])
  const text = readFileSync(at('app/.mcp.json'), 'utf8')
  expect(text).toBe(`${JSON.stringify({ mcpServers: { demo: SERVER } }, null, 2)}\n`)
  expect(statSync(at('app/.mcp.json')).mode & 0o777).toBe(0o600)
  // Claude Code would ask once more.
  const answers = JSON.parse(readFileSync(at('app/.claude/settings.local.json'), 'utf8'))
  expect(answers).toEqual({ enabledMcpjsonServers: ['demo'] })
})

test.each<[string, () => void]>([
  ['file', () => write('app/.mcp.json', '')],
  ['link', () => symlinkSync('/nowhere', at('app/.mcp.json'))],
])('a %s that is there is left alone', async (_kind, before) => {
  before()
  await expect(activate(server)).rejects.toThrow(TAKEN)
  expect(existsSync(at('run/activation-intent.json'))).toBe(false)
})
