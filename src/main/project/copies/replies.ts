// What the release script prints for the agent, with the code that it exits with.
import { join } from 'node:path'
import {
  APART_FROM_MERGE,
  HOW_TO_JOIN_MIGRATIONS,
  HOW_TO_PULL,
  howToJoinDrizzle,
  inShell,
  sayLeftOut,
  shortened,
} from '#main/base/git'
import { projectText } from '#main/base/path-guards'
import { fileFailure } from '#shared/platform'
import { followsOther, howToFreeQueue } from '#shared/project/git'
import { isSecretFile } from '#shared/secrets'
import type { ReleasedContents } from './contents/contents.ts'
import { HOW_TO_NAME, releaseCommand } from './instructions.ts'
import type { Found, PaneCopy } from './pane-copy.ts'
import type { Blocked, OtherBranch, Released } from './release.ts'

const RULES_LENGTH = 4000
const MOST_FILES = 20
/** Most releases are over by then. */
const LONG_RELEASE_MS = 5 * 60_000

export interface ReleaseReply {
  /** 0 done, 1 failed, 2 wrong call, 3 queued, 4 conflict, 5 blocked */
  code: number
  text: string
}

export const reply = (code: number, ...lines: (string | false | undefined)[]): ReleaseReply => ({
  code,
  text: lines.filter(Boolean).join('\n'),
})

const listed = (files: readonly string[]) => files.map((file) => `  ${file}`)

export function ago(since: number): string {
  const minutes = Math.round((Date.now() - since) / 60_000)
  return minutes > 0 ? `${minutes} мин` : 'меньше минуты'
}

/** The project's own words on how it is deployed, as a block of lines; empty when it has none. */
export async function releaseRules(repo: string): Promise<string> {
  for (const name of ['release.md', 'release.txt']) {
    const unread = (error: unknown) => `(не прочитаны: ${fileFailure(error)})`
    const rules = (await projectText(repo, join('.yelto', name)).catch(unread))?.trim()
    if (!rules) continue
    const rest =
      rules.length > RULES_LENGTH
        ? `\n… Это только начало правил. До выкатки прочитай их целиком: ${join(repo, '.yelto', name)}`
        : ''
    return `\nПравила выкатки проекта (.yelto/release.md):\n${rules.slice(0, RULES_LENGTH)}${rest}\n`
  }
  return ''
}

export const queuedReply = (holderTitle: string, since: number, position: number) =>
  reply(
    3,
    `ОЧЕРЕДЬ: сейчас выпускает окно «${holderTitle}» (уже ${ago(since)}). Ты ${position}-й в очереди. Повтори эту же команду — место сохранится.`,
    Date.now() - since > LONG_RELEASE_MS &&
      `Если закончишь, не дождавшись, передай пользователю: выпуск ждёт, пока закончит окно «${holderTitle}», и сам не продолжится — позже попросите о нём снова. ${howToFreeQueue('агент того окна')}`,
  )

export const directReply = (repo: string, rules: string) =>
  reply(
    0,
    `ГОТОВО: очередь выпуска за тобой. Это окно работает прямо в основной папке ${repo}, сливать нечего — выкатывай по правилам проекта.${rules}`,
    `Сразу после выкатки: ${releaseCommand()} done (не получилось: ${releaseCommand()} done --failed "причина").`,
  )

export const failedReply = (reason: string) =>
  reply(
    1,
    `ОШИБКА выпуска: ${shortened(reason)}`,
    'Очередь освобождена. Исправь причину в своей копии и повтори start.',
  )

/** The agent repeats this in a shell, where these characters would run commands. */
const quoted = (text: string) => `"${text.replace(/["$`\\]/g, '')}"`

