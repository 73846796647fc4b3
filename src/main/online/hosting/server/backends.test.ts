import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { callScript, hasPython } from './testing.ts'

const folder = mkdtempSync(join(tmpdir(), 'yelto-backends-'))
afterAll(() => removeFolder(folder))

type Cases = Record<string, [files: Record<string, string | Buffer>, left: string[]]>

/** What the host script's function answers for each project. */
function answers(name: string, cases: Cases) {
  const calls = Object.values(cases).map(([files], index) => {
    const project = join(folder, `${name}${index}`)
    for (const [path, content] of Object.entries(files)) {
      mkdirSync(dirname(join(project, path)), { recursive: true })
      writeFileSync(join(project, path), content)
    }
    return `${name}(${JSON.stringify(project)})`
  })
  const given = callScript(calls)
  return Object.fromEntries(Object.keys(cases).map((about, index) => [about, given[index]]))
}
const expected = (cases: Cases) => Object.fromEntries(Object.entries(cases).map(([about, [, left]]) => [about, left]))

const express = '{"dependencies":{"express":"5"}}'
const handler = 'export default async function handler(req, res) {}'

const BESIDE: Cases = {
  'a server part': [
    {
      'index.html': '<script src="app.js"></script><a href="https://x.example/backend/">',
      'app.js': 'fetch("/backend/orders").catch(() => alert("Запустите python backend/main.py"))',
      'backend/main.py': 'open("shop.db")',
      'backend/requirements.txt': 'flask',
      'backend/shop.db': '',
      'backend/templates/index.html': '',
    },
    ['backend'],
  ],
  'scripts and their data': [
    {
      'index.html': '<!-- python update.py --><p>Бот (bot.py) и server.js</p><img src="a.png">',
      'README.md': '[bot](bot.py), `update.py`',
      'package.json': '{"scripts":{"bot":"bot.py"}}',
      'bot.py': 'connect("clients.db")',
      'server.js': 'new Database("clients.db")',
      ...Object.fromEntries(
        ['update.py', 'clients.db', 'clients.db-wal', 'a/Dump.SQL', 'mcp.json'].map((x) => [x, '']),
      ),
      ...Object.fromEntries(['a.png', 'data.json', 'price.zip', 'db.js', '.well-known/mcp.json'].map((x) => [x, ''])),
    },
    ['a/Dump.SQL', 'bot.py', 'clients.db', 'clients.db-wal', 'mcp.json', 'server.js', 'update.py'],
  ],
  'functions for another hosting': [
    {
      'index.html': '<form action="/api/contact"><script>fetch("/api/users/1")</script>',
      'package.json': '{}',
      'api/contact.js': handler,
      'api/users/[id].js': handler,
    },
    ['api'],
  ],
  'scripts of a page that are called api': [
    {
      'index.html': '<script type="module" src="/api/client.js">',
      'api/client.js': 'addEventListener("x", (event) => 1)',
    },
    [],
  ],
  'a description of a program': [
    { 'index.html': '<a href="api/">', 'api/index.html': '', 'api/assets/main.js': 'on("click", (event) => 1)' },
    [],
  ],
  'what pages load': [
    {
      'index.html': `<a href=files/solution.py class="x">, curl https://get.example/install.sh | sh
        <script src="js/app.js"></script><div data-props="{&quot;db&quot;:&quot;props.db&quot;}">`,
      'js/app.js': `new Worker('./js/worker.js'); fetch("data/list.json"); fetch('мой%20склад.db')`,
      'js/worker.js': `fetch(\`/data/\${year}.sqlite\`); load(base + "-small.db")`,
      'data/list.json': '["north.db", "\\/data\\/south.db"]',
      ...Object.fromEntries(
        [
          ...['files/solution.py', 'install.sh', 'props.db', 'мой склад.db', 'data/2025.sqlite', 'data/x-small.db'],
          ...['data/north.db', 'data/south.db', 'old.db'],
        ].map((path) => [path, '']),
      ),
    },
    ['old.db'],
  ],
  'names as people write them': [
    {
      'index.html': `<a href="files/lab (2).py">, <a href="/site/files/lab 3.py">, <a href="files/Ivan's &amp; Co.py">,
        <a href="https://x.example/site/my%20files/lab%204.py"><script>fetch("list.json")</script>`,
      'old.html': Buffer.from('<a href="\xe7\xe0\xe4\xe0\xf7\xe0.py">', 'latin1'),
      'list.json': '["\\u0443\\u0440\\u043e\\u043a.py", "tasks.csv", "tasks.yaml"]',
      'tasks.csv': 'name,file\nA,a.py\n',
      'tasks.yaml': '- file: b.py\n- text: run python c.py\n',
      ...Object.fromEntries(
        [
          ...[
            'files/lab (2).py',
            'files/lab 3.py',
            "files/Ivan's & Co.py",
            'my files/lab 4.py',
            'задача.py',
            'урок.py',
          ],
          ...['a.py', 'b.py', 'c.py'],
        ].map((path) => [path, '']),
      ),
    },
    ['c.py'],
  ],
  'pages in Markdown that a script shows': [
    {
      'index.html': '<script src="https://x.example/docsify@4">',
      'guide.md': '[code](code/a.py)',
      'code/a.py': '',
      'b.py': '',
    },
    ['b.py'],
  ],
  'names that a script puts together': [
    {
      'index.html':
        '<script>fetch("tasks/".concat(id, ".py")); import("./lang/" + lang + ".js"); fetch(lang + ".json")</script>',
      'package.json': '{"main":"server.js"}',
      'mcp.json': '',
      'tasks/1.py': '',
      'server.js': 'new Database("clients.db")',
      'clients.db': '',
    },
    ['clients.db', 'mcp.json', 'server.js'],
  ],
  'a program that makes data with names for each day': [
    {
      'index.html': '<script>fetch("data/" + day + ".json"); fetch(lang + ".json"); fetch("/shop/" + id)</script>',
      'shop/requirements.txt': '',
      'shop/config.json': '',
      ...Object.fromEntries(['requirements.txt', 'update.py', '2026-01-01.json'].map((name) => [`data/${name}`, ''])),
    },
    ['data/requirements.txt', 'data/update.py', 'shop'],
  ],
  'what visitors are given by another site': [
    { 'index.html': '', 'install.sh': '', 'lab/requirements.txt': '', 'lab/report.html': '', 'lab/a.png': '' },
    [],
  ],
  'pages in Python': [
    {
      'index.html':
        '<script src="https://x.example/brython.js"></script><script type="text/python">import game</script>',
      'game.py': 'from levels import first; open("levels.db")',
      'levels.py': '',
      'levels.db': '',
    },
    [],
  ],
  'a program that makes the data of the pages': [
    {
      'index.html': `<script>fetch("data/news.db"); fetch(\`data/days/\${day}\`)</script>`,
      'data/requirements.txt': '',
      'data/update.py': '',
      'data/news.db': '',
      'data/days/1': '',
    },
    ['data/update.py'],
  ],
  'a site among others': [
    { 'index.html': '<a href="shop/">', 'shop/index.html': '', 'shop/package.json': express, 'shop/a.css': '' },
    [],
  ],
  'a library with a package of its own': [
    { 'index.html': '', 'lib/package.json': '{"main":"a.js","devDependencies":{"express":"5"}}', 'lib/a.js': '' },
    [],
  ],
}

