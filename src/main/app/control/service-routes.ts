import { activeProfileId, configuration } from '#main/base/platform'
import type { Harness } from '#main/programs/harness'
import { messageOf, textOrEmpty } from '#shared/base'
import { type Answer, type Call, fault, ok, type Route } from './types.ts'

const ERROR_LENGTH = 500

/** The caller is a script, which prints the answer's text and exits with its code. */
export async function parallelRoute({ deps, path, body, callerPane, callerWaits }: Call): Promise<Answer> {
  try {
    return ok(await deps.copies.parallelHandle(path.slice('/parallel/'.length), body, callerPane, callerWaits))
  } catch (error) {
    return ok({ text: `Ошибка очереди выпуска: ${messageOf(error).slice(0, ERROR_LENGTH)}`, code: 1 })
  }
}

async function askOwnAgent({ deps: { ownAgent }, body, callerWorkspace }: Call): Promise<Answer> {
  const command = textOrEmpty(body.text).trim()
  if (!command) return fault(400, 'нужен text')
  const workspaceId = textOrEmpty(body.workspaceId) || callerWorkspace || undefined
  const result = await ownAgent.submit({ text: command, source: 'control', contextWorkspaceId: workspaceId })
  if (!('error' in result)) return ok(result)
  return { status: result.code === 'rate-limit' ? 429 : 400, value: result }
}

/** Hook scripts wait for the answer, and their agents for them. */
const hook =
  (program: keyof Harness['hooks']): Route =>
  ({ deps, body }) => {
    deps.harness.hooks[program](body)
    return ok({ ok: true })
  }

/** The pages have been replaced by newer ones. */
const hotfixActive = ({ deps }: Call) => deps.shell.ui().hotfix.folder() !== undefined

/** What scripts and the application's other services ask for. */
export const serviceRoutes: Readonly<Record<string, Route>> = {
  'GET /ping': () => ok({ ok: true, app: 'yeltocode', pid: process.pid, version: configuration.version }),
  'GET /hotfix': (call) => ok({ version: configuration.version, active: hotfixActive(call) }),

  'POST /hook/claude': hook('claude'),
  'POST /hook/codex': hook('codex'),
  'POST /hook/opencode': hook('opencode'),

  'POST /yelt': askOwnAgent,
  'POST /commander': askOwnAgent,

  'POST /renderer/reload': (call) =>
    ok({ ok: true, windows: call.deps.shell.ui().pages.reloadAll(), hotfix: hotfixActive(call) }),

  async 'POST /app/prepare-update'({ deps }) {
    return ok({ ok: true, profile: activeProfileId(), ...(await deps.prepareUpdate()) })
  },
}