/** `unmarked`: those of the files that have only the agent's version. `submodules`: how to join those. */
export function conflictReply(
  copy: string,
  files: readonly string[],
  unmarked: readonly string[],
  submodules: string,
  note: string,
) {
  return reply(
    4,
    'КОНФЛИКТ: твоя работа и уже выпущенная работа других окон задели одни и те же места.',
    `Файлы (в твоей копии ${copy}):`,
    ...listed(files),
    unmarked.length > 0 &&
      `Такие файлы git не объединяет, и в копии лежит только твоя версия: ${named(unmarked)}. Возьми версию проекта (git checkout --theirs -- файл) и внеси в неё свои изменения заново, иначе чужие пропадут.`,
    howToJoinDrizzle(files),
    submodules,
    `В слияние возьми только разрешённые конфликты, а ${APART_FROM_MERGE}.`,
    `Объедини обе версии в этих файлах (сохрани и чужие правки, и свои), затем git add + git commit в копии и снова: ${releaseCommand()} start ${quoted(note)}. Очередь пока держится за тобой.`,
  )
}

/** Git takes only one of them at a time. */
const HOW_TO_SHOW = ['--no-skip-worktree', '--no-assume-unchanged']

export const blockedReply = ({ reason, files, overlooked = [] }: Blocked) =>
  reply(
    5,
    `ОСТАНОВЛЕНО: ${reason}`,
    files.length > 0 && 'Файлы:',
    ...listed(files.slice(0, MOST_FILES)),
    files.length > MOST_FILES && `  и ещё ${files.length - MOST_FILES}`,
    overlooked.length > 0 &&
      `Git скрывает от пользователя его правки в ${named(overlooked)}. Там могут быть пароли: коммитить их не предлагай. Пусть он выполнит в основной папке ${HOW_TO_SHOW.map((mark) => `git update-index ${mark} -- ${overlooked.map(quoted).join(' ')}`).join(' и ')}, уберёт эти правки в git stash, а после выпуска вернёт их и скроет снова.`,
    `Твоя работа цела и сохранена в копии. Повтори start позже. Если закончишь раньше, коротко скажи пользователю: выпуск ждёт, пока в основной папке ${files.length > 0 ? `закончат с этими файлами (${overlooked.length > 0 ? '' : 'закоммитят или '}уберут свои правки)` : 'с этим разберутся'}, и сам не продолжится — потом пусть попросит о нём снова.`,
  )

export function otherBranchReply({ wanted, current, isNamed, isThere }: OtherBranch, note: string) {
  const begun = isThere ? `работа начата для ветки ${wanted}` : `ветки ${wanted}, для которой начата работа, больше нет`
  const named = isThere ? `выпуск идёт в ветку ${wanted}` : `ветки ${wanted} в проекте нет`
  return reply(
    5,
    `ОСТАНОВЛЕНО: ${isNamed ? named : begun}, а в основной папке сейчас выбрана ${current}.`,
    'Твоя работа цела и сохранена в копии. Ветку в основной папке сам не переключай. Скажи об этом пользователю и спроси, куда выпускать:',
    isThere && `- в ${wanted}: он выберет её в основной папке, тогда повтори ${isNamed ? 'эту же команду' : 'start'};`,
    `- в ${current}: ${releaseCommand()} start --branch ${inShell(current)} ${quoted(note)} — туда перейдёт только твоя новая работа.`,
  )
}

/** `other`: the copy in which the agent is, of the pane `title`. `own`: the folder of its own; none in the main folder. */
export const elsewhereReply = (other: PaneCopy, title: string, own: string | undefined) =>
  reply(
    5,
    `ОСТАНОВЛЕНО: ты сейчас в ${other.copy}. Это копия окна «${title}», и выпуск твоего окна её не берёт.`,
    `Если ты работал в ней, твоя работа не выпущена. Скажи пользователю, как её выпустить: ${
      other.closedAt
        ? 'закрыть это окно, открыть разговор снова через «Сессии» YeltoCode и попросить там'
        : `попросить об этом окно «${title}»`
    }.`,
    `Если твоя работа в ${own ? `твоей копии ${own}` : 'основной папке'}, перейди туда и повтори эту же команду.`,
  )

const WITHOUT_HOOKS =
  'Хуки Git этого проекта (например, pre-commit) при выпуске не запускались: пользователь не подтвердил доверие к папке. ' +
  'Скажи ему об этом: YeltoCode спросит о доверии, когда он перезапустит это окно.'

