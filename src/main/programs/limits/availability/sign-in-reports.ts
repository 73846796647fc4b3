import { objectOnly, objectOrEmpty, parsedOrNothing } from '#shared/base'
import { converse, type Message } from '../conversation.ts'
import { programLaunch } from '../launch.ts'

type Env = Record<string, string | undefined>

const TIMEOUT_MS = 15_000

const REFUSALS = {
  late: 'Проверка CLI не завершилась за 15 секунд.',
  notStarted: 'Не удалось запустить CLI. Проверьте его установку.',
  deaf: 'CLI не принял запрос проверки.',
  ended: () => 'CLI не вернул данные проверки. Возможно, нужна новая версия или вход в аккаунт.',
}

const probe = (command: string, args: string, env: Env) => ({
  launch: programLaunch(command, args, env),
  // Windows would look for programs in the current folder first.
  env: { ...env, NoDefaultCurrentDirectoryInExePath: '1' },
  timeoutMs: TIMEOUT_MS,
  graceMs: 0,
  refusals: REFUSALS,
})

/** What Claude Code says of its own sign-in. `byEnv`: of that in the environment, whatever the user's settings name. */
export const claudeReport = (command: string, env: Env, byEnv?: boolean): Promise<Message> =>
  converse<Message>({
    ...probe(command, `${byEnv ? '--setting-sources=local ' : ''}auth status --json`, env),
    // An older version prints its help.
    read: (output) => objectOnly(parsedOrNothing(output)),
  })

/** What Codex says of its account, and of the account's limits when it has a subscription. */
export function codexReport(command: string, env: Env): Promise<{ report: Message; usage?: unknown }> {
  let report: Message = {}
  return converse<{ report: Message; usage?: unknown }>({
    ...probe(command, 'app-server', env),
    isCodex: true,
    hello: [{ id: 0, method: 'initialize', params: { clientInfo: { name: 'yeltocode', version: '1' } } }],
    take({ id, error, result }, send) {
      if (id !== 0 && id !== 1 && id !== 2) return undefined
      if (error) throw new Error('CLI не подтвердил доступ к аккаунту или лимитам.')
      if (id === 0) {
        send({ method: 'initialized', params: {} })
        send({ id: 1, method: 'account/read', params: { refreshToken: false } })
        return undefined
      }
      if (id === 2) return { report, usage: result }
      report = objectOrEmpty(result)
      // A user who is signed out, or in by a key, has no limits: the program would refuse the question.
      if (objectOrEmpty(report.account).type !== 'chatgpt') return { report }
      send({ id: 2, method: 'account/rateLimits/read' })
      return undefined
    },
  })
}
