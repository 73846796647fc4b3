import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import type { Readable } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAwake } from '#main/base/timing'
import { platform, retry, shellWord } from '#shared/platform'
import { outputText } from '#shared/programs/terminals'

/**
 * First on every command line. A repository can name any program as its file monitor, and git would run it. And a folder
 * of a cloned project may be a bare repository itself, with settings and hooks of the stranger who made it.
 */
export const GIT_SAFE_ARGS: readonly string[] = [
  'core.fsmonitor=false',
  'safe.bareRepository=explicit',
  // Users set others for an old terminal. Our texts are UTF-8 both ways.
  'i18n.commitEncoding=UTF-8',
  'i18n.logOutputEncoding=UTF-8',
  // Trust in a copy goes by the full path that git writes into it.
  'worktree.useRelativePaths=false',
  // Else Windows' git passes over paths of more than 260 characters, and a copy's are longer than the main folder's.
  'core.longpaths=true',
  // Else a power cut leaves empty objects and references in the user's repository, and he can neither pull nor commit.
  'core.fsync=committed',
  // In a batch, which is for many files (`batchIn`), a commit may be made whose folders were never saved.
  'core.fsyncMethod=fsync',
].flatMap((setting) => ['-c', setting])

/**
 * Searches texts. Git takes each file whole into memory, however large, unless its attributes name a driver for binary files:
 * those that git-lfs keeps all have its driver.
 */
export const TEXT_GREP: readonly string[] = ['-c', 'diff.lfs.binary=true', 'grep', '-I']

const GIT_TIMEOUT = 60_000
/** Hooks may build and test the whole project. */
const LONG_GIT_TIMEOUT = 600_000
/** What a hook leaves running in the background holds git's pipes; its last words are waited for this long. */
const HOOK_PIPES_MS = 2000
/** For a git that was asked to end: it removes its locks first. */
const UNLOCK_MS = 1000
const OUTPUT_LIMIT = 16 * 1024 * 1024
const SHOWN_ROOT = 300
export const TIMED_OUT = 'Git не уложился во время; процесс и его хуки остановлены.'
const TOO_MUCH = 'Git вывел больше 16 МБ; процесс остановлен.'

/**
 * Messages that can be recognised, no questions, and no lock that an agent's own git could stumble over. In the plain C
 * locale a search and the project's hooks would know Latin letters only.
 */
export const GIT_ENV = {
  LC_ALL: platform.isMac ? 'en_US.UTF-8' : 'C.UTF-8',
  LANGUAGE: '',
  GIT_TERMINAL_PROMPT: '0',
  GIT_OPTIONAL_LOCKS: '0',
}

export interface GitOptions {
  /** for commands that run hooks or write a whole tree, and whose output is only a message */
  long?: boolean
  timeoutMs?: number
  /** The credential manager opens no window. */
  noPrompt?: boolean
  input?: string | Buffer
  outputLimit?: number
  /** Takes the output as it comes, however much that is. */
  onOutput?(chunk: Buffer): void
  env?: Readonly<Record<string, string>>
}

/** Environment variables that keep git from what a repository says. */
export type GitGuard = Readonly<Record<string, string>>

export class GitError extends Error {
  constructor(
    message: string,
    readonly stderr: string,
  ) {
    super(message)
  }
}

/** A git that was killed leaves its lock behind, and nobody can tell that from one that is still at work. */
const LOCKED = /Unable to create '(.+\.lock)': File exists/

/** Another git is at work there, such as the user's own or his editor's. This one has changed nothing. */
export const isGitLocked = (error: unknown): boolean => error instanceof GitError && LOCKED.test(error.stderr)

const NEEDS_TRUST =
  'Git не обойдётся здесь без программ, которые называет .git проекта: сначала подтвердите доверие к папке. ' +
  'YeltoCode спросит о нём, когда вы откроете в ней чат или окно агента.'

/** What git says when it would have needed a program that the guard keeps from it, and which setting that is. */
const MISSED: readonly (readonly [said: RegExp, setting: string])[] = [
  [/^error: external filter 'false' failed|^fatal: transport '[^']*' not allowed/m, ''],
  [/failed to sign the data/, "'gpg."],
  [/Could not read from remote repository/, "'core.sshcommand="],
]

