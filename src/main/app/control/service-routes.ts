import { activeProfileId } from '#main/base/platform'
import { messageOf, textOrEmpty } from '#shared/base'
import { type Answer, type Call, fault, ok, type Route } from './types.ts'

const ERROR_LENGTH = 500

/** The caller is a script, which prints the answer's text and exits with its code. */
export async function parallelRoute({ deps, path, body, callerPane, callerWaits }: Call): Promise<Answer> {
  try {
    return ok(await deps.parallel(path.slice('/parallel/'.length), body, callerPane, callerWaits))
  } catch (error) {
    return ok({ text: `Ошибка очереди выпуска: ${messageOf(error).slice(0, ERROR_LENGTH)}`, code: 1 })
  }
}

async function askOwnAgent({ deps: { yelt }, body, callerWorkspace }: Call): Promise<Answer> {
  const command = textOrEmpty(body.text).trim()
  if (!command) return fault(400, 'нужен text')
  const workspaceId = textOrEmpty(body.workspaceId) || callerWorkspace || undefined
  const result = await yelt.submit({ text: command, source: 'control', contextWorkspaceId: workspaceId })
  const refused = typeof result === 'object' && result !== null && 'error' in result
  if (!refused) return ok(result)
  return { status: (result as { code?: unknown }).code === 'rate-limit' ? 429 : 400, value: result }
}

/** Hook scripts wait for the answer, and their agents for them. */
const hook =
  (receiver: 'onAgentHook' | 'onCodexComplete' | 'onOpencodeHook'): Route =>
  ({ deps, body }) => {
    deps[receiver](body)
    return ok({ ok: true })
  }

/** What scripts and the application's other services ask for. */
export const serviceRoutes: Readonly<Record<string, Route>> = {
  'GET /ping': ({ deps: { version } }) => ok({ ok: true, app: 'yeltocode', pid: process.pid, version }),
  'GET /hotfix': ({ deps: { version, hotfixActive } }) => ok({ version, active: hotfixActive() }),

  'POST /hook/claude': hook('onAgentHook'),
  'POST /hook/codex': hook('onCodexComplete'),
  'POST /hook/opencode': hook('onOpencodeHook'),

  'POST /yelt': askOwnAgent,
  'POST /commander': askOwnAgent,

  'POST /renderer/reload': ({ deps }) => ok({ ok: true, windows: deps.reloadRenderers(), hotfix: deps.hotfixActive() }),

  async 'POST /app/prepare-update'({ deps }) {
    return ok({ ok: true, profile: activeProfileId(), ...(await deps.prepareUpdate()) })
  },
}
