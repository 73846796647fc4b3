import type { Readable } from 'node:stream'
import {
  claudeConfigJson,
  folderOutsideProjects,
  missingProgram,
  profileEnv,
  reviseForeignText,
} from '#main/base/platform'
import { findProgram, ownEnvironment, type Program, startProgram } from '#main/base/processes'
import type { Subsystem } from '#main/base/subsystem'
import type { Network } from '#main/programs/network'
import { objectOnly, parsedOrNothing, type Result, withDeadline } from '#shared/base'
import { userMessage } from '#shared/platform'
import { programFailure } from '#shared/programs/harness'
import type { AccountProvider } from '#shared/programs/network'

/** Each opens the browser, waits for its answer and ends. */
const LOGIN: Readonly<Record<AccountProvider, string[]>> = { claude: ['auth', 'login'], codex: ['login'] }
/** The programs print the address of the login page for the case that no browser opens. */
const LINK = /https:\/\/\S+(?=\s)/
const LINK_LENGTH = 8000
const CANCELLED = 'Вход отменён'
/** Somebody who is still at it then begins again. */
const LOGIN_MS = 15 * 60_000

/**
 * Claude Code greets a new user with questions in its first terminal. Who has signed in here may never open one, and an
 * agent's task for it would wait there for ever.
 */
const skipGreeting = (): Promise<unknown> =>
  reviseForeignText(claudeConfigJson(), (text) => {
    const config = objectOnly(parsedOrNothing(text))
    if (!config || config.hasCompletedOnboarding === true) return text
    return JSON.stringify({ ...config, hasCompletedOnboarding: true }, null, 2)
  }).catch((error) => console.warn('[sign-in] первый запуск Claude Code спросит об оформлении:', error))

function readLink(output: Readable, tell: (link: string) => void): void {
  let said = ''
  output.setEncoding('utf8').on('data', (piece: string) => {
    said = (said + piece).slice(-LINK_LENGTH)
    const [link] = LINK.exec(said) ?? []
    if (link) tell(link)
  })
}

interface Login {
  stop: AbortController
  link: Promise<string | undefined>
  program?: Program
}

/** Signs the user in to an agent program's own account, without a terminal. */
export function createSignIn({ network }: { network: Pick<Network, 'envForProvider' | 'getPolicy' | 'getAccount'> }) {
  /** The newest of each program. */
  const logins = new Map<AccountProvider, Login>()

  async function run(provider: AccountProvider, login: Login, tell: (link: string) => void): Promise<void> {
    const { signal } = login.stop
    const chosen = provider === 'claude' ? network.getAccount(network.getPolicy().claudeAccountId) : undefined
    // This login would take the place of the main account's, and the chosen one would still be signed out.
    if (chosen)
      throw new Error(`Сейчас выбран аккаунт «${chosen.name}»: войдите в него в «Настройки → Прокси и аккаунты»`)
    const route = await network.envForProvider(provider)
    if (!route) throw new Error('Защита сети: прокси этой программы недоступен')
    const env = { ...ownEnvironment(), ...profileEnv(), ...route }
    const path = await findProgram(provider, { env })
    if (!path) throw new Error(await missingProgram(provider))
    const cwd = await folderOutsideProjects()
    if (signal.aborted) throw new Error(CANCELLED)
    const program = startProgram(path, LOGIN[provider], { cwd, env })
    login.program = program
    signal.addEventListener('abort', () => program.kill())
    for (const output of [program.stdout, program.stderr]) readLink(output, tell)
    const exit = await withDeadline(program.exited, LOGIN_MS, () => {
      program.kill()
      throw new Error('Вход не завершён: время вышло')
    })
    if (exit.code !== 0) {
      // Ended by the user, or by a login that he has begun anew.
      if (signal.aborted) throw new Error(CANCELLED)
      const reason = exit.stderr.split('\n').at(-1)
      const isOffline = reason && programFailure(reason, Date.now())?.kind === 'network'
      throw new Error(
        isOffline ? 'Нет связи с сервисом входа.' : ['Вход не завершён', reason].filter(Boolean).join(': '),
      )
    }
    if (provider === 'claude') await skipGreeting()
  }

  return {
    requests: {
      /** Answers when the user has finished in the browser. */
      async 'program:signIn'(provider): Promise<Result<object>> {
        logins.get(provider)?.stop.abort()
        let tell: (link?: string) => void = () => {}
        const login: Login = { stop: new AbortController(), link: new Promise((resolve) => (tell = resolve)) }
        logins.set(provider, login)
        try {
          await run(provider, login, tell)
          return { ok: true }
        } catch (error) {
          return { ok: false, error: userMessage(error) }
        } finally {
          tell()
        }
      },
      'program:signInLink': (provider) => logins.get(provider)?.link,
      'program:signInCode': (provider, code) => logins.get(provider)?.program?.closeInput(`${code.trim()}\n`),
      'program:stopSignIn': (provider) => logins.get(provider)?.stop.abort(),
    },
    quit: {
      kills: [
        {
          name: 'signIn',
          run() {
            for (const { stop } of logins.values()) stop.abort()
          },
        },
      ],
    },
  } satisfies Subsystem
}