const isForGuard = (said: string, { GIT_CONFIG_PARAMETERS = '' }: GitGuard) =>
  MISSED.some(([words, setting]) => words.test(said) && GIT_CONFIG_PARAMETERS.includes(setting))

/** Git opens no repository of another user, and names the command that allows it. */
const OF_ANOTHER_USER =
  /^fatal: (?:detected dubious ownership in|unsafe) repository.*?(git config --global --add safe\.directory (?:'(?:[^']|'\\[!']')*'|\S+))/ms
const ANOTHER_USER =
  'Папка принадлежит другому пользователю, и git её не открывает. Если доверяете ей, выполните в терминале:'

export const isOfAnotherUser = (said: string): boolean => OF_ANOTHER_USER.test(said)

/** After one "sudo git pull" its user can't save a thing in the repository any more. The path is that of `.git`. */
const OF_ROOT =
  /^(?:error: insufficient permission for adding an object to repository database (?<store>.*)\/objects$|(?:error|fatal): .*(?:unable to (?:append to|create|write file)|cannot open) '?(?<folder>(?:\/[^'\n]*?)?\.git)\/[^'\n]*'?: Permission denied)/im
const PARTLY_OF_ROOT =
  'В папке .git есть файлы другого пользователя, и git не может в неё писать. Так бывает после git с sudo. ' +
  'Выполните в терминале в папке проекта и повторите: sudo chown -R "$(id -un)"'

/** Docker's containers leave folders of root in the project. */
const UNWRITABLE = /^error: unable to (?:create file (?<made>.+)|unlink old '(?<file>.+)'): Permission denied$/m

/** In a batch git goes on without what it can't save, and ends as if all were well. */
const UNSAVED = /^error: unable to write file .*\bobjects\/[0-9a-f]{2}\/[0-9a-f]{38}/m

const NO_AUTHOR = /^(?:Author|Committer) identity unknown|^fatal: (?:empty ident name|unable to auto-detect email)/m

export const lacksAuthor = (error: unknown): boolean => error instanceof GitError && NO_AUTHOR.test(error.stderr)

