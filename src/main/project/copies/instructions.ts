// How an agent learns of its copy and of the release script.
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { parse } from 'smol-toml'
import {
  codexHome,
  commandLine,
  globalPath,
  installNodeScript,
  installScript,
  instancePath,
  nodeCommand,
} from '#main/base/platform'
import { answeredTop, foldersOfAnswer } from '#main/base/trust'
import { namePromptFile } from '#main/programs/harness'
import type { Launch } from '#main/programs/terminals'
import { textOrEmpty } from '#shared/base'
import { namesIn, platform } from '#shared/platform'
import { passAnswerToClaude } from './claude-trust.ts'
import { CACHE_OF_DVC } from './contents/dvc.ts'
import { firebaseHints } from './firebase.ts'
import type { PaneCopy } from './pane-copy.ts'
import releaseScript from './scripts/release.mjs?raw'

const MOST_NAMED = 20

const movedTo = (cwd: string) =>
  `Разговор продолжается в папке ${cwd}. Прежние указания YeltoCode о копии проекта и о выпуске больше не действуют.`

const releaseScriptPath = () => globalPath('yelto-release.mjs')

/** The user may have allowed agents the one that begins with `node`. */
export const releaseCommand = (): string =>
  platform.shellsFind('node') ? `node "${releaseScriptPath()}"` : commandLine(nodeCommand(releaseScriptPath()))

export function installReleaseScript(): void {
  try {
    installNodeScript(releaseScriptPath(), releaseScript)
  } catch (error) {
    console.warn('[parallel] не удалось записать yelto-release.mjs', error)
  }
}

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

function sketchHints(project: string): string[] {
  const name = sketchOf(project)
  if (!name) return []
  return [
    `- Arduino собирает скетч только в папке с его именем: копируй файлы во временную папку ${name} и собирай там, а сам проект ради этого не перестраивай.`,
  ]
}

/**
 * What an agent shares with the user and with the agents in all other copies and worktrees of the project. `name`: for its
 * containers, so that it neither replaces nor ends those of others. `project`: the main folder. `copy`: what stands for it here.
 */