it.skipIf(!hasPython)(
  'finds the programs and databases that lie beside pages, but for those that the pages load',
  () => {
    expect(answers('backends_beside', BESIDE)).toEqual(expected(BESIDE))
  },
)

const VITE = {
  'package.json': '{"scripts":{"build":"vite build"}}',
  'src/api/client.js': handler,
  'dist/index.html': '',
}

const IDLE: Cases = {
  'pages alone': [VITE, []],
  'a server that no script starts': [
    { 'package.json': express, 'server/index.js': '', 'node_modules/a/package.json': express },
    ['server'],
  ],
  'pages that a framework makes with it': [{ 'package.json': '{"dependencies":{"next":"16"}}', 'server/a.js': '' }, []],
  'functions for another hosting': [{ ...VITE, 'netlify/functions/pay.ts': handler }, ['netlify/functions']],
  'samples in what visitors download': [
    { ...VITE, 'examples/shop/package.json': express, 'public/shop/requirements.txt': 'flask' },
    [],
  ],
  'a server with packages of its own': [
    { ...VITE, 'backend/pyproject.toml': 'dependencies = ["fastapi>=0.1"]', 'tools/requirements.txt': 'pandas' },
    ['backend'],
  ],
}

it.skipIf(!hasPython)('finds the server part of a site of which only the pages were built', () => {
  expect(answers('idle_backends', IDLE)).toEqual(expected(IDLE))
})
