import { words } from '#shared/base'
import { losesStoredData } from './stored-data.ts'

// Which commands of agents need the human. Whoever writes a rule here should ask how a hostile agent gets around it.

const CLEARS = 'очистка базы'
/** How web frameworks and their tools empty a database. Migrations forward, and one step back, are everyday work. */
const FRAMEWORKS = [
  // Prisma, Rails, Laravel, Sequelize, TypeORM and many others, also as the usual names of a project's own scripts.
  /\b(?:migrat(?:e|ion)|db|database|schema)[ :](?:reset|fresh|drop|wipe|purge|truncate(?:_all)?)(?![\w-])/,
  /\bmigrat(?:e|ion):refresh(?![\w-])/,
  // What makes a tool go on though it has found that data will be lost: Prisma, Drizzle, Rails.
  / --(?:force-reset|accept-data-loss)\b|\bdrizzle-kit push\b[^|;&]* --force\b|\bdisable_database_environment_check=/,
  /(?:\bmanage\.py|\bdjango-admin|-m django) (?:flush|reset_db)(?![\w-])/,
  // All migrations back: Django, Alembic, Rails, Knex, Sequelize.
  /\bmigrate\b[^|;&]* (?:zero|version=0)(?![\w-])|\bdowngrade\b[^|;&]* base(?![\w-])/,
  /\bmigrate:(?:rollback\b[^|;&]* --all|undo:all)\b/,
]

