import { execFileSync, spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { callScript, hasPython } from './testing.ts'

const folder = mkdtempSync(join(tmpdir(), 'yelto-projects-'))
afterAll(() => removeFolder(folder))

type Files = Record<string, string | object>

function write(project: string, files: Files) {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(project, name)), { recursive: true })
    const text = typeof content === 'string' ? content : JSON.stringify(content)
    writeFileSync(join(project, name), text, text.startsWith('\ufeff') ? 'utf16le' : 'utf8')
  }
  return project
}

const vite = { scripts: { start: 'vite', build: 'vite build' } }
const next = { scripts: { start: 'next start', build: 'next build' }, dependencies: { next: '16' } }
const migrations = { 'prisma/migrations/migration_lock.toml': '' }
const api = (name: string) => `${name} = FastAPI()\n`
const celery = "import os\nfrom celery import Celery\napp = Celery('shop')\n"
const telegraf = "import { Telegraf } from 'telegraf'\nconst bot = new Telegraf(TOKEN)\nbot.launch()"
const aiogram = "import aiogram\nif __name__ == '__main__':\n  asyncio.run(dp.start_polling(bot))"
const django = { 'requirements.txt': 'django\ncelery', 'manage.py': '', 'shop/wsgi.py': '' }
const express = (scripts: object, more = {}) => ({
  'package.json': { scripts, dependencies: { express: '5' }, ...more },
})
const start = (command: string) => expect.stringContaining(`\nCMD ["sh", "-c", "exec ${command}"]\n`)