const MOST_TOLD = 5

/** The first of them, and how many more there are. */
export const named = (names: readonly string[], separator = ', ') =>
  names.length > MOST_TOLD
    ? `${names.slice(0, MOST_TOLD).join(separator)} и ещё ${names.length - MOST_TOLD}`
    : names.join(separator)

/** Only the pane whose turn it is may change something in the main folder: another one may be deploying from there. */
const sayUndone = (undone: readonly string[]) =>
  `Незакоммиченные правки пользователя выпуск не отменяет: ${named(undone)}. Что ты в них убрал, вернул назад или перенёс, в основной папке осталось как было и после выпуска снова есть в копии. ` +
  'Если пользователь просил об этом, сделай то же прямо в основной папке, но только в этих файлах и только между ответом start «ГОТОВО» и выкаткой. Если он эти правки уже закоммитил, сделай это в копии и повтори start.'

const sayTakenOut = (takenOut: readonly string[]) =>
  `Выпущенное раньше из основной папки убрали, снова оно не выпущено: ${named(takenOut, '; ')}. Если пользователь хочет его вернуть: git cherry-pick в копии и снова start.`

const sayTags = (tags: readonly string[]) =>
  `Метки ${named(tags)} ты поставил в копии, и с ними на сервер ушли бы незакоммиченные правки пользователя. Не отправляй эти метки, а после «ГОТОВО» поставь их заново в основной папке на те же коммиты (git tag -f).`

const sayMigrations = (folders: readonly string[]) =>
  `И ты, и другие добавили миграции в ${named(folders)}. Если они продолжают одну и ту же или номера чужих не меньше твоих, обновление базы остановится с ошибкой или пропустит твои: до выкатки объедини их в своей копии (${HOW_TO_JOIN_MIGRATIONS}), закоммить и повтори start.`

const sayRemoved = ({ paths, keptIn }: NonNullable<Found['removed']>) =>
  `Твоя работа удалила или переименовала файлы, в которых у пользователя были незакоммиченные правки: ${named(paths)}. У переименованных они теперь в её коммитах. Прежние версии всех этих файлов лежат в ${keptIn}. Скажи ему об этом.`

/** For a release that has not come through. The next one takes the copy for checked as it is then. */
export const withFound = (
  { code, text }: ReleaseReply,
  { undone = [], takenOut = [], tags = [], migrations = [], removed, differs }: Partial<Found> = {},
): ReleaseReply =>
  reply(
    code,
    text,
    takenOut.length > 0 && sayTakenOut(takenOut),
    undone.length > 0 && sayUndone(undone),
    tags.length > 0 && sayTags(tags),
    migrations.length > 0 && sayMigrations(migrations),
    removed && sayRemoved(removed),
    differs &&
      'В твоей копии теперь и чужие изменения: перед следующим start прогони в ней проверки проекта (типы, тесты).',
  )