export const sharedByCopies = async (name: string, project: string, copy: string): Promise<string> =>
  [
    '- Базы данных, очереди заданий, контейнеры и порты общие с пользователем и другими агентами, настройки проекта (.env и т.п.) ведут к ним же. Без просьбы пользователя базу не сбрасывай и не пересоздавай, кэш в Redis не очищай, чужие процессы и контейнеры не останавливай. Миграции пробуй на отдельной базе. Её адрес, как и свой порт, передавай в команде теми переменными, которые читает проект, а не через .env, и сначала проверь, что команда видит именно её. Фоновые задания пробуй без очереди (QUEUE_CONNECTION=sync и т.п.; php artisan serve видит переменные только с --no-reload) или в своей: из общей их берёт обработчик пользователя со старым кодом, а твой взял бы чужие.',
    '- Сервер, который уже отвечает на localhost, shop.test и т.п., обычно запущен из другой папки и показывает не твой код: проверяй на своём (для WordPress — wp server), из своей папки и на свободном порту.',
    '- git stash не используй: он один на все копии проекта, и ты возьмёшь чужие правки. Отложить свои можно коммитом.',
    `- docker compose up запускай с -p ${name}: иначе он может подменить контейнеры пользователя. Тесты и команды проекта — через docker compose -p ${name} run --rm, а не в уже запущенном контейнере пользователя (exec): в нём обычно основная папка проекта. Свои контейнеры, когда они больше не нужны, убери: docker compose -p ${name} down, но без -v: тома могут быть общими. Машину Vagrant, которую создал сам, удали так же: без копии её потом не найти. Тесты на Testcontainers запускай с TESTCONTAINERS_REUSE_ENABLE=false, чтобы не попасть в базу чужих тестов.`,
    '- ddev и lando узнают сайт по имени: в копии дай ему другое (.ddev/config.local.yaml), а сайт пользователя не останавливай и не снимай с учёта (--unlist).',
    '- Магазин, аккаунт, проект и кластер, выбранные в shopify, gh, gcloud, kubectl и т.п., и версия PHP в valet — одни на весь компьютер: не переключай их, а называй в самой команде (--store, --project, --context). Вместо shopify theme dev, который заменит пробную тему пользователя, — theme push --unpublished --theme <имя>.',
    `- Если node не той версии, что в .nvmrc, проект под неё не подстраивай, а выбери нужную для одной команды: ${howToChooseNode()}.`,
    '- Окружения вне проекта (conda, ~/.virtualenvs, ~/.m2) тоже общие. Проект туда не ставь (pip install -e, npm link, mvn install): это подменит код пользователя. Если он там уже стоит, импорт берёт код основной папки: запускай с PYTHONPATH на код своей.',
    '- Один модуль Maven проверяй с соседними (mvn -pl <модуль> -am …), иначе их код возьмётся из ~/.m2. Если сборка на Java не находит git (repository not found, Ref HEAD cannot be resolved) или ставит не ту версию, проект не меняй: старый JGit не читает git worktree. Пропусти этот шаг в самой команде (./gradlew … -x generateGitProperties, mvn … -Dmaven.gitcommitid.skip) или скажи пользователю.',
    '- go.work выше папки проекта тоже общий: go work use не запускай, это сломает сборку пользователя. Ставь перед командой GOWORK=off, а если нужны соседние модули — GOWORK= с полным путём к своему go.work вне проекта (в нём тоже полные пути).',
    '- Телефоны и эмуляторы тоже общие: установка приложения заменяет чужую сборку. Свою проверяй на своём эмуляторе или под другим id приложения, а с телефона пользователя приложение и его данные без просьбы не удаляй.',
    '- Так же ошибается lint-staged до 15.3: когда он не пропустил коммит, проверь git diff. Если там чужое вместо твоего, найди последний коммит «WIP on <твоя ветка>» со своими правками (git log -g stash или git fsck --no-reflogs), затем git reset --hard и git stash apply --index <его хэш>.',
    ...sketchHints(project),
    ...(await firebaseHints(project, copy)),
  ].join('\n')

/** Otherwise the application's name stands at the user's work, or one that the agent has made up. */
export const HOW_TO_NAME =
  'спроси у пользователя имя и почту для истории проекта и запиши их: git config user.name "…" и git config user.email "…" (с --global, если задан core.sharedRepository: иначе под этим именем пойдут и коммиты других людей). Сам их не придумывай.'

/**
 * `isNameless`: git doesn't know the user's name. `leftOut`: ignored folders and files of the main folder that the copy has no
 * room for, or not readable. `memory`: the project's notes, where git tracks them and changes come to the copy only by commits.
 */