/** What git says most often, in words for the user. The first that fits counts. */
const SAYINGS: readonly (readonly [said: RegExp, inWords: string])[] = [
  [/^fatal: not a git repository/m, 'Папка не является git-репозиторием.'],
  // Of a server's disk each line says "remote:" first.
  [/^(?:error|fatal): .*No space left on device/m, 'На диске нет места. Освободите его и повторите.'],
  [/^error: unknown option `/m, 'Git на этом компьютере слишком старый. Обновите его до версии 2.30 или новее.'],
  [/^fatal: ref HEAD is not a symbolic ref/m, 'В репозитории не выбрана ветка (detached HEAD).'],
  [
    NO_AUTHOR,
    'Git не знает, от чьего имени коммит. Выполните в терминале и повторите: ' +
      'git config --global user.name "Ваше имя" и git config --global user.email "ваша@почта"',
  ],
  [
    /failed to sign the data|No private key found for |^error: Load key |Couldn't load public key/m,
    'Коммит не удалось подписать: ключ недоступен. Его должен разблокировать пользователь (gpg-agent или ssh-agent).',
  ],
  [
    /^fatal: either user\.signingkey or gpg\.ssh\.defaultKeyCommand/m,
    'Коммиты нужно подписывать, но ключ не указан: задайте user.signingkey в настройках git.',
  ],
  [
    /^fatal: Exiting because of an unresolved conflict/m,
    'Сначала разрешите конфликты: уберите из файлов метки <<<<<<< и >>>>>>> и добавьте файлы в индекс.',
  ],
  [
    /^remote:.*(?:Changes must be made through a pull request|not allowed to push code to protected branches)|\(TF402455: /m,
    'Сервер принимает в эту ветку только pull request. Отправьте коммиты под другим именем ' +
      '(git push origin HEAD:refs/heads/ИМЯ) и откройте его.',
  ],
  [
    /^(?:remote: )?(?:ERROR: )?(?:Permission to \S+ denied to|Write access to repository not granted|You are not allowed to push code to this project)/m,
    'Сервер не разрешил отправить коммиты в этот репозиторий. Если он ваш, git вошёл под другой учётной записью или с ' +
      'токеном без права записи. Если чужой, попросите доступ у владельца или сделайте на сайте fork и отправьте их туда.',
  ],
  [
    /^fatal: could not read (?:Username|Password) for|^fatal: Authentication failed/m,
    'Сервер не принял вход: git не знает пароля или токена для этого адреса. Выполните в терминале git push: там git их ' +
      'спросит (на GitHub вместо пароля нужен токен).',
  ],
  [
    /Permission denied \(publickey/,
    'Сервер не принял ваш SSH-ключ. Если ключ защищён паролем, выполните в терминале git push: там ssh его спросит.',
  ],
  [
    /Too many authentication failures/,
    'Ssh предложил серверу слишком много ключей, и тот прервал вход. Назовите нужный ключ для этого сервера в ~/.ssh/config ' +
      '(IdentityFile и IdentitiesOnly yes).',
  ],
  [
    /^Host key verification failed/m,
    'Ssh не доверяет ключу сервера: сервер новый для этого компьютера, или его ключ изменился. ' +
      'Выполните в терминале git fetch: там ssh покажет ключ и скажет, что делать.',
  ],
  [
    /^fatal: unable to access .*(?:Could ?n[o']t (?:resolve|connect)|Failed to connect)|^ssh: (?:connect to host|Could not resolve)/m,
    'Нет связи с сервером репозитория. Проверьте сеть и адрес (git remote -v).',
  ],
]

/** So iCloud and others name the copies that they leave of files in .git. No reference has a blank in its name. */
const DOUBLED_REFERENCE = /^fatal: bad object (?:refs\/)?(.* .*)$/m

/** All else stays as git says it. */
export function inWords(said: string): string {
  const known = SAYINGS.find(([pattern]) => pattern.test(said))?.[1]
  if (known) return known
  const allow = OF_ANOTHER_USER.exec(said)?.[1]
  if (allow) return `${ANOTHER_USER} ${allow}`
  const { store, folder = store } = OF_ROOT.exec(said)?.groups ?? {}
  if (folder && !platform.isWindows) return `${PARTLY_OF_ROOT} ${shellWord(folder)}`
  const { made, file = made } = UNWRITABLE.exec(said)?.groups ?? {}
  if (file && !platform.isWindows) {
    return `Нет прав на запись: ${file}. Так бывает в папках, которые создал Docker или команда с sudo.`
  }
  const doubled = DOUBLED_REFERENCE.exec(said)?.[1]
  if (doubled) return `Облачный диск оставил в папке .git/refs лишний файл «${doubled}». Удалите его и повторите.`
  const lock = LOCKED.exec(said)?.[1]
  return lock ? `Git занят или был прерван. Если он сейчас нигде не работает, удалите файл ${lock} и повторите.` : said
}

/**
 * What stands before the "@" of an address: any part of it may be a token. Git hides it in some messages only. A slash in a
 * password, with which no address works, doesn't end it; behind a host's port it does.
 */
const LOGIN = /(?<=:\/\/)(?:[^\s/]+|[^\s/:@[]*:(?!\d*(?:[/'"\s]|$))\S{1,1000}?)@(?=[^\s/@:'"]+(?:[/:'"\s]|$))/g

const NOT_INSTALLED = 'Git не установлен. Как его поставить, сказано в настройках, раздел «О программе».'

let program: string | undefined

/** Always an absolute path: a bare name could be found in the project's own folder. */
export function gitBin(): string {
  if (program && existsSync(program)) return program
  const found = platform.findExecutable('git', process.env)
  program = found && isAbsolute(found) ? found : undefined
  if (!program) throw Object.assign(new Error(NOT_INSTALLED), { code: 'ENOENT' })
  return program
}

function collect(stream: Readable, limit: number, onTooMuch: () => void): () => Buffer {
  const chunks: Buffer[] = []
  let size = 0
  stream.on('data', (chunk: Buffer) => {
    size += chunk.length
    if (size > limit) onTooMuch()
    else chunks.push(chunk)
  })
  return () => Buffer.concat(chunks)
}

/** Not for an empty path: git would work in the application's own folder. */
export const isFolder = (path: string): boolean => path !== '' && existsSync(`${path}/.`)

/** The system has no room for another program at the moment. Taken for git's answer, that would say "there is no such thing". */
const NO_ROOM = { codes: ['EMFILE', 'ENFILE', 'EAGAIN', 'ENOMEM'], waitsMs: [50, 100, 200, 400, 800] }

/** Without a thread for it, this process starts git itself. */
let starter = runHere

export const startGitBy = (other: typeof runHere): void => {
  starter = other
}

/** Rejects unless git ends with 0. */
export const spawnGit = (...run: Parameters<typeof runOnce>): Promise<Buffer> => starter(...run)

export function runHere(...run: Parameters<typeof runOnce>): Promise<Buffer> {
  return retry(NO_ROOM, () => runOnce(...run))
}

function runOnce(root: string, args: readonly string[], options: GitOptions = {}, guard?: GitGuard): Promise<Buffer> {
  const { long, noPrompt, input, outputLimit = OUTPUT_LIMIT, onOutput } = options
  const { timeoutMs = long ? LONG_GIT_TIMEOUT : GIT_TIMEOUT } = options
  return new Promise((resolve, reject) => {
    if (!isFolder(root)) throw new Error(`Папка не найдена: ${root.slice(0, SHOWN_ROOT)}`)
    const child = spawn(gitBin(), [...GIT_SAFE_ARGS, '--literal-pathspecs', ...args], {
      cwd: root,
      env: { ...process.env, ...GIT_ENV, ...(noPrompt && { GCM_INTERACTIVE: 'never' }), ...options.env, ...guard },
      windowsHide: true,
      // When the application is killed, git finishes its step and leaves neither half a checkout nor its locks.
      detached: !platform.isWindows,
    })
    child.on('error', reject)
    const { pid } = child
    if (pid === undefined) return

    const closePipes = () => {
      child.stdout.destroy()
      child.stderr.destroy()
    }
    let stopped: string | undefined
    const stop = async (reason: string) => {
      if (stopped) return
      stopped = reason
      // Asked to end, git takes its locks away. But what hooks have started is found only while git is there.
      if (!long && !platform.isWindows && child.kill()) await pause(UNLOCK_MS)
      await platform.killProcessTree(pid)
      closePipes() // a program that left the tree may still hold them
    }
    const limit = afterAwake(timeoutMs, () => void stop(TIMED_OUT))
    let hookPipes: NodeJS.Timeout | undefined
    child.on('exit', () => {
      if (!long) return
      limit.cancel()
      hookPipes = setTimeout(() => setImmediate(closePipes), HOOK_PIPES_MS)
    })
    if (onOutput) child.stdout.on('data', onOutput)
    const stdout = onOutput ? () => Buffer.alloc(0) : collect(child.stdout, outputLimit, () => stop(TOO_MUCH))
    const stderr = collect(child.stderr, outputLimit, () => stop(TOO_MUCH))
    child.stdin.on('error', () => {}) // git ended before it had read all; its exit code tells
    child.stdin.end(input)
    child.on('close', (code, signal) => {
      limit.cancel()
      clearTimeout(hookPipes)
      const errors = stderr().toString()
      if (code === 0 && stopped !== TOO_MUCH && !UNSAVED.test(errors)) return resolve(stdout())
      // Hooks colour their words, also those on a server.
      const all = stopped ?? outputText(errors).replace(LOGIN, '')
      const said = guard && isForGuard(all, guard) ? NEEDS_TRUST : all
      reject(new GitError(inWords(said.trim()) || `git завершился с ошибкой (${code ?? signal})`, said))
    })
  })
}
