// What an agent shares with the user and with the agents in all other copies and worktrees of the project. It reads this at each
// start, and in a task with each turn: so it hears only of what the project has.
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, dirname, join, relative, sep } from 'node:path'
import {
  cargoEnvironment,
  eachRecord,
  gitDirOf,
  goWorkspaceFor,
  hooksDirOf,
  plainFilesIn,
  runGit,
} from '#main/base/git'
import { isInside, namesIn, platform } from '#shared/platform'
import { escapeRegExp } from '#shared/programs/settings'
import { sharesCacheOfDvc } from './contents/dvc.ts'
import { firebaseHints } from './firebase.ts'

/** Of the project's version, for one command. On Windows nvm knows only one version at a time, for all projects. */
export const howToChooseNode = (): string =>
  platform.isWindows
    ? 'папка этой версии (у nvm — %NVM_HOME%\\v<версия>) первой в её PATH, а не nvm use, который переключит все проекты'
    : '«NVM_DIR=~/.nvm; . ~/.nvm/nvm.sh; nvm use &&» в её начале (если нет nvm — fnm exec, mise exec и т.п.)'

/** The name of the Arduino sketch that lies at the top of the project, if any: it is only built in a folder of that name. */
export function sketchOf(project: string): string {
  const name = basename(project)
  return existsSync(join(project, `${name}.ino`)) ? name : ''
}

/** Whether it builds or mounts the folder. Many a project has the name of a database or an image. */
function composes(text: string, folder: string): boolean {
  const path = escapeRegExp(folder.replaceAll(sep, '/'))
  return new RegExp(String.raw`(?:[.}]/|\b(?:build|context|dockerfile|source):\s*["']?)${path}(?![\w-])`).test(text)
}

/**
 * The file that Compose takes for a copy from the folders above it, where that has none and this one names the project's
 * folder: what is built and mounted by it is the main one. `folder`: in the copy.
 */
export async function composeAbove(project: string, copy: string, folder = copy): Promise<string> {
  for (let at = folder; ; at = dirname(at)) {
    const name = namesIn(at).find((name) => /^(?:docker-)?compose\.ya?ml$/.test(name))
    if (!name && dirname(at) !== at) continue
    if (!name || isInside(copy, at)) return ''
    const text = await readFile(join(at, name), 'utf8').catch(() => '')
    return composes(text, relative(at, project)) || text.includes(project) ? join(at, name) : ''
  }
}

/** Names of files and folders by which a project is known to use something. */
const SIGNS = {
  docker: /^(?:docker-)?compose.*\.ya?ml$|Dockerfile|^devcontainer\.json$/,
  vagrant: /^Vagrantfile$/,
  ddev: /^\.(?:ddev|lando\.yml)$/,
  shopify: /^(?:settings_schema\.json|shopify\..*toml)$/,
  laravel: /^artisan$/,
  rails: /^rails$/,
  node: /^package\.json$/,
  vite: /^vite\.config\./,
  nodeVersion: /^\.(?:nvmrc|node-version)$/,
  python: /^(?:pyproject\.toml|setup\.(?:py|cfg)|requirements(?:.*\.txt)?|Pipfile|environment\.ya?ml)$/,
  django: /^manage\.py$/,
  java: /^(?:pom\.xml|build\.sbt|.*\.gradle(?:\.kts)?)$/,
  golangci: /^\.golangci\.\w+$/,
  phones:
    /^(?:AndroidManifest\.xml|.*Info\.plist|project\.pbxproj|Project\.swift|pubspec\.yaml|app\.(?:json|config\.[jt]s)|(?:capacitor|ionic)\.config\..*|ProjectSettings\.asset)$/,
  tauri: /^(?:tauri\.conf\.json5?|Tauri\.toml)$/,
  pm2: /^ecosystem\.config\./,
  lefthook: /^\.?lefthook(?:-local)?\.(?:ya?ml|toml|jsonc?)$/,
  boards:
    /^(?:platformio\.ini|.*\.(?:ino|ioc|uvprojx|ewp)|sdkconfig.*|west\.yml|prj\.conf|pico_sdk_import\.cmake|memory\.x)$/,
}
type Sign = keyof typeof SIGNS

