import { join } from 'node:path'
import { readOptional } from '#main/base/platform'
import { type HostingServer, RENTED_REFUSED, type ServerRuntime } from '#shared/online/hosting'
import { shellWord } from '#shared/platform'
import { HostError, SshError, type SshFailure } from './errors.ts'
import { type AppKey, readOrMakeKey } from './ssh/key.ts'
import { isReplyLine, parseHostReply } from './ssh/reply.ts'
import {
  aliasOf,
  forgetHostKey,
  type SshFiles,
  type SshOptions,
  type SshResult,
  type SshTarget,
  sshRun,
} from './ssh/run.ts'

// The server's start files may print something without a line end, such as a title for the terminal.
const SCRIPT = 'echo; python3 /usr/local/lib/yelto-host/yelto-host.py'
const VERSION_COMMAND = 'echo; cat /usr/local/lib/yelto-host/VERSION 2>/dev/null || echo 0'
const INSTALL_MS = 600_000
const CHECK_MS = 30_000
/** Operations on one app wait for each other on the server, up to two minutes: added to the time that each may take. */
export const APP_LOCK_MS = 150_000

/**
 * The command, for whatever login shell: some run what stands after a line end or "!" between quotes, others know a backslash
 * there. So none of these reaches it, and `printf` puts them back.
 */