export const copyInstructions = async (
  { cwd, repo, copy, branch, begunWithout, links }: PaneCopy,
  leftOut: readonly string[],
  isNameless: boolean,
  memory?: string,
): Promise<string> =>
  [
    `ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode). Окно работает в своей копии проекта ${cwd}; основная папка ${repo} — только выпущенное, её и чужие копии не правь. Работа другого окна, которой здесь нет, ещё в его копии: найди её через git worktree list и читай там.`,
    `- Пути внутри ${repo} от пользователя, из инструкций проекта и памяти означают те же пути в копии ${copy}; чего в ней нет, читай в основной папке. Там же бывают новее код, который пользователь правит сам, данные вне git и значения .env, которые ты у себя сменил: речь о них — сначала посмотри туда.`,
    '- Коммитить в копии можно свободно; node_modules, .env, файлы данных и т.п. в ней свои, а папки сборки (dist и т.п.) создай заново.',
    '- Что система запускает сама (cron, systemd, launchd, ссылки в ~/bin), ставь после выпуска и с путями основной папки: копия исчезнет вместе с окном.',
    `- Ветку для pull request начинай от той, в которую он пойдёт, какая она на сервере (обычно git fetch и git switch -c <имя> --no-track origin/main), и переноси туда только свои коммиты: в ветке копии есть и незакоммиченные правки пользователя. Так же делай правку для отдельной ветки прода (например, production): выпуск ей не нужен, но оставь её и в ветке копии, иначе в основной её не будет. Отправив её или запрос, вернись на ветку копии (git switch ${branch}): выпускается только она.`,
    '- Ветки проекта (main и другие) смотри через git switch --detach и тоже возвращайся: пока ветка выбрана у тебя, пользователь не может на неё перейти.',
    `- Остальное на прод — только через выпуск (просят выкатить или так велят правила проекта; terraform apply и подобное — тоже): проверь работу в копии, затем ${releaseCommand()} start "что сделано" и следуй ответу: ОЧЕРЕДЬ — повтори; КОНФЛИКТ — объедини, закоммить, повтори; ГОТОВО — выкати из основной папки (метки версий ставь тоже там, а в копии — npm version --no-git-tag-version --ignore-scripts и npm run version --if-present --ignore-scripts), затем ${releaseCommand()} done.`,
    ...(isNameless ? [`- Git не знает, чьи это коммиты. До первого коммита или выпуска ${HOW_TO_NAME}`] : []),
    ...(begunWithout
      ? [
          `- Этих незакоммиченных правок основной папки в копии нет: ${begunWithout}. Нужны для работы — скажи пользователю.`,
        ]
      : []),
    ...(leftOut.length > 0
      ? [
          `- Не поместились в копию или закрыты от чтения и остались только в основной папке: ${leftOut.slice(0, MOST_NAMED).join(', ')}. Там их не меняй; зависимости установи в копии сам.`,
        ]
      : []),
    ...(links.includes(join(copy, CACHE_OF_DVC))
      ? [
          '- Кэш DVC (.dvc/cache) общий с пользователем и другими копиями. Не чисти его ни через dvc gc, ни вручную: пропадут и их данные.',
        ]
      : []),
    ...(memory ? [`- Память проекта общая для всех окон: заметки читай и правь прямо в ${memory}.`] : []),
    '- Пользователю механику копий не объясняй: «выпускаю», «жду очереди», «выпущено». Но пока не выпущено, в его папке и на его localhost твоей работы нет: закончив то, что он захочет там увидеть, скажи об этом одной фразой и предложи перенести. Просит только перенести, а не на прод — start и сразу done, без выкатки и push.',
    await sharedByCopies(basename(copy), repo, copy),
  ].join('\n')

export const directInstructions = (): string =>
  [
    'ВЫПУСК (YeltoCode). В проекте могут параллельно работать другие окна-агенты. Выкатывай на прод только через очередь выпуска, чтобы две выкатки не наложились:',
    `  ${releaseCommand()} start "что выкатываю"  → дождись «ГОТОВО» (на «ОЧЕРЕДЬ» повтори команду), выкати по правилам проекта, затем ${releaseCommand()} done (или done --failed "причина").`,
  ].join('\n')

const noteFile = (paneId: string, kind = '') =>
  instancePath('pane-prompts', `${paneId.replace(/[^A-Za-z0-9-]/g, '').slice(0, 64) || 'pane'}${kind}.txt`)

/** Removes what panes were told that are no more. */
export async function sweepNotes(isThere: (paneId: string) => boolean): Promise<void> {
  for (const name of namesIn(instancePath('pane-prompts'))) {
    if (!isThere(name.split('.')[0] ?? '')) await rm(instancePath('pane-prompts', name), { force: true })
  }
}

/**
 * For Claude Code and Codex: a conversation that goes on elsewhere keeps the instructions with which it was begun. They
 * hear the note with the next prompt, and then remove it: until then it waits, however often the pane is started.
 */
export function instructResumed(launch: Launch, text: string, moved: boolean): void {
  const { paneId, freshSession, agentSessionId, cwd } = launch.options
  const goesOn = !freshSession && !!agentSessionId
  const file = noteFile(paneId, '.resumed')
  const opening = movedTo(cwd)
  try {
    // This program has heard at its start what one that the user had started was still to hear.
    rmSync(noteFile(paneId, '.anew'), { force: true })
    if (!goesOn) return void rmSync(file, { force: true })
    if (moved) installScript(file, [opening, text].filter(Boolean).join('\n\n'))
    // One that was never heard may be about a folder of before.
    if (existsSync(file) && readFileSync(file, 'utf8').startsWith(opening)) launch.extras.resumeNoteFile = file
  } catch (error) {
    console.warn('[parallel] продолженный разговор не узнал о новой папке:', error)
  }
}

