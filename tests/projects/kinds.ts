// Small projects of the usual kinds. What their tools would install is written by hand, with the links and absolute paths
// that the real ones leave behind.
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { dirname } from 'node:path'
import { initRepo, type TestFolder } from '#main/base/git/testing'
import { type Change, createProject, type Project, priced, testScript, versionOf } from './project.ts'

const json = (value: object) => `${JSON.stringify(value, undefined, 2)}\n`

function link(folder: TestFolder, path: string, target: string) {
  mkdirSync(dirname(folder.path(path)), { recursive: true })
  rmSync(folder.path(path), { force: true })
  symlinkSync(target, folder.path(path))
}

const PLAIN_FILES = {
  'package.json': json({ name: 'shop', private: true, dependencies: { left: '1.0.0' } }),
  'test.js': testScript(),
}

/** One package, and a site that is built into `public`. */
export const plain = (root: string): Project => createProject(root, { files: PLAIN_FILES })

const workspaceFiles = (version: string, client: string) => ({
  'packages/lib/package.json': json({ name: '@acme/lib', main: 'index.js' }),
  'apps/web/package.json': json({ name: '@acme/web', dependencies: { left: '1.0.0', '@acme/lib': version } }),
  'apps/web/test.js': testScript({ code: "require('@acme/lib').price", generated: `require('${client}').price` }),
})

/** A workspace of npm, whose packages lie at the top. Its people open `apps/web`. */
export const npmWorkspace = (root: string): Project =>
  createProject(root, {
    sub: 'apps/web',
    files: {
      'package.json': json({ private: true, workspaces: ['packages/*', 'apps/*'] }),
      ...workspaceFiles('*', '.prisma/client'),
    },
    parts: {
      code: '../../packages/lib/index.js',
      dependency: '../../node_modules/left/index.js',
      generated: '../../node_modules/.prisma/client/index.js',
    },
    prepare(main) {
      link(main, 'node_modules/@acme/lib', '../../packages/lib')
      link(main, 'node_modules/@acme/web', '../../apps/web')
    },
  })

/** The new package comes into the store in `.pnpm`, and the old one leaves it. */
const installByPnpm: Change = (folder, _file, value) => {
  const store = 'node_modules/.pnpm'
  const old = folder.has(store) ? readdirSync(folder.path(store)).filter((name) => name.startsWith('left@')) : []
  for (const name of old) rmSync(folder.path(`${store}/${name}`), { recursive: true })
  const place = `${store}/left@${value}.0.0/node_modules/left`
  folder.write({ [`${place}/index.js`]: priced('.js', value), [`${place}/package.json`]: versionOf(value) })
  link(folder, 'apps/web/node_modules/left', `../../../${place}`)
}

/** A workspace of pnpm, opened at its top. */
export function pnpmWorkspace(root: string): Project {
  const client = 'node_modules/.pnpm/@prisma+client@5.0.0/node_modules'
  return createProject(root, {
    files: {
      'package.json': json({ name: 'shop', private: true }),
      'pnpm-workspace.yaml': 'packages:\n  - packages/*\n  - apps/*\n',
      ...workspaceFiles('workspace:*', '@prisma/client'),
    },
    command: 'node apps/web/test.js',
    parts: {
      code: 'packages/lib/index.js',
      dependency: 'apps/web/node_modules/left/index.js',
      config: 'apps/web/.env',
      data: 'apps/web/data/shop.txt',
      generated: `${client}/.prisma/client/index.js`,
      manifest: 'apps/web/package.json',
    },
    changes: { dependency: installByPnpm },
    prepare(main) {
      installByPnpm(main, '', 1)
      main.write({ [`${client}/@prisma/client/index.js`]: "module.exports = require('.prisma/client')\n" })
      link(main, 'apps/web/node_modules/@prisma/client', `../../../../${client}/@prisma/client`)
      link(main, 'apps/web/node_modules/@acme/lib', '../../../../packages/lib')
    },
  })
}

const PYTHON_TEST = `import re
from pathlib import Path

def show(part, read):
    try:
        print(part, re.search(r'\\d', str(read()))[0])
    except Exception:
        print(part, 'missing')

def price(module):
    return __import__(module, fromlist=['price']).price

def main():
    show('code', lambda: price('rates'))
    show('dependency', lambda: price('left'))
    show('config', Path('.env').read_text)
    show('data', Path('data/shop.txt').read_text)
    show('generated', lambda: price('shop.schema_pb2'))
`

/** As setuptools writes it for a package that lies at the project's top. */
const finderOf = (root: string) => `import sys
from importlib.util import spec_from_file_location

MAPPING = {'rates': '${root}/rates'}

class Finder:
    @classmethod
    def find_spec(cls, name, path=None, target=None):
        return spec_from_file_location(name, MAPPING[name] + '/__init__.py') if name in MAPPING else None

def install():
    sys.meta_path.append(Finder)
`