function forAnyShell(command: string): string {
  const encoded = command.replace(/['\\!\r\n]/g, (sign) => `\\0${sign.charCodeAt(0).toString(8).padStart(3, '0')}`)
  return `sh -c 'eval "$(printf %b "$1")"' sh '${encoded}'`
}

/** Many rented servers don't know their own name, of which sudo complains before it does its work. */
const SUDO_REFUSES = /sudo:(?! unable to resolve host)/
const NEEDS_ROOT = 'Пользователю сервера нужен sudo без пароля или вход под root'

/**
 * Start files that begin another shell also do so for a command from here. That shell would run whatever comes to the command's
 * input, as root: so its first line ends the shell with this status, and a command that doesn't find the line there ends likewise.
 */
const OTHER_SHELL = 97
const END_OTHER_SHELL = `exit ${OTHER_SHELL}`
/** It reads all of its input before it runs a line. */
const FISH_REFUSES = /^fish: /m
const STARTS_OTHER_SHELL =
  'Файл ~/.bashrc на сервере запускает другую оболочку и для команд по SSH. Пусть он делает это только в терминале, например: [ -t 1 ] && exec zsh'

/** The program that works on servers, as this application carries it. */
export interface HostRuntime {
  RUNTIME_SCRIPT: string
  RUNTIME_VERSION: number
  INSTALL_COMMAND: string
}

export interface LinkDeps {
  folder: string
  sshBinary(): string | null
  runtime(): Promise<HostRuntime>
}

/** A rented server can't be taken off the list: deleting it would delete all that runs there. */
const rentedAnew = ({ id, name }: HostingServer, { knownHosts }: SshFiles) =>
  `Ключ сервера ${name} изменился. Если его переустановили, удалите строку ${aliasOf(id)} из файла ${knownHosts} и повторите. Сам сервер не удаляйте: приложения на нём пропадут.`

/** What a program said last, for a log. */
const ending = ({ stdout, stderr }: SshResult) => (stderr.trim() || stdout.trim()).split('\n').slice(-6).join('\n')

export const targetOf = ({ id, host, port, user, simulated }: HostingServer): SshTarget => {
  if (simulated) throw new HostError('SIMULATED', 'Это тестовый сервер песочницы облака: настоящей машины у него нет')
  if (!host) throw new HostError('NO_ADDRESS', 'У сервера ещё нет адреса. Подождите, пока облако его выдаст.')
  return { host, port, user, alias: id }
}

/** The way to a server: ssh with the application's own key, and the host script at its end. */
export function createLink({ folder, sshBinary, runtime }: LinkDeps) {
  let key: Promise<AppKey> | undefined
  /** Servers that have this application's version of the script, as far as this run knows. */
  const ready = new Set<string>()
  /** Servers whose script gave no answer or is another one: whatever version they claim, they get it again. */
  const broken = new Set<string>()

  const ensureKey = (): Promise<AppKey> => {
    key ??= readOrMakeKey(folder).catch((error) => {
      key = undefined
      throw error
    })
    return key
  }

  async function sshFiles(): Promise<SshFiles> {
    const binary = sshBinary()
    if (!binary) {
      throw new HostError('NO_SSH', 'В системе нет клиента SSH. В Windows включите компонент «Клиент OpenSSH».')
    }
    return { binary, key: (await ensureKey()).key, knownHosts: join(folder, 'known_hosts') }
  }

  /** Runs a command as root. */
  async function raw(server: HostingServer, command: string, options?: SshOptions): Promise<SshResult> {
    const target = targetOf(server)
    const asRoot = `${target.user === 'root' ? '' : 'sudo -n '}${forAnyShell(command)}`
    const files = await sshFiles()
    return sshRun(target, files, asRoot, options).catch((error) => {
      if (server.source !== 'cloud' || !(error instanceof SshError)) throw error
      const ofRented: Partial<Record<SshFailure, string>> = { hostkey: rentedAnew(server, files), auth: RENTED_REFUSED }
      const reason = ofRented[error.kind]
      throw reason ? new SshError(error.kind, reason, error.detail) : error
    })
  }

  /** Runs a subcommand of the host script and answers its result. */
  async function host(server: HostingServer, args: readonly string[], options: SshOptions = {}): Promise<unknown> {
    const { onLine } = options
    const result = await raw(server, [SCRIPT, ...args.map(shellWord)].join(' '), {
      ...options,
      // Empty lines are signs of life.
      ...(onLine && { onLine: (line: string) => line.trim() && !isReplyLine(line) && onLine(line) }),
    })
    const reply = parseHostReply(result.stdout)
    if (reply?.ok) return reply.data
    if (reply) throw new HostError(reply.code, reply.message, reply.log)
    ready.delete(server.id)
    const log = ending(result)
    if (SUDO_REFUSES.test(log)) throw new HostError('SUDO', NEEDS_ROOT, log)
    broken.add(server.id)
    throw new HostError('NO_REPLY', 'yelto-host на сервере не ответил', log)
  }

  async function installedVersion(server: HostingServer): Promise<number> {
    const { stdout } = await raw(server, VERSION_COMMAND, { timeoutMs: CHECK_MS })
    // What the user's shell greets him with may stand before the version.
    const version = Number(stdout.trim().split(/\s/).at(-1)) || 0
    // Another computer may have put its earlier script there since. A later one goes on serving.
    if (version < (await runtime()).RUNTIME_VERSION) ready.delete(server.id)
    return version
  }

  async function ensureScript(server: HostingServer, line: (text: string) => void = () => {}): Promise<void> {
    if (ready.has(server.id)) return
    const { RUNTIME_SCRIPT: input, RUNTIME_VERSION, INSTALL_COMMAND } = await runtime()
    const version = await installedVersion(server)
    if (version !== RUNTIME_VERSION || broken.has(server.id)) {
      line(version ? 'Обновляю yelto-host на сервере...' : 'Ставлю yelto-host на сервер...')
      const command = `read -r first\n[ "$first" = '${END_OTHER_SHELL}' ] || ${END_OTHER_SHELL}\n${INSTALL_COMMAND}`
      const result = await raw(server, command, { input: `${END_OTHER_SHELL}\n${input}`, timeoutMs: INSTALL_MS })
      if (!result.stdout.includes('YELTO_INSTALLED')) {
        const log = ending(result)
        if (SUDO_REFUSES.test(log)) throw new HostError('SUDO', NEEDS_ROOT, log)
        if (result.code === OTHER_SHELL || FISH_REFUSES.test(log))
          throw new HostError('INSTALL_FAILED', STARTS_OTHER_SHELL, log)
        throw new HostError('INSTALL_FAILED', 'Не удалось поставить yelto-host', log)
      }
    }
    broken.delete(server.id)
    ready.add(server.id)
  }

  /** Another computer may have put its own version of the script there since. */
  const doubtScript = ({ id }: HostingServer) => {
    ready.delete(id)
    broken.add(id)
  }

  /** Whether the server has ever answered, in whichever run: ssh keeps its key. */
  async function hasMet({ id }: HostingServer): Promise<boolean> {
    const known = await readOptional(join(folder, 'known_hosts')).catch(() => undefined)
    // Earlier versions of ssh write the address behind the name, after a comma.
    return [' ', ','].some((end) => known?.includes(aliasOf(id) + end))
  }

  /** Removes what ssh remembers of a server. Never fails. */
  async function forgetKey(host: string, port: number, alias?: string): Promise<void> {
    try {
      await forgetHostKey({ host, port, alias }, await sshFiles())
    } catch {
      // Without ssh there is nothing to forget.
    }
  }

  return { ensureKey, raw, host, installedVersion, ensureScript, doubtScript, hasMet, forgetKey, runtime }
}

export type Link = ReturnType<typeof createLink>

export const unreachable = (error: unknown): ServerRuntime => ({
  state: 'unreachable',
  error: error instanceof Error ? error.message : String(error),
})