/** For Claude Code that the user has started anew in the pane's shell: our hook there tells it this with the next prompt. */
export const instructAnew = (paneId: string, text: string): void => installScript(noteFile(paneId, '.anew'), text)

/** For Claude Code and OpenCode. The first takes one such file, so the second one also holds the user's prompt for naming the pane. */
async function writePanePrompt(launch: Launch, text: string) {
  const { paneId } = launch.options
  const [plain, withNaming] = [noteFile(paneId), noteFile(paneId, '.named')]
  const naming = (await readFile(namePromptFile(), 'utf8').catch(() => '')).trim()
  try {
    installScript(plain, text)
    installScript(withNaming, naming ? `${naming}\n\n${text}` : text)
    launch.extras.promptFiles = { plain, withNaming }
  } catch (error) {
    console.warn('[parallel] окно запущено без инструкций выпуска:', error)
  }
}

export interface Participant {
  instruct(launch: Launch, text: string): unknown
  /** Tells the program that the user trusts the folder, if he has said so to us: then it needn't ask again. */
  passAnswer(launch: Launch): Promise<void>
  /** A conversation that is opened again goes on in the main folder, unless its copy is still there. */
  resumesInMain: boolean
  /** A pane that had a copy before it changed its program goes on there; others get none. */
  onlyGoesOn?: boolean
}

/** There the folder in which git keeps a copy's index is write-protected, and the application can't be reached. */
const IN_SANDBOX =
  '- Если песочница не даёт работать git или выпуску, запроси для этой команды выполнение вне песочницы.'

/** Windows takes 8191 letters for a launch by a script, such as that of pnpm or Volta, and our hooks are on its line too. */
const MOST_ON_WINDOWS = 4400

/** The first lines, which matter most, and where all of them are. */
function fitting(paneId: string, text: string): string {
  if (!platform.isWindows || text.length <= MOST_ON_WINDOWS) return text
  const file = noteFile(paneId)
  installScript(file, text)
  const first = text.slice(0, text.lastIndexOf('\n', MOST_ON_WINDOWS))
  return `${first}\n- Остальные правила — в файле ${file}: прочитай их до первой команды.`
}

/** Ours take the place of the user's own, so they have to hold them. */
async function instructCodex({ options, extras }: Launch, text: string) {
  const config = await readFile(join(codexHome(), 'config.toml'), 'utf8').catch(() => '')
  let own = ''
  try {
    own = textOrEmpty(parse(config).developer_instructions).trim()
  } catch {
    // Codex tells the user what is wrong with his file.
  }
  const ours = `${fitting(options.paneId, text)}\n${IN_SANDBOX}`
  extras.configOverrides.push(`developer_instructions=${JSON.stringify([own, ours].filter(Boolean).join('\n\n'))}`)
}

/** For this start alone: Codex would keep what stands in its file for a copy that is gone. */
async function passAnswerToCodex({ options: { cwd }, extras }: Launch) {
  if (!(await answeredTop(cwd))) return
  const folders = (await foldersOfAnswer(cwd)).map((folder) => `${JSON.stringify(folder)}={trust_level="trusted"}`)
  extras.configOverrides.push(`projects={${folders.join(',')}}`)
}

/** The agent programs that get copies, by their names. */
export const PARTICIPANTS: ReadonlyMap<string, Participant> = new Map<string, Participant>([
  [
    'claude',
    {
      instruct: writePanePrompt,
      passAnswer: ({ options }) => passAnswerToClaude(options.cwd),
      resumesInMain: false,
    },
  ],
  [
    'codex',
    {
      instruct: instructCodex,
      passAnswer: passAnswerToCodex,
      resumesInMain: true,
    },
  ],
  ['opencode', { instruct: writePanePrompt, passAnswer: async () => {}, resumesInMain: false, onlyGoesOn: true }],
])