/** pip leaves a package's folder where it is, and takes out the files. */
const installByPip: Change = (folder, file, value) => {
  const packages = dirname(dirname(file))
  const old = readdirSync(folder.path(packages)).filter((name) => /^left-.*\.dist-info$/.test(name))
  for (const name of old) rmSync(folder.path(`${packages}/${name}`), { recursive: true })
  rmSync(folder.path(file), { force: true })
  folder.write({ [file]: priced(file, value), [`${packages}/left-${value}.0.0.dist-info/INSTALLER`]: 'pip\n' })
}

/**
 * A virtual environment with two packages of the project's own, installed in place: `shop` by a path, as most tools do
 * it, and `rates` by a finder. The scripts in `bin` name the environment's Python.
 */
export function python(root: string): Project {
  const main = initRepo(root)
  execFileSync('python3', ['-m', 'venv', '--without-pip', '.venv'], { cwd: root })
  const packages = `.venv/lib/${readdirSync(main.path('.venv/lib'))[0]}/site-packages`
  const script = `#!${root}/.venv/bin/python3\nimport sys\nfrom shop.check import main\nsys.exit(main())\n`
  main.write({ '.venv/bin/check': script }, 0o755)
  main.write({
    [`${packages}/__editable__.shop-0.1.pth`]: `${root}/src\n`,
    [`${packages}/shop-0.1.dist-info/direct_url.json`]: `{"dir_info": {"editable": true}, "url": "file://${root}"}`,
    [`${packages}/__editable__.rates-0.1.pth`]:
      'import __editable___rates_finder; __editable___rates_finder.install()\n',
    [`${packages}/__editable___rates_finder.py`]: finderOf(root),
  })
  return createProject(root, {
    files: {
      'pyproject.toml': '[project]\nname = "shop"\nversion = "0.1"\n',
      'requirements.txt': 'left==1.0.0\n',
      'src/shop/__init__.py': '',
      'src/shop/check.py': PYTHON_TEST,
    },
    ignored: '.venv/\n__pycache__/\n*_pb2.py\n.env\ndata/\n',
    command: '.venv/bin/check',
    parts: {
      code: 'rates/__init__.py',
      dependency: `${packages}/left/__init__.py`,
      generated: 'src/shop/schema_pb2.py',
      manifest: 'requirements.txt',
    },
    changes: { dependency: installByPip },
  })
}

const CMAKE_LISTS = `cmake_minimum_required(VERSION 3.16)
project(shop NONE)
add_custom_target(shop ALL COMMAND sh \${CMAKE_SOURCE_DIR}/report.sh \${CMAKE_SOURCE_DIR} > report.txt VERBATIM)
`

const CMAKE_REPORT = `cd "$1"
show() { echo "$1 $(sed 's/.*=//' "$2" || echo missing)"; }
show code src/price.h
show dependency deps/left/price.h
show config CMakeUserPresets.json
show data data/shop.txt
show generated generated/price.h
`

/** A build folder, whose cache names the folder of the sources. */
export function cmake(root: string): Project {
  const configure = 'cmake -S . -B cmake-build-debug'
  const project = createProject(root, {
    files: { 'CMakeLists.txt': CMAKE_LISTS, 'report.sh': CMAKE_REPORT, 'deps.txt': 'left 1.0.0\n' },
    ignored: 'cmake-build-*/\ndeps/\ngenerated/\ndata/\nCMakeUserPresets.json\n',
    command: `(${configure} && cmake --build cmake-build-debug) >&2 && cat cmake-build-debug/report.txt`,
    parts: {
      code: 'src/price.h',
      dependency: 'deps/left/price.h',
      config: 'CMakeUserPresets.json',
      generated: 'generated/price.h',
      manifest: 'deps.txt',
    },
    changes: { dependency: (folder, file, value) => folder.write({ [file]: priced(file, value) }) },
  })
  execFileSync('sh', ['-c', configure], { cwd: root })
  return project
}

/** The code lies in a submodule, which has a newer version to offer. */
export function submodules(root: string): Project {
  const library = initRepo(`${root}-lib`, { 'price.js': priced('.js', 1) })
  const overFiles = ['-c', 'protocol.file.allow=always', 'submodule']
  const project = createProject(root, {
    files: { ...PLAIN_FILES, 'test.js': testScript({ code: "require('./vendor/lib/price.js').price" }) },
    parts: { code: 'vendor/lib/price.js' },
    history: ['package.json', 'vendor/lib'],
    env: { GIT_ALLOW_PROTOCOL: 'file' },
    changes: { code: (folder) => folder.git(...overFiles, 'update', '--init', '--remote', 'vendor/lib') },
    prepare: (main) => main.git(...overFiles, 'add', '-q', library.root, 'vendor/lib'),
  })
  library.commit({ 'price.js': priced('.js', 2) })
  return project
}