/** What makes the main folder differ from the copy in which the agent has checked its work. */
function differences(repo: string, released: Released, contents: ReleasedContents, failure: string): string[] {
  const { left, submodules, undone } = released
  const { unversioned, settingsInTheWay, settingsKept, packages, environments, sources } = contents
  const { repositories, unseen, worktrees, staying } = contents
  const databases = [...new Set([...released.databases, ...contents.databases])]
  const suspected = staying.filter(isSecretFile)
  const others = staying.filter((path) => !isSecretFile(path))
  const installed = packages.map(({ folder, packages }) => `${folder}: ${named(packages)}`)
  const lines: [left: string | readonly unknown[], text: string][] = [
    [undone, sayUndone(undone)],
    [failure, `Файлы вне git (например, .env) не перенесены: ${failure.slice(0, 300)}`],
    [
      left,
      `В коммит не вошло и осталось в твоей копии: ${sayLeftOut(left)}. Если что-то из этого нужно проекту и это не секрет, закоммить сам и повтори start.`,
    ],
    [
      databases,
      `Базы данных в основной папке остались прежними, с записями пользователя: ${named(databases)}. Не заменяй их своими. Если твоей работе нужны в них новые таблицы или столбцы, скажи ему, как применить миграции. Если он просил сами записи, спроси, внести ли их в его базу.`,
    ],
    [
      submodules.loose,
      `Незакоммиченные правки и новые файлы внутри подмодулей не выпущены: ${named(submodules.loose)}. Если это твоя работа, а не сборка, закоммить её там и повтори start.`,
    ],
    [
      submodules.behind,
      `Подмодули основной папки отстали от проекта: ${named(submodules.behind)}. Перед сборкой обнови их там: git submodule update --recursive -- ${submodules.behind.map(quoted).join(' ')}`,
    ],
    [
      submodules.own,
      `С этими подмодулями основной папки работает пользователь: ${named(submodules.own)}. В сборку пойдёт то, что у него там сейчас, а не записанное в проекте. Ничего там не меняй и git submodule update для них не запускай: он убрал бы его работу. Если сборке нужно записанное, сначала спроси его.`,
    ],
    [
      submodules.merges,
      `Того, что в этих подмодулях записано в проекте, у пользователя нет, и его следующий git commit -a уберёт это из проекта. Передай ему команду, которая это объединит: ${submodules.merges.join('; ')}`,
    ],
    [
      packages,
      `Этих пакетов в основной папке ещё нет, установи там зависимости до сборки, а если только переносишь, до done (${installed.join('; ')}).`,
    ],
    [
      environments,
      `Terraform в основной папке настроен на другое окружение (${named(environments, '; ')}). До apply спроси пользователя, куда применять, и задай это явно, не меняя его выбор: TF_WORKSPACE или init с нужным backend-config и своим TF_DATA_DIR вне проекта. План построй заново.`,
    ],
    [
      unversioned,
      `Локальные файлы перенесены в основную папку, но в git их нет, их имена похожи на секреты: ${named(unversioned)}. Если проект собирают из git и секретов в них нет, закоммить их в копии (git add -f) и повтори start.`,
    ],
    [
      settingsInTheWay,
      `Локальные файлы, которые изменил и пользователь или которые у него не читаются как UTF-8, остались у него прежними: ${named(settingsInTheWay)}. Скажи ему, что в них нужно добавить.`,
    ],
    [
      settingsKept,
      `Значения, которые у пользователя уже были, остались прежними: ${named(settingsKept)}. Если он просил их сменить или в файле не хватает новых, впиши их в файл основной папки сам.`,
    ],
    [
      sources,
      `Новые исходники не выпущены, git игнорирует их из-за имени папки: ${named(sources)}. Если они нужны проекту, закоммить их сам (git add -f, затем git commit) и повтори start.`,
    ],
    [
      repositories,
      `Работа в отдельных репозиториях внутри проекта осталась только в твоей копии: ${named(repositories)}. Закоммить её там, передай новой веткой в такой же репозиторий основной папки (git push ${quoted(join(repo, repositories[0] ?? ''))} HEAD:refs/heads/<имя>) и скажи пользователю, что эту ветку надо слить.`,
    ],
    [
      unseen,
      `Эти файлы лежат там, где у проекта отдельный репозиторий, а в твоей копии пустая папка, поэтому git их не видит, и они не выпущены: ${named(unseen)}. Склонируй этот репозиторий из основной папки во временную, перенеси файлы туда, проверь, закоммить и передай новой веткой (git push origin HEAD:refs/heads/<имя>). Скажи пользователю, что эту ветку надо слить.`,
    ],
    [
      worktrees,
      `Работа из других твоих git worktree не выпущена: ${named(worktrees.map(({ path, branch }) => `${path} (ветка ${branch})`))}. Если просили выпустить её, закоммить её там, затем перенеси в ветку своей копии (в папке копии: git ${worktrees[0]?.step}) и снова start.`,
    ],
    [
      suspected,
      `По имени похоже на секреты, поэтому не закоммичено и осталось только в твоей копии: ${named(suspected)}. Если это не секрет и нужно проекту, закоммить сам (git add -f) и повтори start. Если нужен сам секрет, а в основной папке его нет, скопируй туда этот же файл, а не создавай новый.`,
    ],
    [
      others,
      `Вне git и осталось только в твоей копии: ${named(others)}. Если это нужно сборке, создай его заново в основной папке.`,
    ],
  ]
  return lines.flatMap(([left, text]) => (left.length > 0 ? [text] : []))
}