const CASES: [string, Files, Record<string, unknown>][] = [
  ['a page', { 'index.html': '' }, { runtime: 'static', build: null, root: '', spa: true }],
  ['a page below root', { 'a/index.html': '', 'yelto.json': { root: 'a', spa: false } }, { root: 'a', spa: false }],
  ['a Dockerfile first', { Dockerfile: 'from x\n expose 81\n', 'package.json': vite }, { runtime: 'docker', port: 81 }],
  [
    'a bot in a Dockerfile',
    { Dockerfile: '', 'yelto.json': { type: 'worker' } },
    { runtime: 'docker', kind: 'worker' },
  ],
  [
    'a page whose package holds only its tools',
    {
      'package.json': { main: 'script.js', devDependencies: { prettier: '3' } },
      'index.html': '<script defer src="script.js"></script>',
      'script.js': '',
    },
    { runtime: 'static', build: null, root: '' },
  ],
  [
    'a page that has to be built',
    { 'package.json': { scripts: { dev: 'vite' } }, 'index.html': '' },
    { code: 'NO_ENTRY' },
  ],
  [
    'a page without the server that it needs',
    { 'package.json': { dependencies: { express: '5' } }, 'index.html': '' },
    { code: 'NO_ENTRY' },
  ],
  [
    'a server beside the page that it sends',
    { 'package.json': { main: 'index.js' }, 'index.html': '<script src="js/index.js">', 'index.js': '' },
    { runtime: 'node', dockerfile: start('node index.js') },
  ],
  ['an impossible port', { Dockerfile: 'EXPOSE 99999' }, { port: 3000, kind: 'auto' }],
  [
    'type node over a Dockerfile',
    { Dockerfile: '', 'package.json': { main: 'a b.js' }, 'a b.js': '', 'yelto.json': { type: 'node', node: '20' } },
    {
      runtime: 'node',
      kind: 'auto',
      dockerfile: expect.stringMatching(/^FROM node:20-slim\n[\s\S]*exec node 'a b.js'"\]\n$/),
    },
  ],
  ['a development server', { 'package.json': vite }, { runtime: 'static', build: 'npm run build', root: null }],
  ...[
    'craco start',
    'PORT=3001 react-scripts --openssl-legacy-provider start',
    'cross-env BROWSER=none PORT=3001 vite',
    'set PORT=3001&& react-scripts start',
    'set "PORT=3001" && react-scripts start',
    'NODE_OPTIONS="--no-warnings --x" vite',
    'export NODE_OPTIONS="--no-warnings; --x" && react-scripts start',
    'npm run build && npm run dev',
    'npx @11ty/eleventy --serve --quiet',
    'hugo -D server',
    'gulp',
    'npx grunt serve',
    'browser-sync start --server src',
    'expo start --web',
  ].map((command): (typeof CASES)[number] => [
    `one behind ${command}`,
    { 'package.json': { scripts: { start: command, dev: 'vite --host', build: 'vite build' } } },
    { runtime: 'static' },
  ]),
  ...['NODE_ENV=production node server.js', 'tsx server.ts'].map((command): (typeof CASES)[number] => [
    `a server that is started after the build of its pages: ${command}`,
    { 'package.json': { scripts: { start: `vite build && ${command}`, build: 'vite build' } } },
    { runtime: 'node', dockerfile: start('npm start') },
  ]),
  ...['node server.js & vite', 'concurrently "node server.js" "cd client && vite"'].map(
    (command): (typeof CASES)[number] => [
      `a server beside that of its pages: ${command}`,
      { 'package.json': { scripts: { start: command, build: 'vite build' } } },
      { runtime: 'node' },
    ],
  ),
  ...(
    [
      ['lite-server', { dev: 'npm start' }],
      ['concurrently "npm:styles" "npm:show"', { styles: 'sass -w a b', show: 'live-server .' }],
      ['gulp watch', {}],
    ] as const
  ).map(([command, others]): (typeof CASES)[number] => [
    `a page that its developer looks at by ${command}`,
    {
      'package.json': { main: 'gulpfile.js', scripts: { start: command, ...others } },
      'gulpfile.js': '',
      'index.html': '',
    },
    { runtime: 'static', build: null, root: '' },
  ]),
  ...(
    [
      ['gulp', { 'src/index.html': '' }],
      ['expo start', { 'index.js': "import App from './App'\nregisterRootComponent(App)" }],
    ] as const
  ).map(([command, files]): (typeof CASES)[number] => [
    `pages that nobody can build, but only their developer look at by ${command}`,
    { 'package.json': { main: 'index.js', scripts: { start: command } }, ...files },
    { code: 'NO_ENTRY', message: expect.stringContaining('"build"') },
  ]),
  [
    'a server that is started by gulp',
    { 'package.json': { scripts: { start: 'gulp', build: 'gulp build' }, dependencies: { express: '5' } } },
    { runtime: 'node', dockerfile: start('npm start') },
  ],
  ...['gulp build && node server.js', 'gulp watch & node server.js'].map((command): (typeof CASES)[number] => [
    `a server whose pages are built by ${command}`,
    { 'package.json': { scripts: { start: command, build: 'gulp build' } } },
    { runtime: 'node', dockerfile: start('npm start') },
  ]),
  [
    'pages that Next.js exports, and then refuses to serve',
    { 'package.json': next, 'next.config.ts': `const nextConfig: NextConfig = {\n  output: 'export',\n}` },
    { runtime: 'static', build: 'npm run build', root: null },
  ],
  [
    'Next.js with a server',
    { 'package.json': next, 'next.config.mjs': `export default {\n  // output: 'export',\n  output: 'standalone',\n}` },
    { runtime: 'node', kind: 'web', dockerfile: start('npm start') },
  ],
  [
    'a program that only a change of its files would start again',
    { 'package.json': { scripts: { start: 'nodemon src/bot.js' }, dependencies: { telegraf: '4' } } },
    { kind: 'worker', dockerfile: start('node src/bot.js') },
  ],
  ...[
    ['tsx watch src/bot.ts', 'npx tsx src/bot.ts'],
    ['tsx watch --env-file=.env src/bot.ts', 'npx tsx --env-file=.env src/bot.ts'],
    ['nodemon src/bot.ts', 'npx ts-node src/bot.ts'],
    ['node --env-file=.env --watch bot.js', 'node --env-file=.env bot.js'],
    ['tsx watch --clear-screen=false bot.ts', 'npm start'],
  ].map(([script, command]): (typeof CASES)[number] => [
    `${script}, which waits for a change of the files after a crash`,
    { 'package.json': { scripts: { start: script } } },
    { dockerfile: start(command!) },
  ]),
  [
    'one that needs a program of its packages, which only npm finds',
    { 'package.json': { scripts: { start: 'nodemon a.js | pino-pretty' } } },
    { dockerfile: start('npm start') },
  ],
  [
    'a watcher with settings of its own, which may be the variables of the program',
    { 'package.json': { scripts: { start: 'nodemon a.js' } }, 'nodemon.json': { env: { MONGO_USER: 'a' } } },
    { dockerfile: start('npm start') },
  ],
  [
    'packages that only yarn finds',
    { 'package.json': { scripts: { start: 'nodemon a.js' } }, 'yarn.lock': '' },
    { dockerfile: start('yarn start') },
  ],
  [
    'Prisma',
    { 'package.json': { scripts: { start: 'node a' }, devDependencies: { prisma: '6' } } },
    { dockerfile: expect.stringMatching(/^FROM node:22-slim\nRUN apt-get update && .* openssl\nWORKDIR/) },
  ],
  [
    'Prisma with migrations that nothing carries out',
    { 'package.json': { scripts: { start: 'node a', migrate: 'prisma migrate deploy' } }, ...migrations },
    { notice: expect.stringContaining('миграции Prisma не выполняются') },
  ],
  ...(
    [
      [
        { start: 'node a' },
        'x',
        expect.stringMatching(/^При запуске миграции Drizzle .*«npx drizzle-kit migrate &&»\.$/),
      ],
      [{ start: 'drizzle-kit migrate && node a' }, 'x', ''],
      [{ start: 'node a' }, "import { migrate } from 'drizzle-orm/node-postgres/migrator'", ''],
    ] as const
  ).map(([scripts, text, notice]): (typeof CASES)[number] => [
    `Drizzle with migrations, started by ${scripts.start}, in which stands ${text}`,
    { 'package.json': { scripts }, 'src/db/out/meta/_journal.json': '', 'src/a.ts': text },
    { notice },
  ]),
  [
    'Prisma with migrations in a start script that another command replaces',
    {
      'package.json': { scripts: { start: 'prisma migrate deploy && node a' } },
      'yelto.json': { start: 'node a' },
      ...migrations,
    },
    { notice: expect.stringContaining('миграции Prisma не выполняются') },
  ],
  ...[
    { scripts: { prestart: 'prisma migrate deploy', start: 'node a' } },
    { scripts: { start: 'npm run start:prod', 'start:prod': 'prisma migrate deploy && node a' } },
    { scripts: { start: 'node a', build: 'npm run setup && tsc', setup: 'prisma db push' } },
  ].map((content): [string, Files, Record<string, unknown>] => [
    `Prisma with migrations in ${Object.keys(content.scripts)}`,
    { 'package.json': content, ...migrations },
    { notice: '' },
  ]),
  ...(
    [
      { 'requirements.txt': 'aiogram', 'bot.py': 'x', 'tests/conftest.py': 'command.upgrade(config, "head")' },
      { Dockerfile: 'RUN pip install --upgrade pip\nCMD ["python", "bot.py"]', 'bot.py': 'x' },
    ] as Files[]
  ).map((files): [string, Files, Record<string, unknown>] => [
    `Alembic that nothing carries out beside ${Object.keys(files)}`,
    { 'alembic.ini': '', 'migrations/versions/1_a.py': 'def upgrade():\n    pass\n', ...files },
    { notice: expect.stringMatching(/миграции Alembic не выполняются.*[«"]alembic upgrade head /) },
  ]),
  ...(
    [
      [
        { 'requirements.txt': 'flask', 'main.py': 'app = Flask()' },
        'flask --app main db upgrade || exit 1; exec gunicorn ',
      ],
      [{ Dockerfile: 'CMD ["python", "app.py"]' }, 'flask db upgrade &&'],
    ] as [Files, string][]
  ).map(([files, command]): [string, Files, Record<string, unknown>] => [
    `Flask-Migrate that nothing carries out beside ${Object.keys(files)}`,
    {
      'migrations/env.py': 'from flask import current_app',
      'migrations/versions/1_a.py': 'def upgrade():\n    pass\n',
      ...files,
    },
    { notice: expect.stringContaining(command) },
  ]),
  ...(
    [
      { 'requirements.txt': '', 'yelto.json': { start: 'alembic upgrade head && python bot.py' } },
      {
        'requirements.txt': '',
        'bot.py': 'x',
        'app/db.py': 'command.upgrade(\n    Config("alembic.ini"),\n    "head",\n)',
      },
      { Dockerfile: 'ENTRYPOINT ["/start.sh"]', 'start.sh': 'alembic upgrade head\nexec python bot.py' },
    ] as Files[]
  ).map((files): [string, Files, Record<string, unknown>] => [
    `Alembic in ${JSON.stringify(files)}`,
    { 'alembic.ini': '', ...files },
    { notice: '' },
  ]),
  [
    'tests are none',
    { 'package.json': { scripts: { ...vite.scripts, start: 'vitest' } } },
    { dockerfile: start('npm start') },
  ],
  [
    'a start of several steps',
    { 'package.json': { name: 'x' }, 'yelto.json': { start: 'cd api && node x' } },
    { dockerfile: expect.stringContaining('\nCMD ["sh", "-c", "cd api && node x"]\n') },
  ],
  ['type web is never a site', { 'package.json': vite, 'yelto.json': { type: 'web' } }, { code: 'NO_ENTRY' }],
  [
    'a site that Yarn builds',
    { 'package.json': vite, 'yarn.lock': '' },
    { install: 'corepack enable && echo ignore-engines true > ~/.yarnrc && yarn install' },
  ],
  ...(
    [
      [{ build: 'next build' }, /\nRUN \(.* npx prisma generate \|\| true\) && npm run build\n/],
      [{}, /\nRUN \(.* npx prisma generate \|\| true\)\n/],
      [{ build: 'npm run db:client && tsc', 'db:client': 'prisma generate' }, /^(?!.*npx prisma)/s],
      [{ postinstall: 'prisma generate --no-hints' }, /^(?!.*npx prisma)/s],
    ] as const
  ).map(([scripts, steps]): (typeof CASES)[number] => [
    `Prisma, whose client git ignores, with ${JSON.stringify(scripts)}`,
    {
      'package.json': { scripts: { start: 'node a', ...scripts }, devDependencies: { prisma: '7' } },
      'prisma/schema/shop.prisma': '',
    },
    { dockerfile: expect.stringMatching(steps) },
  ]),
  [
    'SvelteKit, which would refuse photos of a usual size',
    { 'package.json': { devDependencies: { '@sveltejs/kit': '2' } }, 'yelto.json': { start: 'node build' } },
    { dockerfile: expect.stringMatching(/^ENV .* BODY_SIZE_LIMIT=\d{9} ADDRESS_HEADER=X-Forwarded-For$/m) },
  ],
  ['a bot', { 'package.json': { dependencies: { telegraf: '1' } }, 'bot.js': '' }, { kind: 'worker' }],
  [
    'a bot with a site',
    { 'package.json': { dependencies: { telegraf: '1', hono: '4' } }, 'bot.js': '' },
    { kind: 'web' },
  ],
  ['a mark of Windows', { 'package.json': '\uFEFF{"main":"x.js"}', 'x.js': '' }, { dockerfile: start('node x.js') }],
  ['an empty package', { 'package.json': {}, 'index.html': '' }, { runtime: 'static' }],
  ['a damaged package', { 'package.json': '{' }, { code: 'INVALID_PACKAGE' }],
  [
    'FastAPI without its server',
    { 'requirements.txt': 'fastapi', 'main.py': api('api') },
    { kind: 'web', port: 8000, dockerfile: expect.stringContaining('requirements.txt && pip install uvicorn\n') },
  ],
  [
    'FastAPI with it',
    { 'requirements.txt': ' Uvicorn==1', 'main.py': api('api') },
    { dockerfile: start('uvicorn main:api --host 0.0.0.0 --port $PORT') },
  ],
  ...(
    [
      ['a function', 'main.py', 'import fastapi\napp = create_app()', 'uvicorn main:app'],
      ['its module', 'main.py', 'import fastapi\napp = fastapi.FastAPI()', 'uvicorn main:app'],
      ['a name with a type', 'main.py', 'app: FastAPI = FastAPI()', 'uvicorn main:app'],
      [
        'whoever asks',
        'main.py',
        'import fastapi\ndef create_app(test=False, name="x") -> X:\n  app = FastAPI()',
        'uvicorn --factory main:create_app',
      ],
    ] as const
  ).map(([what, file, text, command]): (typeof CASES)[number] => [
    `FastAPI made by ${what}`,
    { 'requirements.txt': 'fastapi', [file]: text },
    { kind: 'web', dockerfile: start(`${command} --host 0.0.0.0 --port $PORT`) },
  ]),
  ...(
    [
      ['a function of another file', 'from shop import create_app\napp = create_app("live")', 'run:app'],
      ['whoever asks', 'def make_app():\n  return Flask()', "'run:make_app()'"],
    ] as const
  ).map(([what, text, target]): (typeof CASES)[number] => [
    `Flask made by ${what}`,
    { 'requirements.txt': 'Flask==3', 'run.py': text },
    { kind: 'web', dockerfile: start(`gunicorn --threads 100 -b 0.0.0.0:$PORT ${target}`) },
  ]),
  ...(
    [
      ['  init_db()\n  scheduler.start()\n  app.run(debug=True)', 'init_db(); scheduler.start()'],
      [
        '  with app.app_context():\n    db.create_all()\n  Thread(target=check).start()\n  app.run()',
        'db.create_all(); Thread(target=check).start()',
      ],
      ['  port = 5000\n  # db.create_all()\n  Timer(1, open_browser).start()\n  app.run(\n    port=port\n  )', ''],
    ] as const
  ).map(([text, steps]): (typeof CASES)[number] => [
    `Flask that begins with ${JSON.stringify(text)}`,
    { 'requirements.txt': 'flask', 'app.py': `app = Flask()\ninit()\nif __name__ == '__main__':\n${text}\n` },
    { notice: steps && expect.stringContaining(`В app.py не выполняются строки под «if __name__»: ${steps}. `) },
  ]),
  [
    'Flask that makes its tables also where it is loaded',
    {
      'requirements.txt': 'flask',
      'app.py':
        "def f():\n  go.start()\n\n  x()\napp = Flask()\ninit_db()\nif __name__ == '__main__':\n  init_db()\n  go.start()\n",
    },
    { notice: expect.stringContaining('«if __name__»: go.start(). ') },
  ],
  [
    'Flask whose tables migrations make, which fail where they find some',
    {
      'requirements.txt': 'flask',
      'migrations/env.py': 'from flask import current_app',
      'app.py': "app = Flask()\nif __name__ == '__main__':\n  db.create_all()\n",
    },
    { notice: expect.stringMatching(/^При запуске миграции Alembic не выполняются/) },
  ],
  ...[
    ['that has to be told something', 'flask', 'def create_app(config, x=1):\n  pass'],
    ['of no framework for pages', '', 'app = create_app()'],
    ['that it serves itself', 'flask', 'app = create_app()\nif __name__ == "__main__":\n  app.run("0.0.0.0")'],
  ].map(([what, needs, text]): (typeof CASES)[number] => [
    `an application ${what}`,
    { 'requirements.txt': needs!, 'app.py': text! },
    { kind: 'auto', dockerfile: start('python app.py') },
  ]),
  [
    'Laravel as its installer leaves it',
    { Dockerfile: 'FROM php:8-apache\nRUN php artisan migrate', artisan: '', 'bootstrap/app.php': '<?php' },
    {
      notice: expect.stringMatching(/без стилей: .*миграции Laravel не выполняются.*«php artisan migrate --force &&»/),
    },
  ],
  [
    'Laravel made fit for a server',
    {
      Dockerfile: 'FROM php:8-apache\nCMD ["./start.sh"]',
      'start.sh': 'php artisan migrate --seed --force',
      artisan: '',
      'bootstrap/app.php': "$middleware->trustProxies(at: '*');",
    },
    { notice: '' },
  ],
  ...(
    [
      ["import { rateLimit } from 'express-rate-limit'", expect.stringContaining("добавьте app.set('trust proxy', 1)")],
      ["require('express-rate-limit')\napp.set('trust proxy', 1)", ''],
      ["require('express-rate-limit')({ keyGenerator: (asked) => asked.user.id })", ''],
    ] as const
  ).map(([text, notice]): (typeof CASES)[number] => [
    `an image whose program says ${JSON.stringify(text)}`,
    { Dockerfile: 'CMD ["node", "a.js"]', 'a.js': text },
    { notice },
  ]),
  [
    'Streamlit, whose errors may name keys',
    { 'requirements.txt': 'streamlit', 'app.py': 'import streamlit as st' },
    { kind: 'web', dockerfile: expect.stringMatching(/^ENV .* STREAMLIT_CLIENT_SHOW_ERROR_DETAILS=false$/m) },
  ],
  [
    'a Python bot',
    { 'requirements.txt': 'AioGram>=3', 'bot.py': 'x' },
    { kind: 'worker', dockerfile: start('python bot.py') },
  ],
  [
    'a Python project that needs nothing',
    { 'requirements.txt': '\n', 'main.py': 'x' },
    { kind: 'auto', dockerfile: expect.stringContaining('\nRUN pip install -r requirements.txt\n') },
  ],
  ...(
    [
      ['requirements.txt', 'Flask==3\nPsycopg2==2.9.9', 'gcc .* libpq-dev .*'],
      // As `pip freeze` leaves it in PowerShell.
      ['requirements.txt', '\ufeffpsycopg2==2.9.9\r\n', 'gcc .* libpq-dev .*'],
      ['requirements.txt', 'psycopg2-binary\nopencv-python-headless\nx # yt-dlp\n#pydub\ngitpython', undefined],
      ['requirements.txt', 'x @ git+https://example.com/x\nopencv_python>=4', 'git libgl1 libglib2.0-0'],
      ['requirements.txt', 'psycopg[pool]==3.2\npython-magic\nWeasyPrint', 'libpq5 libpango.* libmagic1'],
      ['requirements.txt', 'psycopg==3.2\npsycopg-binary==3.2\npsycopg-pool==3.2', undefined],
      ['Pipfile', 'x = {git = "https://example.com/x"}\nyt-dlp = "*"', 'git ffmpeg'],
      ['pyproject.toml', '[project]\ndependencies = ["pydub>=0.25"]', 'ffmpeg'],
    ] as const
  ).map(([file, needs, packages]): (typeof CASES)[number] => [
    `a Python project that needs ${JSON.stringify(needs)}`,
    { [file]: needs, 'main.py': 'x' },
    {
      dockerfile: expect.stringMatching(
        packages
          ? `^FROM .*\nRUN apt-get update && .* --no-install-recommends ${packages}\nWORKDIR`
          : '^FROM .*\nWORKDIR',
      ),
    },
  ]),
  [
    'a Python project with its packages in several files',
    { 'requirements.txt': '-r requirements/base.txt', 'requirements/base.txt': 'yt-dlp', 'main.py': 'x' },
    { dockerfile: expect.stringMatching(/^FROM .*\nRUN apt-get .* ffmpeg\n/) },
  ],
  [
    'a project that is no package',
    { 'pyproject.toml': '[project]', 'main.py': 'x' },
    { dockerfile: expect.stringMatching(/\nRUN pip install \. \|\| .*\["dependencies"\]/) },
  ],
  [
    'a bot with a page of its own',
    {
      'requirements.txt': 'x',
      'main.py': `import telebot\napp = Flask('')\nThread(target=app.run).start()\nbot.polling()\n`,
    },
    { kind: 'worker', dockerfile: start('python main.py') },
  ],
  [
    'a bot that its page must not replace',
    {
      'requirements.txt': 'aiogram',
      'main.py': `${api('app')}async def main():\n  await gather(serve(app, '0.0.0.0'), aiogram.start_polling())\nif __name__ == '__main__':\n  asyncio.run(main())\n`,
    },
    { kind: 'web', dockerfile: start('python main.py') },
  ],
  [
    'a bot that its page feeds',
    {
      'requirements.txt': 'x',
      'main.py': `import telebot\n${api('app')}if __name__ == '__main__':\n    uvicorn.run(app)\n`,
    },
    { kind: 'web', dockerfile: start('uvicorn main:app --host 0.0.0.0 --port $PORT') },
  ],
  ['a similar name', { 'requirements.txt': 'telebot2', 'bot.py': 'x' }, { kind: 'auto' }],
  [
    'a Procfile',
    { Pipfile: '', Procfile: 'release: x\nworker:  python w.py ' },
    { kind: 'worker', dockerfile: start('python w.py') },
  ],
  ...(
    [
      [{ Procfile: 'release: x\nweb: gunicorn a:b\nworker: celery -A a worker' }, 'celery -A a worker'],
      [{ 'main.py': api('app'), 'bot.py': `import telebot\nbot.infinity_polling()\n` }, 'python bot.py'],
    ] as const
  ).map(([files, idle]): [string, Files, Record<string, unknown>] => [
    `one program beside ${idle}`,
    { 'requirements.txt': '', ...files },
    { kind: 'web', notice: expect.stringContaining(`не работают: ${idle}. `) },
  ]),
  ...(
    [
      [{ ...django, 'shop/celery.py': celery }, 'celery -A shop.celery worker'],
      [{ Dockerfile: 'CMD ["gunicorn", "shop.wsgi"]', 'shop/celery.py': celery }, 'celery -A shop.celery worker'],
      [
        {
          Dockerfile: 'CMD ["gunicorn", "shop.wsgi"]',
          'compose.yaml':
            'services:\n  web:\n    build: .\n    command: python manage.py runserver\n  jobs:\n    build: .\n    command: ["celery", "-A", "shop", "worker"]\n',
          'shop/celery.py': celery,
        },
        'celery -A shop worker',
      ],
      [express({ start: 'node server.js', worker: 'tsx src/worker.ts' }), 'npm run worker'],
      [{ ...express({ start: 'node server.js' }), 'bot.js': telegraf }, 'node bot.js'],
      [
        {
          'requirements.txt': '',
          'main.py': `${api('app')}DATABASE = "bot.db"\nROLES = ["user", "bot"]`,
          'bot.py': `${aiogram}\nlog = getLogger("bot")`,
          'handlers/start.py': 'from loader import bot, dp',
        },
        'python bot.py',
      ],
      [
        {
          ...express({ start: 'node server.js' }),
          'compose.yaml': 'services:\n  jobs:\n    command: node worker.js # letters\n',
          'worker.js': "new Worker('worker')",
        },
        'node worker.js',
      ],
      [
        {
          ...express({ start: 'node server.js' }),
          'docker-compose.yml': 'services:\n  jobs:\n    command: ["sh", "-c", "sleep 9; celery -A a worker"]\n',
        },
        "sh -c 'sleep 9; celery -A a worker'",
      ],
      [{ ...express({ start: 'node a' }), Procfile: 'web: node a\nworker: node dist/worker' }, 'node dist/worker'],
    ] as [Files, string][]
  ).map(([files, idle]): [string, Files, Record<string, unknown>] => [
    `a site without its ${idle} beside ${Object.keys(files)}`,
    files,
    { notice: expect.stringMatching(`не работают: ${idle}\\. (?:Чтобы исправить|Если они не опубликованы отдельно)`) },
  ]),
  ...(
    [
      ['Django without a queue', { ...django, 'shop/tasks.py': 'from celery import shared_task' }],
      [
        'a site that does the work of its queue itself',
        {
          ...django,
          'shop/celery.py': celery,
          'shop/settings.py': 'CELERY_TASK_ALWAYS_EAGER = True',
        },
      ],
      ['a queue that only tests have', { ...django, 'tests/celery.py': celery }],
      [
        'a Dockerfile that starts both by a script',
        {
          Dockerfile: 'CMD ["./start.sh"]',
          'start.sh': 'celery -A shop worker &\nexec gunicorn shop.wsgi',
          'shop/celery.py': celery,
        },
      ],
      ['a Dockerfile with a supervisor', { Dockerfile: 'CMD ["supervisord"]', 'shop/celery.py': celery }],
      [
        'a Compose file with a database',
        {
          Dockerfile: 'CMD ["node", "server.js"]',
          'docker-compose.yml':
            'services:\n  app:\n    build: .\n    command: npm run dev\n  db:\n    image: postgres\n    command: postgres -c max_connections=9\n',
        },
      ],
      [
        'a site that starts its bot and its queue itself',
        {
          ...express({ start: 'node server.js', bot: 'node bot.js', worker: 'node worker.js' }),
          'server.js': "require('./bot')\nfork('./worker.js')",
          'bot.js': "require('telegraf')",
          'worker.js': '',
        },
      ],
      [
        'a bot with a page, beside its former version',
        { ...express({ start: 'node index.js' }), 'index.js': telegraf, 'bot.js': telegraf },
      ],
      [
        'a bot in a Dockerfile, beside its former version',
        { Dockerfile: 'CMD ["python", "main.py"]', 'main.py': aiogram, 'bot.py': aiogram },
      ],
      [
        'a Discord bot with a page that keeps it awake',
        {
          ...express({ start: 'node .', dev: 'nodemon bot.js' }, { main: 'bot.js' }),
          Procfile: 'worker: node bot.js',
          'bot.js': "require('discord.js')",
        },
      ],
      [
        'a bot that is built',
        {
          'package.json': {
            scripts: { start: 'node dist/bot.js', bot: 'tsx src/bot.ts' },
            dependencies: { grammy: '1' },
          },
        },
      ],
      [
        'both started side by side',
        express({
          start: 'concurrently "npm:server" "npm:worker"',
          server: 'node server.js',
          worker: 'node worker.js',
        }),
      ],
      [
        "a worker of the page's own",
        express({
          start: 'node server.js',
          worker: 'esbuild src/worker.ts --platform=browser --outfile=public/worker.js',
        }),
      ],
      ['a worker of Cloudflare', express({ start: 'node server.js', worker: 'wrangler dev src/worker.ts' })],
      ['Next.js', { 'package.json': next }],
    ] as [string, Files][]
  ).map(([name, files]): [string, Files, Record<string, unknown>] => [
    `nothing is lacking: ${name}`,
    files,
    { notice: '' },
  ]),
  [
    'a bot beside another one, with which it would share the messages',
    { 'requirements.txt': 'aiogram', 'main.py': 'x', 'bot.py': 'import telebot\nbot.infinity_polling()\n' },
    { kind: 'worker', notice: '' },
  ],
  [
    'a site that starts its bot itself',
    {
      'requirements.txt': '',
      'main.py': `from bot import begin\n${api('app')}`,
      'bot.py': `import telebot\nif __name__ == '__main__':\n    bot.infinity_polling()\n`,
    },
    { kind: 'web', notice: '' },
  ],
  [
    'Django',
    { Pipfile: '', 'manage.py': '', 'shop/wsgi.py': '' },
    { dockerfile: start('gunicorn --threads 100 -b 0.0.0.0:$PORT shop.wsgi') },
  ],
  [
    'Django as its own command begins it',
    {
      'requirements.txt': 'django',
      'manage.py': `os.environ.setdefault('DJANGO_SETTINGS_MODULE', 'shop.settings.dev')`,
      'shop/wsgi.py': `os.environ.setdefault('DJANGO_SETTINGS_MODULE', 'shop.settings')`,
      'shop/settings/__init__.py': '',
    },
    {
      dockerfile: expect.stringMatching(
        /^ENV DJANGO_SETTINGS_MODULE=shop\.settings\nRUN printf .* >> shop\/settings\/__init__\.py\n[\s\S]*\bcollectstatic [\s\S]*"python manage\.py migrate --noinput \|\| echo '[^']+'; exec gunicorn /m,
      ),
    },
  ],
  [
    'Django with a package for its styles',
    {
      'requirements.txt': 'gunicorn',
      'manage.py': '',
      'shop/wsgi.py': '',
      'package.json': { scripts: { build: 'tailwindcss' } },
    },
    { runtime: 'python' },
  ],
  ...(
    [
      ['formats it', { main: 'index.js', devDependencies: { prettier: '3' } }, {}],
      ['builds its styles', { scripts: { build: 'tailwindcss' } }, {}],
      ['formats its page', { devDependencies: { prettier: '3' } }, { 'index.html': '' }],
      ['starts it', { scripts: { start: 'FLASK_DEBUG=1 python app.py', build: 'tailwindcss' } }, {}],
      ['prepares and starts it', { scripts: { start: 'npm run styles && flask run' } }, {}],
      ['was made beside settings', { main: 'postcss.config.js' }, { 'postcss.config.js': '' }],
    ] as const
  ).map(([what, packaged, more]): (typeof CASES)[number] => [
    `Flask with a package that ${what}`,
    { 'requirements.txt': 'flask', 'app.py': 'app = Flask()', 'package.json': packaged, ...more },
    { runtime: 'python', dockerfile: start('gunicorn --threads 100 -b 0.0.0.0:$PORT app:app') },
  ]),
  [
    'a Python program with a package, started as somebody says',
    { 'requirements.txt': '', 'package.json': { name: 'x' }, 'yelto.json': { start: 'python src/a.py' } },
    { runtime: 'python', dockerfile: start('python src/a.py') },
  ],
  ...(
    [
      ['a site', { scripts: { build: 'eleventy' } }, { 'main.py': 'x' }, 'static'],
      ['pages of Vite', { scripts: { build: 'vite build' } }, { 'main.py': api('api'), 'index.html': '' }, 'static'],
      ['pages of Vue', { scripts: { build: 'x' } }, { 'main.py': api('api'), 'public/index.html': '' }, 'static'],
      ['a site with a bot', { scripts: { build: 'eleventy' } }, { 'bot.py': 'import telebot' }, 'static'],
      ['a server', { name: 'x' }, { 'main.py': api('api'), 'server.js': '' }, 'node'],
    ] as const
  ).map(([what, packaged, more, runtime]): (typeof CASES)[number] => [
    `${what} of Node.js beside a script in Python`,
    { 'requirements.txt': '', 'package.json': packaged, ...more },
    { runtime },
  ]),
  [
    'a bot without its packages',
    { 'bot.py': '', 'yelto.json': { type: 'worker', start: 'python bot.py' } },
    { code: 'UNKNOWN_PROJECT', message: expect.stringContaining('pip freeze') },
  ],
  ['PHP', { 'index.php': '' }, { message: expect.stringContaining('Dockerfile') }],
  [
    'Laravel or Symfony with its styles',
    { 'composer.json': '', 'public/index.php': '', 'package.json': { scripts: { build: 'vite build' } } },
    { message: expect.stringContaining('PHP работает здесь только из Dockerfile') },
  ],
  [
    'Rails with its styles',
    { Gemfile: '', 'config.ru': '', 'package.json': { scripts: { build: 'esbuild' } } },
    { message: expect.stringContaining('Ruby работает здесь только из Dockerfile') },
  ],
  ['nothing known', { 'a.txt': '' }, { code: 'UNKNOWN_PROJECT' }],
  ['unknown keys', { 'yelto.json': { b: 1, a: 1 } }, { message: 'Неизвестные поля yelto.json: a, b' }],
  ['port 0', { 'yelto.json': { port: 0 } }, { message: 'port должен быть числом 1-65535' }],
  ['port true', { 'yelto.json': { port: true } }, { message: 'port должен быть числом 1-65535' }],
  [
    'a second line',
    { 'yelto.json': { start: 'a\nUSER root' } },
    { message: 'start должен быть строкой в одну строку' },
  ],
  ['a folder outside', { 'yelto.json': { root: 'a/../..' } }, { message: 'root должен быть папкой внутри проекта' }],
  [
    'a foreign image',
    { 'package.json': { main: 'x.js' }, 'x.js': '', 'yelto.json': { node: '22 AS x' } },
    { code: 'INVALID_MANIFEST' },
  ],
]

it.skipIf(!hasPython)('a site goes on as such with the start command that a notice gives for what it lacks', () => {
  const site = {
    'alembic.ini': '',
    'requirements.txt': 'aiogram',
    'package.json': { devDependencies: { tailwindcss: '4' } },
    'main.py': api('app'),
  }
  const projects: Files[] = [
    site,
    { ...site, 'bot.py': 'import aiogram\nrun_polling()\n' },
    { ...site, 'jobs/queue.py': celery },
  ]
  for (const [at, files] of projects.entries()) {
    const project = write(join(folder, `advised-${at}`), files)
    const plan = () => callScript([`detect(*(lambda at: (at, manifest(at)))(${JSON.stringify(project)}))`])[0]
    const before = plan() as { kind: string; notice: string }
    write(project, { 'yelto.json': /\{.*\}/.exec(before.notice)?.[0] ?? '' })
    expect([before, plan()]).toMatchObject([
      { kind: 'web' },
      {
        kind: 'web',
        port: 8000,
        notice: '',
        dockerfile: expect.stringMatching(
          /pip install uvicorn\n[\s\S]*alembic upgrade head .*exec uvicorn main:app --host 0\.0\.0\.0 --port \$PORT"\]\n$/,
        ),
      },
    ])
  }
})

it.skipIf(!hasPython)('strangers see no code in the errors of a site that its developer starts with a debugger', () => {
  const run = (debug: string) => `subprocess.run(["./prepare"])
app = create_app(debug=True)
if __name__ == "__main__":
    app.run(
        host="0.0.0.0", port=int(os.environ.get("PORT", 5000)),  # not debug=True (here)
        ${debug},
    )
`
  const app = (...lines: string[]) => [...lines, 'app.run(host="0.0.0.0")', ''].join('\n')
  const timers = 'if os.environ.get("WERKZEUG_RUN_MAIN") == "true":\n    timers.start()\n'
  const changed: [string, string][] = [
    [run('debug=True'), run('debug=False')],
    [app('app.debug = True'), app('app.debug = False')],
    [app("app.config['DEBUG'] = True"), app("app.config['DEBUG'] = False")],
    // These start only in the process that the reloader begins.
    [timers + run('debug=True'), timers + run('debug=False, use_reloader=True')],
    [timers + run('debug=True, use_reloader=True'), timers + run('debug=False, use_reloader=True')],
  ]
  const image = (command: string, text: string) => ({ 'run.py': text, Dockerfile: `COPY run.py .\nCMD ${command}` })
  const told: [Files, unknown][] = [
    [image('["python", "-u", "run.py"]', run('debug=True')), expect.stringContaining('Уберите debug=True из run.py ')],
    [image('["gunicorn", "run:app"]', run('debug=True')), ''],
    [image('python run.py', run('# debug=True')), ''],
    [image('python run.py', 'asyncio.run(main(), debug=True)'), ''],
  ]
  const files = [
    ...changed.map(([text]) => ({ 'requirements.txt': 'flask', 'run.py': text })),
    ...told.map(([of]) => of),
  ]
  const projects = files.map((each, index) => write(join(folder, `debugger-${index}`), each))
  const plans = callScript(projects.map((project) => `detect(${JSON.stringify(project)}, {})`)) as {
    dockerfile: string
    notice: string
  }[]
  for (const [index, [, expected]] of changed.entries()) {
    const step = /^RUN (sed .*)$/m.exec(plans[index]!.dockerfile)?.[1] ?? ''
    const options = { cwd: projects[index]!, encoding: 'utf8' } as const
    expect(execFileSync('sh', ['-c', step.replace(' -i ', ' ')], options)).toBe(expected)
  }
  // Of an image with a Dockerfile of its own nothing is changed.
  expect(plans.slice(changed.length).map((plan) => plan.notice)).toEqual(told.map(([, notice]) => notice))
})

it.skipIf(!hasPython)('a site tells its visitors apart, though the same proxy asks for all of them', () => {
  const asGunicorn = "environ['REMOTE_ADDR'] = client[0]\n"
  const asWerkzeug = '"REMOTE_ADDR": self.address_string(),\n'
  const astro = 'node_modules/astro/dist/core/config/schemas/defaults.js'
  const projects = [
    write(join(folder, 'visitors-node'), {
      ...{ 'package.json': { main: 'a.js' }, 'a.js': '' },
      [astro]: 'module.exports = { checkOrigin: true, allowedDomains: [] }',
    }),
    write(join(folder, 'visitors-python'), {
      ...{ 'requirements.txt': 'flask', 'app.py': 'app = Flask()' },
      ...{ 'gunicorn/http/wsgi.py': asGunicorn, 'werkzeug/serving.py': asWerkzeug },
    }),
  ] as const
  cpSync('node_modules/express', join(projects[0], 'node_modules/express'), { recursive: true })
  const plans = callScript(projects.map((project) => `detect(${JSON.stringify(project)}, {})`))
  for (const [at, plan] of (plans as { dockerfile: string }[]).entries()) {
    const step = /^RUN (find .*)$/m.exec(plan.dockerfile)?.[1] ?? ''
    execFileSync('sh', ['-c', step.replaceAll('/usr/local/lib /app', projects[at]!)])
  }

  const addressOf = (set: string) => `(() => {
    const app = require('./node_modules/express')()
    ${set}
    const asked = { headers: { 'x-forwarded-for': 'forged, visitor' }, socket: { remoteAddress: '10.0.0.1' } }
    return Object.assign(Object.create(app.request), { ...asked, connection: asked.socket, app }).ip
  })()`
  const asked = `console.log(${addressOf('')}, ${addressOf("app.set('trust proxy', false)")})`
  const env = { ...process.env, NODE_PATH: resolve('node_modules') }
  expect(execFileSync('node', ['-e', asked], { cwd: projects[0], env, encoding: 'utf8' })).toBe('visitor 10.0.0.1\n')
  // By an empty pattern it knows each address, and believes what a proxy says of the visitor's.
  const domains = `console.log(require('./${astro}').allowedDomains)`
  expect(execFileSync('node', ['-e', domains], { cwd: projects[0], encoding: 'utf8' })).toBe('[ {} ]\n')

  const headers = '("X-FORWARDED-FOR", "forged, visitor"), ("X_FORWARDED_FOR", "forged")'
  const made = '__import__("types").SimpleNamespace'
  const given = `dict(environ={}, client=["proxy"], req=${made}(headers=[${headers}]))`
  const text = (file: string) => `open("${projects[1]}/${file}").read()`
  expect(
    callScript([
      `(lambda all: (exec(${text('gunicorn/http/wsgi.py')}, all), all["environ"])[1])(${given})`,
      `eval("{" + ${text('werkzeug/serving.py')} + "}", {"self": ${made}(headers={"X-Forwarded-For": "visitor"}, address_string=str)})`,
    ]),
  ).toEqual([{ REMOTE_ADDR: 'visitor' }, { REMOTE_ADDR: 'visitor' }])
})

it.skipIf(!hasPython)('a page that was built for another address is found out', () => {
  const site = (name: string, ...parts: string[]) =>
    write(join(folder, name), {
      'index.html': parts.map((part) => `<script src="${part}"></script>`).join(''),
      'b.css': '',
    })
  const sites = [
    site('elsewhere', '/repo/a.js', '/repo/b.css?1', 'c.js', '//cdn.example/d.js', '/about'),
    site('with-a-counter', '/_insights/a.js', '/b.css?1'),
  ]
  expect(callScript(sites.map((each) => `lost_parts(${JSON.stringify(each)})`))).toEqual([
    ['repo/a.js', 'repo/b.css'],
    [],
  ])
})

it.skipIf(!hasPython)('a page that takes its styles from installed packages is told to lack them', () => {
  const site = write(join(folder, 'packages'), {
    'index.html': `<link href="node_modules/bootstrap/a.css" rel="stylesheet"><link href="css/own.css?2"><a href="about">
      <script src=./js/made.js></script><!-- <script src="old.js"></script> --><script src="https://cdn.example/b.js">`,
    'css/own.css': '',
  })
  expect(callScript([`unsent_parts(${JSON.stringify(site)})`])).toEqual([
    ['js/made.js', 'node_modules/bootstrap/a.css'],
  ])
})

it.skipIf(!hasPython)('what a build has made is found where each tool leaves it', () => {
  const angular = { 'angular.json': {} }
  const made: [string, Files, string | null, string | null][] = [
    ['eleventy', { '_site/index.html': '', 'public/style.css': '' }, '_site', null],
    ['quasar', { 'dist/spa/index.html': '' }, 'dist/spa', null],
    ['angular', { ...angular, 'dist/shop/browser/index.html': '' }, 'dist/shop/browser', null],
    ['angular-16', { ...angular, 'dist/shop/index.html': '', 'dist/parts/a.js': '' }, 'dist/shop', null],
    [
      'angular-with-server',
      { ...angular, 'dist/shop/browser/index.html': '', 'dist/shop/server/server.mjs': '' },
      'dist/shop/browser',
      'dist/shop/server/server.mjs',
    ],
    ['astro', { 'dist/client/index.html': '', 'dist/server/entry.mjs': '' }, null, 'dist/server/entry.mjs'],
  ]
  const asked = made.map(([name, files]) => {
    const project = JSON.stringify(write(join(folder, name), files))
    const pages = `(lambda found: found and os.path.relpath(os.path.join(${project}, found), ${project}))`
    return `[${pages}(output_folder(${project})), built_server(${project}, {"root": None})]`
  })
  expect(callScript(asked)).toEqual(made.map(([, , pages, server]) => [pages, server]))
})

it.skipIf(!hasPython)('a new TanStack Start project gets the program that receives its requests', () => {
  const project = write(join(folder, 'tanstack'), {
    'package.json': { scripts: { build: 'vite build' }, dependencies: { '@tanstack/react-start': '1' } },
    'dist/server/server.js': 'export default { fetch }',
    'dist/client/assets/a.js': '',
  })
  const stubs = 'say=str, run_build=lambda *_: None, shutil=type("", (), {"rmtree": lambda *_, **__: None})'
  const [, plan] = callScript([
    `globals().update(${stubs})`,
    `built_plan("a", ${JSON.stringify(project)}, {"install": "ci || install"})`,
  ])
  expect(plan).toMatchObject({
    runtime: 'node',
    dockerfile: expect.stringMatching(
      /^RUN ci \|\| install && npm install -g srvx$[\s\S]*"exec srvx --prod -s \.\.\/client dist\/server\/server\.js"/m,
    ),
  })
})

it.skipIf(!hasPython)('a project whose tools are as old as their hashes is built all the same', () => {
  const tools = [
    ['package.json', '4.0.3', {}],
    ['package.json', '^5.0.1', {}],
    ['client/package.json', '^4.0.3', {}],
    ['package.json', '4.0.3', { type: 'static', build: 'npm run build' }],
  ] as const
  const builds = tools.map(([path, version, wishes]) => {
    const scripts = { build: `node -e "console.log(require('crypto').createHash('md4').digest().length)"` }
    const project = write(join(folder, `hashes-${version}`), {
      'package.json': { scripts },
      [path]: { scripts, dependencies: { 'react-scripts': version } },
    })
    const [plan] = callScript([`detect(${JSON.stringify(project)}, ${JSON.stringify(wishes)})`]) as [{ build: string }]
    const env = { ...process.env, NODE_OPTIONS: '--no-warnings' }
    return spawnSync('sh', ['-c', plan.build], { cwd: project, env, encoding: 'utf8' })
  })
  expect(builds.map(({ stdout }) => stdout.endsWith('\n16\n'))).toEqual([true, false, true, true])
})

it.skipIf(!hasPython)('packages that their developer could only install in spite of each other are installed', () => {
  const npm = 'npm() { case "$*" in *--legacy-peer-deps*) echo installed;; *) return 1;; esac; }'
  const projects = ['package-lock.json', 'a.js'].map((file) => write(join(folder, `peers-${file}`), { [file]: '' }))
  for (const install of callScript(projects.map((project) => `node_install(${JSON.stringify(project)})`))) {
    expect(execFileSync('sh', ['-c', `${npm}\n${install}`], { encoding: 'utf8' })).toBe('installed\n')
  }
})

it.skipIf(!hasPython)('the build of a site is told of no test server, on which a mere warning would end it', () => {
  const stubs =
    'asked=[], say=str, container_variables=lambda name: ([], None), run_streamed=lambda command, **_: asked.append(command)'
  const build = 'run_build("a", "/a", {"install": "echo $CI", "build": "echo $CI"})'
  const [, , steps] = callScript([`globals().update(${stubs})`, build, 'asked[0][-1]'])
  expect(execFileSync('sh', ['-c', String(steps)], { env: { CI: '1' }, encoding: 'utf8' })).toBe('1\nfalse\n')
})

it.skipIf(!hasPython)('a new SvelteKit project becomes a program, for which it needs to know its hosting', () => {
  const stubs =
    'asked=[], say=str, container_variables=lambda name: ([], None), run_streamed=lambda command, **_: asked.append(command)'
  const build = (name: string, adapter: string) => {
    const project = write(join(folder, name), {
      'package.json': { devDependencies: { [`@sveltejs/${adapter}`]: '7' } },
    })
    return `run_build("a", ${JSON.stringify(project)}, {"install": "", "build": "vite build"})`
  }
  const [, , , told] = callScript([
    `globals().update(${stubs})`,
    build('svelte-new', 'adapter-auto'),
    build('svelte-static', 'adapter-static'),
    '["GCP_BUILDPACKS=1" in command for command in asked]',
  ])
  expect(told).toEqual([true, false])
})

it.skipIf(!hasPython)(
  'a new Django project has its pages, styles and database on the server, and what somebody has chosen stays',
  () => {
    const database = (name: string) => `{"default": {"ENGINE": "django.db.backends.sqlite3", "NAME": "${name}"}}`
    const asBegun = `DEBUG=True, ALLOWED_HOSTS=[], INSTALLED_APPS=["django.contrib.staticfiles"], MIDDLEWARE=["a", "b"], DATABASES=${database('/app/db.sqlite3')}`
    const chosen = `DEBUG=True, ALLOWED_HOSTS=[".shop.example"], STATIC_ROOT="/s", MIDDLEWARE=("a", "my.whitenoise"), INSTALLED_APPS=["django.contrib.staticfiles"], DATABASES=${database('/srv/db.sqlite3')}`
    const fitted = (settings: string) =>
      `(lambda all: (exec(FOR_SERVER, all), {key: all[key] for key in all if key.isupper()})[1])(dict(${settings}))`
    const [, begun, own, bare, unset] = callScript([
      '__import__("os").environ.update(DATA_DIR="/data")',
      fitted(asBegun),
      fitted(chosen),
      fitted(''),
      fitted('ALLOWED_HOSTS="".split(",")'), // from a variable that the server doesn't have
    ])
    expect(begun).toMatchObject({
      DEBUG: false,
      ALLOWED_HOSTS: ['*'],
      MIDDLEWARE: ['a', 'whitenoise.middleware.WhiteNoiseMiddleware', 'b'],
      DATABASES: { default: { NAME: '/data/db.sqlite3' } },
    })
    expect(own).toMatchObject({
      DEBUG: false,
      ALLOWED_HOSTS: ['.shop.example'],
      STATIC_ROOT: '/s',
      MIDDLEWARE: ['a', 'my.whitenoise'],
      DATABASES: { default: { NAME: '/srv/db.sqlite3' } },
    })
    for (const settings of [bare, unset]) expect(settings).toMatchObject({ ALLOWED_HOSTS: ['*'], DEBUG: false })
  },
)

it.skipIf(!hasPython)('strangers see the errors of a Django site only when that was asked for on the server', () => {
  const debugWith = (setHere: string, value: string) => [
    `__import__("os").environ.update(YELTO_SET_HERE="${setHere}", DJANGO_DEBUG="${value}")`,
    '(lambda all: (exec(FOR_SERVER, all), all["DEBUG"])[1])(dict(DEBUG=True, ALLOWED_HOSTS=["*"]))',
  ]
  // One that isn't named as set there comes from the developer's .env.
  const cases = [debugWith('A DJANGO_DEBUG', 'True'), debugWith('A DJANGO_DEBUG', 'False'), debugWith('A', 'True')]
  expect(callScript(cases.flat()).filter((_, at) => at % 2 === 1)).toEqual([true, false, false])
})

it.skipIf(!hasPython)(
  'a Django site begins with the database that was published with it, and later ones replace no records',
  () => {
    const [app, data] = [join(folder, 'django'), join(folder, 'django-data')]
    write(app, { 'a.txt': '' })
    mkdirSync(data)
    const inDatabase = (path: string, command: string) =>
      `__import__("sqlite3").connect("${path}", isolation_level=None).execute("${command}").fetchall()`
    const publish = `(lambda all: (exec(FOR_SERVER.replace("/app", "${app}"), all), all["DATABASES"]["default"]["NAME"])[1])(dict(DATABASES={"default": {"ENGINE": "django.db.backends.sqlite3", "NAME": "${app}/db.sqlite3"}}))`
    const kept = join(data, 'db.sqlite3')
    const answers = callScript([
      `__import__("os").environ.update(DATA_DIR="${data}")`,
      inDatabase(`${app}/db.sqlite3`, "CREATE TABLE records AS SELECT 'of the developer' AS name"),
      publish,
      inDatabase(kept, "INSERT INTO records VALUES ('of a visitor')"),
      inDatabase(`${app}/db.sqlite3`, 'DELETE FROM records'),
      publish,
      inDatabase(kept, 'SELECT name FROM records'),
    ])
    expect([answers[2], answers[5], answers[6]]).toEqual([kept, kept, [['of the developer'], ['of a visitor']]])
    expect(readdirSync(data).filter((name) => !name.startsWith('db.sqlite3-'))).toEqual(['db.sqlite3'])
  },
)

it.skipIf(!hasPython)("whoever publishes a new Django site reads that his database's accounts work there too", () => {
  const data = (name: string) => join(folder, 'accounts', name, 'data')
  const begin = (name: string, user: string) => {
    mkdirSync(join(data(name), 'media'), { recursive: true })
    const database = `__import__("sqlite3").connect("${data(name)}/db.sqlite3")`
    return `${database}.executescript("CREATE TABLE auth_user (username, password); ${user}") and None`
  }
  const admin = "INSERT INTO auth_user VALUES ('admin', 'pbkdf2_sha256$870000$c2FsdA$aGFzaA==')"
  const published = (name: string, more = '') => `publish({"name": "${name}", "kind": "worker"${more}}, "r", "")`
  const stubs = [
    `app_path=lambda *parts: "/".join(["${folder}/accounts", *parts]), built_plan=lambda *_: {"runtime": "python"}`,
    'say=str, receive_project=str, manifest=str, start_release=lambda *_: "", go_live=lambda _: []',
  ]
  const answers = callScript([
    begin('shop', admin),
    begin('empty', ''),
    `globals().update(${stubs.join(', ')})`,
    published('shop'),
    published('empty'),
    published('shop', ', "release": "q"'),
  ])
  expect(answers.slice(3)).toEqual([expect.stringContaining('Учётные записи из вашей базы действуют'), '', ''])
})

it.skipIf(!hasPython)(
  'a Django site that shows uploaded pictures goes on doing so, also after the next publication',
  () => {
    const data = join(folder, 'django-pictures-data')
    mkdirSync(data)
    const publish = (name: string, route: string, pictures: object) => {
      const app = write(join(folder, name), { 'shop/urls.py': route, ...pictures })
      const settings = `__name__="shop.settings", ROOT_URLCONF="shop.urls", MEDIA_ROOT="${app}/media/"`
      return `(lambda all: (exec(FOR_SERVER.replace("/app", "${app}"), all), globals().update(site=all), [os.readlink(all["MEDIA_ROOT"][:-1]), all.get("MIDDLEWARE")])[2])(dict(${settings}))`
    }
    const route =
      'if settings.DEBUG:\n  urlpatterns += static(\n    settings.MEDIA_URL, document_root=settings.MEDIA_ROOT)'
    // As much of Django as the site asks for them.
    const made = 'types.SimpleNamespace'
    const settings = `${made}(MEDIA_URL="/media/", MEDIA_ROOT="${data}/media")`
    const serve = 'lambda request, path, folder: open(os.path.join(folder, path)).read()'
    const django = `{"django.conf": ${made}(settings=${settings}), "django.urls": ${made}(get_resolver=lambda: ${made}(url_patterns=[]), re_path=lambda pattern, view: view), "django.views.static": ${made}(serve=${serve})}`
    // As a route, or else a site would ask nobody to log in for them.
    const respond = 'lambda request: request.urlconf[0](request) if hasattr(request, "urlconf") else "page"'
    const get = (path: string) => `site["uploaded_files"](${respond})(${made}(path_info="${path}"))`
    const [, , first, , second, ...shown] = callScript([
      `globals().update(os=__import__("os"), types=__import__("types"))`,
      `__import__("sys").modules.update(${django}) or os.environ.update(DATA_DIR="${data}")`,
      publish('pictures-1', route, { 'media/shop/a.png': 'a' }),
      `open("${data}/media/shop/a.png", "w").write("changed") and open("${data}/media/b.png", "w").write("uploaded")`,
      publish('pictures-2', route, { 'media/shop/a.png': 'a', 'media/c.png': 'new' }),
      ...['/media/shop/a.png', '/media/b.png', '/media/c.png', '/media/other', '/b.png'].map(get),
      publish('pictures-3', route.replace(/^/gm, '# '), {}),
    ])
    expect([first, second]).toEqual(Array(2).fill([`${data}/media`, ['shop.settings.uploaded_files']]))
    expect(shown).toEqual(['changed', 'uploaded', 'new', 'page', 'page', [`${data}/media`, null]])
  },
)

it.skipIf(!hasPython)('a build that makes a server gives an application, whatever pages the server has', () => {
  const built = (name: string, tool: string, made: string[], main?: string) => {
    const manifest = { main, scripts: { build: tool }, dependencies: { [tool]: '1' } }
    const files = Object.fromEntries(made.map((path) => [path, '']))
    const project = write(join(folder, name), { 'package.json': manifest, ...files })
    return `built_plan("a", ${JSON.stringify(project)}, {})`
  }
  const stubs =
    'say=str, run_build=lambda *_: None, shutil=__import__("types").SimpleNamespace(rmtree=lambda *_, **__: None)'
  const [, ...plans] = callScript([
    `globals().update(${stubs})`,
    built('nuxt', 'nuxt', ['.output/server/index.mjs', '.output/public/index.html']),
    built('typescript', 'grammy', ['dist/bot.js'], './dist/bot.js'),
    built('with-a-page', 'express', ['dist/index.js', 'public/index.html'], 'dist/index.js'),
    built('pages', 'astro', ['dist/index.html', 'dist/index.js'], 'dist/index.js'),
    built('generated', 'nuxt', ['.output/public/index.html']),
    built('script-of-a-page', 'webpack', ['public/index.html', 'public/a.js'], 'public/a.js'),
    built('elsewhere', 'eleventy', ['.eleventy.js'], '.eleventy.js'),
  ])
  expect(plans).toMatchObject([
    { runtime: 'node', kind: 'web', dockerfile: start('node .output/server/index.mjs') },
    { runtime: 'node', kind: 'worker', dockerfile: start('node dist/bot.js') },
    { runtime: 'node', kind: 'web', dockerfile: start('node dist/index.js') },
    { runtime: 'static' },
    { runtime: 'static' },
    { runtime: 'static' },
    { runtime: 'static' },
  ])
})

it.skipIf(!hasPython)('a Poetry project that is no package gets what it needs, and nothing that pip says', () => {
  const project = write(join(folder, 'poetry'), { 'pyproject.toml': '[tool.poetry]', 'bot.py': 'x' })
  const [plan] = callScript([`detect(${JSON.stringify(project)}, {})`]) as [{ dockerfile: string }]
  const install = /^RUN (pip .*)$/m.exec(plan.dockerfile)![1]!.replaceAll('/tmp/needed', join(folder, 'needed'))
  const refusing = 'pip() { echo "pip $*"; [ "$2" != . ]; }'
  const knowing = 'python() { case "$2" in *poetry*) echo aiogram;; *) return 1;; esac; }'
  execFileSync('sh', ['-c', `${refusing}\n${knowing}\n${install}`], { stdio: 'ignore' })
  expect(readFileSync(join(folder, 'needed'), 'utf8')).toBe('aiogram\n')
})

it.skipIf(!hasPython)('decides how a project is built and run', () => {
  const folders = CASES.map(([, files], index) => write(join(folder, `${index}`), files))
  const plans = callScript(
    folders.map((project) => `detect(${JSON.stringify(project)}, manifest(${JSON.stringify(project)}))`),
  )
  expect(Object.fromEntries(plans.map((plan, index) => [CASES[index]![0], plan]))).toMatchObject(
    Object.fromEntries(CASES.map(([name, , plan]) => [name, plan])),
  )
})

it.skipIf(!hasPython)('whose bot goes by the clock of the server reads how to set it', () => {
  const reminds = 'if datetime.now() > visit - timedelta(hours=2):'
  const cases: [Files, string[], boolean][] = [
    [{ 'bot.py': reminds }, ['BOT_TOKEN'], true],
    [{ 'src/bot.ts': "cron.schedule('0 9 * * *', remind)" }, [], true],
    [{ 'bot.py': reminds }, ['TZ'], false],
    [{ 'bot.py': reminds, Dockerfile: 'ENV TZ=Asia/Omsk' }, [], false],
    [{ 'bot.py': 'AsyncIOScheduler()', 'config.py': 'ZONE = ZoneInfo("Asia/Omsk")' }, [], false],
    [{ 'bot.py': 'await message.answer(message.text)' }, [], false],
  ]
  const calls = cases.map(([files, variables], index) => {
    const project = write(join(folder, `clock-${index}`), files)
    return `told_clock(${JSON.stringify(project)}, ${JSON.stringify(variables)})`
  })
  expect(callScript(calls).map(Boolean)).toEqual(cases.map(([, , isTold]) => isTold))
})
