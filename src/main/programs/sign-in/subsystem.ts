import { claudeConfigJson, folderOutsideProjects, profileEnv, reviseForeignText } from '#main/base/platform'
import { findProgram, ownEnvironment, type Program, startProgram } from '#main/base/processes'
import type { Subsystem } from '#main/base/subsystem'
import type { Network } from '#main/programs/network'
import { messageOf, objectOnly, parsedOrNothing, type Result, withDeadline } from '#shared/base'
import { harnessLabel } from '#shared/programs/harness'
import type { AccountProvider } from '#shared/programs/network'

/** Each opens the browser, waits for its answer and ends. */
const LOGIN: Readonly<Record<AccountProvider, string[]>> = { claude: ['auth', 'login'], codex: ['login'] }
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

/** Signs the user in to an agent program's own account, without a terminal. */
export function createSignIn({ network }: { network: Pick<Network, 'envForProvider'> }) {
  const running = new Map<AccountProvider, Program>()

  async function login(provider: AccountProvider): Promise<void> {
    const route = await network.envForProvider(provider)
    if (!route) throw new Error('Защита сети: прокси этой программы недоступен')
    const env = { ...ownEnvironment(), ...profileEnv(), ...route }
    const path = await findProgram(provider, { env })
    if (!path) throw new Error(`${harnessLabel(provider)} не установлен`)
    const cwd = await folderOutsideProjects()
    // From here on without a pause: two logins that begin together must not both run.
    running.get(provider)?.kill()
    const program = startProgram(path, LOGIN[provider], { cwd, env })
    running.set(provider, program)
    program.stdout.resume()
    const exit = await withDeadline(program.exited, LOGIN_MS, () => {
      program.kill()
      throw new Error('Вход не завершён: время вышло')
    }).finally(() => running.get(provider) === program && running.delete(provider))
    // Ended by the user, or by a login that he has begun anew.
    if (exit.code === null) throw new Error('Вход отменён')
    if (exit.code !== 0) throw new Error(exit.stderr.split('\n').at(-1) || 'Вход не завершён')
    if (provider === 'claude') await skipGreeting()
  }

  return {
    requests: {
      /** Answers when the user has finished in the browser. */
      'program:signIn': (provider): Promise<Result<object>> =>
        login(provider).then(
          () => ({ ok: true }),
          (error) => ({ ok: false, error: messageOf(error) }),
        ),
      'program:stopSignIn': (provider) => running.get(provider)?.kill(),
    },
    quit: {
      kills: [
        {
          name: 'signIn',
          run() {
            for (const program of running.values()) program.kill()
          },
        },
      ],
    },
  } satisfies Subsystem
}