function whatToCheck({ incoming, differs, edits }: Released, isNamed: boolean): string {
  if (incoming.length > 0) {
    return 'В основной папке теперь и чужие выпуски: проверки проекта (типы, тесты) прогони перед выкаткой.'
  }
  if (differs) {
    return 'Код основной папки отличается от того, что был в копии: проверки проекта (типы, тесты) прогони перед выкаткой.'
  }
  // With edits there may be a question to the user first.
  const next = edits.length > 0 ? '' : ' — сразу сборка и выкатка'
  const same = `ровно то, что ты проверил в копии: проверки, уже пройденные в копии (типы, тесты), не повторяй${next}. Но если прежний start просил их прогнать, а ты этого ещё не сделал, сначала прогони.`
  return isNamed ? `Кроме названного выше, в основной папке ${same}` : `В основной папке ${same}`
}

const NOTHING: ReleasedContents = {
  settings: [],
  unversioned: [],
  settingsInTheWay: [],
  settingsKept: [],
  packages: [],
  environments: [],
  sources: [],
  databases: [],
  repositories: [],
  unseen: [],
  worktrees: [],
  staying: [],
}

const aboutPush = (target: string, upstream: string) =>
  followsOther(target, upstream)
    ? `Ветка ${target} связана с ${upstream}: туда её работу отправляй, только если так велят правила проекта. Иначе push под её именем: git push -u origin HEAD.`
    : `Если push отклонён, потому что на сервере есть новое: git fetch и git merge ${inShell(upstream)} в своей копии, затем снова start. Но если после fetch git merge-base --fork-point ${inShell(upstream)} называет другой коммит, чем git merge-base ${inShell(upstream)} HEAD, ветку там переписали, и слияние вернёт удалённое: вместо него попроси пользователя выполнить в основной папке ${HOW_TO_PULL}. Слияния git при этом сделает заново: проверь, не пропало ли в них что-то. Если там принимают только pull request: открой его из копии с одними своими коммитами, ветку в основной папке не меняй и скажи пользователю, что в его ${target} они уже есть.`