/** All files of the project, also where an agent works in a subfolder, and those of its submodules. */
const ALL_FILES = ['--no-literal-pathspecs', 'ls-files', '--recurse-submodules', '-z', '--', ':/']

/** Answers what the project uses. `project`: also for what git doesn't track there. */
async function signsIn(project: string, copy: string): Promise<(sign: Sign) => boolean> {
  // Without a file of its own a project gets that of the folder above from Compose.
  const above = namesIn(dirname(project)).filter((name) => SIGNS.docker.test(name))
  const found = new Set([...above, ...namesIn(project)])
  // Some are known by a folder, such as .ddev.
  const look = (path: string) => {
    for (const name of path.split('/').slice(-2)) found.add(name)
  }
  // Git itself reads the index of a large project, or of one with submodules.
  const known = await plainFilesIn(await gitDirOf(copy), 'all').catch(() => undefined)
  if (known) known.forEach(look)
  else await eachRecord(copy, ALL_FILES, look).catch(() => {})
  const names = [...found]
  return (sign) => names.some((name) => SIGNS[sign].test(name))
}

/** By what a hook is known to go by the branch's name. Most only judge the message, or keep commits out of main. */
const BRANCH_HOOKS = {
  'prepare-commit-msg': /branch|symbolic-ref|abbrev-ref|jira|ticket|issue/i,
  'commit-msg': /branch|symbolic-ref|abbrev-ref|jira/i,
  'pre-commit': /branch-name/i,
}

async function hooksReadBranch(project: string): Promise<boolean> {
  const hooks = await hooksDirOf(project).catch(() => '')
  // There Husky has one for each occasion, and those of the project lie beside that folder.
  const folder = basename(hooks) === '_' ? dirname(hooks) : hooks
  const found = Object.entries(BRANCH_HOOKS).map(async ([name, sign]) =>
    sign.test(await readFile(join(folder, name), 'utf8').catch(() => '')),
  )
  return (await Promise.all(found)).includes(true)
}

/** What carries out an application's own schedule. */
const TIMERS = 'node-cron|node-schedule|nestjs/schedule|croner|apscheduler'

/** With them an application may change its database whenever it starts: some drop the columns that its code doesn't know. */
const MIGRATORS = 'entityframework|flyway|liquibase|typeorm|sequelize|mikro-orm|strapi'

/** Packages of bots. A messenger gives each message to one program with the bot's token, or to all of them. */
const BOTS = 'aiogram|telegram-?bot|telebot|telethon|pyrogram|telegraf|grammy|vkbottle|discord\\.(js|py)'

/** Where projects list the packages that they need, and set up Playwright. */
const LISTS = [
  'package.json',
  'composer.json',
  'pom.xml',
  '.gradle',
  '.gradle.kts',
  '.toml',
  '.csproj',
  'go.mod',
  'requirements*.txt',
  'Pipfile',
  'Makefile',
  'playwright*.config.*',
]

/** So scripts end whatever serves at the port that they are about to take. */
const FREES_PORT = 'kill-port|fkill|fuser +-k|lsof +-t'

/** Only in versions that take each other's stash. */
const LINT_STAGED = 'lint-staged": *"[^0-9"]*([0-9]|1[0-4]|15\\.[0-2])\\.'

/**
 * They test the server that is there. With `webServer` Playwright starts the project's own otherwise; in the configuration that it
 * comes with that is a comment.
 */
const SERVED = '^[ \t]*webServer|start-server-and-test|test-storybook'
const TOOLS = `${FREES_PORT}|"pm2": *"|lefthook": *"[^"]*|"electron": *"|laravel/sail|${LINT_STAGED}|testcontainers|express"|${MIGRATORS}|${SERVED}`

/** Since 2.2.1 it notes what a commit leaves out for each worktree by itself. */
const GOOD_LEFTHOOK = /lefthook": *"[^0-9]*(?:[3-9]|2\.(?:[3-9]|\d\d|2\.[1-9]))/i