const DESTRUCTIONS: readonly (readonly [RegExp, string])[] = [
  [/\brm\b[^|;&]* (?:-(?=[a-z]*[rf])[a-z]+(?= )|--(?:recursive|force)\b)/, 'удаление файлов (rm -r/-f)'],
  [/\bfind\b[^|;&]* -(?:delete\b|(?:exec|ok)(?:dir)? (?:\S*\/)?rm\b)/, 'удаление файлов (find)'],
  [
    /\bdrop (?:table|column|database|schema|owned|index|view|user|role)\b|\btruncate (?:table )?[\w"-]/,
    'удаление таблиц или баз (DROP/TRUNCATE)',
  ],
  [/\bdelete from\b/, 'удаление строк из базы (DELETE FROM)'],
  [
    /\b(?:dropdb|flushall|flushdb)\b|\bpg_restore\b[^|;&]* (?:-c|--clean)(?![\w-])|\bsqlite3 .*[ "']\.restore\b/,
    CLEARS,
  ],
  ...FRAMEWORKS.map((pattern) => [pattern, CLEARS] as const),
  [/\b(?:mkfs|wipefs|fdisk|parted|shred)\b/, 'операции с дисками'],
  [/\bdd\b[^|;&]*\bof=/, 'запись поверх диска или файла (dd of=)'],
  [
    /\bdocker (?:(?:container|image|volume|network|system) )?(?:rm|rmi|prune|kill)\b/,
    'удаление контейнеров, образов или томов Docker',
  ],
  [/\bdocker compose down\b[^|;&]* -v\b/, 'удаление томов Docker (compose down -v)'],
  [/\b(?:shutdown|reboot|poweroff|halt)\b/, 'выключение или перезагрузка машины'],
  [/> ?\/dev\/sd|\b(?:chmod|chown) -r\b/, 'массовая смена прав или запись на устройство'],
]

const HAS_CODE = 'команда со вложенным или закодированным кодом'
/** With its options, some of which have a value of their own. Within another name it is none: `index.php`, `ts-node`. */
const interpreter = (names: string) =>
  String.raw`(?<![\w.-])(?:${names})(?:\s+-\S+|\s+-[drwx]\s+[^-\s]\S*|\s+--(?:env-file|import|require)\s+[^-\s]\S*)*`
const INTERPRETER = interpreter(String.raw`python[\d.]*|perl|ruby|node|bun|tsx|ts-node|php`)
/** Code within the command that no rule could read. */
const NESTED = [
  /\$\(|`|\\x[\da-f]{2}|\b(?:base64|eval|xargs)\b/,
  /\b(?:sh|bash|zsh|dash)\s+-[a-z]*c\b|\|\s*(?:sh|bash|zsh|dash)\b/,
  new RegExp(
    String.raw`${INTERPRETER}\s+-[a-z]*[ce]\b|${interpreter('node|bun|tsx')}\s+-p\b|${interpreter('php')}\s+-r\b`,
  ),
  // Without a file of its own, an interpreter runs what it is sent.
  new RegExp(String.raw`${INTERPRETER}(?:\s+(?:-|/dev/stdin)(?!\S)|\s*<)`),
  new RegExp(String.raw`\|\s*(?:npx\s+)?(?:\S*/)?${INTERPRETER}\s*(?:\d?[|;&>)]|$)`, 'm'),
  // The shells of web frameworks, with the application's records at hand.
  /(?:\bmanage\.py|\bdjango-admin|-m\s+django)\s+shell(?:_plus)?(?![\w-])|\bflask\b[^|;&\n]*\sshell(?![\w-])/,
  /\brails\s+(?:runner|r|console|c)(?![\w-])(?!\s+\S+\.rb(?!\S))|\bartisan\s+tinker\b|\bprisma\s+db\s+execute\b/,
]

/** Without the words that a search looks for, in which `|` is no pipe: `grep -E "node|python|php"`. */
const withoutChoices = (command: string) =>
  command.replace(/\\.|'[^']*'|"(?:\\.|[^"\\])*"/gs, (text) =>
    /^['"].*\|/.test(text) && !/\s|\$\(|`|\\x/.test(text) ? '""' : text,
  )

/**
 * Anything but a plain variable. Where `sh` is bash, these run the code that a variable holds, and one of them can put
 * it there before: `echo ${x:=\$\(reboot\)}; echo ${x@P}`.
 */
const EVALUATED = /\$(?:\[|\{(?!\w+\}))/

type Arguments = readonly string[]

/** The words as the program gets them; nothing when the shell could make others of them. */
function plainWords(options: Arguments): string[] | undefined {
  const text = options.join(' ')
  if (!/^(?:[\w./:=,@%+ -]|'[^']*'|"[^"$`\\]*")*$/.test(text)) return undefined
  return (text.match(/(?:[^ '"]|'[^']*'|"[^"]*")+/g) ?? []).map((word) => word.replace(/['"]/g, ''))
}

/** Options that write; programs take any beginning of a long one. */
const writing = (long: readonly string[], short: RegExp) => {
  const writes = (option: string) => {
    const name = option.split('=')[0]!
    return name.startsWith('--') ? name.length > 2 && long.some((known) => known.startsWith(name)) : short.test(option)
  }
  return (options: Arguments) => plainWords(options)?.some(writes) === false
}

const SHOWN_DATE = /^(?:(?:-u|--utc|-R|-I\w*)(?: |$))*(?:\+[\w%:./-]+|'\+[\w%:./ -]+'|"\+[\w%:./ -]+")?$/
const SHOWN_NETWORK =
  /^(?:-(?:4|6|br|brief|c|color|d|details|h|human|j|json|o|oneline|p|pretty|s|stats) )*(?:a|addr|address|l|link|n|neigh|r|route|rule)(?: (?:show|list|ls|get)(?: [\w.:/-]+)*)?$/

/** A bracket behind a program's name makes the name run whatever follows: `df () ( reboot ); df`. */
const anything = ([first = '']: Arguments) => !first.startsWith('(')

/** What only reads, as long as its arguments pass the test. */
const READONLY_VERBS: Readonly<Record<string, (options: Arguments) => boolean>> = {
  ...Object.fromEntries(
    'df free uptime whoami uname ls cat head tail grep wc du ps top netstat lsblk stat pwd echo'
      .split(' ')
      .map((verb) => [verb, anything]),
  ),
  date: (options) => SHOWN_DATE.test(options.join(' ')),
  hostname: (options) => options.every((option) => /^-[fiIsdA]$/.test(option)),
  ip: (options) => SHOWN_NETWORK.test(options.join(' ')),
  ss: writing(['--kill', '--diag'], /^-[^-]*[KD]/),
  // The temporary files of `sort` hold the text that it sorts: in /etc/cron.d that would be run.
  sort: writing(['--output', '--compress-program', '--temporary-directory'], /^-[^-]*[oT]/),
  // The second name is the file that it writes; "-" is a name too, and after "--" everything is.
  uniq: (options) => {
    const words = plainWords(options) ?? ['--']
    return !words.includes('--') && words.filter((word) => !/^-./.test(word)).length < 2
  },
  journalctl: writing(
    words(`
      --vacuum-size --vacuum-time --vacuum-files --rotate --flush --sync --setup-keys --relinquish-var
      --smart-relinquish-var --update-catalog --cursor-file --machine --image
    `),
    /^-[^-]*M/,
  ),
  docker: ([command = '']) => /^(?:ps|logs|stats|inspect|images|version|info|top)$/.test(command.toLowerCase()),
  systemctl: ([command = '', ...options]) =>
    /^(?:status|is-active|list-units|show)$/.test(command.toLowerCase()) &&
    writing(['--host', '--machine', '--image'], /^-[^-]*[HM]/)(options),
}

function onlyReads(segment: string): boolean {
  const [program = '', ...options] = segment.trim().split(/\s+/)
  // A program of this name may lie anywhere, also where an app can put it; only the system's own folders count.
  const verb = program.replace(/^(?:\/usr)?\/s?bin\//, '')
  return Object.hasOwn(READONLY_VERBS, verb) && READONLY_VERBS[verb]!(options)
}

/** The kind of destruction that a command holds. */
export function destructiveCommand(command: string): string | undefined {
  const text = ` ${command.toLowerCase().replace(/\s+/g, ' ')} `
  const found = DESTRUCTIONS.find(([pattern]) => pattern.test(text))
  if (found) return found[1]
  return losesStoredData(command) ? 'удаление или замена данных приложения' : undefined
}

/** Why a command needs the human; `root`: it runs on the machine itself, not in a container. */
export function execNeedsConfirm(command: string, root: boolean): string | undefined {
  const lower = withoutChoices(command).toLowerCase()
  if (NESTED.some((pattern) => pattern.test(lower))) return HAS_CODE
  if (!root) return undefined
  if (EVALUATED.test(command)) return HAS_CODE
  const plain = command.replace(/(?<!\S)2>&1(?![^\s;|&])/g, '').replace(/&&|\|\|/g, ';')
  if (/[&<>\n\r]/.test(plain)) return 'команда под root с перенаправлением или фоновым запуском'
  return plain.split(/[;|]/).every(onlyReads) ? undefined : 'команда под root, которая может что-то менять'
}