/** `contents`: what came of the files that git ignores, or why nothing did. */
export function releasedReply(
  repo: string,
  released: Released & { isNameless: boolean },
  contents: ReleasedContents | string,
  rules: string,
) {
  const [beside, failure] = typeof contents === 'string' ? [NOTHING, contents] : [contents, '']
  const { commit, target, upstream, otherBranch, unreleasedBranch, incoming, fresh, withoutHooks, removed } = released
  const { takenOut, taken, undone, edits, unsent, goneUpstream, submodules, tags = [], migrations = [] } = released
  const cmd = releaseCommand()
  const differing = differences(repo, released, beside, failure)
  const { repositories, unseen, worktrees, unversioned } = beside
  const carried = beside.settings.filter((path) => !unversioned.includes(path))
  const missing = [takenOut, undone, submodules.loose, repositories, unseen, worktrees].flat()
  return reply(
    0,
    fresh
      ? `ГОТОВО: твоя работа в основной папке ${repo} (ветка ${target}, ${commit.slice(0, 8)}).`
      : missing.length > 0 || unreleasedBranch
        ? 'ГОТОВО: новых изменений нет.'
        : `ГОТОВО: новых изменений нет — твоя работа уже в основной папке ${repo} (ветка ${target}).`,
    unreleasedBranch &&
      `Работы из ветки ${unreleasedBranch} в основной папке нет. Если просили выпустить её: git merge ${inShell(unreleasedBranch)} в копии и снова start.`,
    takenOut.length > 0 && sayTakenOut(takenOut),
    otherBranch && `Копия снова на своей ветке, а ветка ${otherBranch} осталась такой, какой ты её оставил.`,
    fresh && withoutHooks && WITHOUT_HOOKS,
    fresh &&
      released.isNameless &&
      `Git не знает имени пользователя, поэтому в истории проекта эта работа записана не на него. Скажи ему об этом до push и ${HOW_TO_NAME}`,
    carried.length > 0 && `Локальные файлы перенесены в основную папку: ${named(carried)}.`,
    ...differing,
    taken.length > 0 &&
      `Твоя работа продолжает правки, которые пользователь не закоммитил; теперь они в её коммитах: ${named(taken)}. Скажи ему об этом.`,
    removed && sayRemoved(removed),
    edits.length > 0 &&
      `В основной папке есть незакоммиченные правки пользователя, в сборку попадут и они: ${named(edits)}. Без его согласия их не коммить. В push их не будет: если твоя работа на них опирается (функция, импорт) или вы оба ставили пакеты, до push один раз спроси его, закоммитить ли их там. Если выкатка берёт файлы этой папки (npm publish, rsync), тоже сначала спроси.`,
    tags.length > 0 && sayTags(tags),
    incoming.length > 0 &&
      `Вместе с твоей работой в копию пришли выпуски других окон (${incoming.length}): ${incoming.slice(0, MOST_TOLD).join('; ')}. Сборка/тесты при выкатке проверят и их.`,
    migrations.length > 0 && sayMigrations(migrations),
    unsent.length > 0 &&
      `Выкатка возьмёт и прежние коммиты ветки ${target}, которых ещё нет в ${upstream}: ${named(unsent, '; ')}. Если среди них есть чужие и ещё не выкаченные, скажи о них пользователю до выкатки, а если он просил выкатить лишь твою работу, сначала спроси его.`,
    'Очередь выпуска за тобой — никто другой сейчас не выкатывает.',
    `Если до выкатки нужен ответ пользователя, на это время освободи её для других окон: ${cmd} done --failed "жду ответа". Получив ответ, снова start.`,
    `1) Выкати на прод ИЗ ОСНОВНОЙ ПАПКИ ${repo} по правилам проекта (сборка, деплой, push). Ничего там не правь: если сборка упала — чини в своей копии и снова start.${rules}`,
    `   ${whatToCheck(released, differing.length > 0)}`,
    '   Если из основной папки запущен dev-сервер, сборка в ней может его сломать: для одной проверки собирай в копии, а после сборки для выкатки скажи пользователю его перезапустить.',
    upstream && `   ${aboutPush(target, upstream)}`,
    goneUpstream &&
      `   Ветки ${goneUpstream} на сервере больше нет: её удалили или переименовали. Не создавай её там снова, а спроси пользователя, куда отправлять ${target}.`,
    '   Если у проекта нет отдельной выкатки (и push не просили) или пользователь просил только перенести работу в его папку — пропусти этот шаг.',
    `2) Сразу после выкатки: ${cmd} done   (не получилось: ${cmd} done --failed "причина")`,
  )
}

export const notReleasedReply = () =>
  reply(
    1,
    'НЕ ВЫПУЩЕНО: последний start не закончился на «ГОТОВО», работа осталась в твоей копии. Очередь свободна. Сделай, что сказал start, и повтори его.',
  )

/** `left`: what is still only in the pane's copy; empty when nothing is. */
export function doneReply(held: boolean, failed: boolean, left: string) {
  const more = left && `Но в твоей копии ещё не выпущено: ${left}. Если это нужно проекту, повтори start.`
  if (!held) return reply(0, 'Очередь выпуска уже свободна (не была за этим окном). Отметка сделана.', more)
  if (failed)
    return reply(0, 'Очередь выпуска освобождена. Выкатка отмечена как неудачная — скажи пользователю причину.')
  return reply(0, 'ВЫПУЩЕНО. Очередь выпуска освобождена.', more)
}
