import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { folderAt, initRepo, type TestFolder } from '#main/base/git/testing'

/** What an agent changes in a project: `config`, `data`, `generated` and the installed dependency are ignored by git. */
export const PARTS = ['code', 'dependency', 'config', 'data', 'generated'] as const
export type Part = (typeof PARTS)[number]

/** The number that each part has for the project's own test; "missing" where that didn't find it. */
export type Seen = Record<Part, string>

export const seen = (value: string, more: Partial<Seen> = {}): Seen => ({
  code: value,
  dependency: value,
  config: value,
  data: value,
  generated: value,
  ...more,
})

export interface Project {
  /** the top of the main folder's repository */
  main: TestFolder
  /** the folder that its people open, from there */
  sub: string
  /** Where each part lies, from the opened folder. `manifest` names the dependency's version, and is committed. */
  files: Record<Part | 'manifest', string>
  /** What a release of a changed `code` and `dependency` brings into the history, from the top. */
  history: string[]
  /** Lay it over the environment of whatever works with the project. */
  env: Record<string, string>
  /** builds and tests; a shell runs it in the opened folder */
  command: string
  /** Gives the part another number, the way the project's tools do it. The folder is the opened one, or a copy's. */
  change(folder: string, part: Part, value?: number): void
  test(folder: string): Seen
}

export type Change = (folder: TestFolder, file: string, value: number) => void

interface Recipe {
  /** the committed files, by their paths from the top */
  files: Record<string, string>
  ignored?: string
  sub?: string
  parts?: Partial<Project['files']>
  history?: string[]
  env?: Project['env']
  command?: string
  changes?: Partial<Record<Part, Change>>
  /** Installs what the tools would, before the first commit. Parts that are missing then are written afterwards. */
  prepare?(main: TestFolder): void
}

/** A part's file. */
export const priced = (file: string, value: number): string =>
  `${{ js: 'exports.price = ', py: 'price = ' }[file.split('.').at(-1)!] ?? 'PRICE='}${value}\n`

/** What an installed JavaScript package says about itself. */
export const versionOf = (value: number): string => `{ "name": "left", "version": "${value}.0.0" }\n`

const write: Change = (folder, file, value) => folder.write({ [file]: priced(file, value) })

/** A test that empties its data first, as they do. */
const reset: Change = (folder, file, value) => {
  if (folder.has(dirname(file))) execFileSync('sh', ['-c', `rm -rf ${dirname(file)}/*`], { cwd: folder.root })
  write(folder, file, value)
}

/** As npm does it: the old package is moved aside, and goes when the new one is there. */
const install: Change = (folder, file, value) => {
  const [place, aside] = [dirname(file), `${dirname(dirname(file))}/.left-Xq2f`]
  if (folder.has(place)) execFileSync('mv', [place, aside], { cwd: folder.root })
  folder.write({ [file]: priced(file, value), [`${place}/package.json`]: versionOf(value) })
  execFileSync('rm', ['-rf', aside], { cwd: folder.root })
}

/** A JavaScript test. `reads` are the expressions that lead to the parts. */
export function testScript(reads: Partial<Record<Part, string>> = {}): string {
  const all = {
    code: "require('./src/price.js').price",
    dependency: "require('left').price",
    config: "read('.env')",
    data: "read('data/shop.txt')",
    generated: "read('public/index.html')",
    ...reads,
  }
  return [
    "const read = (file) => require('node:fs').readFileSync(__dirname + '/' + file, 'utf8')",
    'const show = (part, value) => {',
    "  try { console.log(part, /\\d/.exec(value())[0]) } catch { console.log(part, 'missing') }",
    '}',
    ...PARTS.map((part) => `show('${part}', () => ${all[part]})`),
    '',
  ].join('\n')
}

/** Without more words a small JavaScript project, whose one package is installed. */
export function createProject(root: string, recipe: Recipe): Project {
  const { sub = '', env = {}, command = 'node test.js', changes = {} } = recipe
  const files: Project['files'] = {
    code: 'src/price.js',
    dependency: 'node_modules/left/index.js',
    config: '.env',
    data: 'data/shop.txt',
    generated: 'public/index.html',
    manifest: 'package.json',
    ...recipe.parts,
  }
  const main = initRepo(root)
  const opened = folderAt(join(root, sub))
  mkdirSync(opened.root, { recursive: true })
  recipe.prepare?.(main)
  const change = (folder: TestFolder, part: Part, value: number) => {
    const standard = { code: write, dependency: install, config: write, data: reset, generated: write }
    ;(changes[part] ?? standard[part])(folder, files[part], value)
  }
  for (const part of PARTS) if (!opened.has(files[part])) change(opened, part, 1)
  main.commit({ '.gitignore': recipe.ignored ?? 'node_modules/\n.env\ndata/\npublic/\n', ...recipe.files }, 'начало')

  return {
    main,
    sub,
    files,
    history: recipe.history ?? [files.code, files.manifest].map((file) => join(sub, file)).sort(),
    env,
    command,
    change(at, part, value = 2) {
      const folder = folderAt(at)
      change(folder, part, value)
      if (part !== 'dependency') return
      folder.write({ [files.manifest]: folder.read(files.manifest).replace(/\d\.0\.0/, `${value}.0.0`) })
    },
    test(folder) {
      const output = execFileSync('sh', ['-c', command], { cwd: folder, encoding: 'utf8', stdio: 'pipe' })
      const found = [...output.matchAll(/^(\w+) (\w+)$/gm)].map(([, part, value]) => [part, value])
      return { ...seen('missing'), ...Object.fromEntries(found) }
    },
  }
}