/** What the lists say of tools that are known by nothing else. */
const toolsIn = (copy: string): Promise<string> => {
  const lists = LISTS.map((name) => `:/*${name}`)
  const names = [TOOLS, TIMERS, BOTS].join('|')
  const search = ['grep', '--no-color', '--no-line-number', '--no-column', '--recurse-submodules', '-hoiE', names]
  const args = ['--no-literal-pathspecs', ...search, '--', ...lists]
  return runGit(copy, args).catch(() => '') // git fails where it finds none
}

/** So are copies in our own data. */
const isHidden = (folder: string) => /[\\/]\./.test(folder)

/**
 * `name`: for the agent's containers, so that it neither replaces nor ends those of others. `project`: the main folder. `copy`:
 * what stands for it here.
 */
export async function sharedByCopies(name: string, project: string, copy: string): Promise<string> {
  const [uses, tools, readBranch, firebase, compose, goWorkspace, sharesCache, { CARGO_TARGET_DIR: cargoTarget }] =
    await Promise.all([
      signsIn(project, copy),
      toolsIn(copy),
      hooksReadBranch(project),
      firebaseHints(project, copy),
      composeAbove(project, copy),
      goWorkspaceFor(copy),
      sharesCacheOfDvc(copy),
      cargoEnvironment(copy),
    ])
  const ifHas = (sign: Sign, text: string) => (uses(sign) ? text : '')
  const withWorker =
    uses('laravel') || uses('rails')
      ? ' Обработчик запускают и bin/dev, composer run dev: вместо них поднимай только сервер и сборку.'
      : ''
  const sketch = sketchOf(project)
  const lines = [
    `- Базы данных, очереди заданий, контейнеры и порты общие с пользователем и другими агентами, и .env ведёт к ним же. Без просьбы не сбрасывай и не пересоздавай базу, не очищай Redis, не останавливай чужие процессы и контейнеры. Миграции и тесты с базой пробуй на отдельной: её адрес, как и свой порт, передавай в самой команде переменными, которые читает проект, и сначала проверь, что она видит именно её. Фоновые задания пробуй без очереди${ifHas('laravel', ' (QUEUE_CONNECTION=sync; php artisan serve видит переменные только с --no-reload)')} или в своей: в общей ты и обработчик пользователя возьмёте задания друг друга.${withWorker}`,
    new RegExp(MIGRATORS, 'i').test(tools) &&
      `- Если проект при запуске сам меняет базу (Strapi, Migrate() в .NET, Flyway, Liquibase, synchronize и migrationsRun в TypeORM, sync({ alter }) в Sequelize и т.п.), на отдельной базе запускай и приложение, и тесты.${/entityframework/i.test(tools) ? ' Её адрес не записывай и в dotnet user-secrets: они общие.' : ''}`,
    `- Сервер, который уже отвечает на localhost, shop.test и т.п., обычно показывает код другой папки: запусти свой (для WordPress — wp server) из своей папки на свободном порту.${ifHas('vite', ' Если API или вход пускают только с порта пользователя (CORS, 403), проект под это не меняй, а проверяй с временным конфигом Vite, где proxy ставит прежний Origin.')}`,
    new RegExp(FREES_PORT, 'i').test(tools) &&
      '- Скрипты проекта перед запуском освобождают порт (kill-port, fuser -k и т.п.) и завершат сервер пользователя: запускай сервер без них, его собственной командой и на свободном порту.',
    (uses('pm2') || /"pm2"/i.test(tools)) &&
      '- PM2 один на весь компьютер и узнаёт приложения по имени: pm2 start и restart из копии перезапустят процессы пользователя с его же кодом, а stop и delete их уберут. Свой код проверяй без PM2.',
    '- git stash не используй: он один на все копии, и ты возьмёшь чужие правки. Свои откладывай коммитом.',
    /lint-staged/i.test(tools) &&
      '- Так же ошибается lint-staged до 15.3: когда он не пропустил коммит, проверь git diff. Если там чужое вместо твоего, найди последний коммит «WIP on <твоя ветка>» со своими правками (git log -g stash или git fsck --no-reflogs), затем git reset --hard и git stash apply --index <его хэш>.',
    uses('lefthook') &&
      !GOOD_LEFTHOOK.test(tools) &&
      '- Lefthook до 2.2.1 путает копии: если в индексе лишь часть правок файла, остальные могут при коммите уйти другому агенту. Коммить файлы целиком.',
    readBranch &&
      '- Хуки проекта берут номер задачи из имени ветки или проверяют это имя. Поэтому коммить в ветке, названной по правилам проекта (git switch -c feature/SHOP-412-…; если не даёт песочница — yelto/SHOP-412-…), посмотри git log -1, вернись с коммитами на прежнюю (git checkout -B <её имя>) и удали новую. Номер не выдумывай: он в имени ветки основной папки или у пользователя.',
    ifHas(
      'docker',
      `- docker compose up, run и down — только с -p ${name}, иначе подменишь контейнеры пользователя. Тесты и команды проекта запускай через run --rm, а не через exec в его контейнере: там обычно код основной папки. Свои контейнеры потом убери: down без -v (тома могут быть общими).`,
    ),
    uses('docker') &&
      /laravel\/sail/i.test(tools) &&
      `- Sail (sail test и т.п.) в копии может попасть в контейнер пользователя, а sail up — заменить его сайт. Вместо него: WWWUSER=$(id -u) WWWGROUP=$(id -g) FORWARD_DB_PORT=0 docker compose -p ${name} run --rm laravel.test <команда>; порты других служб, если заняты, меняй так же.`,
    compose &&
      `- ${compose} собирает и подключает код основной папки. Чтобы проверить свой, запускай с -f ${compose} -f <временный файл, где build и volumes сервиса ведут в твою копию>.`,
    ifHas('vagrant', '- Машину Vagrant, которую создал в копии, удали: без копии её потом не найти.'),
    /testcontainers/i.test(tools) &&
      '- Тесты на Testcontainers запускай с TESTCONTAINERS_REUSE_ENABLE=false, чтобы не попасть в базу чужих тестов.',
    new RegExp(SERVED, 'im').test(tools) &&
      '- Playwright с webServer, start-server-and-test и test-storybook молча проверяют сервер, который уже отвечает на их порту, то есть код пользователя. Запускай тесты на свободном порту: через переменную, временный конфиг или в самой команде (для Storybook подними свой и укажи --url). Playwright запускай с CI=1: тогда он об этом скажет. Если при этом проверяется сборка, собирай её перед каждым запуском.',
    ifHas(
      'ddev',
      '- ddev и lando узнают сайт по имени: в копии дай ему другое (.ddev/config.local.yaml), а сайт пользователя не останавливай и не снимай с учёта (--unlist).',
    ),
    new RegExp(TIMERS, 'i').test(tools) &&
      '- Задания по расписанию, которые приложение запускает само, на время проверки отключай: иначе они сработают и у тебя, и у пользователя, а почта и платежи в .env настоящие.',
    new RegExp(BOTS, 'i').test(tools) &&
      '- Без просьбы не запускай бота с токеном из .env, в том числе через docker compose up (называй в нём только нужные службы): сообщения людей получит твой код. Обработчики проверяй тестами, а для живой пробы попроси у пользователя тестовый токен.',
    '- Аккаунт, проект и кластер в gh, gcloud, kubectl и т.п. и версия PHP в valet — одни на весь компьютер: не переключай их, а называй в самой команде (--project, --context).',
    ifHas(
      'shopify',
      '- Магазин Shopify тоже называй в команде (--store). Вместо shopify theme dev, который заменит пробную тему пользователя, — theme push --unpublished --theme <имя>.',
    ),
    ifHas(
      'nodeVersion',
      `- Если node не той версии, что в .nvmrc, не меняй проект, а выбери нужную для одной команды: ${howToChooseNode()}.`,
    ),
    /express"/i.test(tools) &&
      isHidden(copy) &&
      '- Express отвечает 404 на res.sendFile, если в полном пути к файлу есть скрытая папка, как у твоей копии. Код под это не меняй, а проверяй такое во временной папке.',
    ifHas('node', '- npm link не запускай: он подменит код пользователя и в других проектах.'),
    ifHas(
      'python',
      '- Окружения вне проекта (conda, ~/.virtualenvs) тоже общие. Не ставь туда проект (pip install -e): это подменит код пользователя. Если он там уже стоит, импорт берёт код основной папки: запускай с PYTHONPATH на свой.',
    ),
    sharesCache &&
      '- Кэш DVC (.dvc/cache) общий с пользователем и другими копиями. Не чисти его ни через dvc gc, ни вручную: пропадут и их данные.',
    ifHas(
      'laravel',
      '- Тесты Laravel с RefreshDatabase удаляют все таблицы базы, которую видят, в том числе позже, когда их запустит пользователь или проверка задачи. Если ни phpunit.xml, ни .env.testing не называют тестовую базу, сначала впиши её в phpunit.xml, лучше sqlite :memory:. Если там другая, она общая: создай свою, запускай с DB_DATABASE=<её имя>, а потом удали её. Там, где база указана в phpunit.xml через <server …>, переменная не действует.',
    ),
    ifHas(
      'rails',
      `- Тестовая база Rails, если это не SQLite, тоже общая. Свою создай через RAILS_ENV=test DATABASE_URL=…/${name} bin/rails db:create db:schema:load, с теми же переменными запускай тесты, а потом db:drop.`,
    ),
    // Pytest-django puts this variable behind the name of the database.
    ifHas(
      'django',
      `- Тестовая база Django (test_…) тоже общая: pytest запускай с TOX_PARALLEL_ENV=${name}, manage.py test — с другим именем базы в переменных подключения, и свою потом удали. Если тесты или проверка падают из-за столбцов, которых нет в твоём коде, его под них не подгоняй: такую базу обновит pytest --create-db (базу проверки задачи — без этой переменной).`,
    ),
    ifHas(
      'java',
      '- ~/.m2 тоже общий: mvn install подменит в нём код пользователя. Один модуль Maven проверяй с соседними (mvn -pl <модуль> -am …), иначе их код возьмётся оттуда. Если сборка не находит git (repository not found, Ref HEAD cannot be resolved) или ставит не ту версию, проект не меняй: старый JGit не читает git worktree. Пропусти этот шаг в самой команде (./gradlew … -x generateGitProperties, mvn … -Dmaven.gitcommitid.skip) или скажи пользователю.',
    ),
    goWorkspace &&
      `- go.work выше папки проекта — общий: go work use не запускай, это сломает сборку пользователя. Перед командами go и git commit в своей копии ставь GOWORK="${goWorkspace}": там те же модули, но вместо основной папки — твоя копия.`,
    cargoTarget &&
      `- Папка сборки Cargo у пользователя общая: cargo молча возьмёт из неё код, который собрал он или другой агент. Перед cargo, tauri и git commit в своей копии ставь CARGO_TARGET_DIR="${cargoTarget}", а в основной папке — нет.`,
    ifHas(
      'golangci',
      '- golangci-lint запускай с --allow-serial-runners: иначе он падает, пока работает у другого агента.',
    ),
    ifHas(
      'phones',
      '- Телефоны и эмуляторы тоже общие: установка приложения заменяет чужую сборку. Свою проверяй на своём эмуляторе или под другим id приложения, а с телефона пользователя приложение и его данные без просьбы не удаляй.',
    ),
    (uses('tauri') || /"electron":/i.test(tools)) &&
      `- Настольное приложение, запущенное из копии (в том числе тестами), откроет настоящие данные пользователя, и миграция может их испортить. Дай ему отдельные и проверь, что оно взяло их: в Electron — --user-data-dir=<временная папка>, в Tauri — --config '{"identifier":"<прежний>.${name}"}'. Если оно сразу завершилось без ошибки, ты видишь не своё окно, а пользователя.`,
    ifHas(
      'boards',
      '- Платы на USB тоже общие: прошивай только по просьбе и с явным портом; занятый порт освобождает пользователь.',
    ),
    sketch &&
      `- Arduino собирает скетч только в папке с его именем: копируй файлы во временную папку ${sketch} и собирай там, а сам проект ради этого не перестраивай.`,
    ...firebase,
  ]
  return lines.filter(Boolean).join('\n')
}
