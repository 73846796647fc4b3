import { spawn } from 'node:child_process'
import { dirname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { endWithApplication } from '#main/base/processes'
import { messageOf, settledWithin } from '#shared/base'
import { BROKEN_OFF, KEY_REFUSED, NO_ANSWER, TOO_SLOW, UNEXPLAINED } from '#shared/online/hosting'
import { fileFailure, platform } from '#shared/platform'
import { SshError, type SshFailure } from '../errors.ts'

const TIMEOUT_MS = 120_000
const LONGEST_OUTPUT = 4 * 1024 * 1024
const LONGEST_ERROR = 64 * 1024
const LONGEST_LINE = 64 * 1024
const FORGET_MS = 10_000

const HOST = /^(?:(?!-)[a-z\d-]{1,63}(?<!-)(?:\.(?!-)[a-z\d-]{1,63}(?<!-))*|\[?[a-f\d:]*:[a-f\d:]*\]?)$/i
const USER = /^[a-z_][a-z\d_-]{0,31}$/

export interface SshFiles {
  binary: string
  key: string
  knownHosts: string
}

export interface SshTarget {
  host: string
  port: number
  user: string
  /** The server's id: ssh remembers its key under this name, wherever the server moves. */
  alias?: string
}

export interface SshOptions {
  input?: string | Uint8Array | Readable
  onLine?(line: string): void
  /** With this line all has been said, whatever still holds the connection open. */
  lastLine?: RegExp
  timeoutMs?: number
  signal?: AbortSignal
}

export interface SshResult {
  code: number
  stdout: string
  stderr: string
}

export const isTarget = ({ host, port, user }: SshTarget): boolean =>
  HOST.test(host) && USER.test(user) && Number.isInteger(port) && port >= 1 && port <= 65_535

/** The name under which ssh keeps a server's key. */
export const aliasOf = (id: string) => `yelto-${id.replace(/[^\w.-]/g, '-').slice(0, 80)}`
const bareHost = (host: string) => host.replace(/^\[|\]$/g, '')

/** ssh expands `%` in the names of files. */
const pathOption = (name: string, path: string) => `${name}="${path.replaceAll('\\', '/').replaceAll('%', '%%')}"`

function sshArgs({ host, port, user, alias }: SshTarget, { key, knownHosts }: SshFiles, command: string): string[] {
  const options = [
    pathOption('IdentityFile', key),
    'IdentitiesOnly=yes',
    'BatchMode=yes',
    'PasswordAuthentication=no',
    'StrictHostKeyChecking=accept-new',
    pathOption('UserKnownHostsFile', knownHosts),
    'UpdateHostKeys=no',
    ...(alias ? [`HostKeyAlias=${aliasOf(alias)}`] : []),
    'ConnectTimeout=15',
    'ServerAliveInterval=15',
    'ServerAliveCountMax=4',
    'LogLevel=ERROR',
    'ForwardAgent=no',
    'ForwardX11=no',
    'ClearAllForwardings=yes',
    'ControlMaster=no',
    'ControlPath=none',
    'ProxyCommand=none',
  ]
  return [
    // The user's own settings could lead elsewhere.
    '-F',
    'none',
    '-T',
    ...options.flatMap((option) => ['-o', option]),
    '-p',
    String(port),
    '-l',
    user,
    '--',
    bareHost(host),
    command,
  ]
}

const FAILURES: readonly [SshFailure, RegExp, string][] = [
  [
    'hostkey',
    /REMOTE HOST IDENTIFICATION HAS CHANGED|Host key verification failed/i,
    'Ключ сервера изменился. Если сервер переустанавливали, удалите его из списка и добавьте снова.',
  ],
  [
    'keyfile',
    /UNPROTECTED PRIVATE KEY|bad permissions|Load key [\s\S]*: invalid format/i,
    'ssh не принял файл ключа приложения',
  ],
  ['auth', /(?<!connect to host .*)Permission denied|Too many authentication failures/i, KEY_REFUSED],
  [
    'network',
    /connect to host|timed out|Connection (?:refused|reset|closed|to \S+ closed)|No route to host|Could not resolve|Network is unreachable/i,
    NO_ANSWER,
  ],
  ['network', /Broken pipe/, BROKEN_OFF],
]

function sshFailure(said: string): SshError {
  const detail = said.trim()
  const known = FAILURES.find(([, pattern]) => pattern.test(detail))
  if (known) return new SshError(known[0], known[2], detail)
  return new SshError('remote', detail.split(/\r?\n/).at(-1) || UNEXPLAINED, detail)
}

/** Keeps the end of a long output. */
function createTail(most: number) {
  let pieces: string[] = []
  let length = 0
  return {
    add(piece: string) {
      pieces.push(piece)
      length += piece.length
      while (length - pieces[0]!.length >= most) length -= pieces.shift()!.length
    },
    text: () => {
      pieces = [pieces.join('').slice(-most)]
      return pieces[0]!
    },
  }
}

function createLines(onLine: (line: string) => void) {
  let rest = ''
  return {
    add(piece: string) {
      const lines = (rest + piece).split(/\r\n|\r(?!$)|\n/)
      rest = lines.pop()!
      lines.forEach(onLine)
      if (rest.length > LONGEST_LINE) this.end()
    },
    end() {
      if (rest) onLine(rest)
      rest = ''
    },
  }
}

function start(program: string, args: string[]) {
  try {
    return spawn(program, args, { detached: !platform.isWindows, windowsHide: true })
  } catch (error) {
    throw new SshError('remote', `Не удалось запустить ssh: ${fileFailure(error)}`)
  }
}

/** Runs one command on a server. A command that fails there is a result, not an error. */
export function sshRun(
  target: SshTarget,
  files: SshFiles,
  command: string,
  { input, onLine, lastLine, timeoutMs = TIMEOUT_MS, signal }: SshOptions = {},
): Promise<SshResult> {
  return new Promise((resolve, reject) => {
    if (!isTarget(target)) throw new SshError('network', 'Некорректный адрес сервера')
    if (signal?.aborted) throw new SshError('timeout', 'Операция отменена')
    const child = start(files.binary, sshArgs(target, files, command))
    // Without the application the outcome would reach no one, and a command on the server may take half an hour.
    const release = child.pid === undefined || platform.isWindows ? undefined : endWithApplication(child.pid)
    const output = createTail(LONGEST_OUTPUT)
    let errors = ''
    const onEach = (line: string) => {
      onLine?.(line)
      if (!lastLine?.test(line)) return
      hangUp()
      resolve({ code: 0, stdout: output.text(), stderr: errors })
    }
    let lines = onLine || lastLine ? createLines(onEach) : undefined

    const hangUp = () => {
      clean()
      // The listener has been told the end.
      lines = undefined
      if (child.pid !== undefined) void platform.killProcessTree(child.pid)
      if (typeof input === 'object' && 'destroy' in input) input.destroy()
    }
    const give = (error: Error) => {
      hangUp()
      reject(error)
    }
    const cancel = () => give(new SshError('timeout', 'Операция отменена'))
    const timer = setTimeout(() => give(new SshError('timeout', TOO_SLOW)), timeoutMs)
    const clean = () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
    }
    signal?.addEventListener('abort', cancel)

    // First: without a free file there are no streams to listen to.
    child.on('error', (error) => give(new SshError('remote', `ssh не запустился: ${fileFailure(error)}`)))
    child.stdout.setEncoding('utf8').on('data', (piece: string) => {
      output.add(piece)
      lines?.add(piece)
    })
    child.stderr.setEncoding('utf8').on('data', (piece: string) => {
      if (errors.length < LONGEST_ERROR) errors += piece
    })
    child.on('close', (code) => {
      clean()
      release?.()
      lines?.end()
      if (typeof input === 'object' && 'destroy' in input) input.destroy()
      if (code === 255) reject(sshFailure(errors))
      else resolve({ code: code ?? 1, stdout: output.text(), stderr: errors })
    })

    // The server may answer before it has read all: its answer counts then.
    child.stdin.on('error', () => {})
    if (typeof input === 'object' && 'pipe' in input) {
      input.on('error', (error) => give(new SshError('remote', `Не удалось упаковать проект: ${messageOf(error)}`)))
      input.pipe(child.stdin)
    } else child.stdin.end(input)
  })
}

/** Makes ssh forget the server's key. Never fails. */
export async function forgetHostKey({ host, port, alias }: Omit<SshTarget, 'user'>, files: SshFiles): Promise<void> {
  const bare = bareHost(host)
  const name = alias ? aliasOf(alias) : port === 22 ? bare : `[${bare}]:${port}`
  const folder = dirname(files.binary)
  const program = folder === '.' ? 'ssh-keygen' : join(folder, platform.exeName('ssh-keygen'))
  const child = spawn(program, ['-R', name, '-f', files.knownHosts], { stdio: 'ignore', windowsHide: true })
  const ended = new Promise<void>((resolve) => {
    child.on('error', () => resolve())
    child.on('exit', () => resolve())
  })
  await settledWithin(ended, FORGET_MS)
  if (child.exitCode === null && child.pid !== undefined) await platform.killProcessTree(child.pid)
}
