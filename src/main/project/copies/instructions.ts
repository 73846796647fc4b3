// How an agent learns of its copy and of the release script.
import { existsSync, lstatSync, readFileSync, rmSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { goWorkspaceFor } from '#main/base/git'
import {
  codexConfig,
  commandLine,
  globalPath,
  installNodeScript,
  installScript,
  instancePath,
  nodeCommand,
  tomlStr,
} from '#main/base/platform'
import { answeredTop, foldersOfAnswer } from '#main/base/trust'
import { namePromptFile } from '#main/programs/harness'
import type { Launch } from '#main/programs/terminals'
import { isRecord, onlyTexts, textOrEmpty } from '#shared/base'
import { namesIn, platform } from '#shared/platform'
import { passAnswerToClaude } from './claude-trust.ts'
import type { PaneCopy } from './pane-copy.ts'
import releaseScript from './scripts/release.mjs?raw'
import { sharedByCopies } from './shared-by-copies.ts'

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

/** Otherwise the application's name stands at the user's work, or one that the agent has made up. */
export const HOW_TO_NAME =
  'спроси у пользователя имя и почту для истории проекта и запиши их: git config user.name "…" и git config user.email "…" (с --global, если задан core.sharedRepository: иначе под этим именем пойдут и коммиты других людей). Сам их не придумывай.'

/** Repositories beside the project belong to it as modules of Go, or as folders that its files name. */
async function hasNeighbours(copy: string): Promise<boolean> {
  const around = dirname(copy)
  const isRepository = (name: string) =>
    lstatSync(join(around, name), { throwIfNoEntry: false })?.isSymbolicLink() === true &&
    existsSync(join(around, name, '.git'))
  return (await goWorkspaceFor(copy)) !== '' || namesIn(around).some(isRepository)
}

/**
 * `isNameless`: git doesn't know the user's name. `leftOut`: ignored folders and files of the main folder that the copy has no
 * room for, or not readable. `memory`: what is to be said of the project's notes.
 */
export const copyInstructions = async (
  { cwd, repo, copy, branch, begunWithout }: PaneCopy,
  leftOut: readonly string[],
  isNameless: boolean,
  memory: string,
): Promise<string> =>
  [
    `ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode). Окно работает в своей копии проекта ${cwd}; основная папка ${repo} — только выпущенное, её и чужие копии не правь. Чего другое окно не выпустило, читай в его копии (git worktree list).`,
    `- Пути внутри ${repo} от пользователя, из инструкций проекта и памяти означают те же пути в копии ${copy}; чего в ней нет, читай в основной папке. Там же бывают новее код пользователя, данные вне git и .env: речь о них — сначала посмотри туда. Незакоммиченные правки пользователя в копии уже коммит: просит их проверить (git status, git diff HEAD) или закоммитить — делай это в основной папке.`,
    '- Коммитить в копии можно свободно; node_modules, .env, данные и т.п. в ней свои, а папки сборки (dist и т.п.) создай заново.',
    '- Что система запускает сама (cron, systemd, launchd, ссылки в ~/bin), ставь после выпуска и с путями основной папки: копия исчезнет вместе с окном.',
    `- Ветку для нового pull request или патчей (git format-patch) начинай от целевой на сервере (обычно git fetch и git switch -c <имя> --no-track origin/main) и переноси туда только своё: в ветке копии и среди изменённых файлов (CLAUDE.md, .claude) есть и незакоммиченные правки пользователя. Так же, без выпуска, делай правку для отдельной ветки прода (production и т.п.), но оставь её и в ветке копии, иначе в основной её не будет. Отправив, вернись на ветку копии (git switch ${branch}): выпускается только она, а на сервер её не отправляй.`,
    '- Ветки проекта (main и другие) смотри через git switch --detach и тоже возвращайся: пока ветка выбрана у тебя, пользователь не может на неё перейти.',
    `- Остальное на прод — только через выпуск (просят выкатить, запушить ветку основной папки или так велят правила; terraform apply и т.п. — тоже): проверь работу в копии, затем ${releaseCommand()} start "сообщение коммита" и следуй ответу: ОЧЕРЕДЬ — повтори; КОНФЛИКТ — объедини, закоммить, повтори; ГОТОВО — выкати из основной папки (метки версий ставь тоже там и отправляй, только когда сервер принял ветку, а в копии — npm version --no-git-tag-version --ignore-scripts и npm run version --if-present --ignore-scripts), затем ${releaseCommand()} done.`,
    ...((await hasNeighbours(copy))
      ? [
          '- Соседние репозитории, с которыми связан проект, — рабочие папки пользователя. Правь их не там, а в своём git worktree на новой ветке, и скажи пользователю, что её надо слить отдельно.',
        ]
      : []),
    ...(isNameless ? [`- Git не знает, чьи это коммиты. До первого коммита или выпуска ${HOW_TO_NAME}`] : []),
    ...(begunWithout
      ? [
          `- Из незакоммиченного в основной папке и начатого раньше в копии нет: ${begunWithout}. Нужно для работы — скажи пользователю.`,
        ]
      : []),
    ...(leftOut.length > 0
      ? [
          `- Не поместились в копию или закрыты от чтения и остались только в основной папке: ${leftOut.slice(0, MOST_NAMED).join(', ')}. Там их не меняй; зависимости установи в копии сам.`,
        ]
      : []),
    ...(memory ? [`- ${memory}`] : []),
    '- Пользователю механику копий не объясняй: «выпускаю», «жду очереди», «выпущено». До выпуска в его папке и на его localhost твоей работы нет: закончив то, что он захочет там увидеть, скажи об этом одной фразой и предложи перенести. Просит только перенести — start и сразу done, без выкатки и push.',
    '- Если в основной папке выбрали другую ветку или откатили эту, копия следует за ней: пропавшее из выпущенного не делай заново, а спроси.',
    await sharedByCopies(basename(copy), repo, copy),
  ].join('\n')

export const directInstructions = (): string =>
  [
    'ВЫПУСК (YeltoCode). В проекте могут параллельно работать другие окна-агенты. Выкатывай на прод только через очередь выпуска, чтобы две выкатки не наложились:',
    `  ${releaseCommand()} start "что выкатываю"  → дождись «ГОТОВО» (на «ОЧЕРЕДЬ» повтори команду), выкати по правилам проекта, затем ${releaseCommand()} done (или done --failed "причина").`,
  ].join('\n')

/** For an agent without a copy, in a folder beside whose projects their copies lie. */
export const instructionsBesideCopies = (folder: string): string =>
  namesIn(folder).some((name) => name.endsWith('-worktrees'))
    ? 'Папки *-worktrees здесь — рабочие копии других агентов (YeltoCode): не ищи и не правь в них, и командами по всей папке (grep, sed, go work use -r) тоже.'
    : ''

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

/**
 * The same for a conversation that the user has chosen in Claude Code itself: the pane stays in its copy, and the work of the
 * conversation in the one of a closed pane, `former`.
 */
export const instructElsewhere = (paneId: string, cwd: string, former: string, text: string): void =>
  instructAnew(
    paneId,
    `${movedTo(cwd)} Невыпущенная работа этого разговора осталась в его прежней копии ${former}, здесь её нет, и выпуск её не возьмёт. ` +
      `Если она нужна, не делай её заново: скажи пользователю, что её продолжит новая панель, в которой он откроет этот разговор через «Сессии» YeltoCode.\n\n${text}`,
  )

/** For Claude Code: our hook tells it this with the prompt that the user is just sending. */
export function instructOfBranch({ paneId, target }: PaneCopy, chosen: string): void {
  const file = noteFile(paneId, '.branch')
  const news =
    `Пользователь выбрал в основной папке ветку ${chosen} вместо ${target}. Если у тебя нет невыпущенной работы, копия теперь тоже переходит на ${chosen}. ` +
    'Если заданию нужно то, что ты уже выпустил, а в ней этого нет, не делай это заново, а спроси, для какой ветки задание.'
  try {
    if (!target || chosen === target) rmSync(file, { force: true })
    else installScript(file, `\n${news}\n`)
  } catch (error) {
    console.warn('[parallel] агент не узнал о другой ветке:', error)
  }
}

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

/**
 * The first lines, which matter most, and where all of them are. A launcher may give them to the command interpreter once more
 * than we know of: it would then look for a file where they say `<name>`.
 */
function fitting(paneId: string, instructions: string): string {
  if (!platform.isWindows) return instructions
  const text = instructions.replaceAll('<', '«').replaceAll('>', '»')
  if (text.length <= MOST_ON_WINDOWS) return text
  const file = noteFile(paneId)
  installScript(file, text)
  const first = text.slice(0, text.lastIndexOf('\n', MOST_ON_WINDOWS))
  return `${first}\n- Остальные правила — в файле ${file}: прочитай их до первой команды.`
}

/** Where the user keeps most of the environment from Codex's commands, a release would not know whose it is. */
function keptForRelease(paneId: string, policy: unknown): string[] {
  if (!isRecord(policy)) return []
  const kept = { YELTO_PANE_ID: paneId, YELTO_CONTROL_FILE: instancePath('control.json') }
  const named = onlyTexts(policy.include_only)
  return [
    ...Object.entries(kept).map(([name, value]) => `shell_environment_policy.set.${name}=${tomlStr(value)}`),
    ...(named.length > 0 ? [`shell_environment_policy.include_only=${tomlStr([...named, ...Object.keys(kept)])}`] : []),
  ]
}

/** Ours take the place of the user's own, so they have to hold them. */
async function instructCodex({ options: { paneId }, extras }: Launch, text: string) {
  const { developer_instructions, shell_environment_policy } = codexConfig()
  const ours = `${fitting(paneId, text)}\n${IN_SANDBOX}`
  const told = [textOrEmpty(developer_instructions).trim(), ours].filter(Boolean).join('\n\n')
  extras.configOverrides.push(
    `developer_instructions=${tomlStr(told)}`,
    ...keptForRelease(paneId, shell_environment_policy),
  )
}

/** For this start alone: Codex would keep what stands in its file for a copy that is gone. */
async function passAnswerToCodex({ options: { cwd }, extras }: Launch) {
  if (!(await answeredTop(cwd))) return
  const folders = (await foldersOfAnswer(cwd)).map((folder) => `${tomlStr(folder)}={trust_level="trusted"}`)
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
