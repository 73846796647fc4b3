import { AGENT_ENDED, pause } from '#main/programs/harness'
import { foldSpaces, textOrEmpty } from '#shared/base'
import { type AgentRecord, agentView } from './agent-registry.ts'
import { aTerminalKind, aText, checked, orEmpty } from './checked-body.ts'
import { createPane, wantBackground } from './pane-routes.ts'
import { sanitize } from './text.ts'
import { type Call, fault, ok, type Route } from './types.ts'

const UNDELIVERED = '[control] промпт не доехал до панели:'
/** An orchestrating agent waits for the outcome; the human's draft or an open question only delays it. */
const OUTCOME_RETRY_MS = 5000
const OUTCOME_TRIES = 120

async function spawn(call: Call) {
  const { body, agents, deps, callerPane } = call
  const workspaceId = textOrEmpty(body.workspaceId) || call.callerWorkspace
  if (!workspaceId) return fault(400, 'нет workspaceId (и нет YELTO_WORKSPACE_ID)')
  const prompt = textOrEmpty(body.prompt)
  if (!prompt) return fault(400, 'нужен prompt')

  const background = await wantBackground(call, workspaceId)
  const title = textOrEmpty(body.title) || undefined
  const { paneId } = await createPane(call, background, {
    workspaceId,
    agent: textOrEmpty(body.agent) || 'claude',
    title,
    mode: 'grid',
    activate: !background,
  })
  if (typeof paneId !== 'string' || !paneId) throw new Error('панель не создана')
  const { agentId } = agents.register({
    paneId,
    workspaceId,
    title,
    prompt,
    isLoop: body.loop === true,
    orchestratorPaneId: callerPane || undefined,
    origin: 'control',
    background,
  })
  const submitted = body.submit === true
  if (submitted) {
    deps.prompts.submitPrompt(paneId, prompt, deps.sendText).catch((error) => console.error(UNDELIVERED, error))
  }
  return ok({ agentId, paneId, workspaceId, background, submitted })
}

const spoken = (value: unknown): string =>
  sanitize(typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? ''))

/** The outcome as the orchestrating agent reads it in its input line. */
function outcomeLine({ title, agentId, status, result, error }: AgentRecord, peers: readonly AgentRecord[]): string {
  const verb = status === 'error' ? 'ОШИБКА' : 'готово'
  const statuses = peers.map((peer) => `${peer.title}#${peer.agentId}:${peer.status}`).join(', ')
  return foldSpaces(
    `[YeltoCode] Сабагент ${title}#${agentId} — ${verb}: ${spoken(result) || spoken(error)}. Статусы: ${sanitize(statuses)}.`,
  )
}

/** An Enter into an open question would answer it, and a shell would run the words of another program. */
async function tellOrchestrator({ deps: { prompts, sendText }, clock }: Call, paneId: string, line: string) {
  for (let tries = 0; tries < OUTCOME_TRIES; tries++) {
    if (await prompts.submitPrompt(paneId, line, sendText, { skipWait: true })) return
    const refusal = prompts.takeSubmitRefusal(paneId)
    if (!refusal || refusal === AGENT_ENDED) return
    await pause(clock, OUTCOME_RETRY_MS)
  }
}

function report(call: Call) {
  const { body, agents, callerPane } = call
  if (!callerPane) return fault(400, 'нет x-yelto-pane (запусти из панели агента)')
  const record = agents.ofPane(callerPane)
  if (!record) return fault(404, 'панель не зарегистрирована как агент')
  const status = textOrEmpty(body.status) || 'done'
  agents.report(record, { status, result: body.result, error: body.error })
  if (record.orchestratorPaneId && (status === 'done' || status === 'error')) {
    const line = outcomeLine(record, agents.list(record.workspaceId))
    tellOrchestrator(call, record.orchestratorPaneId, line).catch((error) => console.error(UNDELIVERED, error))
  }
  return ok({ ok: true, agentId: record.agentId, status })
}

/** Agents that start agents, and learn what became of them. */
export const agentRoutes: Readonly<Record<string, Route>> = {
  'GET /agents': ({ agents, query }) => ok({ agents: agents.list(query.get('workspace') ?? undefined).map(agentView) }),

  'POST /agents/spawn': checked({ workspaceId: aText, agent: orEmpty(aTerminalKind), title: aText }, spawn),

  async 'POST /agents/wait-ready'({ deps, body, callerPane }) {
    const paneId = textOrEmpty(body.paneId) || callerPane
    if (!paneId) return fault(400, 'нужен paneId')
    return ok({ ok: true, paneId, viaHook: await deps.prompts.waitForReady(paneId) })
  },

  'POST /agents/report': report,
  'POST /agents/done': report,
}
